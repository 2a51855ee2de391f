-- Without a headset the player points with a dot: where the mouse is, or in the middle of the screen. A thing there comes to the
-- hand that grips, that hand takes a limb of the patient, and what is let go over its place goes there: an oximeter onto a finger.
local lying = require "gameplay.lying"
local aim = {
    owners = setmetatable({}, { __mode = "k" }), sides = { "Right", "Left" }, hands = {}, waiting = {}, held = {}, on = {}, points = true,
    away = setmetatable({}, { __mode = "k" }), -- when things were last at a patient, or where the hand went by itself
}

local REACH = 2 -- metres from the eyes
-- The same for things and their places: from the first place at a desk the arm for the cuff is 2.02 away, and what has fallen to
-- a patient's feet 2.3. What is put farther away could not be taken again.
local FAR = 2.5
aim.REACH, aim.FAR = REACH, FAR
local NEAR = 5  -- degrees beside a thing that still mean it
local SLIM = 3  -- degrees beside a patient's hand that mean it, and not the knee on which it lies
local SUNK = 0.03 -- metres that a thing may lie in what carries it
local SOLID = ~(1 << 2) & 0xFFFFFFFF -- layers: all that rays meet
local SPREAD = FAR * math.tan(math.rad(NEAR))
local SIDES = { [Hestan.ControllerHand.Left] = "Left", [Hestan.ControllerHand.Right] = "Right" }

function aim:begin()
    self.mark = engine.Instantiate("ui/aim")
    self.ring = self.mark:Find("Ring")
    self.parts = { self.ring:GetComponent("engine.Rectangle"), self.mark:Find("Dot"):GetComponent("engine.Rectangle") }
    self.centre = self.mark:GetComponent("Palmvane.Interaction.CenterRaycastInteraction")
    self.target = engine.Create("Target") -- its ray goes there
    self.target.survivesScenes = true
    self.centre.referenceRectTransform = self.target:AddComponent("engine.Rectangle")
    self.centre.OnCheckRaycast:add(function(hits) -- what it hits comes to the hand
        local thing = self.on.thing
        self.centre.lastHasHit = engine.IsAlive(thing)
        if not self.centre.lastHasHit then return end
        local hit = hits[1]
        hit.collider = thing:GetComponentInChildren("engine.Collider")
        self.centre.LastHit = hit
    end)
    self.hands = {} -- the player's, by their sides
    for _, hand in ipairs(engine.FindComponents(Hestan.Grabber)) do
        local side = not hand.IsProp and SIDES[hand.HandSide]
        if side then self.hands[side] = hand end
    end
    self.closes = self.closes or function() self:wait_for_dot() end
    Hestan.InputBridge.OnInputsUpdated:add(self.closes)
end

-- The hands have their turn before the dot: one that closes would take what it was on a frame ago, in slow frames what lies
-- beside the thing that is clicked. So it takes nothing until the dot is there.
function aim:wait_for_dot()
    if self.is_paused then return end
    local input = Hestan.InputBridge.Instance
    for side, hand in pairs(self.hands) do
        if input[side .. "GripDown"] and hand.FreshGrip then hand.FreshGrip, self.waiting[hand] = false, true end
    end
end
function aim:let_take()
    local item = self.on.thing and self.on.thing:GetComponent(Hestan.Grabbable)
    for hand in pairs(self.waiting) do
        local reach = hand.GrabsInTrigger
        reach.ClosestRemoteGrabbable = item -- by itself it looks in every other frame only
        hand.FreshGrip, self.waiting[hand] = self.on.button == nil, nil
        -- Where it hangs in the view it may be at something else: at a patient who stands before the player.
        if item and reach.ClosestGrabbable ~= item then hand:RemoteGrabGrabbable(item) end
    end
end

