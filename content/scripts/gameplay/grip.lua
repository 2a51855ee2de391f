-- With a headset, explains the grip to players who pull the trigger to pick up an item or to take the patient's hand, to those who let
-- go at once, and to those who don't let go of an item at its place, such as the oximeter on a finger; and the trigger to players who
-- press a button under the thumb to use an item. Players who have already done it right need no explanation.
local hands = require "gameplay.hands"
local headset = require "gameplay.headset"
local keep_visible = require "gameplay.keep_visible"
local pause = require "gameplay.pause"
local uses = require "gameplay.uses"
local grip = { pointers = {}, held_for = {}, waited = {} }

local HOLD = 0.7   -- seconds after which a player has held an item on purpose
local WAIT = 3     -- seconds after which a player who holds an item at its place is waiting for something to happen
local READING = 5  -- seconds that the text is shown
local ABOVE = 0.15 -- metres from the hand up to the text
local SIZE = 0.5   -- scale of the text at a distance of one metre; more distant text is larger
local THUMB = { Right = { "AButtonDown", "BButtonDown" }, Left = { "XButtonDown", "YButtonDown" } }

function grip:enter()
    self:close()
    self.pointers, self.held_for, self.waited = {}, {}, {}
    for _, side in ipairs(hands.sides) do
        for _, pointer in ipairs(engine.FindComponents(Hestan.UIPointer)) do
            if pointer.ControllerSide == Hestan.ControllerHand[side] then self.pointers[side] = pointer end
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

-- Whether an item would stay where it is held if the hand let go. Zones without a list of names, such as a syringe's, check the item.
local function is_at_its_place(item)
    for _, zone in ipairs(engine.FindComponents(Hestan.SnapZone)) do
        local is_near = zone.ClosestGrabbable == item and not zone.HeldItem
            and (item.object.position - zone.object.position).length < zone.MinSnapZoneDistance
        if is_near and (#zone.OnlyAllowNames > 0 or zone.CheckCanSnap(item)) then return true end
    end
    return false
end

function grip:explain_hold(side, hand, seconds)
    if hand.HoldingItem then
        self:close()
        self.held_for[side] = (self.held_for[side] or 0) + seconds
        self.is_hold_known = self.held_for[side] > HOLD
    elseif self.held_for[side] or self:is_confused(side, hand) then
        self.held_for[side] = nil
        self:show(hand.object.position, "Press and hold the button at your middle finger")
    end
end
function grip:explain_release(side, hand, seconds)
    local item = hand.HoldingItem and hand.HeldGrabbable
    if item and is_at_its_place(item) then
        self.waited[side] = (self.waited[side] or 0) + seconds
        if self.waited[side] < WAIT then return end
        self:show(hand.object.position, "Let go to put it there")
        self.waited[side] = WAIT - READING
    elseif self.waited[side] then
        self.waited[side], self.is_release_known = nil, not item
        self:close()
    end
end
function grip:explain_use(side, hand)
    local input, item = Hestan.InputBridge.Instance, hand.HoldingItem and hand.HeldGrabbable
    if not item or not uses.can_use(item) then return end
    if input[side .. "TriggerDown"] then
        self.is_use_known = true
        self:close()
    elseif input[THUMB[side][1]] or input[THUMB[side][2]] then
        self:show(hand.object.position, "Press the button at your index finger to use it")
    end
end

function grip:update(seconds)
    if not headset.is_on() or pause:covers_room() then return self:close() end
    for _, side in ipairs(hands.sides) do
        local hand = hands[side]
        if not self.is_hold_known then self:explain_hold(side, hand, seconds) end
        if not self.is_release_known then self:explain_release(side, hand, seconds) end
        if not self.is_use_known then self:explain_use(side, hand) end
    end
end

function grip:show(place, text)
    self:close()
    local eye = engine.Camera.main.object
    self.card = engine.Instantiate("ui/task")
    self.card.position = place + engine.Vector3(0, ABOVE, 0)
    local line = self.card.position - eye.position
    self.card.rotation = engine.Quaternion.LookRotation(line, eye.up) -- level in the view of a player who looks down
    self.card.localScale = self.card.localScale * (SIZE * line.length)
    self.card:Find("Text"):GetComponent("engine.Label").text = text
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
