-- Without a headset the player points with a dot, which is at the mouse pointer or in the middle of the screen. A hand that grips
-- takes the item or the patient's limb under the dot. An item that is released over a place for it goes there, such as an
-- oximeter onto a finger.
local headset = require "gameplay.headset"
local lying = require "gameplay.screen.lying"
local SOLID = require("gameplay.layers").SOLID
local LIMBS = require("gameplay.layers").LIMBS
local aim = {
    owners = setmetatable({}, { __mode = "k" }), sides = { "Right", "Left" }, hands = {}, usual = {}, waiting = {}, held = {}, on = {}, points = true,
    last_away = setmetatable({}, { __mode = "k" }), -- item -> time when it was last attached to a patient, or held by a hand that moves by itself
}

local REACH = 2 -- metres from the eyes to limbs, handles and buttons
-- Metres from the eyes to items and snap zones. From the player's first position in the clinic, the patient's arm is 2.02 m away, and an
-- item at the patient's feet 2.3 m. Items are never put farther away, because the player couldn't take them again.
local FAR = 2.5
aim.REACH, aim.FAR = REACH, FAR
local NEAR = 5  -- degrees between the dot and an item within which the dot selects it
local SLIM = 3  -- degrees between the dot and a patient's hand within which the hand wins over the knee that it rests on
local WORN = 1.5 -- degrees between the dot and a worn item, such as a mask, within which empty hands take it and not the head
local INSIDE = 0.05 -- metres behind the face at which a tongue under the dot wins over the head
aim.RIM = 0.17      -- metres from the middle of a steering wheel to its rim
local INWARDS = 0.1 -- factor for the angle between the rim and a dot inside it, so that the dot selects the nearest part of the rim
local RUNGS = 0.16 -- metres between the dot and a rung within which the dot selects it: a bit more than half the gap between two rungs
local SUNK = 0.03 -- metres that an item may sink into the surface below it
local SPREAD = FAR * math.tan(math.rad(NEAR))
local SIDES = { [Hestan.ControllerHand.Left] = "Left", [Hestan.ControllerHand.Right] = "Right" }

function aim:begin()
    self.mark = engine.Instantiate("ui/aim")
    self.ring = self.mark:Find("Ring")
    self.parts = { self.ring:GetComponent("engine.Rectangle"), self.mark:Find("Dot"):GetComponent("engine.Rectangle") }
    self.centre = self.mark:GetComponent("Palmvane.Interaction.CenterRaycastInteraction")
    self.target = engine.Create("Target") -- the raycast of `centre` goes through this object
    self.target.survivesScenes = true
    self.centre.referenceRectTransform = self.target:AddComponent("engine.Rectangle")
    self.centre.OnCheckRaycast:add(function(hits) -- reports the selected item as hit, so that it comes to the hand
        local thing = self.on.thing
        self.centre.lastHasHit = engine.IsAlive(thing)
        if not self.centre.lastHasHit then return end
        local hit = hits[1]
        hit.collider = thing:GetComponentInChildren("engine.Collider")
        self.centre.LastHit = hit
    end)
    self.hands = {} -- the player's hands by side
    for _, hand in ipairs(engine.FindComponents(Hestan.Grabber)) do
        local side = not hand.IsProp and SIDES[hand.HandSide]
        if side then self.hands[side] = hand end
    end
    self.on_inputs = self.on_inputs or function() self:delay_grips() end
    Hestan.InputBridge.OnInputsUpdated:add(self.on_inputs)
end

-- Hands are updated before the dot, so a closing hand would take what was under the dot in the previous frame: in slow frames, an
-- item next to the clicked one. The hand therefore waits until the dot has been updated.
function aim:delay_grips()
    if self.is_paused then return end
    local input = Hestan.InputBridge.Instance
    for _, side in ipairs(self.sides) do
        local hand = self.hands[side]
        if hand and input[side .. "GripDown"] and hand.FreshGrip then
            hand.FreshGrip = false
            table.insert(self.waiting, hand)
        end
    end
