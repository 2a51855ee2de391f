-- Brings a panel before walls, furniture and patients that would hide it: nearer, and smaller by as much.
local GAP = 0.1  -- part of the way that is left before them
local SOLID = 0xfffffffb -- layers: all but "Ignore Raycast"
local LINES = 8  -- of sight, across the panel and up; one more each way: a trolley has thin corners
local HANDS = 0.35 -- metres to before the hands, which hang in the view of who has no headset

local usual = setmetatable({}, { __mode = "k" }) -- each panel's own place, for the next time

local function hides(thing) -- the player's own hands don't, nor what they hold
    local held = thing:GetComponentInParent("Hestan.Grabbable")
    return not (held and held.BeingHeld) and not thing:GetComponentInParent("Hestan.HestanPlayerController")
end

return function(panel)
    usual[panel] = usual[panel] or { panel.localPosition, panel.localScale }
    panel.localPosition, panel.localScale = table.unpack(usual[panel])
    local eye, size, part = engine.Camera.main.object.position, panel:GetComponent("engine.Rectangle").size, 1
    if engine.FindComponent(Hestan.HestanPlayerController).ElevateCameraIfNoHMDPresent then
        part = math.min(1, HANDS / (panel.position - eye).length)
    end
    for i = 0, LINES do
        for j = 0, LINES do
            local way = panel:TransformPoint(engine.Vector3(size.x * (i / LINES - 0.5), size.y * (j / LINES - 0.5), 0)) - eye
            for _, hit in ipairs(engine.Space.RayAll(eye, way, way.length, SOLID, engine.Triggers.Ignore)) do
                if hides(hit.object) then part = math.min(part, hit.distance / way.length * (1 - GAP)) end
            end
        end
    end
    panel.position, panel.localScale = eye + (panel.position - eye) * part, panel.localScale * part
end
