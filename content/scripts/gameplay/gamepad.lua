-- A game controller presses panels at the aiming dot, as the mouse does at its pointer. While a menu is open, the view doesn't turn,
-- so the sticks move the dot, and the directional pad moves it from control to control.
local aim = require "gameplay.aim"
local controls = require "gameplay.controls"
local pause = require "gameplay.pause"
local gamepad = { buttons = {}, direction = engine.Vector2(0, 0), wait = 0 }

local CROSSING = 1.2 -- seconds that the dot takes across the screen's height
local DRIFT = 0.1    -- a stick that is tilted less counts as released
local DELAY, INTERVAL = 0.5, 0.1 -- seconds until a held directional pad repeats its step, and between repetitions

function gamepad:enter()
    self.any, self.stick = engine.Load("input/gamepad", engine.InputAction), engine.Load("input/sticks", engine.InputAction)
    self.pointer, self.confirm = engine.Load("input/pointer", engine.InputAction), engine.Load("input/confirm", engine.InputAction)
    self.back, self.pad = engine.Load("input/back", engine.InputAction), engine.Load("input/dpad", engine.InputAction)
    for _, side in ipairs(aim.sides) do self.buttons[side] = engine.Load("input/press" .. side, engine.InputAction) end
end

-- Whether the player has used the game controller last, and not the mouse. A press doesn't end before its button is released.
function gamepad:is_in_use()
    local place = self.pointer:ReadValue2D()
    if self.place and (place - self.place).length > 0 then self.is_used = self.presses end
    self.place = place
    self.is_used = self.is_used or self.any:IsPressed() or self.stick:ReadValue2D().length > DRIFT
    return self.is_used
end

-- Outside of menus, the buttons `confirm` and `back` make the player jump and crouch. A menu therefore ignores them until they are
-- pressed again, and reacts when they are released.
local function is_held(button, was_held) return button:IsPressed() and (was_held or button:WasPerformed()) end
function gamepad:watch_back(in_menu)
    local was_held = self.goes_back
    self.goes_back = in_menu and is_held(self.back, was_held)
    if in_menu and was_held and not self.goes_back then pause:go_back() end
end

-- A hand that holds an item presses nothing, because its button stays pressed.
function gamepad:is_pressing(in_menu)
    self.confirms = in_menu and is_held(self.confirm, self.confirms)
    if self.confirms then return true end
    for side, button in pairs(self.buttons) do
        local hand = aim.hands[side]
        if button:IsPressed() and not (hand and hand.HoldingItem) then return true end
    end
    return false
end

-- Moves the dot to the next control. Like an arrow key, a held directional pad repeats this.
function gamepad:step()
    local direction = self.pad:ReadValue2D()
    if direction.x ~= 0 and direction.y ~= 0 then return end -- the thumb has slipped to a diagonal
    local is_new = (direction - self.direction).length > 0
    self.direction, self.wait = direction, is_new and DELAY or self.wait - engine.Time.unscaledFrameTime
    if direction.length == 0 or self.presses or not is_new and self.wait > 0 then return end
    if not is_new then self.wait = INTERVAL end
    aim:move_dot(controls.step(aim:dot(), direction) - aim:dot())
end
-- The stick moves the dot freely, for example to drag a slider. When it is released beside a control, the dot goes to the nearest one.
function gamepad:steer()
    local stick = self.stick:ReadValue2D()
    if stick.length > DRIFT then
        self.steers = true
        aim:move_dot(stick * (engine.Camera.main.pixelRect.height / CROSSING * engine.Time.unscaledFrameTime))
    elseif self.steers and not self.presses then
        self.steers = false
        aim:move_dot(controls.settle(aim:dot()) - aim:dot())
    end
end

function gamepad:update()
    if not aim.mark then return end -- the headset is on
    local in_menu, is_used = pause:covers_room(), self:is_in_use()
    aim.mark:SetActive(is_used or not in_menu)
    if not is_used then return end
    if in_menu then
        self:steer()
        self:step()
    end
    self:watch_back(in_menu)
    self.presses = self:is_pressing(in_menu)
    engine.EventSystem.current.object:GetComponent(Hestan.DotPointer):Point(aim:dot(), self.presses)
end

return gamepad
