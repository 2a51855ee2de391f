-- A lever or joystick tips when the player looks up or down: the hand on it keeps its height.
local handle = require "gameplay.screen.handles.handle"
local lever = handle:kind()

local function is_joystick(thing) return thing:GetComponent(Hestan.JoystickControl) ~= nil end
function lever.fits(thing) return is_joystick(thing) or thing:GetComponent(Hestan.Lever) ~= nil end

function lever:grip_at(place)
    local stick = self.thing
    if not is_joystick(stick) then return place end
    return stick.position + engine.Vector3.Project(place - stick.position, stick.forward) -- beside its axis, the hand would tip it
end
function lever:follow()
    local eye, ahead = engine.Camera.main.object, self.in_view.normalized
    local fall = -eye:TransformDirection(ahead).y
    -- A player who looks above the horizon pushes the lever to its end.
    local distance = fall > 0 and math.min((eye.position.y - self.at.y) / fall, handle.ARM) or handle.ARM
    self:pull(ahead * distance)
end

return lever
