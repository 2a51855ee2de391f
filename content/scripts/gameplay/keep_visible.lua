-- Moves a panel in front of walls, furniture and patients that would hide it, and scales it down by the same factor.
local clear_fraction = require("gameplay.clear_fraction")
local headset = require("gameplay.headset")
local NEARER = 0.35 -- metres: maximum distance without a headset, so that the panel is in front of the player's hands

local originals = setmetatable({}, { __mode = "k" }) -- each panel's original position and scale

-- `lines` is for panels that call this in each frame: the number of squares along each side, for example 2.
return function(panel, lines)
    originals[panel] = originals[panel] or { panel.localPosition, panel.localScale }
    panel.localPosition, panel.localScale = table.unpack(originals[panel])
    local eye = engine.Camera.main.object.position
    local scale = clear_fraction(panel, panel:GetComponent("engine.Rectangle").size, lines)
    if not headset.is_on() then scale = math.min(scale, NEARER / (panel.position - eye).length) end
    panel.position, panel.localScale = eye + (panel.position - eye) * scale, panel.localScale * scale
end