-- The dot is where the mouse points. It is in the middle while that turns the view, until it is moved again, and for who turns
-- by other means or has no mouse. A mouse that stands for a finger on a phone is on its way to a button: there `points` is false.
local TURNED = 0.2 -- degrees in a frame
local RESTING = 0.15 -- seconds: the pointer, hidden meanwhile, comes back to where it was, which is no movement
function aim:follow_pointer(camera)
    self.pointer = self.pointer or engine.Load("input/pointer", engine.InputAction)
    self.looking = self.looking or engine.Load("input/look", engine.InputAction)
    local place, ahead, rest = self.pointer:ReadValue2D(), camera.object.forward, self.rest or 0
    if self.looking:IsPressed() then
        self.place, rest = nil, RESTING
    elseif rest > 0 then
        rest = rest - engine.Time.unscaledFrameTime
    elseif self.points and self.pointed and (place - self.pointed).length > 0 then
        self.place = place
    elseif self.before and engine.Vector3.Angle(ahead, self.before) > TURNED then
        self.place = nil
    end
    self.pointed, self.before, self.rest = place, ahead, rest

    local screen = camera.pixelRect
    local x, y = screen.width / 2, screen.height / 2
    if self.place then x, y = self.place.x, self.place.y end
    local way = camera:ScreenPointToRay(engine.Vector3(x, y, 0))
    local anchor = engine.Vector2(x / screen.width, y / screen.height)
    for _, part in ipairs(self.parts) do part.anchorMin, part.anchorMax = anchor, anchor end
    return way.direction
end

-- Things come to the hand, also from a place for them. What hangs on a joint, or stands in the air, stays.
function aim.is_loose(one)
    if one.object:GetComponent(PropItem) then return true end
    local body = one.object:GetComponent(engine.Body)
    if not body or one.GrabPhysics == Hestan.GrabPhysics.None or one.object:GetComponent(engine.Joint) then return false end
    return not body.isKinematic or one.attachToGrabbable ~= nil or one.object:GetComponentInParent(Hestan.SnapZone) ~= nil
end
-- Only tweezers get it out of a patient.
function aim.is_stuck(item)
    local pullable, shape = item.object:GetComponent("TweezerPullableController"), item.object:GetComponent("ShapeChangeController")
    return pullable and not pullable.IsPulledOut or shape and not shape.alreadyDestroyed
end
-- What a hand can do with it now, if anything.
local function use_of(one)
    if not one.enabled or one.BeingHeld or aim.is_stuck(one) then return end
    local limb = one.object:GetComponent(LimbGrabbableCondition)
    if limb then return limb.CouldBeingHeldByHand and one.bGrabbable and "limb" end
    if aim.is_loose(one) then return "thing" end
    local tool, zone = one.OtherGrabbableMustBeGrabbed, one.object:GetComponent(Hestan.SnapZone)
    return one.bGrabbable and (not tool or tool.BeingHeld) and (not zone or zone.HeldItem) and "handle"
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

-- Things are put onto others, and taken off again.
local function are_where_they_were(owners)
    for i, one in ipairs(owners) do
        if not engine.IsAlive(one) or one.object.parent ~= owners.parents[i] then return false end
    end
    return true
