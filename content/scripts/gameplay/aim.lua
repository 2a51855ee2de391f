-- Without a headset the middle of the screen is what the player points at. A thing there comes to the hand that grips, that
-- hand takes a limb of the patient, and what is let go over its place on a patient goes there: an oximeter onto a finger.
local aim = { parts_of_limbs = setmetatable({}, { __mode = "k" }), held = {}, on = {} }

local REACH = 2 -- metres from the eyes
local NEAR = 5  -- degrees beside a thing that still mean it

function aim:begin()
    self.mark = engine.Instantiate("ui/aim")
    self.ring = self.mark:Find("Ring")
    self.centre = self.mark:GetComponent("Palmvane.Interaction.CenterRaycastInteraction")
    self.centre.OnCheckRaycast:add(function(hits) -- what it hits comes to the hand
        local thing = self.on.thing
        self.centre.lastHasHit = engine.IsAlive(thing)
        if not self.centre.lastHasHit then return end
        local hit = hits[1]
        hit.collider = thing:GetComponentInChildren("engine.Collider")
        self.centre.LastHit = hit
    end)
end

local function comes(item)
    local grabbable = item.object:GetComponent("Hestan.Grabbable")
    return grabbable and grabbable.enabled and not grabbable.BeingHeld
end
local function can_be_led(limb)
    return limb.CouldBeingHeldByHand and limb.grabbable and limb.grabbable.bGrabbable and not limb.grabbable.BeingHeld
end
local function stays(one)
    local tool = one.OtherGrabbableMustBeGrabbed
    return one.enabled and one.bGrabbable and not one.BeingHeld and (not tool or tool.BeingHeld)
        and not one.object:GetComponent(PropItem) and not one.object:GetComponent(Hestan.SnapZone)
        and not one.object:GetComponentInParent(LimbGrabbableCondition)
end

-- Once a frame, for all who want to know what the dot is on, `aim.on` has one of these at most: the `button`, as the function
-- that pushes it; the `thing` that would come to the hand; the patient's `limb`; the `handle` of what stays where it is.
function aim:look(is_over_place)
    local button = self:find_button()
    if button then return { button = button } end -- what lies beside it stays there
    local thing, off, far = self:nearest(PropItem, comes)
    local limb, limb_off, limb_far = self:nearest(LimbGrabbableCondition, can_be_led)
    if limb and (limb_off < off or (limb_off == off and limb_far < far)) then return { limb = limb } end
    if thing or is_over_place then return { thing = thing } end
    return { handle = self:nearest(Hestan.Grabbable, stays) }
end

-- Where the line of sight meets something on these layers, or ends. It begins so many metres ahead, if the hand is in its way.
function aim:point(range, layers, ahead)
    local from = self.eye + self.ahead * (ahead or 0)
    local hit = engine.Space.Ray(from, self.ahead, range, layers, engine.Triggers.Ignore)
    return hit and hit.collider and hit.point or self.eye + self.ahead * range
end

-- The object with such a component that the player looks at, if any, and how it was measured. Right under the dot the nearest
-- one counts.
function aim:nearest(kind, suits)
    local found, least, nearest = nil, NEAR, REACH
    for _, one in ipairs(engine.FindComponents(kind)) do
        if not suits or suits(one) then -- first, as measuring takes longer
            local off, far = self:measure(one.object)
            local is_better = off < least or (off == least and far < nearest)
            if is_better and far < REACH then found, least, nearest = one.object, off, far end
        end
    end
    return found, least, nearest
end

-- By how many degrees the dot misses a thing, whichever part of it, how far away that is, and where.
function aim:measure(thing)
    local eye, ahead, least, far, there = self.eye, self.ahead, 180, REACH, nil
    local function try(point)
        local way = point - eye
        local off = engine.Vector3.Angle(way, ahead)
        if off < 1 then off = 0 end -- right under it
        if off < least or (off == least and way.length < far) then least, far, there = off, way.length, point end
    end
    try(thing.position)
    for _, collider in ipairs(self:parts(thing)) do
        if engine.IsAlive(collider) and not collider.isTrigger then
            local point = collider.object.position
            for _ = 1, 4 do -- from the thing to the line of sight and back comes nearer each time
                point = collider:ClosestPoint(eye + ahead * engine.Vector3.Dot(point - eye, ahead))
            end
            try(point)
        end
    end
    return least, far, there
end

