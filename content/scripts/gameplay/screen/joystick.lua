-- The joystick on a phone's screen, which follows the first finger. One that comes down beside it may be a resting palm, so the joystick
-- ignores it until it moves, and a thumb on the joystick itself takes over.
local thumb = require "gameplay.screen.thumb"
local joystick = { beside = nil } -- the finger that is ignored

function joystick:begin(object)
    self.object, self.stick = object, object:GetComponent("Palmvane.UI.VirtualJoystick")
    local events = object:GetComponent("Hestan.PointerEvents")
    events.OnPointerDownEvent:add(function(finger) self:press(finger) end)
    events.OnPointerUpEvent:add(function(finger)
        if self.beside and self.beside.pointerId == finger.pointerId then self.beside = nil end
    end)
end
function joystick:is_below(finger)
    for _, hit in ipairs(Palmvane.MobileInputManager.GetUIElementsUnderPointer(finger.position)) do
        if hit == self.object then return true end
    end
    return false
end
function joystick:press(finger)
    local is_thumb = self:is_below(finger)
    if self.stick.ControllingPointerId == finger.pointerId then
        self.beside = not is_thumb and finger or nil
        if self.beside then self.stick:ForceReleasePointer() end
    elseif self.beside and is_thumb then
        self.beside = nil
        self.stick:ForceReleasePointer()
        self.stick:OnPointerDown(finger)
    end
end
function joystick:update()
    if self.beside and not self.stick.IsPointerLocked and thumb.drags(self.beside) then self.stick:OnPointerDown(self.beside) end
end

return joystick
