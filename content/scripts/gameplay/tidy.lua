-- Remembers where things lie: those below the object of this name, or a list of their Grabbables. What it returns puts back those
-- that nobody holds, or only those of which `is_lost(thing, place)` is true. What sits in a place for it stays there: a bottle comes
-- along with its syringe. The second result is what it remembers of each.
return function(things)
    local places = {}
    if type(things) == "string" then things = engine.Find(things):GetComponentsInChildren("Hestan.Grabbable") end
    for _, item in ipairs(things) do
        if item.object:GetComponent("engine.Body") then -- a handle goes where its thing goes
            places[item] = {position = item.object.position, rotation = item.object.rotation}
        end
    end
    return function(is_lost)
        for item, place in pairs(places) do
            local is_meant = engine.IsAlive(item) and not item.BeingHeld and (not is_lost or is_lost(item.object, place.position))
            if is_meant and not item.object:GetComponentInParent(Hestan.SnapZone) then
                local body = item.object:GetComponent("engine.Body")
                item.object.position, item.object.rotation = place.position, place.rotation
                body.velocity, body.angularVelocity = engine.Vector3(0, 0, 0), engine.Vector3(0, 0, 0)
            end
        end
    end, places
end
