-- A game controller presses panels at the aiming dot, as the mouse does at its pointer. While a menu is open, the view doesn't turn:
-- the directional pad, the left stick and the keyboard's arrows move the dot from control to control, and the right stick moves it freely.
-- A page of the menu opens without the dot. The first input shows it on the page's first control, and does nothing else.
local aim = require "gameplay.screen.aim"
local buttons = require "gameplay.screen.buttons"
local controls = require "gameplay.controls"
local dot = require "gameplay.screen.dot"
local hands = require "gameplay.hands"
local pause = require "gameplay.pause"
local gamepad = { direction = engine.Vector2(0, 0), wait = 0, chosen = setmetatable({}, { __mode = "k" }) }
local actions = {} -- the input actions by their names

local CROSSING = 1.2 -- seconds that the dot takes across the screen's height
local DRIFT = 0.1    -- a stick that is tilted less counts as released
local TILTED, RELEASED = 0.6, 0.3 -- tilts at which the left stick makes a step, and at which it can make the next one
local DIAGONAL = 0.7 -- a thumb is between two directions when the smaller tilt is a larger fraction of the other one
local DELAY, INTERVAL = 0.5, 0.1 -- seconds until a held directional pad repeats its step, and between repetitions

function gamepad:enter()
    for _, name in ipairs({ "gamepad", "sticks", "steps", "dot", "pointer", "confirm", "pressLeft", "pressRight", "back", "jump" }) do
        actions[name] = engine.Load("input/" .. name, engine.InputAction)
    end
end

-- Whether the player has used the game controller or the keys that replace it last, and not the mouse. A press doesn't end before its
-- button is released. `is_used` is true only for a game controller.
function gamepad:points()
    local place = actions.pointer:ReadValue2D()
    if self.place and (place - self.place).length > 0 then
        self.is_used, self.has_keys = self.is_used and self.presses, self.has_keys and self.presses
    end
    self.place = place
    self.is_used = self.is_used or actions.gamepad:IsPressed() or actions.sticks:ReadValue2D().length > DRIFT
    for _, action in ipairs({ actions.steps, actions.confirm, actions.pressLeft, actions.pressRight }) do
        self.has_keys = self.has_keys or action:WasPerformed() -- a mouse may move while a key holds an item
    end
    return self.is_used or self.has_keys
end

-- Outside of menus, the button `back` makes the player crouch. A menu therefore ignores it until it is pressed again, and reacts when it
-- is released.
function gamepad:watch_back(in_menu)
    local was_held = self.goes_back
    self.goes_back = in_menu and actions.back:IsPressed() and (was_held or actions.back:WasPerformed())
    if in_menu and was_held and not self.goes_back then pause:go_back() end
end

local function pointer() return engine.EventSystem.current.object:GetComponent(Hestan.DotPointer) end
-- The button `confirm` also jumps. While the dot is on a button in the room, it presses that instead.
function gamepad:press_or_jump(in_menu)
    local can_press = dot.is_used and self.is_used and not in_menu and (aim.on.button or pointer().control) ~= nil
    local is_new = actions.confirm:WasPerformed() and self.blocks_jump
    self.confirms = can_press and actions.confirm:IsPressed() and (is_new or self.confirms)
    if self.confirms and is_new and aim.on.button then buttons:press(aim.on.button) end
    if can_press and not self.blocks_jump then
        self.blocks_jump = true
        actions.jump:Disable()
    elseif self.blocks_jump and not can_press and not actions.confirm:IsPressed() then -- a button may disappear while it is pressed
        self.blocks_jump = false
        actions.jump:Enable()
    end
end

-- A hand that holds an item presses nothing, because its button stays pressed.
function gamepad:is_pressing(in_menu)
    if self.confirms or in_menu and actions.confirm:IsPressed() then return true end
    for _, side in ipairs(hands.sides) do
        if actions["press" .. side]:IsPressed() and not hands[side].HoldingItem then return true end
    end
    return false
end

