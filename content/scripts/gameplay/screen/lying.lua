-- Without a headset, a released item that no snap zone takes is put down under the aiming dot. From the hand it would fall at the
-- player's feet, out of sight. An item that is released with a swing is thrown.
local aim = require "gameplay.screen.aim"
local dot = require "gameplay.screen.dot"
local free_place = require "gameplay.screen.free_place"
local hands = require "gameplay.hands"
local markers = require "gameplay.screen.markers"
local put = require "gameplay.put"
local shape = require "gameplay.screen.shape"
local stethoscope = require "gameplay.instruments.stethoscope"
local uses = require "gameplay.uses"
local SOLID = require("gameplay.layers").SOLID
local LIMBS = require("gameplay.layers").LIMBS
-- item -> its pose when it was taken, its point nearest to the dot, and the place of the dot beside that point
local lying = { places = setmetatable({}, { __mode = "k" }) }

local SWING = 1.5 -- metres per second, above which an item is thrown
local SAME = 3    -- degrees between the dot and the place where an item was taken, within which the item returns there
local SIGHT = 4   -- metres: range of the dot
local GAP = 0.01  -- metres between an item and the surface beside it
local APART = 0.05 -- metres in front of a patient: closer, the item would get caught between arm and body
local MARGIN = 0.02 -- metres by which an item reaches to each side beyond another one that can lie on it
local HAND = 0.08 -- metres: half the width of a hand
local DOWN = engine.Vector3(0, -1, 0)

-- Returns the first hit in this direction other than the item and the player's hands.
local function ground(item, direction, length)
    local body = item.object:GetComponent(engine.Body)
    for _, hit in ipairs(engine.Space.RayAll(dot.eye, direction, length, SOLID, engine.Triggers.Ignore)) do -- nearest first
        if hit.collider.body ~= body and not hands:own(hit.collider) then return hit end
    end
end

local EDGE = 0.1    -- metres that are kept from the limit of the player's reach
local BESIDE = 0.06 -- metres between a patient and the line of sight to the item
local NEAREST = 0.8 -- metres in front of the player's feet: nearer, the item would be out of sight
-- Returns the farthest place in the dot's direction that the player can reach, for items that are released farther away. It is in front
-- of patients and items that are in the way.
local function nearer(item)
    local height = dot.eye.y - engine.FindComponent(Hestan.HestanPlayerController).object.position.y
    local ahead = engine.Vector3(dot.ahead.x, 0, dot.ahead.z).normalized
    for distance = math.sqrt(math.max(0, (aim.FAR - EDGE) ^ 2 - height ^ 2)), NEAREST, -0.2 do
        local near = ground(item, (ahead * distance - engine.Vector3(0, height, 0)).normalized, aim.FAR)
        local is_free = near and near.normal.y > 0.5 and #aim:owners_of(near.collider) == 0
        -- The line of sight may reach the floor between a patient's legs, where the item would be hidden.
        if is_free and #engine.Space.OverlapCapsule(dot.eye, near.point, BESIDE, LIMBS, engine.Triggers.Ignore) == 0 then return near end
    end
end

-- Whether the item can lie there: on a table, a lap or an item with a larger surface, such as a clipboard. It would fall off other items, and
-- slide down an arm.
local function carries(hit, item)
    if hit.normal.y < 0.5 then return false end
    local other = aim:owners_of(hit.collider)[1]
    if other and other.object:GetComponent(LimbGrabbableCondition) and other.object.name:find("[Aa]rm") then return false end
    if not other or not aim.is_loose(other) then return true end
    local function measure(colliders) return shape.measure(colliders, hit.point) end
    return measure({ hit.collider }).wide > measure(shape.colliders_of(item)).long + MARGIN
end
local LEDGE = 0.3 -- metres from the dot down to a table
local RIM = 0.03  -- metres below a table's top within which a dot on its side counts as on top
-- Returns the surface that carries the object under the dot.
local function table_below(hit, item)
    -- The ray starts inside the object. The start is moved only sideways: below a thin object, it would be inside the table.
    local inside = hit.point - engine.Vector3(hit.normal.x, 0, hit.normal.z) * GAP
    if #aim:owners_of(hit.collider) == 0 then inside = inside - DOWN * RIM end
    local body = item.object:GetComponent(engine.Body)
    for _, below in ipairs(engine.Space.RayAll(inside, DOWN, LEDGE, SOLID, engine.Triggers.Ignore)) do
        if below.collider.body ~= body and carries(below, item) then return below end
    end
