-- Finds the items, handles, buttons and limbs that players without a headset point at with the dot.
local buttons = require "gameplay.screen.buttons"
local dot = require "gameplay.screen.dot"
local hands = require "gameplay.hands"
local kind_of = require "gameplay.screen.handles.kind_of"
local SOLID = require("gameplay.layers").SOLID
local LIMBS = require("gameplay.layers").LIMBS
local aim = { on = {}, owners = setmetatable({}, { __mode = "k" }) }

local REACH = 2 -- metres from the eyes to limbs, handles and buttons
-- Metres from the eyes to items and snap zones. From the player's first position in the clinic, the patient's arm is 2.02 m away, and an
-- item at the patient's feet 2.3 m. Items are never put farther away, because the player couldn't take them again.
local FAR = 2.5
aim.REACH, aim.FAR = REACH, FAR
aim.SIGHT = 6 -- metres from the eyes to what players may try to use
local SPREAD = FAR * math.tan(math.rad(dot.NEAR)) -- metres from the line of sight to the objects that the dot can select
local SUNK = 0.03 -- metres that an item may sink into the surface below it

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
    if aim.is_loose(one) then return one.bGrabbable and "thing" end
    local tool, zone = one.OtherGrabbableMustBeGrabbed, one.object:GetComponent(Hestan.SnapZone)
    return one.bGrabbable and (not tool or tool.BeingHeld) and (not zone or zone.HeldItem) and "handle"
end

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
    owners = {
        parents = {}, push = buttons.push_of(collider.object), stethoscope = collider.object:GetComponentInParent(StethoscopeController),
    }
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
-- Whether a collider belongs to furniture, the floor or anything else that no hand can use.
function aim:is_scenery(collider)
    local owners = self:owners_of(collider)
    return #owners == 0 and not owners.push and not hands:own(collider)
end

-- Returns the colliders around the line of sight through the dot, or around another direction.
function aim.colliders_near(range, ahead) return engine.Space.OverlapCapsule(dot.eye, dot.eye + (ahead or dot.ahead) * range, SPREAD) end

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
    for _, hit in ipairs(engine.Space.RayAll(dot.eye, ahead or dot.ahead, range or FAR, SOLID, engine.Triggers.Ignore)) do -- nearest first
        local owners = self:owners_of(hit.collider)
        if not is_in_hand(owners) and not hands:own(hit.collider) then
            first_owners, first_hit = first_owners or owners, first_hit or hit
            if not hangs_from_hand(owners) then return first_owners, first_hit, hit end
        end
    end
    return first_owners, first_hit
end

-- Whether furniture or a pane of glass hides a place. Buttons, grabbables and the player's hands don't count, nor does anything
-- within `sunk` metres of the place; by default this is `SUNK`.
function aim:hides(place, sunk)
    local offset = place - dot.eye
    for _, hit in ipairs(engine.Space.RayAll(dot.eye, offset.normalized, offset.length - (sunk or SUNK), SOLID, engine.Triggers.Ignore)) do
        if self:is_scenery(hit.collider) then return true end
    end
    return false
end
-- Whether something hides all points where a hand holds a handle. Its middle may be inside a door.
local function hides_grips(handle)
    for _, point in ipairs(handle:GetComponent(Hestan.Grabbable).GrabPoints) do
        if not aim:hides(point.position) then return false end
    end
    return true
end
-- Whether something hides an object that a hand could use, and also its part at `place`. Of a button, only `place` is known.
local function hides_target(use, object, place)
    if not aim:hides(place) then return false end
    return use == "button" or (aim:hides(object.position) and (use ~= "handle" or hides_grips(object)))
end

-- Returns the angle between the dot and a point in degrees (0 below one degree, because thumbs wobble), the distance to the
-- point, the point, and the exact angle.
function aim.miss_point(point)
    local offset = point - dot.eye
    local angle = engine.Vector3.Angle(offset, dot.ahead)
    return angle < 1 and 0 or angle, offset.length, point, angle
