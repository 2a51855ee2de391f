-- Without a headset, a released item that no snap zone takes is put down under the aiming dot. From the hand it would fall at the
-- player's feet, out of sight. An item that is released with a swing is thrown.
local SOLID = require("gameplay.layers").SOLID
local lying = { places = setmetatable({}, { __mode = "k" }) } -- item -> its pose when it was taken, and the point that the dot was on

local SWING = 1.5 -- metres per second, above which an item is thrown
local SAME = 3    -- degrees between the dot and the place where an item was taken, within which the item returns there
local GAP = 0.01  -- metres between an item and the surface below it
local THIN = 0.002 -- metres: a smaller gap that is tried first, so that places without flat items, such as tweezers, are preferred
local CLEAR = 0.005 -- metres that an item keeps from those beside it. It falls a little, and a ball that touched a tray's rim would roll off.
local APART = 0.05 -- metres in front of a patient: closer, the item would get caught between arm and body
local SIGHT, EDGE = 4, 0.1 -- metres: range of the dot; distance that is kept from the limit of the player's reach
local NEAREST = 0.8 -- metres in front of the player's feet: nearer, the item would be out of sight
local OVERHANG = 0.05 -- metres that an item may reach beyond the edge of a table; more, and it could roll off
local LEDGE, DOWN = 0.3, engine.Vector3(0, -1, 0) -- metres: maximum distance between the dot and a free place on the same table
-- Returns the first hit in this direction other than the item and the player's hands, and whether the item itself is there.
local function ground(aim, body, direction, length)
    local found, is_there
    for _, hit in ipairs(engine.Space.RayAll(aim.eye, direction, length, SOLID, engine.Triggers.Ignore)) do -- nearest first
        if hit.collider.body == body then is_there = true elseif not aim:is_own(hit.collider) then found = found or hit end
    end
    return found, is_there
end
-- Returns the farthest place in this direction that the player can reach, for items that are released farther away. It is in front
-- of patients and items that are in the way.
local function nearer(aim, body)
    local height = aim.eye.y - engine.FindComponent(Hestan.HestanPlayerController).object.position.y
    local ahead = engine.Vector3(aim.ahead.x, 0, aim.ahead.z).normalized
    for distance = math.sqrt(math.max(0, (aim.FAR - EDGE) ^ 2 - height ^ 2)), NEAREST, -0.2 do
        local near = ground(aim, body, (ahead * distance - engine.Vector3(0, height, 0)).normalized, aim.FAR)
        if near and near.normal.y > 0.5 and #aim:owners_of(near.collider) == 0 then return near end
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
    body.velocity, body.angularVelocity = engine.Vector3(0, 0, 0), engine.Vector3(0, 0, 0)
end
local X, Z = engine.Vector3(1, 0, 0), engine.Vector3(0, 0, 1)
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
    for _, below in ipairs(engine.Space.RayAll(inside, DOWN, LEDGE, SOLID, engine.Triggers.Ignore)) do
        if below.collider.body ~= body and carries(aim, below, item, body) then return below end
    end
end
-- Returns the place nearest to the dot where nothing else lies. On a full table this may be above flat items.
local function free_place(aim, item, body, base)
    local across, narrow = X, breadth(item, body, X) -- horizontal direction in which the item is narrowest, and half its width there
    for turn = 15, 165, 15 do
        local direction = engine.Quaternion.Euler(0, turn, 0) * X
        local width = breadth(item, body, direction)
        if width < narrow then across, narrow = direction, width end
    end
    local along = engine.Quaternion.Euler(0, 90, 0) * across
    local low = extent(item, body, DOWN)
    local long, thick = breadth(item, body, along), math.max(narrow, low)
    local half = along * math.max(0, long - thick)
    local inset = math.min(thick, OVERHANG)
    local side, front = across * math.max(0, narrow - inset), along * math.max(0, long - inset)
    local tables = { [base.collider] = true }
    local function is_carried(place)
        for _, offset in ipairs({ side, side * -1, front, front * -1 }) do
            local below = engine.Space.Ray(place + offset - DOWN * (thick + GAP), DOWN, thick + 2 * GAP, SOLID, engine.Triggers.Ignore)
            local under = below and below.collider
            if not under or under ~= base.collider and #aim:owners_of(under) > 0 then return false end
            tables[under] = true -- a tray and the trolley below it carry the item together
        end
        return true
    end
    local function is_free(centre)
        centre = centre - DOWN * CLEAR -- only the sides reach farther
        for _, other in ipairs(engine.Space.OverlapCapsule(centre - half, centre + half, thick + CLEAR, SOLID, engine.Triggers.Ignore)) do
            if other.body ~= body and not tables[other] then return false end
        end
        return true
    end
    -- At its own height, a flat item also keeps clear of flat ones around it.
    for _, height in ipairs({ low, thick + THIN, thick + GAP }) do
        for distance = 0, LEDGE, 0.05 do
            for turn = 0, distance > 0 and 315 or 0, 45 do
                local place = base.point + engine.Quaternion.Euler(0, turn, 0) * (Z * distance)
                if is_carried(place) and is_free(place - DOWN * height) and not aim:hides(place - DOWN * low) then return place end
            end
        end
    end
    return base.point