end
function aim:resume_grips()
    local item, waiting = self.on.thing and self.on.thing:GetComponent(Hestan.Grabbable), self.waiting
    self.waiting = {} -- first, otherwise an error would return in each frame
    for _, hand in ipairs(waiting) do
        local reach = hand.GrabsInTrigger
        reach.ClosestRemoteGrabbable = item -- otherwise it is updated only every second frame
        hand.FreshGrip = self.on.button == nil
        -- The hand in front of the camera may touch something else, such as a patient. It still takes the item under the dot.
        if item and reach.ClosestGrabbable ~= item then
            hand:RemoteGrabGrabbable(item)
            -- Tracked now, because after a quick click the hand opens before the next update.
            if hand.RemoteGrabbingGrabbable == item then self:track(item, "flying") end
        end
    end
end

-- The dot follows the mouse pointer. It starts in the middle of the screen, and returns there when the view turns, until the
-- pointer moves again. On a phone it stays in the middle, and `points` is false, because the pointer is a finger on its way to a
-- button.
local TURNED = 2 -- degrees per second, above which the view counts as turning
-- Seconds after a turn. The pointer then jumps to the middle of the screen or back to its old position, so the dot only moves after
-- that time.
local RESTING = 0.15
local SLIP = 20 -- pixels from these positions: the player has already moved the mouse during that time
function aim:follow_pointer(camera)
    self.pointer = self.pointer or engine.Load("input/pointer", engine.InputAction)
    self.looking = self.looking or engine.Load("input/look", engine.InputAction)
    local place, ahead, rest = self.pointer:ReadValue2D(), camera.object.forward, self.rest or 0
    if self.looking:IsPressed() then
        if rest < RESTING then self.turned_from = self.pointed or place end
        self.place, self.turned_to, rest = nil, place, RESTING
    elseif rest > 0 then
        rest = rest - engine.Time.unscaledFrameTime
        local has_moved = true
        for _, jump in ipairs({ self.turned_from, self.turned_to, self:dot() }) do
            has_moved = has_moved and (place - jump).length > SLIP
        end
        if rest <= 0 and self.points and has_moved then self.place = place end
    elseif self.points and self.pointed and (place - self.pointed).length > 0 then
        self.place = place
    elseif self.before and math.deg((ahead - self.before).length) > TURNED * engine.Time.unscaledFrameTime then
        self.place = nil
    end
    self.pointed, self.before, self.rest = place, ahead, rest

    self:show_dot()
    local dot = self:dot()
    return camera:ScreenPointToRay(engine.Vector3(dot.x, dot.y, 0)).direction
end
-- Returns the dot's position on the screen in pixels.
function aim:dot()
    local screen = engine.Camera.main.pixelRect
    return self.place or engine.Vector2(screen.width / 2, screen.height / 2)
end
function aim:show_dot()
    local screen, dot = engine.Camera.main.pixelRect, self:dot()
    local anchor = engine.Vector2(dot.x / screen.width, dot.y / screen.height)
    for _, part in ipairs(self.parts) do part.anchorMin, part.anchorMax = anchor, anchor end
end
-- Moves the dot by an offset in pixels, until the view turns again.
function aim:move_dot(offset)
    local screen, place = engine.Camera.main.pixelRect, self:dot() + offset
    self.place = engine.Vector2(math.max(0, math.min(place.x, screen.width)), math.max(0, math.min(place.y, screen.height)))
    self:show_dot()
end

-- Whether an item can come to the hand, also from a snap zone. Items that hang on a joint or float in the air stay.
function aim.is_loose(one)
    if one.object:GetComponent(PropItem) then return true end
    local body = one.object:GetComponent(engine.Body)
    if not body or one.GrabPhysics == Hestan.GrabPhysics.None or one.object:GetComponent(engine.Joint) then return false end
    return not body.isKinematic or one.attachToGrabbable ~= nil or one.object:GetComponentInParent(Hestan.SnapZone) ~= nil
end
-- Whether the item is stuck in a patient, so that only tweezers can take it out.
function aim.is_stuck(item)
    local pullable, shape = item.object:GetComponent("TweezerPullableController"), item.object:GetComponent("ShapeChangeController")
    return pullable and not pullable.IsPulledOut or shape and not shape.alreadyDestroyed
end
-- Returns how a hand can use a grabbable now: "limb", "thing" (it comes to the hand) or "handle" (the hand goes to it). Otherwise
-- the result is false or nil.
local function use_of(one)
    if not one.enabled or one.BeingHeld or aim.is_stuck(one) then return end
    local limb = one.object:GetComponent(LimbGrabbableCondition)
    if limb then return limb.CouldBeingHeldByHand and one.bGrabbable and "limb" end
    if aim.is_loose(one) then return "thing" end
    local tool, zone = one.OtherGrabbableMustBeGrabbed, one.object:GetComponent(Hestan.SnapZone)
    return one.bGrabbable and (not tool or tool.BeingHeld) and (not zone or zone.HeldItem) and "handle"
