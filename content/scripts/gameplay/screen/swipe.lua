-- Fingers that turn the view on a phone.
local contact = require "gameplay.screen.contact"
local thumb = require "gameplay.screen.thumb"
local swipe = {}

local TURN = 110    -- degrees that the view turns when a finger crosses the screen's shorter side
local FASTEST = 500 -- degrees per second: fastest turn of the view

-- Returns the degrees that the view turns for each pixel. A high-resolution screen has more of them, and a folding phone changes its size.
local function degrees_per_pixel() return TURN / thumb.shorter_side() end

-- Adapts the emulator, which smooths per frame, so that a finger turns the view as far and as softly at 15 frames per second as
-- at 120. While a menu is open, a finger beside it doesn't turn the view away from it.
function swipe.keep_pace(seconds, has_menu)
    local emulator, frames, turn = engine.FindComponent(Hestan.VREmulator), seconds * 72, degrees_per_pixel()
    emulator.MobileCameraSensitivityX, emulator.MobileCameraSensitivityY = has_menu and 0 or turn, has_menu and 0 or turn
    emulator.MaxRotationSpeedPerFrame = FASTEST * seconds / turn
    emulator.MobileSmoothingFactor, emulator.InputDecayRate = 0.65 ^ frames, 0.6 ^ frames
end

-- Turns the view with a finger that came down on a button, which the emulator ignores.
function swipe.turn(finger)
    local angles = finger.delta * degrees_per_pixel()
    if angles.length == 0 then return end
    local emulator, turning = engine.FindComponent(Hestan.VREmulator), engine.FindComponent(Hestan.PlayerRotation)
    emulator.mouseRotationY = emulator.mouseRotationY - angles.y
    -- Hands and held items turn along at once, except for a hand that follows the dot along a surface: its line would have steps.
    local touches = contact.is_touching()
    if not touches then turning.OnBeforeRotate:raise() end
    turning.object:Rotate(engine.Vector3(0, angles.x, 0))
    if not touches then turning.OnAfterRotate:raise() end
end

return swipe
