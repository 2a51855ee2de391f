-- Moves a panel in front of walls, furniture and patients that would hide it, and scales it down by the same factor.
local headset = require("gameplay.headset")
local SOLID = require("gameplay.layers").SOLID
local GAP = 0.1  -- fraction of the distance that is kept between the panel and an obstacle
local LINES = 8  -- the panel is checked at the corners of 8 by 8 squares, close enough to detect the thin corner of a trolley
local NEARER = 0.35 -- metres: maximum distance without a headset, so that the panel is in front of the player's hands

local originals = setmetatable({}, { __mode = "k" }) -- each panel's original position and scale

local function hides(thing) -- everything except the player's hands and what they hold
    local held = thing:GetComponentInParent("Hestan.Grabbable")
    return not (held and held.BeingHeld) and not thing:GetComponentInParent("Hestan.HestanPlayerController") and
        not thing:GetComponentInParent("Hestan.HandPhysics") -- physical hands aren't below the player
end

-- `lines` is for panels that call this in each frame: the number of squares along each side, for example 2.
return function(panel, lines)
    lines = lines or LINES
    originals[panel] = originals[panel] or { panel.localPosition, panel.localScale }
    panel.localPosition, panel.localScale = table.unpack(originals[panel])
    local eye, size, scale = engine.Camera.main.object.position, panel:GetComponent("engine.Rectangle").size, 1
    if not headset.is_on() then
        scale = math.min(1, NEARER / (panel.position - eye).length)
    end
    for i = 0, lines do
        for j = 0, lines do
            local offset = panel:TransformPoint(engine.Vector3(size.x * (i / lines - 0.5), size.y * (j / lines - 0.5), 0)) - eye
            for _, hit in ipairs(engine.Space.RayAll(eye, offset, offset.length, SOLID, engine.Triggers.Ignore)) do
                if hides(hit.object) then scale = math.min(scale, hit.distance / offset.length * (1 - GAP)) end
            end
        end
    end
    panel.position, panel.localScale = eye + (panel.position - eye) * scale, panel.localScale * scale
end
