-- Moves a panel in front of walls, furniture and patients that would hide it, and scales it down by the same factor.
local GAP = 0.1  -- fraction of the distance that is kept between the panel and an obstacle
local SOLID = 0xfffffffb -- all layers except "Ignore Raycast"
local LINES = 8  -- squares of a grid across the panel and up, whose corners have to be visible: trolleys have thin corners
local HANDS = 0.35 -- metres to a panel in front of the hands, which hang in the view without a headset

local usual = setmetatable({}, { __mode = "k" }) -- each panel's original position and scale

local function hides(thing) -- everything except the player's hands and what they hold
    local held = thing:GetComponentInParent("Hestan.Grabbable")
    return not (held and held.BeingHeld) and not thing:GetComponentInParent("Hestan.HestanPlayerController")
end

return function(panel)
    usual[panel] = usual[panel] or { panel.localPosition, panel.localScale }
    panel.localPosition, panel.localScale = table.unpack(usual[panel])
    local eye, size, scale = engine.Camera.main.object.position, panel:GetComponent("engine.Rectangle").size, 1
    if engine.FindComponent(Hestan.HestanPlayerController).ElevateCameraIfNoHMDPresent then
        scale = math.min(1, HANDS / (panel.position - eye).length)
    end
    for i = 0, LINES do
        for j = 0, LINES do
            local offset = panel:TransformPoint(engine.Vector3(size.x * (i / LINES - 0.5), size.y * (j / LINES - 0.5), 0)) - eye
            for _, hit in ipairs(engine.Space.RayAll(eye, offset, offset.length, SOLID, engine.Triggers.Ignore)) do
                if hides(hit.object) then scale = math.min(scale, hit.distance / offset.length * (1 - GAP)) end
            end
        end
    end
    panel.position, panel.localScale = eye + (panel.position - eye) * scale, panel.localScale * scale
end