end
-- What a collider is a part of: a button, or a thing that may itself be on another one. Most are of neither.
function aim:owners_of(collider)
    local owners = self.owners[collider]
    if owners and are_where_they_were(owners) then return owners end
    owners = { parents = {} }
    for _, way in ipairs(PUSHES) do
        local button = collider.object:GetComponentInParent(way[1])
        if button then owners.push = function() return way[2](button) end end
    end
    local one = collider.object:GetComponentInParent(Hestan.Grabbable)
    if one and collider.isTrigger and one.object ~= collider.object then one = nil end -- it only watches what comes near
    while one do
        local is_limb, parent = one.object:GetComponent(LimbGrabbableCondition), one.object.parent
        owners[#owners + 1] = one
        owners.parents[#owners] = parent
        one = not is_limb and parent and parent:GetComponentInParent(Hestan.Grabbable) or nil -- a hand is no part of the arm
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
-- What the dot is exactly on, if anything, or what lies in another direction; not what a hand holds before it.
function aim:under_dot(ahead)
    for _, hit in ipairs(engine.Space.RayAll(self.eye, ahead or self.ahead, FAR, SOLID, engine.Triggers.Ignore)) do -- the nearest first
        local owners = self:owners_of(hit.collider)
        if not is_in_hand(owners) then return owners, hit end
    end
end
-- Whether it is one of the player's own hands, which may be before what he points at.
function aim:is_own(collider)
    for _, hand in pairs(self.hands) do
        if collider.body and collider.body.object == hand.handPhysics.object then return true end
    end
    return false
end
-- Whether furniture or a pane hides a place: what belongs to nothing that one can take or push.
function aim:hides(place)
    local way = place - self.eye
    for _, hit in ipairs(engine.Space.RayAll(self.eye, way.normalized, way.length - SUNK, SOLID, engine.Triggers.Ignore)) do
        local owners = self:owners_of(hit.collider)
        if #owners == 0 and not owners.push and not self:is_own(hit.collider) then return true end
    end
    return false
end

-- Once a frame, for all who want to know what the dot is on, `aim.on` has one of these at most: the `button`, as the function
-- that pushes it; the `thing` that would come to the hand; the patient's `limb`; the `handle` of what stays where it is. `at`
-- is the place. What is exactly under the dot comes first, then what is least beside it. `aim.spot` is where the line of sight
-- meets anything, and `aim.face` the way out of that.
function aim:look(is_over_place)
    local on, least, palm, beside, button, nearest = {}, NEAR, nil, SLIM, nil, NEAR
    local owners, hit = self:under_dot()
    self.spot, self.face = hit and hit.point or self.eye + self.ahead * FAR, hit and hit.normal
    if owners then
        local use, owner = first_use(owners)
        if use == "thing" then return { thing = owner, at = hit.point } end
        if (use == "limb" or (use == "handle" and not is_over_place)) and hit.distance < REACH then
            on, least = { [use] = owner, at = hit.point }, -1
        end
    end
    for _, collider in ipairs(engine.Space.OverlapCapsule(self.eye, self.eye + self.ahead * FAR, SPREAD)) do
        local use, owner = first_use(self:owners_of(collider))
        if use and not (use == "handle" and is_over_place) then
            local off, far, place, exactly = self:miss(collider)
            local is_near = far < (use == "thing" and FAR or REACH)
            if use == "button" and is_near and off == 0 and exactly < nearest then
                button, nearest = { button = owner, at = place }, exactly -- a bill's rates are smaller than a thumb's wobble
            end
            if use == "limb" and is_near and off < beside and owner.name:find("Hand") then
                palm, beside = { limb = owner, at = place }, off
            end
            if use ~= "button" and is_near and exactly < least and not (self:hides(place) and self:hides(owner.position)) then
                on, least = { [use] = owner, at = place }, exactly
            end
        end
    end
    return button or on.limb and palm or on -- what lies beside a button stays there
end

-- By how many degrees the dot misses a point, none for a thumb's wobble; how far away that is, where, and the degrees exactly.
function aim:miss_point(point)
    local way = point - self.eye
    local off = engine.Vector3.Angle(way, self.ahead)
    return off < 1 and 0 or off, way.length, point, off
end
function aim:miss(collider)
    return self:miss_point(collider.isTrigger and collider.object.position or collider:ClosestPointToRay(self.eye, self.ahead))
end
-- The same for a thing, whichever part of it.
function aim:measure(thing)
    local least, far, place = self:miss_point(thing.position)
    for _, collider in ipairs(thing:GetComponentsInChildren(engine.Collider)) do
        if not collider.isTrigger then
            local off, way, point = self:miss(collider)
            if off < least or (off == least and way < far) then least, far, place = off, way, point end
        end
    end
    return least, far, place
end
-- The object with such a component that the player looks at, if any: for tools, which know what they are for.
function aim:nearest(kind, suits)
    local found, least, nearest = nil, NEAR, FAR
    for _, one in ipairs(engine.FindComponents(kind)) do
        if suits(one) then -- first, as measuring takes longer
            local off, far = self:measure(one.object)
            if far < FAR and (off < least or (off == least and far < nearest)) then found, least, nearest = one.object, off, far end
        end
    end
    return found
end

-- Where the line of sight meets something on these layers, or ends. It begins so many metres ahead, if the hand is in its way.
function aim:point(range, layers, ahead)
    local from = self.eye + self.ahead * (ahead or 0)
    local hit = engine.Space.Ray(from, self.ahead, range, layers, engine.Triggers.Ignore)
    return hit and hit.collider and hit.point or self.eye + self.ahead * range
end

function aim:push()
    local input = Hestan.InputBridge.Instance
    if engine.IsAlive(self.finger) or not (input.RightGripDown or input.LeftGripDown) then return end
    self.finger = self.on.button()
end
-- The same where a finger taps on the screen. False if there is nothing to push.
function aim:push_at(place)
    if not self.mark then return false end
    local owners, hit = self:under_dot(engine.Camera.main:ScreenPointToRay(engine.Vector3(place.x, place.y, 0)).direction)
    if not owners or not owners.push or hit.distance > REACH then return false end
    if not engine.IsAlive(self.finger) then self.finger = owners.push() end
    return true
end
-- The side of a free hand that has just closed, if any.
function aim:closing()
    local input = Hestan.InputBridge.Instance
    for _, side in ipairs(self.sides) do
        local hand = input[side .. "GripDown"] and self.hands[side]
        if hand and not hand.HoldingItem and not hand.RemoteGrabbingItem then return side end
    end
end
local LOW, STEEP = 0.95, -0.75 -- metres below the eyes, as a lap is; the line of sight's slope to one who lies
local THICK = 0.05 -- metres: a hand
-- A patient comes along by the hand, and falls when a leg is pulled. By any other part the player, who walks off with a hand that
-- he hardly sees, would drag him through the air: there the hand slips off.
local FIRM = { "Hand", "Forearm", "Thigh", "Calf", "Foot" }
function aim:hold_loosely(limb)
    local grip, name = limb.object:GetComponent(RigidGrab), limb.object.name
    if not grip then return end
    grip.canBePulledOff = true
    for _, part in ipairs(FIRM) do
        if name:find(part) then grip.canBePulledOff = false end
    end
end
-- Who looks at a limb of the patient takes it, without having to lay the hand on it first.
function aim:hold()
    local side = self:closing()
    if not side then return end
    local hand, limb, skin = self.hands[side], self.on.limb:GetComponent(LimbGrabbableCondition), self.on.at
    limb[side .. "HitPointPosition"] = skin
    limb[side .. "HitPointNormal"] = (self.eye - skin).normalized
    -- From close by the patient keeps it from its place in the view. Held, he does no more, and would be turned along with it.
    local palm, place = hand.handPhysics, hand.handPhysics.AttachTo
    palm.object.position, palm.object.rotation = place.position, place.rotation
    palm:IgnoreGrabbableCollisions(limb.grabbable, true)
    hand:GrabGrabbable(limb.grabbable)
    if not hand.HoldingItem then return end
    self:hold_loosely(limb)
    local view, roll, glove = engine.Camera.main.object.eulerAngles, side == "Right" and 60 or -60, hand.HandsGraphics
    if self.eye.y - skin.y > LOW or self.ahead.y < STEEP then
        glove.eulerAngles = engine.Vector3(10, view.y, roll) -- laid on it from above
    else
        glove.eulerAngles = engine.Vector3(-60, view.y, roll) -- the fingers up: else one sees a sleeve alone
        glove.position = glove.position - self.ahead * THICK
    end
end

-- The free place under the dot that takes such a thing: on a patient, on a shelf. Over a patient it may be farther from the dot:
-- a cuff goes around the forearm, and most people hold it to the upper arm.
local ARM = 0.4 -- metres
function aim:place_for(item)
    local function takes(zone)
        if zone.HeldItem then return false end
        for _, name in ipairs(zone.OnlyAllowNames) do
            if name == item.object.name then return true end
        end
        return false
    end
    local found, least = self:nearest(Hestan.SnapZone, takes), ARM
    if found or not self.on.limb then return found end
    for _, zone in ipairs(engine.FindComponents(Hestan.SnapZone)) do
        local far = (zone.object.position - self.on.at).length
        if far < least and takes(zone) then found, least = zone.object, far end
    end
    return found
end

-- From now on it follows the hand, as any thing. The hand may have been shown where the thing was.
function aim.pull_off(item, hand)
    item:DetachFromGrabbable(true)
    hand:OnRestPositon()
    hand:PullDownGrabbable()
end
-- The mouse takes off what is on a patient, too, as it puts it on: the hand that hangs in the view does not follow it there.
local OFF = 0.3 -- metres that the dot has left it behind
function aim:leaves(thing)
    if not self.place then return false end
    local off, far = self:measure(thing)
    return far * math.sin(math.rad(off)) > OFF
end
function aim:take_off()
    for _, side in ipairs(self.place and self.sides or {}) do
        local hand = self.hands[side]
        local item = hand and hand.HeldGrabbable
        local wearer = item and item.attachToGrabbable
        if wearer and wearer.object:GetComponent(LimbGrabbableCondition) and self:leaves(item.object) then aim.pull_off(item, hand) end
    end
end
-- From a patient, or from what a thing has touched, the hand flies back with it: what is let go then has not been thrown.
local BACK = 0.6 -- seconds until both are there, and the hand has forgotten how fast it was
function aim:stop_if_back(item)
    local still = engine.Vector3(0, 0, 0)
    if engine.Time.time - (self.away[item] or -BACK) < BACK then item:Release(still, still) end
end
-- Whether a hand holds something over its place. Who only taps the key lets go while the thing is still on its way.
function aim:put_on()
    local held, is_over = {}, false
    for _, side in ipairs(self.sides) do
        local hand = self.hands[side]
        local item, flying = hand and hand.HeldGrabbable, hand and hand.RemoteGrabbingGrabbable
        if item and item.attachToGrabbable then self.away[item] = engine.Time.time end
        if item and not item.attachToGrabbable then held[item], is_over = "held", is_over or self:place_for(item) ~= nil end
        if flying and not item then held[flying] = "flying" end
    end
    for item, how in pairs(self.held) do
        local place = engine.IsAlive(item) and not held[item] and not item.BeingHeld and not item.attachToGrabbable and self:place_for(item)
        local oximeter = place and item.object:GetComponent(OximeterController)
        if oximeter then
            oximeter:OnPutOnPhone(place:GetComponent("Hestan.SnapZone"))
        elseif place then
            place:GetComponent("Hestan.SnapZone"):GrabGrabbable(item, true)
        elseif place == nil then -- it is free, and nothing takes it
            self:stop_if_back(item)
            lying.lay(self, item, how == "flying")
        end
    end
    self.held = held
    return is_over
end

function aim:enter() lying.forget() end -- another room has other tables
function aim:update()
    if self.is_paused then return end
    local player = engine.FindComponent(Hestan.HestanPlayerController)
    local is_wanted = not player or player.ElevateCameraIfNoHMDPresent -- a headset comes and goes
    if is_wanted ~= (self.mark ~= nil) then
        if is_wanted then self:begin() else self:dispose() end
    end
    if not self.mark then return end
    self.eye, self.ahead = engine.Camera.main.object.position, self:follow_pointer(engine.Camera.main)
    self:take_off()
    local is_over_place = self:put_on()
    self.on = self:look(is_over_place)
    self:let_take()
    local on = self.on
    self.centre.enabled = on.thing ~= nil -- it casts a ray in each frame
    if on.thing then
        self.target.position = on.at
        local item = on.thing:GetComponent(Hestan.Grabbable)
        if not self.held[item] then lying.remember(item, on.at) end
    end
    if on.button then self:push() elseif on.limb then self:hold() end
    self.ring:SetActive(self.centre.LastHitObject ~= nil or is_over_place or (on.button or on.limb or on.handle) ~= nil)
end

-- Behind the menu nobody grips.
function aim:pause()
    self.is_paused, self.on = true, {}
    if self.mark then self.mark:SetActive(false) end
end
-- Who clicks there has let go for it, and meant no place behind it.
function aim:resume()
    self.is_paused = false
    for item in pairs(self.held) do
        if engine.IsAlive(item) and not item.BeingHeld then lying.put_back(self, item) end
    end
    self.held = {}
    if self.mark then self.mark:SetActive(true) end
end

function aim:dispose()
    if self.mark then Hestan.InputBridge.OnInputsUpdated:remove(self.closes) end
    if engine.IsAlive(self.mark) then GameUtility.Destroy(self.mark) end
    if engine.IsAlive(self.target) then GameUtility.Destroy(self.target) end
    self.mark, self.held, self.waiting, self.on = nil, {}, {}, {}
end

return aim
