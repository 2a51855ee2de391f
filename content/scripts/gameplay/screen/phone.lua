-- Touch controls for phones: a joystick walks, and a finger anywhere else turns the view. Each hand has its buttons.
local answer = require "gameplay.screen.answer"
local dot = require "gameplay.screen.dot"
local hand_buttons = require "gameplay.screen.hand_buttons"
local hands = require "gameplay.hands"
local hint = require "gameplay.screen.hint"
local joystick = require "gameplay.screen.joystick"
local pause = require "gameplay.pause"
local swipe = require "gameplay.screen.swipe"
local thumb = require "gameplay.screen.thumb"
local view = require "gameplay.screen.view"
local phone = { buttons = {} }

local DOT = engine.Vector2(900, 450) -- units of the dot's canvas per screen; fewer than on a desktop, so that the dot looks larger
local HAND = { x = 0.17, y = -0.3, z = 0.55 } -- metres from the eyes: both hands are fully visible in portrait and landscape format
-- Long screens have a notch or camera at one end. It covers up to 6 % of the length; the controls' own margins are 2 % or more.
local LONG, CUTOUT = 1.9, 0.04 -- length by width, and the fraction of the length that is left free at both ends
local PUSHED = 0.1 -- deflection of the joystick, 0 to 1, at which a seated player stands up

function phone:enter()
    if Varnholt.Framework.GraphSetting.Instance:GetDeviceType() ~= "Handheld" then return end
    self:hide_controls(false) -- the menu may be open, and would later show the controls of the previous scene again
    if not Palmvane.MobileInputManager.Instance then self.own = engine.Instantiate("player/fingers") end -- scenes can have their own
    if not self.controls then
        self:show_controls()
        self:set_up_player()
    end
    self:adapt_to_scene()
    self.is_placed, self.width = false, nil
end

-- In a scene with its own touch controls, hides the ones of this module and moves the menu button to a free corner.
function phone:adapt_to_scene()
    local has_own = app.scene and (app.scene:GetComponentInChildren("Palmvane.MobileInputManager") or app.scene:GetComponentInChildren("Palmvane.QuickSetup"))
    for _, name in ipairs({ "Joystick", "LeftHand", "RightHand" }) do self.fingers:Find(name):SetActive(not has_own) end
    if has_own then
        hint:hide()
        hint.how = nil
    end
    local menu, corner = self.fingers:Find("Menu"):GetComponent("engine.Rectangle"), engine.Vector2(1, has_own and 0 or 1)
    menu.anchorMin, menu.anchorMax, menu.anchoredPosition = corner, corner, engine.Vector2(-70, has_own and 70 or -70)
end

function phone:show_controls()
    self.controls = engine.Instantiate("player/phone")
    self.fingers = self.controls:Find("Controls/Frame")
    hint:begin(self.fingers:Find("Hint"))
    joystick:begin(self.fingers:Find("Joystick"))
    self.buttons = {}
    for _, side in ipairs(hands.sides) do table.insert(self.buttons, hand_buttons.new(side, self.fingers)) end
    engine.FindComponent(Hestan.SpeechFader).enabled = false -- a screen doesn't cause motion sickness
    Palmvane.MobileInputManager.OnTouchBegan:add(function(touch)
        if engine.IsAlive(self.own) then thumb.come_down(self.own, touch.position) end
    end)
    Palmvane.MobileInputManager.OnSingleTap:add(function(place)
        if not self.hidden and not thumb.press_beside(place) then answer:tap(place) end
    end)
    local calls_menu = false
    self.fingers:Find("Sit"):GetComponent("engine.Button").onClick:add(function() self.seat:SitDown() end)
    self.fingers:Find("Menu"):GetComponent("engine.Button").onClick:add(function() calls_menu = true end)
    Hestan.InputBridge.OnInputsUpdated:add(function()
        local input = Hestan.InputBridge.Instance
        for _, one in ipairs(self.buttons) do one:write(input) end
        input.BackButtonDown = calls_menu and app.is_running -- in a room's first frame, the pause menu doesn't react to it yet
        calls_menu = calls_menu and not app.is_running
    end)