end

-- Classes of buttons, and how to press them. The hands in front of the camera hardly reach a button, so the button under the
-- dot is pressed directly.
local PUSHES = {
    { Hestan.Button, function(button)
        local finger = engine.Create("Finger")
        finger.position = button.object.position
        for _, region in ipairs(button.object:GetComponents(engine.Collider)) do -- a large button's region is above its object
            if region.isTrigger then finger.position = region:ClosestPoint(finger.position) end
        end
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
    { SleepyBubble, function(bubble) engine.FindComponent(Hestan.InteractionFinger):RunLuaOnHitSleepyBubble(bubble.object) end },
}

-- False after an item was attached to another one or taken off, which makes the cached owners invalid.
local function are_where_they_were(owners)
    for i, one in ipairs(owners) do
        if not engine.IsAlive(one) or one.object.parent ~= owners.parents[i] then return false end
    end
    return true
end
-- Returns the list of grabbables that a collider belongs to, the innermost first, because an item can be attached to another item.
-- If the collider belongs to a button, the list's field `push` presses it. The field `stethoscope` is the controller of the
-- stethoscope that the collider belongs to, or nil. For most colliders the list is empty.
function aim:owners_of(collider)
    local owners = self.owners[collider]
    if owners and are_where_they_were(owners) then return owners end
    owners = { parents = {}, stethoscope = collider.object:GetComponentInParent(StethoscopeController) }
    for _, entry in ipairs(PUSHES) do
        local button = collider.object:GetComponentInParent(entry[1])
        if button then owners.push = function() return entry[2](button) end end
    end
    local one = collider.object:GetComponentInParent(Hestan.Grabbable)
    if one and collider.isTrigger and one.object ~= collider.object then one = nil end -- the trigger only detects objects nearby
    while one do
        local is_limb, parent = one.object:GetComponent(LimbGrabbableCondition), one.object.parent
        owners[#owners + 1] = one
        owners.parents[#owners] = parent
        one = not is_limb and parent and parent:GetComponentInParent(Hestan.Grabbable) or nil -- a patient's hand doesn't count as part of the arm
    end
    self.owners[collider] = owners
    return owners
end

local function first_use(owners)
    if owners.push then return "button", owners.push end
    for _, one in ipairs(owners) do
        local use = use_of(one)
        if use then return use, one.object end
    end
end

local function is_in_hand(owners)
    for _, one in ipairs(owners) do
        if one.BeingHeld and aim.is_loose(one) then return true end
    end
    return false
end
-- Whether the collider belongs to a stethoscope that a hand holds by one end. Its tube and other end swing freely.
local function hangs_from_hand(owners)
    local whole = owners.stethoscope
    return whole and (whole.ropeStartGrabbable.BeingHeld or whole.ropeEndGrabbable.BeingHeld)
end
-- Returns the owners of the first collider exactly under the dot, or in the direction `ahead`, and the hit. The player's hands and
-- the items in them are ignored. The third result is the first hit behind everything that hangs from a hand.
function aim:under_dot(ahead, range)
    local first_owners, first_hit
    local hits = engine.Space.RayAll(self.eye, ahead or self.ahead, range or FAR, SOLID, engine.Triggers.Ignore)
    for _, hit in ipairs(hits) do -- nearest first
        local owners = self:owners_of(hit.collider)
        if not is_in_hand(owners) and not self:is_own(hit.collider) then
            first_owners, first_hit = first_owners or owners, first_hit or hit
            if not hangs_from_hand(owners) then return first_owners, first_hit, hit end
        end
    end
    return first_owners, first_hit
end
-- Whether a collider belongs to one of the player's hands, which may be in front of the target.
function aim:is_own(collider)
    for _, hand in pairs(self.hands) do
        local glove = hand.handPhysics
        if glove and collider.body and collider.body.object == glove.object then return true end
    end
    return false
end
-- Whether furniture or a pane of glass hides a place. Buttons, grabbables and the player's hands don't count, nor does anything
-- within `sunk` metres of the place; by default this is `SUNK`.
function aim:hides(place, sunk)
    local offset = place - self.eye
    for _, hit in ipairs(engine.Space.RayAll(self.eye, offset.normalized, offset.length - (sunk or SUNK), SOLID, engine.Triggers.Ignore)) do
        local owners = self:owners_of(hit.collider)
        if #owners == 0 and not owners.push and not self:is_own(hit.collider) then return true end
    end
    return false
end

-- Whether something hides all points where a hand holds a handle. Its middle may be inside a door.
function aim:hides_grips(handle)
    for _, point in ipairs(handle:GetComponent(Hestan.Grabbable).GrabPoints) do
        if not self:hides(point.position) then return false end
    end
    return true
end

-- Whether something hides an object that a hand could use, and also its part at `place`. Of a button, only `place` is known.
function aim:hides_target(use, object, place)
    if not self:hides(place) then return false end
    return use == "button" or (self:hides(object.position) and (use ~= "handle" or self:hides_grips(object)))
end

-- Whether the dot is inside the rim of a steering wheel, or within `radius` metres of its middle. Hub and spokes have no colliders.
function aim:is_inside_rim(handle, radius)
    local is_wheel = handle:GetComponent(Hestan.SteeringWheel)
    return is_wheel and engine.Vector3.Cross(handle.position - self.eye, self.ahead).length < (radius or aim.RIM)
end

-- Patients follow when their hand is pulled, and fall when a leg is pulled. Held by any other part, they would be dragged through
-- the air when the player walks off, so the hand slips off all parts except these.
local FIRM = { "Hand", "Forearm", "Thigh", "Calf", "Foot" }
local function is_firm(limb)
    for _, part in ipairs(FIRM) do
        if limb.name:find(part) then return true end
    end
    return false
end
function aim:has_empty_hands()
    for _, hand in pairs(self.hands) do
        if hand.HoldingItem then return false end
    end
    return true
end
-- Whether a patient wears the item, such as a mask.
local function is_worn(item)
    local wearer = item:GetComponent(Hestan.Grabbable).attachToGrabbable
    return wearer ~= nil and wearer.object:GetComponent(LimbGrabbableCondition) ~= nil
end

-- Finds what the dot is on, once per frame. The result, `aim.on`, has at most one of these: `button`, the function that presses
-- it; `thing`, an item that would come to the hand; `limb` of a patient; `handle` of an object that stays in its place. `at` is
-- the position. An object exactly under the dot wins, then the one nearest to it. While a held item is over a place for it
-- (`is_over_place`), handles are ignored. `aim.spot` is the point where the line of sight hits anything, and `aim.face` the surface
-- normal at this point. Both ignore what hangs from a hand, otherwise a swinging tube would draw a touching hand towards it.
-- `aim.skin` is the point of a patient exactly under the dot, even if it is too far away for a hand to hold, or nil.
function aim:look(is_over_place)
    local owners, hit, surface = self:under_dot()
    self.spot, self.face = surface and surface.point or self.eye + self.ahead * FAR, surface and surface.normal
    -- The object of each kind that is nearest to the dot, and its angle. Snivel sways with the head, away from a resting dot.
    local best, least = { any = {} }, { any = NEAR, button = NEAR, palm = SLIM, tongue = NEAR, snivel = SLIM }
    least.worn = self:has_empty_hands() and WORN or 0 -- an instrument works on the skin beside a mask
    self.skin = nil
    if owners then
        local use, owner = first_use(owners)
        if use == "limb" then self.skin, self.skin_limb = hit.point, owner end
        if use == "thing" then return { thing = owner, at = hit.point } end
        if (use == "limb" or (use == "handle" and not is_over_place)) and hit.distance < REACH then
            best.any, least.any = { [use] = owner, at = hit.point }, -1
        end
    end
    local inside, in_front = best.any.limb and hit.distance + INSIDE or 0, math.min(hit and hit.distance or REACH, REACH)
    for _, collider in ipairs(engine.Space.OverlapCapsule(self.eye, self.eye + self.ahead * FAR, SPREAD)) do
        local use, owner = first_use(self:owners_of(collider))
        if use and not (use == "handle" and is_over_place) then
            local angle, distance, place, exact_angle = self:miss(collider)
            local is_near = distance < (use == "thing" and FAR or REACH)
            if use == "handle" and self:is_inside_rim(owner) then exact_angle = exact_angle * INWARDS end
            if use == "handle" and owner:GetComponent(Hestan.Climbable) then
                exact_angle = math.min(exact_angle, NEAR * math.rad(exact_angle) * distance / RUNGS)
            end
            local function consider(kind, its_angle)
                if its_angle < least[kind] then best[kind], least[kind] = { [use] = owner, at = place }, its_angle end
            end
            if use == "button" and angle == 0 then
                if is_near then consider("button", exact_angle) end -- the card machine's buttons are less than a degree apart
            elseif is_near and exact_angle < least.any and not self:hides_target(use, owner, place) then
                consider("any", exact_angle)
            end
            if use == "limb" and is_near and owner.name:find("Hand") then consider("palm", angle) end
            if use == "thing" and is_near and exact_angle < least.worn and is_worn(owner) and not self:hides_target(use, owner, place) then
                consider("worn", exact_angle)
            end
            if use == "handle" and angle == 0 and distance < inside then consider("tongue", exact_angle) end
            if use == "handle" and distance < in_front and owner:GetComponentInParent("SnivelControll") then consider("snivel", exact_angle) end
        end
    end
    if best.any.button then best.any = {} end -- the dot misses this button, but it is nearer than any item
    local limb = best.any.limb
    local worn = limb and not is_firm(limb) and best.worn
    return best.button or best.snivel or limb and (best.tongue or best.palm or worn) or best.any -- an item next to a button isn't taken
end

-- On a phone, players with a full hand aim at another item, put the held one down there, and take the other one. This keeps the other
-- item selected until the dot moves; otherwise the hand would take the first one again, which now lies exactly under the dot.
local STILL = 1 -- degrees
function aim:keep_next(on)
    local thing = self.next and self.next.thing
    if not engine.IsAlive(thing) or engine.Vector3.Angle(self.next.ahead, self.ahead) > STILL then
        self.next = nil
    elseif on.thing and use_of(thing:GetComponent(Hestan.Grabbable)) == "thing" then
        local angle, distance, at = self:measure(thing)
        if angle < NEAR and distance < FAR then return { thing = thing, at = at } end
    end
    return on
end

-- Returns the angle between the dot and a point in degrees (0 below one degree, because thumbs wobble), the distance to the
-- point, the point, and the exact angle.
function aim:miss_point(point)
    local offset = point - self.eye
    local angle = engine.Vector3.Angle(offset, self.ahead)
    return angle < 1 and 0 or angle, offset.length, point, angle
end
function aim:miss(collider) return self:miss_point(self:nearest_point(collider, self.ahead)) end
-- Returns the point of a collider that is nearest to a line from the eyes in the direction `ahead`.
function aim:nearest_point(collider, ahead)
    local is_place = collider.isTrigger and not collider.object:GetComponent(SleepyBubble) -- other triggers are larger than what is visible
    return is_place and collider.object.position or collider:ClosestPointToRay(self.eye, ahead)
end
-- Returns the angle, distance and position of the part of an item that is nearest to the dot.
function aim:measure(thing)
    local least_angle, distance, place = self:miss_point(thing.position)
    for _, collider in ipairs(thing:GetComponentsInChildren(engine.Collider)) do
        if not collider.isTrigger then
            local angle, part_distance, point = self:miss(collider)
            if angle < least_angle or (angle == least_angle and part_distance < distance) then
                least_angle, distance, place = angle, part_distance, point
            end
        end
    end
    return least_angle, distance, place
end
-- Returns the object under or near the dot that has a component of the class `kind` for which `suits` returns true, or nil. Tools
-- use this to find their targets.
function aim:nearest(kind, suits)
    local found, least_angle, least_distance = nil, NEAR, FAR
    for _, one in ipairs(engine.FindComponents(kind)) do
        if suits(one) then -- checked first, because measuring takes longer
            local angle, distance = self:measure(one.object)
            if distance < FAR and (angle < least_angle or (angle == least_angle and distance < least_distance)) then
                found, least_angle, least_distance = one.object, angle, distance
            end
        end
    end
    return found
end

-- Returns the point where the line of sight hits something on these layers, or its end at `range`. It starts `ahead` metres from
-- the eyes, so that the hand isn't in the way.
function aim:point(range, layers, ahead)
    local from = self.eye + self.ahead * (ahead or 0)
    local hit = engine.Space.Ray(from, self.ahead, range, layers, engine.Triggers.Ignore)
    return hit and hit.collider and hit.point or self.eye + self.ahead * range
end

-- Moves a hand to a place in the view's coordinates, or back to its usual one.
function aim:move_hand(side, place)
    local emulator, control = engine.FindComponent(Hestan.VREmulator), side .. "ControllerPosition"
    self.usual[side] = self.usual[side] or emulator[control]
    emulator[control] = place or self.usual[side]
    if not place then self.usual[side] = nil end
end

function aim:push()
    local input = Hestan.InputBridge.Instance
    if engine.IsAlive(self.finger) or not (input.RightGripDown or input.LeftGripDown) then return end
    self.finger = self.on.button()
end
-- Returns what pushes the button at a place on the screen, or nil.
function aim:button_at(place)
    if not self.mark then return nil end
    local owners, hit = self:under_dot(engine.Camera.main:ScreenPointToRay(engine.Vector3(place.x, place.y, 0)).direction)
    return owners and hit.distance <= REACH and owners.push or nil
end
-- The same for the button nearest to this place, if it is within `reach` pixels and `is_free` returns true for its place on the screen.
function aim:button_beside(place, reach, is_free)
    if not self.mark then return nil end
    local camera, push = engine.Camera.main, nil
    local ahead = camera:ScreenPointToRay(engine.Vector3(place.x, place.y, 0)).direction
    for _, collider in ipairs(engine.Space.OverlapCapsule(self.eye, self.eye + ahead * REACH, SPREAD)) do
        local owners = self:owners_of(collider)
        local point = owners.push and self:nearest_point(collider, ahead)
        local seen = point and camera:WorldToScreenPoint(point)
        local shown = seen and engine.Vector2(seen.x, seen.y)
        local distance = shown and (shown - place).length or reach
        if distance < reach and is_free(shown) and not self:hides(point) then push, reach = owners.push, distance end
    end
    return push
end
function aim:push_button(push)
    if not engine.IsAlive(self.finger) then self.finger = push() end
end
-- Returns the side of an empty hand that has just closed, or nil.
function aim:closing()
    local input = Hestan.InputBridge.Instance
    for _, side in ipairs(self.sides) do
        local hand = input[side .. "GripDown"] and self.hands[side]
        if hand and not hand.HoldingItem and not hand.RemoteGrabbingItem then return side end
    end
end

-- Whether the mouse, a game controller or a point on a phone's screen is on a panel.
local CONTROLLER = 10 -- `pointerId` of a game controller
local function is_on_panel(place)
    local events = engine.EventSystem.current
    return events:IsPointerOverGameObject() or events:IsPointerOverGameObject(CONTROLLER) or
        Palmvane.MobileInputManager.GetUIElementsUnderPointer(place)[1] ~= nil
end
local SEEN = 6 -- metres from the eyes
-- Returns the text that answers players who try to take the object at a point on the screen, if the room's table `refusals` has one.
function aim:refusal(place)
    local texts = app.room and app.room.refusals
    if not texts or is_on_panel(place) then return nil end
    local _, hit = self:under_dot(engine.Camera.main:ScreenPointToRay(engine.Vector3(place.x, place.y, 0)).direction, SEEN)
    for object, text in pairs(texts) do
        if hit and engine.IsAlive(object) and hit.collider.object:IsBelow(object) then return text end
    end
end
-- Whether a point on the screen is on something that a hand could use if the player stood near it and aimed at it. With `is_distant`,
-- only what is out of reach counts.
function aim:is_on_target(place, is_distant)
    if is_on_panel(place) then return false end
    local ahead = engine.Camera.main:ScreenPointToRay(engine.Vector3(place.x, place.y, 0)).direction
    for _, collider in ipairs(engine.Space.OverlapCapsule(self.eye, self.eye + ahead * SEEN, SPREAD)) do
        local use, owner = first_use(self:owners_of(collider))
        local point = use and self:nearest_point(collider, ahead)
        local offset = use and point - self.eye
        local counts = use and (not is_distant or offset.length >= (use == "thing" and FAR or REACH))
        if counts and engine.Vector3.Angle(offset, ahead) < NEAR and not self:hides_target(use, owner, point) then return true end
    end
    return false
end
-- Returns the visible point of a patient exactly under the dot, or in the direction `ahead`, from anywhere in the room, or nil.
function aim:seen_skin(ahead)
    local hit = engine.Space.Ray(self.eye, ahead or self.ahead, SEEN, LIMBS, engine.Triggers.Ignore)
    return hit.collider and not self:hides(hit.point) and hit.point or nil
end
-- Whether a point on the screen is on a patient.
function aim:is_on_patient(place)
    return self.mark and self:seen_skin(engine.Camera.main:ScreenPointToRay(engine.Vector3(place.x, place.y, 0)).direction) ~= nil
end
local LOW, STEEP = 0.95, -0.75 -- metres from the eyes down to a lap; slope of the line of sight to a patient who lies on the floor
local THICK = 0.05 -- metres: thickness of a hand
function aim:hold_loosely(limb)
    local grip = limb.object:GetComponent(RigidGrab)
    if grip then grip.canBePulledOff = not is_firm(limb.object) end
end
-- Takes the patient's limb under the dot, without having to touch it first.
function aim:hold()
    local side = self:closing()
    if not side then return end
    local hand, limb, skin = self.hands[side], self.on.limb:GetComponent(LimbGrabbableCondition), self.on.at
    limb[side .. "HitPointPosition"] = skin
    limb[side .. "HitPointNormal"] = (self.eye - skin).normalized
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
    self:hold_loosely(limb)
    local view, roll, glove = engine.Camera.main.object.eulerAngles, side == "Right" and 60 or -60, hand.HandsGraphics
    if self.eye.y - skin.y > LOW or self.ahead.y < STEEP then
        glove.eulerAngles = engine.Vector3(10, view.y, roll) -- the hand lies on the limb from above
    else
        glove.eulerAngles = engine.Vector3(-60, view.y, roll) -- fingers up, otherwise only the sleeve is visible
        glove.position = glove.position - self.ahead * THICK
    end
end

-- Returns "L" or "R" if the object is on a patient's arm or hand, otherwise nil. The patient may have left since the last frame.
local function arm_of(object)
    while engine.IsAlive(object) do
        local side, part = object.name:match("^Bip001 ([LR]) (%a+)$")
        if part == "Hand" or part == "Forearm" or part == "UpperArm" then return side end
        object = object.parent
    end
end
-- Returns the free snap zone under the dot that accepts the item, on a patient or a shelf. On a patient it may be up to ARM away
-- from the dot, but not on the other arm: the cuff belongs on the forearm, but most people hold it to the upper arm.
local ARM = 0.4 -- metres
function aim:place_for(item)
    local function takes(zone)
        if zone.HeldItem then return false end
        for _, name in ipairs(zone.OnlyAllowNames) do
            if name == item.object.name then return true end
        end
        return false
    end
    local found, least_distance = self:nearest(Hestan.SnapZone, takes), ARM
    local skin = self.on.limb and self.on.at or self.skin
    if found or not skin then return found end
    local arm = arm_of(self.skin and self.skin_limb or self.on.limb)
    local function is_on_other_arm(zone)
        local other = arm_of(zone.object)
        return arm and other and other ~= arm
    end
    for _, zone in ipairs(engine.FindComponents(Hestan.SnapZone)) do
        local place = zone.object.position
        local distance = (place - skin).length
        if distance < least_distance and (place - self.eye).length < FAR and takes(zone) and not is_on_other_arm(zone) then
            found, least_distance = zone.object, distance
        end
    end
    return found
end

-- Detaches an item, so that it follows the hand. The hand's model, which may be shown at the item, returns to the hand.
function aim.pull_off(item, hand)
    item:DetachFromGrabbable(true)
    hand:OnRestPositon()
    hand:PullDownGrabbable()
end
-- Moving the mouse away takes a held item off the patient who wears it, because the hand itself doesn't follow the pointer.
local OFF = 0.3 -- metres: distance between the dot and an attached item at which the item comes off
function aim:leaves(thing)
    if not self.place then return false end
    local angle, distance = self:measure(thing)
    return distance * math.sin(math.rad(angle)) > OFF
end
function aim:take_off()
    for _, side in ipairs(self.place and self.sides or {}) do
        local hand = self.hands[side]
        local item = hand and hand.HeldGrabbable
        local wearer = item and item.attachToGrabbable
        if wearer and wearer.object:GetComponent(LimbGrabbableCondition) and self:leaves(item.object) then aim.pull_off(item, hand) end
    end
end
-- An item that was at a patient or touched something flies back to the hand's place in the view. When it is released during this
-- flight, it isn't thrown.
local BACK = 0.6 -- seconds until hand and item are back and their velocity is forgotten
function aim:stop_if_back(item)
    local still = engine.Vector3(0, 0, 0)
    if engine.Time.time - (self.last_away[item] or -BACK) < BACK then item:Release(still, still) end
end
-- Notes that an item is in a hand ("held") or on its way there ("flying"). `held` lists these items, and maps each to this word.
function aim:track(item, how)
    if not self.held[item] then table.insert(self.held, item) end
    self.held[item] = how
end
-- Puts released items where the dot is, and returns whether a hand holds an item over a place for it. After a short tap on the
-- key, this includes an item that was still flying to the hand.
function aim:put_on()
    local former, is_over = self.held, false
    self.held = {}
    for _, side in ipairs(self.sides) do
        local hand = self.hands[side]
        local item, flying = hand and hand.HeldGrabbable, hand and hand.RemoteGrabbingGrabbable
        if item then self:track(item, "held") end -- also at a patient: it may come off and be released in the same frame
        if item and item.attachToGrabbable then
            self.last_away[item] = engine.Time.time
        elseif item then
            is_over = is_over or self:place_for(item) ~= nil
        end
        if flying and not item then self:track(flying, "flying") end
    end
    for _, item in ipairs(former) do
        local is_free = engine.IsAlive(item) and not self.held[item] and not item.BeingHeld
        -- A released needle comes out, because in the patient the syringe would be hidden behind the dot.
        if is_free and item.attachToGrabbable and item.object:GetComponent(PunctureController) then item:DetachFromGrabbable(true) end
        local place = is_free and not item.attachToGrabbable and self:place_for(item)
        local oximeter = place and item.object:GetComponent(OximeterController)
        if oximeter then
            oximeter:OnPutOnPhone(place:GetComponent("Hestan.SnapZone"))
        elseif place then
            place:GetComponent("Hestan.SnapZone"):GrabGrabbable(item, true)
        elseif place == nil then -- released, but no place accepts it
            self:stop_if_back(item)
            local is_elsewhere = lying.lay(self, item, former[item] == "flying")
            if is_elsewhere and not self.points then self.next = { thing = self.on.thing, ahead = self.ahead } end
        end
    end
    return is_over
end

function aim:enter() lying.forget() end -- the remembered positions belong to the previous room
function aim:update()
    local is_wanted = not headset.is_on()
    if is_wanted ~= (self.mark ~= nil) then
        if is_wanted then
            self:begin()
        else
            self:put_back()
            self:dispose()
        end
    end
    if not self.mark or self.is_paused then return end
    self.eye, self.ahead = engine.Camera.main.object.position, self:follow_pointer(engine.Camera.main)
    self:take_off()
    local is_over_place = self:put_on()
    self.on = self:keep_next(self:look(is_over_place))
    local on = self.on
    self.centre.enabled = on.thing ~= nil -- saves a raycast per frame
    if on.thing then
        self.target.position = on.at
        local item = on.thing:GetComponent(Hestan.Grabbable)
        if not self.held[item] then lying.remember(self, item, on.at) end
    end
    self:resume_grips()
    if on.button then self:push() elseif on.limb then self:hold() end
    self.ring:SetActive(self.centre.LastHitObject ~= nil or is_over_place or (on.button or on.limb or on.handle) ~= nil)
end

-- Hands take nothing while the pause menu is open.
function aim:pause()
    self.is_paused, self.on = true, {}
    if not self.mark then return end
    self.mark:SetActive(false)
    self.ring:SetActive(false) -- a game controller shows the mark in menus
end
-- An item that was released in order to click in the menu, or to put on a headset, returns to where it lay.
function aim:put_back()
    for _, item in ipairs(self.held) do
        if engine.IsAlive(item) and not item.BeingHeld then lying.put_back(self, item) end
    end
    self.held = {}
end
function aim:resume()
    self.is_paused = false
    self:put_back()
    if self.mark then self.mark:SetActive(true) end
end

function aim:dispose()
    if self.mark then Hestan.InputBridge.OnInputsUpdated:remove(self.on_inputs) end
    if engine.IsAlive(self.mark) then GameUtility.Destroy(self.mark) end
    if engine.IsAlive(self.target) then GameUtility.Destroy(self.target) end
    self.mark, self.held, self.waiting, self.on = nil, {}, {}, {}
end

return aim
