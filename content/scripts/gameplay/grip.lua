-- With a headset, explains the grip to players who pull the trigger to pick up an item or to take the patient's hand, and to those who
-- let go at once. Players who have held something for a while know it already.
local headset = require "gameplay.headset"
local keep_visible = require "gameplay.keep_visible"
local pause = require "gameplay.pause"
local grip = { hands = {}, pointers = {}, held_for = {} }

local HOLD = 0.7   -- seconds after which a player has held an item on purpose
local READING = 5  -- seconds that the text is shown
local ABOVE = 0.15 -- metres from the hand up to the text
local SIZE = 0.5   -- scale of the text at a distance of one metre; more distant text is larger

function grip:enter()
    self:close()
    self.hands, self.pointers, self.held_for = {}, {}, {}
    for side, hand in pairs({ Right = Hestan.ControllerHand.Right, Left = Hestan.ControllerHand.Left }) do
        for _, grabber in ipairs(engine.FindComponents(Hestan.Grabber)) do
            if grabber.HandSide == hand and not grabber.IsProp then self.hands[side] = grabber end
        end
        for _, pointer in ipairs(engine.FindComponents(Hestan.UIPointer)) do
            if pointer.ControllerSide == hand then self.pointers[side] = pointer end
        end
    end
end

-- Whether the trigger was pulled at an item that the grip would pick up. At a panel, the trigger presses a button.
function grip:is_confused(side, hand)
    if not Hestan.InputBridge.Instance[side .. "TriggerDown"] then return false end
    local pointer, item = self.pointers[side], hand.GrabsInTrigger.ClosestGrabbable
    if pointer and pointer.lineRenderer.enabled then return false end
    return item and not item.BeingHeld and hand:GetGrabButton(item) == Hestan.GrabButton.Grip
end

function grip:update(seconds)
    if self.is_known or not headset.is_on() or pause:covers_room() then return self:close() end
    for side, hand in pairs(self.hands) do
        if hand.HoldingItem then
            self:close()
            self.held_for[side] = (self.held_for[side] or 0) + seconds
            self.is_known = self.held_for[side] > HOLD
        elseif self.held_for[side] or self:is_confused(side, hand) then
            self.held_for[side] = nil
            self:show(hand.object.position)
        end
    end
end

function grip:show(place)
    self:close()
    local eye = engine.Camera.main.object.position
    self.card = engine.Instantiate("ui/task")
    self.card.position = place + engine.Vector3(0, ABOVE, 0)
    self.card.rotation = engine.Quaternion.LookRotation(self.card.position - eye)
    self.card.localScale = self.card.localScale * (SIZE * (self.card.position - eye).length)
    self.card:Find("Text"):GetComponent("engine.Label").text = "Press and hold the button at your middle finger"
    keep_visible(self.card)
    self.timer = app.timers:after(READING, function() self:close() end)
end
function grip:close()
    if not self.card then return end
    app.timers:cancel(self.timer)
    if engine.IsAlive(self.card) then GameUtility.Destroy(self.card) end
    self.card = nil
end
grip.dispose = grip.close

return grip
