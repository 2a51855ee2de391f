-- Without a headset, a released item that no snap zone takes is put down under the aiming dot. From the hand it would fall at the
-- player's feet, out of sight. An item that is released with a swing is thrown.
local SOLID = require("gameplay.layers").SOLID
local LIMBS = require("gameplay.layers").LIMBS
-- item -> its pose when it was taken, its point nearest to the dot, and the place of the dot beside that point
local lying = { places = setmetatable({}, { __mode = "k" }) }

local SWING = 1.5 -- metres per second, above which an item is thrown
local SAME = 3    -- degrees between the dot and the place where an item was taken, within which the item returns there
local GAP = 0.01  -- metres between an item and the surface below it
local THIN = 0.002 -- metres: a smaller gap that is tried first, so that places without flat items, such as tweezers, are preferred
local CLEAR = 0.005 -- metres that an item keeps from those beside it. It falls a little, and a ball that touched a tray's rim would roll off.
local APART = 0.05 -- metres in front of a patient: closer, the item would get caught between arm and body
local SIGHT, EDGE = 4, 0.1 -- metres: range of the dot; distance that is kept from the limit of the player's reach
local BESIDE = 0.06 -- metres between a patient and the line of sight to such an item
local NEAREST = 0.8 -- metres in front of the player's feet: nearer, the item would be out of sight
local OVERHANG = 0.02 -- metres that an item may reach beyond the edge of a table; more, and it could roll off
local PILE = 0.04 -- metres: height of other items that an item is put on when there is no place beside them
local RIM = 0.03 -- metres below a table's top within which a dot on its side counts as on top
local HAND = 0.08 -- metres: half the width of a hand
local LEDGE, DOWN = 0.3, engine.Vector3(0, -1, 0) -- metres: maximum distance between the dot and a free place on the same table
-- Returns the first hit in this direction other than the item and the player's hands.
local function ground(aim, body, direction, length)
    for _, hit in ipairs(engine.Space.RayAll(aim.eye, direction, length, SOLID, engine.Triggers.Ignore)) do -- nearest first
        if hit.collider.body ~= body and not aim:is_own(hit.collider) then return hit end
    end
end
-- Returns the farthest place in this direction that the player can reach, for items that are released farther away. It is in front
-- of patients and items that are in the way.
local function nearer(aim, body)
    local height = aim.eye.y - engine.FindComponent(Hestan.HestanPlayerController).object.position.y
    local ahead = engine.Vector3(aim.ahead.x, 0, aim.ahead.z).normalized
    for distance = math.sqrt(math.max(0, (aim.FAR - EDGE) ^ 2 - height ^ 2)), NEAREST, -0.2 do
        local near = ground(aim, body, (ahead * distance - engine.Vector3(0, height, 0)).normalized, aim.FAR)
        local is_free = near and near.normal.y > 0.5 and #aim:owners_of(near.collider) == 0
        -- The line of sight may reach the floor between a patient's legs, where the item would be hidden.
        if is_free and #engine.Space.OverlapCapsule(aim.eye, near.point, BESIDE, LIMBS, engine.Triggers.Ignore) == 0 then return near end
    end
end
-- Returns the distance from an item's centre to its surface in this direction.
local function extent(item, body, direction)
    local largest = 0
    for _, collider in ipairs(item.object:GetComponentsInChildren(engine.Collider)) do
        if not collider.isTrigger and collider.body == body then
            local farthest = collider:ClosestPoint(item.object.position + direction * 10)
            largest = math.max(largest, engine.Vector3.Dot(farthest - item.object.position, direction))
        end
    end
    return largest
end
local function rest(item, position, rotation)
    local body = item.object:GetComponent(engine.Body)
    item.object.position, item.object.rotation = position, rotation
    body:MoveTo(position) -- replaces the motion of a hand that returned from the patient since the last physics step
    body.velocity, body.angularVelocity = engine.Vector3(0, 0, 0), engine.Vector3(0, 0, 0)
