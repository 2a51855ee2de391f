-- Returns how far a panel has to be moved towards the player's eyes so that no wall, furniture or patient hides it, as a fraction of
-- its distance. 1: nothing hides it. `size` is the panel's width and height in the space of the object `place`. The panel is checked at
-- the corners of `lines` by `lines` squares.
local SOLID = require("gameplay.layers").SOLID
local GAP = 0.1  -- fraction of the distance that is kept between the panel and an obstacle
local LINES = 8  -- close enough to detect the thin corner of a trolley

local function hides(thing) -- everything except the player's hands and the items that they hold
    local held = thing:GetComponentInParent("Hestan.Grabbable")
    if held and held.BeingHeld and not thing:GetComponentInParent("PatientRagdoll") then return false end
    return not thing:GetComponentInParent("Hestan.HestanPlayerController") and
        not thing:GetComponentInParent("Hestan.HandPhysics") -- physical hands aren't below the player
end

return function(place, size, lines)
    lines = lines or LINES
    local eye, fraction = engine.Camera.main.object.position, 1
    for i = 0, lines do
        for j = 0, lines do
            local offset = place:TransformPoint(engine.Vector3(size.x * (i / lines - 0.5), size.y * (j / lines - 0.5), 0)) - eye
            for _, hit in ipairs(engine.Space.RayAll(eye, offset, offset.length, SOLID, engine.Triggers.Ignore)) do
                if hides(hit.object) then fraction = math.min(fraction, hit.distance / offset.length * (1 - GAP)) end
            end
        end
    end
    return fraction
end
