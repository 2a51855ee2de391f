-- Without a headset, a hand that closes takes the item or the patient's limb under the dot, or presses the button there.
local aim = require "gameplay.screen.aim"
local buttons = require "gameplay.screen.buttons"
local dot = require "gameplay.screen.dot"
local hands = require "gameplay.hands"
local headset = require "gameplay.headset"
local lying = require "gameplay.screen.lying"
local release = require "gameplay.screen.release"
local take = { waiting = {}, is_paused = false }

function take:begin()
    dot:show()
    self.target = engine.Create("Target") -- the raycast of `centre` goes through this object
    self.target.survivesScenes = true
    self.centre = dot.mark:GetComponent("Palmvane.Interaction.CenterRaycastInteraction")
    self.centre.referenceRectTransform = self.target:AddComponent("engine.Rectangle")
    self.centre.OnCheckRaycast:add(function(hits) -- reports the selected item as hit, so that it comes to the hand
        local thing = aim.on.thing
        self.centre.lastHasHit = engine.IsAlive(thing)
        if not self.centre.lastHasHit then return end
        local hit = hits[1]
        hit.collider = thing:GetComponentInChildren("engine.Collider")
        self.centre.LastHit = hit
    end)
    self.on_inputs = self.on_inputs or function() self:delay_grips() end
    Hestan.InputBridge.OnInputsUpdated:add(self.on_inputs)
end
function take:dispose()
    if dot.is_used then Hestan.InputBridge.OnInputsUpdated:remove(self.on_inputs) end
    dot:hide()
    if engine.IsAlive(self.target) then GameUtility.Destroy(self.target) end
    self.waiting, release.held, aim.on = {}, {}, {}
end

local function needs_trigger(hand, item) return hand:GetGrabButton(item) == Hestan.GrabButton.Trigger end
-- Players without a headset hold all items with the same button, also those that need a controller's trigger.
local function hold_with_trigger(side)
    local input, hand = Hestan.InputBridge.Instance, hands[side]
    local item = hand.HeldGrabbable or hand.RemoteGrabbingGrabbable
    if not item or not needs_trigger(hand, item) then return end
    input[side .. "Trigger"] = math.max(input[side .. "Trigger"], input[side .. "Grip"])
    input[side .. "TriggerDown"] = input[side .. "TriggerDown"] or input[side .. "GripDown"] -- releases a toggled item
end
-- Hands are updated before the dot, so a closing hand would take what was under the dot in the previous frame: in slow frames, an
-- item next to the clicked one. The hand therefore waits until the dot has been updated.
function take:delay_grips()
    for _, side in ipairs(hands.sides) do hold_with_trigger(side) end
    if self.is_paused then return end
    for _, side in ipairs(hands.sides) do
        local hand = hands[side]
        if Hestan.InputBridge.Instance[side .. "GripDown"] and hand.FreshGrip and not hand.HoldingItem then
            hand.FreshGrip = false
            table.insert(self.waiting, hand)
        end
    end
end
-- Whether the hand must not take an item: a script has limited the hand to others, or the item is only for tools such as tweezers.
local function refuses(hand, item)
    local is_excluded = item.ExcludeGrabberLayer & 1 << hand.object.layer ~= 0
    return is_excluded or hand._onlyGrabSpecificItems and item.object.tag ~= hand._specificItemTag
end
function take:resume_grips()
    local item, waiting = aim.on.thing and aim.on.thing:GetComponent(Hestan.Grabbable), self.waiting
    self.waiting = {} -- first, otherwise an error would return in each frame
    for _, hand in ipairs(waiting) do
        local reach = hand.GrabsInTrigger
        reach.ClosestRemoteGrabbable = item -- otherwise it is updated only every second frame
        local is_refused = item and refuses(hand, item)
        hand.FreshGrip = aim.on.button == nil and not is_refused
        -- The hand in front of the camera may touch something else, such as a patient. It still takes the item under the dot.
        if item and not is_refused and (reach.ClosestGrabbable ~= item or needs_trigger(hand, item)) then
            hand:RemoteGrabGrabbable(item)
            -- Tracked now, because after a quick click the hand opens before the next update.
            if hand.RemoteGrabbingGrabbable == item then release:track(item, "flying") end
        end
    end
end

local LOW, STEEP = 0.95, -0.75 -- metres from the eyes down to a lap; slope of the line of sight to a patient who lies on the floor
local THICK = 0.05 -- metres: thickness of a hand
-- Takes the patient's limb under the dot, without having to touch it first.
local function hold_limb(side)
    local hand, limb, skin = hands[side], aim.on.limb:GetComponent(LimbGrabbableCondition), aim.on.at
    limb[side .. "HitPointPosition"] = skin
    limb[side .. "HitPointNormal"] = (dot.eye - skin).normalized
    -- A patient who stands close may have pushed the hand away. After the grip, the returning hand would turn the patient, so move
    -- it back first.
    local palm, place = hand.handPhysics, hand.handPhysics.AttachTo
    palm.object.position, palm.object.rotation = place.position, place.rotation
    palm:IgnoreGrabbableCollisions(limb.grabbable, true) -- until the grip itself makes them ignore each other
    app.timers:after(0.2, function()
        if engine.IsAlive(limb) and engine.IsAlive(palm) then palm:IgnoreGrabbableCollisions(limb.grabbable, false) end
    end)
    hand:GrabGrabbable(limb.grabbable)
    if not hand.HoldingItem then return end
    local grip = limb.object:GetComponent(RigidGrab)
    if grip then grip.canBePulledOff = not aim.is_firm(limb.object) end
    local view, roll, glove = engine.Camera.main.object.eulerAngles, side == "Right" and 60 or -60, hand.HandsGraphics
    if dot.eye.y - skin.y > LOW or dot.ahead.y < STEEP then
        glove.eulerAngles = engine.Vector3(10, view.y, roll) -- the hand lies on the limb from above
    else
        glove.eulerAngles = engine.Vector3(-60, view.y, roll) -- fingers up, otherwise only the sleeve is visible
        glove.position = glove.position - dot.ahead * THICK
    end
end

function take:enter() lying.forget() end -- the remembered positions belong to the previous room
function take:update()
    if dot.is_used and headset.is_on() then
        release:put_back()
        self:dispose()
    elseif not dot.is_used and not headset.is_on() then
        self:begin()
    end
    if not dot.is_used or self.is_paused then return end
    dot:follow_pointer()
    local is_over_place = release:update()
    local on = aim:look(is_over_place)
    self.centre.enabled = on.thing ~= nil -- saves a raycast per frame
    if on.thing then
        self.target.position = on.at
        local item = on.thing:GetComponent(Hestan.Grabbable)
        if not release.held[item] then lying.remember(item, on.at) end
    end
    self:resume_grips()
    local input, side = Hestan.InputBridge.Instance, hands:closing()
    if on.button and (input.RightGripDown or input.LeftGripDown) then buttons:press(on.button) end
    if on.limb and side then hold_limb(side) end
    dot.ring:SetActive(self.centre.LastHitObject ~= nil or is_over_place or (on.button or on.limb or on.handle) ~= nil)
end

-- Hands take nothing while the pause menu is open.
function take:pause()
    self.is_paused, aim.on = true, {}
    if not dot.is_used then return end
    dot.mark:SetActive(false)
    dot.ring:SetActive(false) -- a game controller shows the mark in menus
end
function take:resume()
    self.is_paused = false
    release:put_back()
    if dot.is_used then dot.mark:SetActive(true) end
end

return take