end
local X, Z, UNTURNED = engine.Vector3(1, 0, 0), engine.Vector3(0, 0, 1), engine.Quaternion.Euler(0, 0, 0)
local function breadth(item, body, direction) return math.max(extent(item, body, direction), extent(item, body, direction * -1)) end
-- Whether the item can lie there: on a table, a lap or a larger item. It would fall off a smaller item, and slide down an arm.
local function carries(aim, hit, item, body)
    if hit.normal.y < 0.5 then return false end
    local other = aim:owners_of(hit.collider)[1]
    if other and other.object:GetComponent(LimbGrabbableCondition) and other.object.name:find("[Aa]rm") then return false end
    if not other or not aim.is_loose(other) then return true end
    local own = other.object:GetComponent(engine.Body)
    return breadth(other, own, X) > breadth(item, body, X) and breadth(other, own, Z) > breadth(item, body, Z)
end
-- Returns the surface that carries the object under the dot.
local function table_below(aim, hit, item, body)
    -- The ray starts inside the object. The start is moved only sideways: below a thin object, it would be inside the table.
    local inside = hit.point - engine.Vector3(hit.normal.x, 0, hit.normal.z) * GAP
    if #aim:owners_of(hit.collider) == 0 then inside = inside - DOWN * RIM end
    for _, below in ipairs(engine.Space.RayAll(inside, DOWN, LEDGE, SOLID, engine.Triggers.Ignore)) do
        if below.collider.body ~= body and carries(aim, below, item, body) then return below end
    end
end
-- Measures colliders from above: `across` is the horizontal direction in which they are narrowest, `along` the other one. `wide`, `long`
-- and `tall` are half their size, and `centre` is their middle, relative to `origin`.
local function measure(colliders, origin)
    local function span(direction)
        local low, high = math.huge, -math.huge
        for _, collider in ipairs(colliders) do
            low = math.min(low, engine.Vector3.Dot(collider:ClosestPoint(origin - direction * 10) - origin, direction))
            high = math.max(high, engine.Vector3.Dot(collider:ClosestPoint(origin + direction * 10) - origin, direction))
        end
        return (high - low) / 2, direction * ((high + low) / 2)
    end
    local across, wide = X, math.huge
    for turn = 0, 165, 15 do
        local direction = engine.Quaternion.Euler(0, turn, 0) * X
        local width = span(direction)
        if width < wide then across, wide = direction, width end
    end
    local along = engine.Quaternion.Euler(0, 90, 0) * across
    local _, beside = span(across)
    local long, ahead = span(along)
    local tall, above = span(DOWN)
    return { across = across, along = along, wide = wide, long = long, tall = tall, centre = beside + ahead + above }
end
-- Returns capsules that together have the item's shape. A flat collider needs three of them; a single one would be too thick.
local function capsules_of(colliders, origin)
    local capsules = {}
    for _, collider in ipairs(colliders) do
        local size = measure({ collider }, origin)
        local radius = math.max(size.wide / 3, size.tall)
        local half, beside = size.along * math.max(0, size.long - radius), size.across * math.max(0, size.wide - radius)
        for row = size.wide > radius and -1 or 0, size.wide > radius and 1 or 0 do
            table.insert(capsules, { centre = size.centre + beside * row, half = half, radius = radius })
        end
    end
    return capsules
