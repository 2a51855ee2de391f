-- Returns the place nearest to the dot where nothing else lies, and the rotation about the vertical axis with which the item fits there.
-- `base` is the hit on the table under the dot. On a full table, the place is on top of other items.
local aim = require "gameplay.screen.aim"
local shape = require "gameplay.screen.shape"
local SOLID = require("gameplay.layers").SOLID
local ALL = require("gameplay.layers").ALL

local GAP = 0.01  -- metres between an item and the surface below it
local THIN = 0.002 -- metres: a smaller gap that is tried first, so that places without flat items, such as tweezers, are preferred
local CLEAR = 0.005 -- metres that an item keeps from those beside it. It falls a little, and a ball that touched a tray's rim would roll off.
local PILE = 0.04 -- metres: height of other items that an item is put on when there is no place beside them
local RANGE, STEP = 0.3, 0.03 -- metres around the dot
local DOWN, UNTURNED = engine.Vector3(0, -1, 0), engine.Quaternion.Euler(0, 0, 0)

return function(item, base)
    local body, colliders, origin = item.object:GetComponent(engine.Body), shape.colliders_of(item), item.object.position
    local size, capsules, low = shape.measure(colliders, origin), shape.capsules(colliders, origin), shape.extent(item, DOWN)
    local function corners(distance)
        local side, front = size.across * (size.wide + distance), size.along * (size.long + distance)
        return { size.centre + side, size.centre - side, size.centre + front, size.centre - front }
    end
    -- On top of others, an item may fall over. It keeps its height from the table's edge then, so that it doesn't fall off.
    local flat, piled = corners(0), corners(size.tall)
    local tables = { [base.collider] = true }
    local function is_carried(place, turned, corners_below)
        for _, corner in ipairs(corners_below) do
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
    -- Whether the item's outline is free, seen from above: the item must neither lie below a mask that rests on its sides nor cover something.
    local function is_free(place, turned, lift)
        for _, capsule in ipairs(capsules) do
            local centre, half = place + turned * capsule.centre, turned * capsule.half
            for height = 0, PILE, PILE do
                centre.y = place.y + capsule.radius + lift + height + CLEAR -- only the sides reach farther
                local from, to, radius = centre - half, centre + half, capsule.radius + CLEAR
                -- Rays pass a trolley's rim, but it would push an item off.
                for _, other in ipairs(engine.Space.OverlapCapsule(from, to, radius, ALL, engine.Triggers.Ignore)) do
                    if other.body ~= body and not tables[other] then return false end
                end
            end
        end
        return true
    end
    local is_long = size.long > 1.5 * size.wide
    local carried = { [flat] = {}, [piled] = {} } -- results of `is_carried` for each place, because several heights are tried there
    for _, lift in ipairs({ 0, THIN, GAP, GAP + PILE, GAP + 2 * PILE }) do
        local corners_below, index = lift > GAP and piled or flat, 0
        local known = carried[corners_below]
        for distance = 0, RANGE, STEP do
            for _, degrees in ipairs(is_long and { 0, 45, -45, 90 } or { 0 }) do
                local turned = engine.Quaternion.Euler(0, degrees, 0)
                for turn = 0, distance > 0 and 315 or 0, 45 do
                    local place = base.point + engine.Quaternion.Euler(0, turn, 0) * engine.Vector3(0, 0, distance)
                    index = index + 1
                    if known[index] == nil then known[index] = is_carried(place, turned, corners_below) end
                    if known[index] and is_free(place, turned, lift) and not aim:hides(place - DOWN * (low + GAP), 0) then
                        return place - DOWN * math.max(0, lift - GAP), turned
                    end
                end
            end
        end
    end
    return base.point, UNTURNED
end