-- Returns the direction of the steps that the player makes, or zero.
function gamepad:read_steps()
    local tilt = actions.steps:ReadValue2D()
    local x, y = math.abs(tilt.x), math.abs(tilt.y)
    local larger = math.max(x, y)
    if larger < RELEASED then return engine.Vector2(0, 0) end
    if larger < TILTED or math.min(x, y) > DIAGONAL * larger then return self.direction end
    return x > y and engine.Vector2(tilt.x / x, 0) or engine.Vector2(0, tilt.y / y)
end
-- Moves the dot to the next control. Like an arrow key, a held directional pad repeats this.
function gamepad:step(direction)
    local is_new = (direction - self.direction).length > 0
    self.wait = is_new and DELAY or self.wait - engine.Time.unscaledFrameTime
    if direction.length == 0 or self.presses or not is_new and self.wait > 0 then return end
    if not is_new then self.wait = INTERVAL end
    self:move_to(controls.step(dot:position(), direction))
end
-- The right stick moves the dot freely, for example to drag a slider. When it is released beside a control, the dot goes to the
-- nearest one.
function gamepad:steer(tilt)
    if tilt.length > DRIFT then
        self.steers = true
        dot:move(tilt * (engine.Camera.main.pixelRect.height / CROSSING * engine.Time.unscaledFrameTime))
    elseif self.steers and not self.presses then
        self.steers = false
        self:move_to(controls.settle(dot:position()))
    end
end
function gamepad:move_to(place) dot:move(place - dot:position()) end

-- Puts the dot on the control that has opened another page when the player returns from it.
function gamepad:turn_page()
    local page = controls.page()
    if page == self.page then return end
    self.page, self.waits = page, true
    local chosen = self.chosen[page]
    self.has_dot = engine.IsAlive(chosen)
    if self.has_dot then self:move_to(controls.place_of(chosen)) end
end
function gamepad:leave_menu()
    self.page = nil
    if self.is_used or self.has_keys then dot.place = nil end -- the dot returns to the middle
end
-- Lets the player choose and press a control. Buttons and sticks that were used when the page opened do nothing until they are released.
function gamepad:choose()
    local direction, tilt, presses = self:read_steps(), actions.dot:ReadValue2D(), self:is_pressing(true)
    local is_idle = direction.length == 0 and tilt.length <= DRIFT and not presses
    if is_idle then
        self.waits = false
    elseif not self.waits and not self.has_dot then
        local first = controls.first(self.page)
        self.waits, self.has_dot = true, first ~= nil
        if first then self:move_to(controls.place_of(first)) end
    end
    if not self.waits then
        self:steer(tilt)
        self:step(direction)
    end
    self.direction, self.presses = direction, presses and not self.waits
    if self.presses then self.chosen[self.page] = controls.nearest(dot:position()) end
end

-- Shows a frame around the control under the dot, because the dot itself is hard to find from a sofa.
function gamepad:show_choice(is_wanted)
    local frame, control, is_on_it = dot.mark:Find("Frame"), nil, false
    if is_wanted then control, is_on_it = controls.nearest(dot:position()) end
    frame:SetActive(is_on_it)
    if not is_on_it then return end
    local screen, low, high = engine.Camera.main.pixelRect, controls.corners(control.object)
    local shape = frame:GetComponent("engine.Rectangle")
    shape.anchorMin = engine.Vector2(low.x / screen.width, low.y / screen.height)
    shape.anchorMax = engine.Vector2(high.x / screen.width, high.y / screen.height)
end

function gamepad:update()
    if not dot.is_used then return self:press_or_jump(false) end -- the headset is on
    local in_menu = pause:covers_room()
    local points = self:points()
    self:press_or_jump(in_menu)
    if in_menu then
        self:turn_page()
        self:choose()
    elseif self.page then
        self:leave_menu()
    end
    local has_dot = points and self.has_dot or not in_menu
    dot.mark:SetActive(has_dot)
    self:show_choice(in_menu and has_dot)
    if not points then return end
    self:watch_back(in_menu)
    if not in_menu then self.presses = self:is_pressing(false) end
    local place = has_dot and dot:position() or engine.Vector2(-1, -1) -- outside of the screen; the mouse's arrow stays hidden
    pointer():Point(place, self.presses)
end

return gamepad
