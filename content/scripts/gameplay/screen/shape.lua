-- Measures items, so that released ones can be laid beside others.
local shape = {}

-- Returns the solid colliders of an item, without those of an item that is attached to it.
function shape.colliders_of(item)
    local colliders, body = {}, item.object:GetComponent(engine.Body)
    for _, collider in ipairs(item.object:GetComponentsInChildren(engine.Collider)) do
        if not collider.isTrigger and collider.body == body then table.insert(colliders, collider) end
    end
    return colliders
end

-- Returns the distance from a point to the farthest surface of some colliders in a direction.
local function reach(colliders, origin, direction)
    local farthest = -math.huge
    for _, collider in ipairs(colliders) do
        farthest = math.max(farthest, engine.Vector3.Dot(collider:ClosestPoint(origin + direction * 10) - origin, direction))
    end
    return farthest
end
-- Returns the distance from an item's centre to its surface in a direction.
function shape.extent(item, direction) return math.max(0, reach(shape.colliders_of(item), item.object.position, direction)) end

-- Measures colliders from above: `across` is the horizontal direction in which they are narrowest, `along` the other one. `wide`, `long`
-- and `tall` are half their size, and `centre` is their middle, relative to `origin`.
function shape.measure(colliders, origin)
    local function span(direction)
        local high, low = reach(colliders, origin, direction), -reach(colliders, origin, direction * -1)
        return (high - low) / 2, direction * ((high + low) / 2)
    end
    local across, wide = nil, math.huge
    for turn = 0, 165, 15 do
        local direction = engine.Quaternion.Euler(0, turn, 0) * engine.Vector3(1, 0, 0)
        local width = span(direction)
        if width < wide then across, wide = direction, width end
    end
    local along = engine.Quaternion.Euler(0, 90, 0) * across
    local _, beside = span(across)
    local long, ahead = span(along)
    local tall, above = span(engine.Vector3(0, -1, 0))
    return { across = across, along = along, wide = wide, long = long, tall = tall, centre = beside + ahead + above }
end
-- Returns capsules that together have the colliders' shape. A flat collider needs three of them; a single one would be too thick.
function shape.capsules(colliders, origin)
    local capsules = {}
    for _, collider in ipairs(colliders) do
        local size = shape.measure({ collider }, origin)
        local radius = math.max(size.wide / 3, size.tall)
        local half, beside = size.along * math.max(0, size.long - radius), size.across * math.max(0, size.wide - radius)
        for row = size.wide > radius and -1 or 0, size.wide > radius and 1 or 0 do
            table.insert(capsules, { centre = size.centre + beside * row, half = half, radius = radius })
        end
    end
    return capsules
end

return shape
