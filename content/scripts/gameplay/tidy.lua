-- Remembers where items lie. `things` is a list of grabbables, or the name of the object that contains them. Returns a
-- function that puts back all items that nobody holds, or only those for which `is_lost(thing, place)` returns true. Items in
-- a snap zone stay in it: a bottle on a syringe, for example, returns together with the syringe. The second result lists
-- the items with their remembered poses.
local put = require "gameplay.put"
local stethoscope = require "gameplay.instruments.stethoscope"

return function(things)
    local places = {}
    if type(things) == "string" then things = engine.Find(things):GetComponentsInChildren("Hestan.Grabbable") end
    for _, item in ipairs(things) do
        if item.object:GetComponent("engine.Body") then -- handles without a body move with their object
            places[#places + 1] = {item = item, position = item.object.position, rotation = item.object.rotation}
        end
    end
    return function(is_lost)
        for _, place in ipairs(places) do
            local item = place.item
            local is_meant = engine.IsAlive(item) and not item.BeingHeld and (not is_lost or is_lost(item.object, place.position))
            if is_meant and stethoscope:has(item) then
                stethoscope:put_back() -- otherwise its tube and other end would hang down from this end
            elseif is_meant and not item.object:GetComponentInParent(Hestan.SnapZone) then
                put(item, place.position, place.rotation)
            end
        end
    end, places
end
