-- Without a headset the middle of the screen is what the player points at. A thing there comes to the hand that grips, that
-- hand takes a limb of the patient, and an oximeter that is let go over a finger of the patient goes onto it.
local aim = { parts_of_limbs = setmetatable({}, { __mode = "k" }) }

local REACH = 2 -- metres from the eyes
local NEAR = 5  -- degrees beside a thing that still mean it

function aim:begin()
    self.mark = engine.Instantiate("ui/aim")
    self.ring = self.mark:Find("Ring")
    self.centre = self.mark:GetComponent("Palmvane.Interaction.CenterRaycastInteraction")
    self.centre.OnCheckRaycast:add(function(hits)
        local thing, off, far = self:nearest(PropItem, function(item)
            local grabbable = item.object:GetComponent("Hestan.Grabbable")
            return grabbable and grabbable.enabled and not grabbable.BeingHeld
        end)
        local limb, limb_off, limb_far = self:nearest(LimbGrabbableCondition, function(one)
            return one.CouldBeingHeldByHand and one.grabbable and one.grabbable.bGrabbable and not one.grabbable.BeingHeld
        end)
        local is_limb_nearer = limb and (limb_off < off or (limb_off == off and limb_far < far))
        if is_limb_nearer then thing = nil end
        self.limb = is_limb_nearer and limb or nil
        self.centre.lastHasHit = thing ~= nil
        if not thing then return end
        local hit = hits[1]
        hit.collider = thing:GetComponentInChildren("engine.Collider")
        self.centre.LastHit = hit
    end)
end

-- The object with such a component that the player looks at, if any, and how it was measured. Right under the dot the nearest
-- one counts.
function aim:nearest(kind, suits)
    local eye, found, least, nearest = engine.Camera.main.object.position, nil, NEAR, REACH
    for _, one in ipairs(engine.FindComponents(kind)) do
        local off, far = self:measure(one.object, eye)
        local is_better = off < least or (off == least and far < nearest)
        if is_better and far < REACH and (not suits or suits(one)) then found, least, nearest = one.object, off, far end
    end
    return found, least, nearest
end

-- By how many degrees the dot misses a thing, whichever part of it, how far away that is, and where.
function aim:measure(thing, eye)
    local ahead, least, far, there = self.centre.lastRayDirection, 180, REACH, nil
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

-- A hand that hangs on the view hardly meets a push button: the one under the dot is pushed for it.
function aim:push()
    local input = Hestan.InputBridge.Instance
    if self.finger or not (input.RightGripDown or input.LeftGripDown) then return end
    local eye = engine.Camera.main.object.position
    for _, button in ipairs(engine.FindComponents(Hestan.Button)) do
        local off, far = self:measure(button.object, eye)
        if off == 0 and far < REACH then
            self.finger = engine.Create("Finger")
            self.finger.position = button.object.position
            self.finger:AddComponent("Hestan.UITrigger")
            self.finger:AddComponent("engine.SphereCollider").radius = 0.015
            return app.timers:after(0.3, function()
                GameUtility.Destroy(self.finger)
                self.finger = nil
            end)
        end
    end
end

-- Who looks at a limb of the patient takes it, without having to lay the hand on it first.
function aim:hold()
    local input = Hestan.InputBridge.Instance
    for _, hand in ipairs(engine.FindComponents(Hestan.Grabber)) do
        local side = hand.HandSide == Hestan.ControllerHand.Right and "Right" or "Left"
        local is_free = not hand.IsProp and not hand.HoldingItem and not hand.RemoteGrabbingItem
        if is_free and hand.HandSide ~= Hestan.ControllerHand.None and input[side .. "GripDown"] then
            local limb, eye = self.limb:GetComponent(LimbGrabbableCondition), engine.Camera.main.object.position
            local _, _, skin = self:measure(self.limb, eye)
            limb[side .. "HitPointPosition"] = skin
            limb[side .. "HitPointNormal"] = (eye - skin).normalized
            hand:GrabGrabbable(limb.grabbable)
            local yaw, roll = engine.Camera.main.object.eulerAngles.y, side == "Right" and 60 or -60
            if hand.HoldingItem then hand.HandsGraphics.eulerAngles = engine.Vector3(10, yaw, roll) end -- laid on it from above
            return
        end
    end
end

function aim:update()
    local is_wanted = engine.FindComponent(Hestan.HestanPlayerController).ElevateCameraIfNoHMDPresent
    if is_wanted ~= (self.mark ~= nil) then -- a headset may be taken off and put on at any time
        if is_wanted then self:begin() else self:dispose() end
    end
    if not self.mark then return end
    self:push()
    local oximeter = engine.FindComponent(OximeterController)
    local held = oximeter and not oximeter.IsAttachFinger and oximeter.object:GetComponent("Hestan.Grabbable").BeingHeld
    local finger = (held or self.held) and self:nearest(OximeterDetectPoint)
    if self.held and not held and finger and not oximeter.IsAttachFinger then
        oximeter:OnPutOnPhone(finger:GetComponent("Hestan.SnapZone"))
    end
    self.held = held
    local is_over_finger = held and finger
    if engine.IsAlive(self.limb) and not self.finger then self:hold() end
    self.ring:SetActive(self.centre.LastHitObject ~= nil or not not (is_over_finger or self.limb))
    self.limb = nil -- until the next look
end

function aim:dispose()
    if engine.IsAlive(self.mark) then GameUtility.Destroy(self.mark) end
    self.mark, self.held, self.limb = nil, nil, nil
end

return aim