end

local function limb_of(hit) return hit and hit.collider.object:GetComponentInParent(LimbGrabbableCondition) end
-- Whether the item is a roll of stickers or plasters, which marks what it touches with its `Contact`.
local function marks(item)
    local marker = item.object:GetComponent(DecalBase)
    return marker and marker.TriggerOnCollision and item.object:FindDeep("Contact")
end
local STICKS = 0.1 -- seconds that a marker touches the patient
local PRESSED = 0.003 -- metres that its contact is pressed in
-- Presses a marker onto the patient under the dot. The roll then returns to where it was taken; on the floor it would be out of sight.
local function stick(item, hit, before)
    local thing, contact, rotation = item.object, item.object:FindDeep("Contact"), item.object.rotation
    local turn = engine.Quaternion.LookRotation(hit.normal * -1) * engine.Quaternion.Inverse(contact.rotation) * rotation
    local offset = engine.Quaternion.Inverse(rotation) * (contact.position - thing.position)
    rest(item, hit.point - hit.normal * PRESSED - turn * offset, turn)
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

local function is_at(aim, place)
    local angle, distance = aim:miss_point(place)
    return angle < SAME and distance < aim.FAR
end
local function hangs(aim, item)
    return not aim.is_loose(item) or item.object:GetComponent("RopePoint") or item.object:GetComponentInParent(Hestan.SnapZone)
end
-- Puts a released item down where the dot is. `is_flying`: it was released before it reached the hand.
function lying.lay(aim, item, is_flying)
    local body = item.object:GetComponent(engine.Body)
    -- An end of the stethoscope can't be put down alone.
    if lying.release_rope and item.object:GetComponent("RopePoint") then return lying.release_rope() end
    if hangs(aim, item) or (not is_flying and body.velocity.length > SWING) then return end
    local before = lying.places[item]
    if before and is_at(aim, before.at) then return rest(item, before.position, before.rotation) end
    local hit, is_there = ground(aim, body, aim.ahead, SIGHT)
    if is_there and is_flying then return end
    if before and limb_of(hit) and hit.distance < aim.REACH and marks(item) then
        if has_marked[item] then rest(item, before.position, before.rotation) else stick(item, hit, before) end
        return
    end
    local base = hit and (carries(aim, hit, item, body) and hit or table_below(aim, hit, item, body))
    local is_behind = base and base ~= hit
    if not hit or hit.distance > (base and aim.FAR or aim.REACH) then -- the limit is shorter at walls, where the item might fall behind something
        base = nearer(aim, body)
        if not base then return end
        is_behind = false
    end
    if before then item.object.rotation = before.rotation end -- a long item that stands upright would fall over, and off the table
    local place = base and free_place(aim, item, body, base) - DOWN * (extent(item, body, DOWN) + GAP)
    if is_behind and aim:hides(place) then place = nil end -- behind a pane of glass, the player couldn't take the item again
    if not place then
        local is_limb = limb_of(hit)
        local direction = is_limb and engine.Vector3(-aim.ahead.x, 0, -aim.ahead.z).normalized or hit.normal
        place = hit.point + direction * (extent(item, body, direction * -1) + (is_limb and APART or GAP))
    end
    rest(item, place, item.object.rotation)
end
-- Remembers the pose of the item under the dot, so that it can be restored when the player releases it there, or only taps.
function lying.remember(item, at)
    if item.attachToGrabbable or item.object:GetComponentInParent(Hestan.SnapZone) then return end
    lying.places[item] = { at = at, position = item.object.position, rotation = item.object.rotation }
    watch(item)
end
function lying.put_back(aim, item)
    local before = lying.places[item]
    if before and not hangs(aim, item) then rest(item, before.position, before.rotation) end
end
function lying.forget() lying.places = setmetatable({}, { __mode = "k" }) end

return lying