end

function phone:set_up_player()
    dot.follows_pointer = false
    Hestan.VRUISystem.Instance.allowInput = false -- fingers press the panels, not the rays of the hands
    local emulator = engine.FindComponent(Hestan.VREmulator)
    emulator.LeftControllerPosition = engine.Vector3(-HAND.x, HAND.y, HAND.z)
    emulator.RightControllerPosition = engine.Vector3(HAND.x, HAND.y, HAND.z)
end

-- Adapts the controls to the screen's size, which changes when the phone is rotated or unfolded.
function phone:fit_to_screen()
    local screen = engine.Camera.main.pixelRect
    if screen.width == self.width and screen.height == self.height then return end
    self.width, self.height = screen.width, screen.height
    thumb.place_panel()
    local frame, x, y = self.fingers:GetComponent("engine.Rectangle"), 0, 0
    if screen.width > LONG * screen.height then x = CUTOUT elseif screen.height > LONG * screen.width then y = CUTOUT end
    frame.anchorMin, frame.anchorMax = engine.Vector2(x, y), engine.Vector2(1 - x, 1 - y)
    hint:fit()
end

-- Shows a button that seats the player while they stand at a seat. Pushing the joystick makes them stand up.
function phone:offer_seat()
    self.seat = nil
    for _, seat in ipairs(engine.FindComponents(Hestan.SitDownResponse)) do
        if not seat.isStand and joystick.stick.Value.length > PUSHED then seat:StandUp() end
        if seat:CanSitDown() then self.seat = seat end
    end
    self.fingers:Find("Sit"):SetActive(self.seat ~= nil and not self.hidden)
end

-- Hides the controls while the menu is open, except for the button that closes it. Afterwards the hint is shown again.
function phone:hide_controls(is_menu_open)
    if is_menu_open == (self.hidden ~= nil) then return end
    if is_menu_open then
        self.hidden, joystick.beside = {}, nil -- a hidden joystick isn't notified when the finger is lifted
        for _, name in ipairs({ "Joystick", "LeftHand", "RightHand", "Hint" }) do
            local one = self.fingers:Find(name)
            if one.active then self.hidden[#self.hidden + 1] = one end
            one:SetActive(false)
        end
    else
        for _, one in ipairs(self.hidden) do one:SetActive(true) end
        self.hidden = nil
        hint:show(hint.how)
    end
end

function phone:enlarge_dot()
    if dot.mark == self.mark then return end
    self.mark = dot.mark
    local scaler = self.mark and self.mark:GetComponent("engine.CanvasScaler")
    if scaler then scaler.referenceResolution, scaler.matchWidthOrHeight = DOT, 0.5 end
end

function phone:update(seconds)
    if not self.controls then return end
    if not self.is_placed then view.place_player() end
    self.is_placed = true
    self:fit_to_screen()
    self:hide_controls(pause:covers_room())
    self.fingers:Find("Menu"):SetActive(not pause.has_ad()) -- the menu doesn't open on top of an ad
    swipe.keep_pace(engine.Time.unscaledFrameTime, self.hidden ~= nil)
    for _, one in ipairs(self.buttons) do one:update(seconds, self.hidden ~= nil) end
    joystick:update()
    self:offer_seat()
    if not self.hidden then hint:update() end
    self:enlarge_dot()
    local chosen = engine.EventSystem.current.currentSelectedGameObject -- a text field, while the on-screen keyboard is open
    local field = chosen and chosen:GetComponent("engine.InputField")
    self.fingers.parent:SetActive(not (field and field.isFocused))
end

function phone:dispose()
    if engine.IsAlive(self.controls) then GameUtility.Destroy(self.controls) end
    self.controls = nil
end

return phone
