-- Without a headset, what is let go where no place takes it is laid down where the dot is: from the hand it would fall at the
-- player's feet, out of his sight. What is let go with a swing is thrown.
local lying = { places = setmetatable({}, { __mode = "k" }) } -- where things lay, each with the place that the dot was on

local SWING = 1.5 -- metres a second
local SAME = 3    -- degrees beside the place where it was taken that still mean it
local GAP = 0.01  -- metres
local THIN = 0.002 -- the same over a table on which flat things lie, such as tweezers
local APART = 0.05 -- and before a patient, or it would be caught between his arm and his side
local SIGHT, EDGE = 4, 0.1 -- metres
local BEFORE = 0.8 -- metres before the player's feet: nearer he would not see it
local SOLID = ~(1 << 2) & 0xFFFFFFFF -- layers: all that rays meet
local LEDGE, DOWN = 0.3, engine.Vector3(0, -1, 0) -- metres from the dot to a free place on the same table, at most
-- What carries it in that direction. It may be in the hand, and hide what the dot is on; or it still lies there.
local function ground(aim, body, way, length)
    local found, is_there
    for _, hit in ipairs(engine.Space.RayAll(aim.eye, way, length, SOLID, engine.Triggers.Ignore)) do -- the nearest first
        if hit.collider.body == body then is_there = true elseif not aim:is_own(hit.collider) then found = found or hit end
    end
    return found, is_there
end
-- What is let go farther off lies in that direction, on what the hand still reaches, or he could not take it again. Where a
-- patient or other things are in the way, it lies before them.
local function nearer(aim, body)
    local height = aim.eye.y - engine.FindComponent(Hestan.HestanPlayerController).object.position.y
    local ahead = engine.Vector3(aim.ahead.x, 0, aim.ahead.z).normalized
    for far = math.sqrt(math.max(0, (aim.FAR - EDGE) ^ 2 - height ^ 2)), BEFORE, -0.2 do
        local near = ground(aim, body, (ahead * far - engine.Vector3(0, height, 0)).normalized, aim.FAR)
        if near and near.normal.y > 0.5 and #aim:owners_of(near.collider) == 0 then return near end
    end
end
-- How far a thing reaches from its middle in a direction.
local function extent(item, body, way)
    local most = 0
    for _, collider in ipairs(item.object:GetComponentsInChildren(engine.Collider)) do
        if not collider.isTrigger and collider.body == body then
            local farthest = collider:ClosestPoint(item.object.position + way * 10)
            most = math.max(most, engine.Vector3.Dot(farthest - item.object.position, way))
        end
    end
    return most
end
local function rest(item, position, rotation)
    local body = item.object:GetComponent(engine.Body)
    item.object.position, item.object.rotation = position, rotation
    body.velocity, body.angularVelocity = engine.Vector3(0, 0, 0), engine.Vector3(0, 0, 0)
end
local X, Z = engine.Vector3(1, 0, 0), engine.Vector3(0, 0, 1)
local function breadth(item, body, way) return math.max(extent(item, body, way), extent(item, body, way * -1)) end
-- On a table, a lap or a larger thing it lies, from a smaller one it would fall, and from a shoulder into the bend of the arm.
local function carries(aim, hit, item, body)
    if hit.normal.y < 0.5 then return false end
    local other = aim:owners_of(hit.collider)[1]
    if other and other.object:GetComponent(LimbGrabbableCondition) and other.object.name:find("[Aa]rm") then return false end
    if not other or not aim.is_loose(other) then return true end
    local own = other.object:GetComponent(engine.Body)
    return breadth(other, own, X) > breadth(item, body, X) and breadth(other, own, Z) > breadth(item, body, Z)
end
-- What carries the thing that the dot is on.
local function table_below(aim, hit, item, body)
    local inside = hit.point - engine.Vector3(hit.normal.x, 0, hit.normal.z) * GAP -- not below it, as what is thin lies on the table
    for _, below in ipairs(engine.Space.RayAll(inside, DOWN, LEDGE, SOLID, engine.Triggers.Ignore)) do
        if below.collider.body ~= body and carries(aim, below, item, body) then return below end
    end
end
-- The place nearest to the dot where nothing else lies. Where all is full it may be over flat things.
local function free_place(item, body, base)
    local x, z = breadth(item, body, X), breadth(item, body, Z)
    local thick = math.max(math.min(x, z), extent(item, body, DOWN))
    local half = (x > z and X or Z) * math.max(0, math.max(x, z) - thick)
    local function is_carried(place)
        local below = engine.Space.Ray(place, DOWN, thick + 2 * GAP, SOLID, engine.Triggers.Ignore)
        return below and below.collider == base.collider
    end
    local function is_free(place)
        if not is_carried(place + half) or not is_carried(place - half) then return false end
        for _, other in ipairs(engine.Space.OverlapCapsule(place - half, place + half, thick, SOLID, engine.Triggers.Ignore)) do
            if other.body ~= body then return false end
        end
        return true
    end
    for _, gap in ipairs({ THIN, GAP }) do
        for far = 0, LEDGE, 0.05 do
            for turn = 0, far > 0 and 315 or 0, 45 do
                local place = base.point + engine.Quaternion.Euler(0, turn, 0) * (Z * far)
                if is_free(place - DOWN * (thick + gap)) then return place end
            end
        end
    end
    return base.point
end

local function is_at(aim, place)
    local off, far = aim:miss_point(place)
    return off < SAME and far < aim.FAR
end
local function hangs(aim, item)
    return not aim.is_loose(item) or item.object:GetComponent("RopePoint") or item.object:GetComponentInParent(Hestan.SnapZone)
end
-- `is_flying`: it was let go before the hand had it.
function lying.lay(aim, item, is_flying)
    local body = item.object:GetComponent(engine.Body)
    if hangs(aim, item) or (not is_flying and body.velocity.length > SWING) then return end
    local before = lying.places[item]
    if before and is_at(aim, before.at) then return rest(item, before.position, before.rotation) end
    local hit, is_there = ground(aim, body, aim.ahead, SIGHT)
    if is_there and is_flying then return end
    local base = hit and (carries(aim, hit, item, body) and hit or table_below(aim, hit, item, body))
    if not hit or hit.distance > (base and aim.FAR or aim.REACH) then -- down a wall it might fall behind something
        base = nearer(aim, body)
        if not base then return end
    end
    if before then item.object.rotation = before.rotation end -- upright, a long thing would fall over, and off the table
    local place = base and free_place(item, body, base) - DOWN * (extent(item, body, DOWN) + GAP)
    if not place then
        local is_limb = hit.collider.object:GetComponentInParent(LimbGrabbableCondition)
        local way = is_limb and engine.Vector3(-aim.ahead.x, 0, -aim.ahead.z).normalized or hit.normal
        place = hit.point + way * (extent(item, body, way * -1) + (is_limb and APART or GAP))
    end
    rest(item, place, item.object.rotation)
end
-- Where a thing lies that the dot is on: who takes it and lets it go there, or has only tapped, finds it as it was.
function lying.remember(item, at)
    if item.attachToGrabbable or item.object:GetComponentInParent(Hestan.SnapZone) then return end
    lying.places[item] = { at = at, position = item.object.position, rotation = item.object.rotation }
end
function lying.put_back(aim, item)
    local before = lying.places[item]
    if before and not hangs(aim, item) then rest(item, before.position, before.rotation) end
end
function lying.forget() lying.places = setmetatable({}, { __mode = "k" }) end

return lying
