-- Remembers where the things below an object lie. What it returns puts back those that nobody holds, or only those of which
-- `is_lost(thing, place)` is true.
return function(name)
    local places = {}
    for _, item in ipairs(engine.Find(name):GetComponentsInChildren("Hestan.Grabbable")) do
        if item.object:GetComponent("engine.Body") then -- a handle goes where its thing goes
            places[item] = {position = item.object.position, rotation = item.object.rotation}
        end
    end
    return function(is_lost)
        for item, place in pairs(places) do
            if engine.IsAlive(item) and not item.BeingHeld and (not is_lost or is_lost(item.object, place.position)) then
                local body = item.object:GetComponent("engine.Body")
                item.object.position, item.object.rotation = place.position, place.rotation
                body.velocity, body.angularVelocity = engine.Vector3(0, 0, 0), engine.Vector3(0, 0, 0)
            end
        end
    end
end