-- A hand is no part of the arm that it hangs on.
function aim:parts(thing)
    if self.parts_of_limbs[thing] then return self.parts_of_limbs[thing] end
    local limb, colliders = thing:GetComponent(LimbGrabbableCondition), thing:GetComponentsInChildren("engine.Collider")
    if not limb then return colliders end
    local own = {}
    for _, collider in ipairs(colliders) do
        if collider.object:GetComponentInParent(LimbGrabbableCondition) == limb then own[#own + 1] = collider end
    end
    self.parts_of_limbs[thing] = own
    return own
end

-- A hand that hangs on the view hardly meets what wants a push: the one under the dot is pushed for it.
local PUSHES = {
    { Hestan.Button, function(button)
        local finger = engine.Create("Finger")
        finger.position = button.object.position
        finger:AddComponent("Hestan.UITrigger")
        finger:AddComponent("engine.SphereCollider").radius = 0.015
        app.timers:after(0.3, function() GameUtility.Destroy(finger) end)
        return finger
    end },
    { PressableButton, function(button) if button:CanPress() then button:TriggerPressByUI(1) end end },
    { FeedbackFaceClick, function(face) face.feedbackManager:OnSmileFaceClick(face) end },
    { FeedbackClick, function(button)
        if button.confirm then button.feedbackManager:OnConfirmClick() else button.feedbackManager:OnRedirect() end
    end },
}
-- The one right under the dot, as the function that pushes it.
function aim:find_button()
    for _, way in ipairs(PUSHES) do
        for _, button in ipairs(engine.FindComponents(way[1])) do
            local off, far = self:measure(button.object)
            if off == 0 and far < REACH then return function() return way[2](button) end end
        end
    end
end
function aim:push()
    local input = Hestan.InputBridge.Instance
    if engine.IsAlive(self.finger) or not (input.RightGripDown or input.LeftGripDown) then return end
    self.finger = self.on.button()
end

-- Who looks at a limb of the patient takes it, without having to lay the hand on it first.
function aim:hold()
    local input = Hestan.InputBridge.Instance
    for _, hand in ipairs(engine.FindComponents(Hestan.Grabber)) do
        local side = hand.HandSide == Hestan.ControllerHand.Right and "Right" or "Left"
        local is_free = not hand.IsProp and not hand.HoldingItem and not hand.RemoteGrabbingItem
        if is_free and hand.HandSide ~= Hestan.ControllerHand.None and input[side .. "GripDown"] then
            local limb = self.on.limb:GetComponent(LimbGrabbableCondition)
            local _, _, skin = self:measure(self.on.limb)
            limb[side .. "HitPointPosition"] = skin
            limb[side .. "HitPointNormal"] = (self.eye - skin).normalized
            hand:GrabGrabbable(limb.grabbable)
            local yaw, roll = engine.Camera.main.object.eulerAngles.y, side == "Right" and 60 or -60
            if hand.HoldingItem then hand.HandsGraphics.eulerAngles = engine.Vector3(10, yaw, roll) end -- laid on it from above
            return
        end
    end
end

-- The free place on a patient under the dot that takes such a thing.
function aim:place_for(item)
    return self:nearest(Hestan.SnapZone, function(zone)
        if zone.HeldItem or not zone.object:GetComponentInParent(ExtensionsBehaviourTree) then return false end
        for _, name in ipairs(zone.OnlyAllowNames) do
            if name == item.object.name then return true end
        end
        return false
    end)
end
-- Whether a hand holds something over its place.
function aim:put_on()
    local held, is_over = {}, false
    for _, hand in ipairs(engine.FindComponents(Hestan.Grabber)) do
        local item = not hand.IsProp and hand.HeldGrabbable
        if item and not item.attachToGrabbable then held[item], is_over = true, is_over or self:place_for(item) ~= nil end
    end
    for item in pairs(self.held) do
        local place = engine.IsAlive(item) and not item.BeingHeld and not item.attachToGrabbable and self:place_for(item)
        local oximeter = place and item.object:GetComponent(OximeterController)
        if oximeter then
            oximeter:OnPutOnPhone(place:GetComponent("Hestan.SnapZone"))
        elseif place then
            place:GetComponent("Hestan.SnapZone"):GrabGrabbable(item, true)
        end
    end
    self.held = held
    return is_over
end

function aim:update()
    if self.is_paused then return end
    local player = engine.FindComponent(Hestan.HestanPlayerController)
    local is_wanted = not player or player.ElevateCameraIfNoHMDPresent -- a headset comes and goes
    if is_wanted ~= (self.mark ~= nil) then
        if is_wanted then self:begin() else self:dispose() end
    end
    if not self.mark then return end
    local eye = engine.Camera.main.object
    self.eye, self.ahead = eye.position, eye.forward
    local is_over_place = self:put_on()
    self.on = self:look(is_over_place)
    if self.on.button then self:push() elseif self.on.limb then self:hold() end
    local on = self.on
    self.ring:SetActive(self.centre.LastHitObject ~= nil or is_over_place or (on.button or on.limb or on.handle) ~= nil)
end

-- Behind the menu nobody grips.
function aim:pause()
    self.is_paused, self.on = true, {}
    if self.mark then self.mark:SetActive(false) end
end
function aim:resume()
    self.is_paused = false
    if self.mark then self.mark:SetActive(true) end
end

function aim:dispose()
    if engine.IsAlive(self.mark) then GameUtility.Destroy(self.mark) end
    self.mark, self.held, self.on = nil, {}, {}
end

return aim