end
-- Returns the place nearest to the dot where nothing else lies, and the rotation about the vertical axis with which the item fits
-- there. On a full table this is on top of other items.
local function free_place(aim, item, body, base)
    local colliders = {}
    for _, collider in ipairs(item.object:GetComponentsInChildren(engine.Collider)) do
        if not collider.isTrigger and collider.body == body then table.insert(colliders, collider) end
    end
    local size, capsules = measure(colliders, item.object.position), capsules_of(colliders, item.object.position)
    local low = extent(item, body, DOWN)
    local function corners(overhang)
        local side, front = size.across * math.max(0, size.wide - overhang), size.along * math.max(0, size.long - overhang)
        return { size.centre + side, size.centre - side, size.centre + front, size.centre - front }
    end
    -- On top of others, an item may fall over. It keeps its height from the table's edge then, so that it doesn't fall off.
    local flat, piled = corners(math.min(size.tall, OVERHANG)), corners(-size.tall)
    local rotations = { UNTURNED }
    for _, degrees in ipairs(size.long > 1.5 * size.wide and { 45, -45, 90 } or {}) do
        table.insert(rotations, engine.Quaternion.Euler(0, degrees, 0))
    end
    local tables = { [base.collider] = true }
    local function is_carried(place, turned, lift)
        for _, corner in ipairs(lift > GAP and piled or flat) do
            local above, is_above = place + turned * corner, false
            above.y = place.y + GAP
            for _, below in ipairs(engine.Space.RayAll(above, DOWN, 2 * GAP, SOLID, engine.Triggers.Ignore)) do
                local under = below.collider
                if under == base.collider or #aim:owners_of(under) == 0 then
                    tables[under], is_above = true, true -- a tray and the trolley below it carry the item together
                end
            end
            if not is_above then return false end
        end
        return true
    end
    local function is_free(place, turned, lift)
        for _, capsule in ipairs(capsules) do
            local centre, half = place - DOWN * low + turned * capsule.centre, turned * capsule.half
            centre.y = math.max(centre.y, place.y + capsule.radius) + lift + CLEAR -- only the sides reach farther
            local from, to, radius = centre - half, centre + half, capsule.radius + CLEAR
            for _, other in ipairs(engine.Space.OverlapCapsule(from, to, radius, SOLID, engine.Triggers.Ignore)) do
                if other.body ~= body and not tables[other] then return false end
            end
        end
        return true
    end
    for _, lift in ipairs({ 0, THIN, GAP, GAP + PILE, GAP + 2 * PILE }) do
        for distance = 0, LEDGE, 0.03 do
            for _, turned in ipairs(rotations) do
                for turn = 0, distance > 0 and 315 or 0, 45 do
                    local place = base.point + engine.Quaternion.Euler(0, turn, 0) * (Z * distance)
                    if is_carried(place, turned, lift) and is_free(place, turned, lift) and not aim:hides(place - DOWN * (low + GAP), 0) then
                        return place - DOWN * math.max(0, lift - GAP), turned
                    end
                end
            end
        end
    end
    return base.point, UNTURNED
end

local function limb_of(hit) return hit and hit.collider.object:GetComponentInParent(LimbGrabbableCondition) end
-- Whether a tool such as the tweezers would be out of sight after its release over a patient's limb: on the lap behind a forearm or a
-- hand, or, from the head or the chest of a seated patient, on the floor behind the legs.
local function loses_tool(limb)
    local name, body = limb.object.name, limb.object:GetComponentInParent(engine.RagdollController)
    if name:find("Forearm") or name:find("Hand") then return true end
    return body and body.posture == engine.RagdollController.Posture.Sitting and (name:find("Head") or name:find("Spine"))
end
-- Whether the item is a roll of stickers or plasters, which marks what it touches with its `Contact`.
local function marks(item)
    local marker = item.object:GetComponent(DecalBase)
    return marker and marker.TriggerOnCollision and item.object:FindDeep("Contact")
end
local STICKS = 0.1 -- seconds that a marker touches the patient
local PRESSED = 0.003 -- metres that its contact is pressed in
-- Presses a marker's contact onto a surface.
function lying.press(item, point, normal)
    local thing, contact, rotation = item.object, item.object:FindDeep("Contact"), item.object.rotation
    local turn = engine.Quaternion.LookRotation(normal * -1) * engine.Quaternion.Inverse(contact.rotation) * rotation
    local offset = engine.Quaternion.Inverse(rotation) * (contact.position - thing.position)
    rest(item, point - normal * PRESSED - turn * offset, turn)
end
-- Presses a marker onto the patient under the dot. The roll then returns to where it was taken; on the floor it would be out of sight.
local function stick(item, hit, before)
    lying.press(item, hit.point, hit.normal)
    app.timers:after(STICKS, function()
        if engine.IsAlive(item) and not item.BeingHeld then rest(item, before.position, before.rotation) end
    end)