end
-- Returns the point of a collider that is nearest to a line from the eyes in the direction `ahead`.
function aim.nearest_point(collider, ahead)
    local is_place = collider.isTrigger and not collider.object:GetComponent(SleepyBubble) -- other triggers are larger than what is visible
    return is_place and collider.object.position or collider:ClosestPointToRay(dot.eye, ahead)
end
local function miss(collider) return aim.miss_point(aim.nearest_point(collider, dot.ahead)) end
-- Returns the angle, distance and position of the part of an item that is nearest to the dot.
function aim:measure(thing)
    local least_angle, distance, place = aim.miss_point(thing.position)
    for _, collider in ipairs(thing:GetComponentsInChildren(engine.Collider)) do
        if not collider.isTrigger then
            local angle, part_distance, point = miss(collider)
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
    local found, least_angle, least_distance = nil, dot.NEAR, FAR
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
    local from = dot.eye + dot.ahead * (ahead or 0)
    local hit = engine.Space.Ray(from, dot.ahead, range, layers, engine.Triggers.Ignore)
    return hit and hit.collider and hit.point or dot.eye + dot.ahead * range
end
-- Returns the visible point of a patient exactly under the dot, or in the direction `ahead`, from anywhere in the room, or nil.
function aim:seen_skin(ahead)
    local hit = engine.Space.Ray(dot.eye, ahead or dot.ahead, aim.SIGHT, LIMBS, engine.Triggers.Ignore)
    return hit.collider and not self:hides(hit.point) and hit.point or nil
end
-- Whether a direction leads to something that a hand could use if the player stood near it and aimed at it. With `is_distant`, only
-- what is out of reach counts.
function aim:has_target(ahead, is_distant)
    for _, collider in ipairs(aim.colliders_near(aim.SIGHT, ahead)) do
        local use, owner = first_use(self:owners_of(collider))
        local point = use and aim.nearest_point(collider, ahead)
        local offset = use and point - dot.eye
        local counts = use and (not is_distant or offset.length >= (use == "thing" and FAR or REACH))
        if counts and engine.Vector3.Angle(offset, ahead) < dot.NEAR and not hides_target(use, owner, point) then return true end
    end
    return false
end

-- Patients follow when their hand is pulled, and fall when a leg is pulled. Held by any other part, they would be dragged through
-- the air when the player walks off, so the hand slips off all parts except these.
local FIRM = { "Hand", "Forearm", "Thigh", "Calf", "Foot" }
function aim.is_firm(limb)
    for _, part in ipairs(FIRM) do
        if limb.name:find(part) then return true end
    end
    return false
end
-- Whether a patient wears the item, such as a mask.
local function is_worn(item)
    local wearer = item:GetComponent(Hestan.Grabbable).attachToGrabbable
    return wearer ~= nil and wearer.object:GetComponent(LimbGrabbableCondition) ~= nil
end

-- Returns the objects near the dot that a hand could use. `angle` is the one between an object and the dot in degrees.
local function targets_near_dot(is_over_place)
    local targets = {}
    for _, collider in ipairs(aim.colliders_near(FAR)) do
        local use, owner = first_use(aim:owners_of(collider))
        if use and not (use == "handle" and is_over_place) then
            local _, distance, place, angle = miss(collider)
            table.insert(targets, {
                [use] = owner, at = place, distance = distance, is_hit = angle < 1, is_near = distance < (use == "thing" and FAR or REACH),
                angle = use == "handle" and kind_of(owner).miss(owner, angle, distance) or angle,
                is_hidden = function() return hides_target(use, owner, place) end, -- takes longer than the other fields
            })
        end
    end
    return targets
end