end

local function limb_of(hit) return hit and hit.collider.object:GetComponentInParent(LimbGrabbableCondition) end
-- Whether a tool such as the tweezers would be out of sight after its release over a patient's limb: on the lap behind a forearm or a
-- hand, or, from the head or the chest of a seated patient, on the floor behind the legs.
local function loses_tool(limb)
    local name, body = limb.object.name, limb.object:GetComponentInParent(engine.RagdollController)
    if name:find("Forearm") or name:find("Hand") then return true end
    return body and body.posture == engine.RagdollController.Posture.Sitting and (name:find("Head") or name:find("Spine"))
end

-- Whether one of the player's hands hides a place. Their colliders aren't asked, because a hand that lets go has none for a moment.
local function is_behind_hand(place)
    for _, side in ipairs(hands.sides) do
        local offset = hands[side].handPhysics.object.position - dot.eye
        if engine.Vector3.Cross(offset, (place - dot.eye).normalized).length < HAND then return true end
    end
    return false
end
local function is_at(place)
    local angle, distance = aim.miss_point(place)
    return angle < SAME and distance < aim.FAR
end
local function hangs(item)
    if item.attachToGrabbable or not aim.is_loose(item) then return true end
    return item.object:GetComponent("RopePoint") or item.object:GetComponentInParent(Hestan.SnapZone)
end
-- Puts a released item down where the dot is, and returns true, unless the item returns to where it was taken. `is_flying`: it was
-- released before it reached the hand.
function lying.lay(item, is_flying)
    if stethoscope:has(item) then return stethoscope:put_back() end -- an end of it can't be put down alone
    if hangs(item) or (not is_flying and item.object:GetComponent(engine.Body).velocity.length > SWING) then return end
    local before, hit = lying.places[item], ground(item, dot.ahead, SIGHT)
    local limb = limb_of(hit)
    if before then
        if is_at(before.at) or is_at(before.beside) then return put(item, before.position, before.rotation) end
        if limb and hit.distance < aim.REACH and markers.has(item) then return markers.release(item, hit, before) end
        if limb and loses_tool(limb) and uses.can_use(item) then return put(item, before.position, before.rotation) end
    end
    if before then item.object.rotation = before.rotation end -- a long item that stands upright would fall over, and off the table
    local base = hit and (carries(hit, item) and hit or table_below(hit, item))
    local is_behind = base and base ~= hit
    local is_far = not hit or hit.distance > (base and aim.FAR or aim.REACH)
    if is_far then -- the limit is shorter at walls, where the item might fall behind something
        base, is_behind = nearer(item), false
        if not base then return before and put(item, before.position, before.rotation) end
    end
    local place, turned
    if base then
        place, turned = free_place(item, base)
        place, item.object.rotation = place - DOWN * (shape.extent(item, DOWN) + GAP), turned * item.object.rotation
    end
    if is_far and before and is_behind_hand(place) then return put(item, before.position, before.rotation) end
    if is_behind and aim:hides(place, 0) then place = nil end -- behind a pane of glass, the player couldn't take the item again
    if not place then
        local direction = limb and engine.Vector3(-dot.ahead.x, 0, -dot.ahead.z).normalized or hit.normal
        place = hit.point + direction * (shape.extent(item, direction * -1) + (limb and APART or GAP))
    end
    put(item, place, item.object.rotation)
    return true
end
-- Remembers the pose of the item under the dot, so that it can be restored when the player releases it there, or only taps.
function lying.remember(item, at)
    if item.attachToGrabbable or item.object:GetComponentInParent(Hestan.SnapZone) then return end
    local beside = dot.eye + dot.ahead * (at - dot.eye).length
    lying.places[item] = { at = at, beside = beside, position = item.object.position, rotation = item.object.rotation }
    markers.watch(item)
end
function lying.put_back(item)
    local before = lying.places[item]
    if before and not hangs(item) then put(item, before.position, before.rotation) end
end
function lying.forget() lying.places = setmetatable({}, { __mode = "k" }) end

return lying