end
local has_marked = setmetatable({}, { __mode = "k" }) -- marker's item -> whether it has marked something since it was taken
local function watch(item)
    local marker = item.object:GetComponent(DecalBase)
    if not marker then return end
    if has_marked[item] == nil then marker.OnHitCallBack:add(function() has_marked[item] = true end) end
    has_marked[item] = false
end

-- Whether one of the player's hands hides a place. Their colliders aren't asked, because a hand that lets go has none for a moment.
local function is_behind_hand(aim, place)
    for _, hand in pairs(aim.hands) do
        local offset = hand.handPhysics.object.position - aim.eye
        if engine.Vector3.Cross(offset, (place - aim.eye).normalized).length < HAND then return true end
    end
    return false
end
local function is_at(aim, place)
    local angle, distance = aim:miss_point(place)
    return angle < SAME and distance < aim.FAR
end
local function hangs(aim, item)
    if item.attachToGrabbable or not aim.is_loose(item) then return true end
    return item.object:GetComponent("RopePoint") or item.object:GetComponentInParent(Hestan.SnapZone)
end
-- Puts a released item down where the dot is, and returns true, unless the item returns to where it was taken. `is_flying`: it was
-- released before it reached the hand.
function lying.lay(aim, item, is_flying)
    local body = item.object:GetComponent(engine.Body)
    -- An end of the stethoscope can't be put down alone.
    if lying.release_rope and item.object:GetComponent("RopePoint") then return lying.release_rope() end
    if hangs(aim, item) or (not is_flying and body.velocity.length > SWING) then return end
    local before = lying.places[item]
    if before and (is_at(aim, before.at) or is_at(aim, before.dot)) then return rest(item, before.position, before.rotation) end
    local hit = ground(aim, body, aim.ahead, SIGHT)
    if before and limb_of(hit) and hit.distance < aim.REACH and marks(item) then
        if has_marked[item] then rest(item, before.position, before.rotation) else stick(item, hit, before) end
        return
    end
    local limb = before and limb_of(hit)
    if limb and loses_tool(limb) and require("gameplay.screen.handles").can_use(item) then return rest(item, before.position, before.rotation) end
    local base = hit and (carries(aim, hit, item, body) and hit or table_below(aim, hit, item, body))
    local is_behind = base and base ~= hit
    local is_far = not hit or hit.distance > (base and aim.FAR or aim.REACH)
    if is_far then -- the limit is shorter at walls, where the item might fall behind something
        base = nearer(aim, body)
        if not base then return before and rest(item, before.position, before.rotation) end
        is_behind = false
    end
    if before then item.object.rotation = before.rotation end -- a long item that stands upright would fall over, and off the table
    local place, turned
    if base then
        place, turned = free_place(aim, item, body, base)
        place, item.object.rotation = place - DOWN * (extent(item, body, DOWN) + GAP), turned * item.object.rotation
    end
    if is_far and before and is_behind_hand(aim, place) then return rest(item, before.position, before.rotation) end
    if is_behind and aim:hides(place, 0) then place = nil end -- behind a pane of glass, the player couldn't take the item again
    if not place then
        local is_limb = limb_of(hit)
        local direction = is_limb and engine.Vector3(-aim.ahead.x, 0, -aim.ahead.z).normalized or hit.normal
        place = hit.point + direction * (extent(item, body, direction * -1) + (is_limb and APART or GAP))
    end
    rest(item, place, item.object.rotation)
    return true
end
-- Remembers the pose of the item under the dot, so that it can be restored when the player releases it there, or only taps.
function lying.remember(aim, item, at)
    if item.attachToGrabbable or item.object:GetComponentInParent(Hestan.SnapZone) then return end
    local dot = aim.eye + aim.ahead * (at - aim.eye).length
    lying.places[item] = { at = at, dot = dot, position = item.object.position, rotation = item.object.rotation }
    watch(item)
end
function lying.put_back(aim, item)
    local before = lying.places[item]
    if before and not hangs(aim, item) then rest(item, before.position, before.rotation) end
end
function lying.forget() lying.places = setmetatable({}, { __mode = "k" }) end

return lying