local SLIM = 3  -- degrees between the dot and a patient's hand within which the hand wins over the knee that it rests on
local WORN = 1.5 -- degrees between the dot and a worn item, such as a mask, within which empty hands take it and not the head
local INSIDE = 0.05 -- metres behind the face at which a tongue under the dot wins over the head
-- Returns what the dot is on: an object exactly under it, or the one nearest to it. While a held item is over a place for it
-- (`is_over_place`), handles are ignored.
function aim:find_target(is_over_place)
    local owners, hit, surface = self:under_dot()
    self.spot, self.normal = surface and surface.point or dot.eye + dot.ahead * FAR, surface and surface.normal
    local use, owner
    if owners then use, owner = first_use(owners) end
    self.skin, self.skin_limb = use == "limb" and hit.point or nil, use == "limb" and owner or nil
    if use == "thing" then return { thing = owner, at = hit.point } end
    local can_hold = use == "limb" or use == "handle" and not is_over_place
    local under = can_hold and hit.distance < REACH and { [use] = owner, at = hit.point }

    local targets = targets_near_dot(is_over_place)
    local function nearest(degrees, suits)
        local found
        for _, one in ipairs(targets) do
            if one.angle < degrees and suits(one) then found, degrees = one, one.angle end
        end
        return found
    end
    -- The card machine's buttons are less than a degree apart. Snivel sways with the head, away from a resting dot.
    local range = math.min(hit and hit.distance or REACH, REACH)
    local first = nearest(dot.NEAR, function(one) return one.button and one.is_hit and one.is_near end) or
        nearest(SLIM, function(one) return one.handle and one.distance < range and one.handle:GetComponentInParent("SnivelControll") end)
    if first then return first end
    local target = under or nearest(dot.NEAR, function(one) return one.is_near and not (one.button and one.is_hit) and not one.is_hidden() end)
    if not target or target.button then return {} end -- an item next to a button isn't taken
    if not target.limb then return target end

    -- Small targets win over the limb behind them: the tongue, a hand, or something that the patient wears.
    return under and nearest(dot.NEAR, function(one) return one.handle and one.is_hit and one.distance < hit.distance + INSIDE end) or
        nearest(SLIM, function(one) return one.limb and one.is_near and one.limb.name:find("Hand") end) or
        -- With an instrument in a hand, the player works on the skin beside a mask.
        not aim.is_firm(target.limb) and hands:are_empty() and
        nearest(WORN, function(one) return one.thing and one.is_near and is_worn(one.thing) and not one.is_hidden() end) or target
end

-- Finds what the dot is on, once per frame. The result, `aim.on`, has at most one of these: `button`, the function that presses
-- it; `thing`, an item that would come to the hand; `limb` of a patient; `handle` of an object that stays in its place. `at` is
-- the position. `aim.spot` is the point where the line of sight hits anything, and `aim.normal` the surface normal there. Both
-- ignore what hangs from a hand, otherwise a swinging tube would draw a touching hand towards it. `aim.skin` is the point of a patient
-- exactly under the dot, even if it is too far away for a hand to hold, or nil, and `aim.skin_limb` the limb.
function aim:look(is_over_place)
    self.on = self:keep_next(self:find_target(is_over_place))
    return self.on
end

-- On a phone, players with a full hand aim at another item, put the held one down there, and take the other one. This keeps the other
-- item selected until the dot moves; otherwise the hand would take the first one again, which now lies exactly under the dot.
local STILL = 1 -- degrees
function aim:keep_selected() self.next = { thing = self.on.thing, ahead = dot.ahead } end
function aim:keep_next(on)
    local thing = self.next and self.next.thing
    if not engine.IsAlive(thing) or engine.Vector3.Angle(self.next.ahead, dot.ahead) > STILL then
        self.next = nil
    elseif on.thing and use_of(thing:GetComponent(Hestan.Grabbable)) == "thing" then
        local angle, distance, at = self:measure(thing)
        if angle < dot.NEAR and distance < FAR then return { thing = thing, at = at } end
    end
    return on
end

return aim
