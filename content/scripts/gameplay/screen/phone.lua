-- Touch controls for phones: a joystick walks, and a finger anywhere else turns the view. Each hand has a button that takes and
-- releases items, and above it one that uses the held item.
local aim = require "gameplay.screen.aim"
local answer = require "gameplay.screen.answer"
local desktop = require "gameplay.screen.desktop"
local handles = require "gameplay.screen.handles"
local pause = require "gameplay.pause"
local prepare = require "gameplay.prepare"
local thumb = require "gameplay.screen.thumb"
local phone = { empty = { Left = 0, Right = 0 }, had = {}, labels = {}, resting = {}, held = {}, done = {} }

local TURN = 110    -- degrees that the view turns when a finger crosses the screen's shorter side
local FASTEST = 500 -- degrees per second: fastest turn of the view
local WOBBLE = 0.04 -- movement of a thumb on a button or a resting palm, as a fraction of the screen's shorter side
local DOT = engine.Vector2(900, 450) -- units of the dot's canvas per screen; fewer than on a desktop, so that the dot looks larger
local HAND = { x = 0.17, y = -0.3, z = 0.55 } -- metres from the eyes: both hands are fully visible in portrait and landscape format
local HINT = { tall = 510, wide = 360 } -- width of the hint in the canvas's units: on a wide screen, the room's board is next to it
local READING, GLANCE = 20, 8 -- seconds that instructions are shown, and a task that the player has done before
local EMPTY = 0.7  -- seconds until an empty hand opens: an item may still be flying to it, and a tap has to leave a visible mark in clay
-- Long screens have a notch or camera at one end. It covers up to 6 % of the length; the controls' own margins are 2 % or more.
local LONG, CUTOUT = 1.9, 0.04 -- length by width, and the fraction of the length that is left free at both ends
local HOLD = 0.25  -- seconds after which a finger on a hand's button uses the hand, in rooms where hands shape something
local REST = 2.5   -- seconds after which a finger on a hand's button is no longer a tap, even a slow one, but a resting thumb or palm
local LOST = 0.1   -- seconds until a hand opens after it has lost its item
local PUSHED = 0.1 -- deflection of the joystick, 0 to 1, at which a seated player stands up
local TAKE, LET_GO = "take", "let go"
local HOW_TO_PUT = "Let go to put it where the dot is"
local HOW_TO_USE = "Use it or let go where the dot is"
local PLAYING = { "Joystick", "LeftHand", "RightHand", "Hint" }

local function is_phone()
    return Varnholt.Framework.GraphSetting.Instance:GetDeviceType() == "Handheld"
end

function phone:enter()
    if not is_phone() then return end
    self:hide_controls(false) -- the menu may be open, and would later show the controls of the previous scene again
    if not Palmvane.MobileInputManager.Instance then self.own = engine.Instantiate("player/fingers") end -- scenes can have their own
    if not self.controls then
        self:show_controls()
        self:set_up_player()
    end
    self:adapt_to_scene()
    self.is_placed, self.width = false, nil
end

function phone:label_hand(side, is_full)
    local text = is_full and LET_GO or app.room and app.room.grip or TAKE
    if text == self.labels[side] then return end
    self.labels[side] = text
    self.fingers:Find(side .. "Hand/Text"):GetComponent("engine.Label").text = text
end

-- In a scene with its own touch controls, hides the ones of this module and moves the menu button to a free corner.
function phone:adapt_to_scene()
    local has_own = app.scene and (app.scene:GetComponentInChildren("Palmvane.MobileInputManager") or app.scene:GetComponentInChildren("Palmvane.QuickSetup"))
    for _, name in ipairs({ "Joystick", "LeftHand", "RightHand" }) do self.fingers:Find(name):SetActive(not has_own) end
    if has_own then
        self.hint:SetActive(false)
        self.how = nil
    end
    local menu, corner = self.fingers:Find("Menu"):GetComponent("engine.Rectangle"), engine.Vector2(1, has_own and 0 or 1)
    menu.anchorMin, menu.anchorMax, menu.anchoredPosition = corner, corner, engine.Vector2(-70, has_own and 70 or -70)
end

function phone:show_controls()
    self.controls = engine.Instantiate("player/phone")
    self.fingers = self.controls:Find("Controls/Frame")
    self.hint = self.fingers:Find("Hint")
    self:show_hint(self.hint:Find("Text"):GetComponent("engine.Label").text)
    self.toggles, self.labels, self.resting = {}, {}, {}
    engine.FindComponent(Hestan.SpeechFader).enabled = false -- a screen doesn't cause motion sickness
    Palmvane.MobileInputManager.OnTouchBegan:add(function(touch)
        if engine.IsAlive(self.own) then thumb.come_down(self.own, touch.position) end
    end)
    Palmvane.MobileInputManager.OnSingleTap:add(function(place)
        if not self.hidden and not thumb.press_beside(place) then answer:tap(place) end
    end)
    local held, before, calls_menu = self.held, {}, false
    for _, side in ipairs({ "Left", "Right" }) do
        local grip, trigger = side .. "Grip", side .. "Trigger"
        held[grip], held[trigger], before[grip], before[trigger] = false, false, false, false
        self.toggles[side] = self.fingers:Find(side .. "Hand"):GetComponent("engine.Toggle")
        self.toggles[side].onValueChanged:add(function(closed)
            held[grip], held[trigger], self.use_finger = closed, false, nil
            if closed and not next(aim.on) then thumb.press_ahead() end -- the dot may be on a panel
        end)
        local thumb_on_hand = self.fingers:Find(side .. "Hand"):GetComponent("Hestan.PointerEvents")
        thumb_on_hand.OnPointerDownEvent:add(function(pointer) self.resting[side] = { pointer = pointer, seconds = 0 } end)
        thumb_on_hand.OnPointerUpEvent:add(function(pointer)
            local finger = self.resting[side] or {}
            local rests = finger.seconds and finger.seconds > REST
            if finger.uses or finger.turns or rests then pointer.eligibleForClick = false end -- otherwise the hand would now close or open
            if finger.uses then held[trigger], self.use_finger = false, nil end
            self.resting[side] = nil
        end)
        local finger = self.fingers:Find(side .. "Use"):GetComponent("Hestan.PointerEvents")
        finger.OnPointerDownEvent:add(function(pointer) held[trigger], self.use_finger, self.sweeps = true, pointer, false end)
        finger.OnPointerUpEvent:add(function() held[trigger], self.use_finger = false, nil end)
    end
    local thumb_on_joystick = self.fingers:Find("Joystick"):GetComponent("Hestan.PointerEvents")
    thumb_on_joystick.OnPointerDownEvent:add(function(finger) self:press_joystick(finger) end)
    thumb_on_joystick.OnPointerUpEvent:add(function(finger)
        if self.beside and self.beside.pointerId == finger.pointerId then self.beside = nil end
    end)
    self.fingers:Find("Sit"):GetComponent("engine.Button").onClick:add(function() self.seat:SitDown() end)
    self.fingers:Find("Menu"):GetComponent("engine.Button").onClick:add(function() calls_menu = true end)
    Hestan.InputBridge.OnInputsUpdated:add(function()
        local input = Hestan.InputBridge.Instance
        for control, is_held in pairs(held) do
            input[control] = is_held and 1 or 0
            input[control .. "Down"] = is_held and not before[control]
            input[control .. "Up"] = before[control] and not is_held
            before[control] = is_held
        end
        input.BackButtonDown = calls_menu and app.is_running -- in a room's first frame, the pause menu doesn't react to it yet
        calls_menu = calls_menu and not app.is_running
    end)
end

-- Shows the current task, because the room's board is mostly out of sight, and instructions for new players. A task that the
-- player has never done stays visible until it is done, if it can be done.
function phone:show_hint(how)
    self.task, self.how = app.room and app.room.task, how
    local lines = { self.task and "<b>" .. self.task .. "</b>" }
    if engine.FindComponent(Hestan.Grabbable) then lines[#lines + 1] = how end -- the stage has no items
    if #lines == 0 then return self.hint:SetActive(false) end
    local text = self.hint:Find("Text"):GetComponent("engine.Label")
    text.text = table.concat(lines, "\n")
    self.hint:SetActive(true)
    self:fit_hint()
    app.timers:cancel(self.hide_timer)
    if self.task and not self.done[self.task] and not app.room.is_endless then return end
    self.hide_timer = app.timers:after(how and READING or GLANCE, function() self.hint:SetActive(false) end)
end
function phone:fit_hint()
    local screen, shape = engine.Camera.main.pixelRect, self.hint:GetComponent("engine.Rectangle")
    shape.sizeDelta = engine.Vector2(screen.width > screen.height and HINT.wide or HINT.tall, shape.sizeDelta.y)
    local height = self.hint:Find("Text"):GetComponent("engine.Label").preferredHeight + 32 -- depends on the width
    shape.sizeDelta = engine.Vector2(shape.sizeDelta.x, height)
end
function phone:watch_task()
    local task = app.room and app.room.task
    if task == self.task then return end
    if self.task then self.done[self.task] = true end
    self:show_hint(not self.has_taken and self.how or nil)
end
-- Explains how to use an item and put it down while the player holds the first one. A player who holds a handle already knows how to
-- take items, so the first instructions disappear.
function phone:watch_hands()
    if self.has_put then return end
    local held
    for side, hand in pairs(aim.hands) do
        if hand.HoldingItem and handles.reaching[side] and self.how and not self.has_taken then self:show_hint() end
        local item = hand.HoldingItem and not handles.reaching[side] and hand.HeldGrabbable
        if item and not item.object:GetComponent(LimbGrabbableCondition) then held = item end
    end
    if held and not self.has_taken then
        self.has_taken = true
        self:show_hint(handles.can_use(held) and HOW_TO_USE or HOW_TO_PUT)
    elseif self.has_taken and not held then
        self.has_put = true
        self:show_hint()
    end
end

function phone:set_up_player()
    aim.points = false
    Hestan.VRUISystem.Instance.allowInput = false -- fingers press the panels, not the rays of the hands
    local emulator = engine.FindComponent(Hestan.VREmulator)
    emulator.LeftControllerPosition = engine.Vector3(-HAND.x, HAND.y, HAND.z)
    emulator.RightControllerPosition = engine.Vector3(HAND.x, HAND.y, HAND.z)
end

function phone:place_player()
    self.is_placed = true
    desktop.place_player()
    engine.FindComponent(Hestan.VREmulator).mouseRotationY = desktop.tilt()
end

-- Adapts the controls to the screen's size, which changes when the phone is rotated or unfolded.
function phone:fit_to_screen()
    local screen = engine.Camera.main.pixelRect
    if screen.width == self.width and screen.height == self.height then return end
    self.width, self.height = screen.width, screen.height
    if engine.IsAlive(self.own) then thumb.tune(self.own) end
    thumb.place_panel()
    local frame, x, y = self.fingers:GetComponent("engine.Rectangle"), 0, 0
    if screen.width > LONG * screen.height then x = CUTOUT elseif screen.height > LONG * screen.width then y = CUTOUT end
    frame.anchorMin, frame.anchorMax = engine.Vector2(x, y), engine.Vector2(1 - x, 1 - y)
    self:fit_hint()
end

-- Adapts the emulator, which smooths per frame, so that a finger turns the view as far and as softly at 15 frames per second as
-- at 120.
function phone:keep_pace(seconds)
    local emulator, frames = engine.FindComponent(Hestan.VREmulator), seconds * 72
    -- Relative to the screen's size, because on a high-resolution screen the same movement has more pixels. A folding phone changes
    -- its size.
    self.turn = TURN / thumb.shorter_side()
    local turn = self.hidden and 0 or self.turn -- otherwise a finger beside the menu would turn the view away from it
    emulator.MobileCameraSensitivityX, emulator.MobileCameraSensitivityY = turn, turn
    emulator.MaxRotationSpeedPerFrame = FASTEST * seconds / self.turn
    emulator.MobileSmoothingFactor, emulator.InputDecayRate = 0.65 ^ frames, 0.6 ^ frames
end

-- A finger that has left its use button also turns the view, to pull with tweezers or to sweep with a jet.
function phone:sweep()
    local finger = self.use_finger
    if not finger or self.hidden then return end
    self.sweeps = self.sweeps or (finger.position - finger.pressPosition).length > WOBBLE * thumb.shorter_side()
    if self.sweeps then self:turn_with(finger) end
end
-- So does one that has left a hand's button, because thumbs often begin to look around there. It no longer taps the button.
function phone:look_from_hands()
    for side, finger in pairs(self.resting) do
        local pointer, button = finger.pointer, self.toggles[side].object
        local is_down = pointer.pointerClick == button -- a hidden button isn't notified when the finger is lifted
        finger.turns = finger.turns or thumb.drags(pointer) and pointer.pointerCurrentRaycast.gameObject ~= button
        if is_down and finger.turns and not finger.uses and not self.hidden then self:turn_with(pointer) end
    end
end
function phone:turn_with(finger)
    local angles = finger.delta * self.turn
    if angles.length == 0 then return end
    local emulator, turning = engine.FindComponent(Hestan.VREmulator), engine.FindComponent(Hestan.PlayerRotation)
    emulator.mouseRotationY = emulator.mouseRotationY - angles.y
    -- Hands and held items turn along at once, except for a hand that follows the dot along a surface: its line would have steps.
    local touches = handles:is_touching()
    if not touches then turning.OnBeforeRotate:raise() end
    turning.object:Rotate(engine.Vector3(0, angles.x, 0))
    if not touches then turning.OnAfterRotate:raise() end
end

-- In rooms where hands shape something, a finger that rests on a hand's button uses the hand until it is lifted.
function phone:use_hands(seconds)
    for side, finger in pairs(self.resting) do
        finger.seconds = finger.seconds + seconds
        local can_use = app.room and app.room.grip and not self.hidden and not self.toggles[side].isOn
        if can_use and not finger.uses and finger.seconds > HOLD then
            finger.uses, self.use_finger, self.sweeps = true, finger.pointer, false
            self.held[side .. "Trigger"] = true
        elseif finger.uses and not can_use then
            self.resting[side], self.use_finger = nil, nil
            self.held[side .. "Trigger"] = false
        end
    end
end

-- Opens closed hands that hold nothing, so that the next tap takes an item.
function phone:open_empty_hands(seconds)
    for side, hand in pairs(aim.hands) do
        local flying = hand.RemoteGrabbingGrabbable -- possibly to the other hand, if both were closed together
        local is_on_its_way = flying and flying.FlyingToGrabber == hand or handles.reaching[side]
        local is_empty = self.toggles[side].isOn and not hand.HoldingItem and not is_on_its_way
        self.empty[side] = is_empty and self.empty[side] + seconds or 0
        self:label_hand(side, self.toggles[side].isOn and not is_empty)
        self.had[side] = self.toggles[side].isOn and (self.had[side] or hand.HoldingItem)
        if self.empty[side] > (self.had[side] and LOST or EMPTY) then self.toggles[side].isOn = false end
    end
end
local function holds_wheel()
    for _, hand in pairs(aim.hands) do
        if handles.steers(hand.HeldGrabbable) then return true end
    end
    return false
end
-- Shows the use button of each hand while the held item has a use, and those of both hands to drive and reverse. A hidden button isn't
-- notified when the finger is lifted, so the trigger is released here.
function phone:offer_use()
    local drives = holds_wheel()
    for side, hand in pairs(aim.hands) do
        local use, is_closed = self.fingers:Find(side .. "Use"), self.toggles[side].isOn
        local is_wanted = not self.hidden and (drives or is_closed and handles.can_use(hand.HeldGrabbable)) or false
        if use.active ~= is_wanted then
            use:SetActive(is_wanted)
            self.held[side .. "Trigger"], self.use_finger = false, nil
        end
    end
end

local function is_on(panel, place)
    for _, hit in ipairs(Palmvane.MobileInputManager.GetUIElementsUnderPointer(place)) do
        if hit == panel then return true end
    end
    return false
end
-- The joystick follows the first finger. One that comes down beside it may be a resting palm, so the joystick ignores it until it
-- moves, and a thumb on the joystick itself takes over.
function phone:press_joystick(finger)
    local joystick = self.fingers:Find("Joystick")
    local stick, is_thumb = joystick:GetComponent("Palmvane.UI.VirtualJoystick"), is_on(joystick, finger.position)
    if stick.ControllingPointerId == finger.pointerId then
        self.beside = not is_thumb and finger or nil
        if self.beside then stick:ForceReleasePointer() end
    elseif self.beside and is_thumb then
        self.beside = nil
        stick:ForceReleasePointer()
        stick:OnPointerDown(finger)
    end
end
function phone:follow_finger_beside_joystick()
    local finger, stick = self.beside, self.fingers:Find("Joystick"):GetComponent("Palmvane.UI.VirtualJoystick")
    if not finger or stick.IsPointerLocked then return end
    if (finger.position - finger.pressPosition).length > WOBBLE * thumb.shorter_side() then stick:OnPointerDown(finger) end
end

-- Shows a button that seats the player while they stand at a seat. Pushing the joystick makes them stand up.
function phone:offer_seat()
    local stick = self.fingers:Find("Joystick"):GetComponent("Palmvane.UI.VirtualJoystick").Value
    self.seat = nil
    for _, seat in ipairs(engine.FindComponents(Hestan.SitDownResponse)) do
        if not seat.isStand and stick.length > PUSHED then seat:StandUp() end
        if seat:CanSitDown() then self.seat = seat end
    end
    self.fingers:Find("Sit"):SetActive(self.seat ~= nil and not self.hidden)
end

-- Hides the controls while the menu is open, except for the button that closes it. Afterwards the hint is shown again.
function phone:hide_controls(is_menu_open)
    if is_menu_open == (self.hidden ~= nil) then return end
    if is_menu_open then
        self.hidden, self.beside = {}, nil -- a hidden joystick isn't notified when the finger is lifted
        for _, name in ipairs(PLAYING) do
            local one = self.fingers:Find(name)
            if one.active then self.hidden[#self.hidden + 1] = one end
            one:SetActive(false)
        end
    else
        for _, one in ipairs(self.hidden) do one:SetActive(true) end
        self.hidden = nil
        self:show_hint(self.how)
    end
end

function phone:enlarge_dot()
    if aim.mark == self.mark then return end
    self.mark = aim.mark
    local scaler = self.mark and self.mark:GetComponent("engine.CanvasScaler")
    if scaler then scaler.referenceResolution, scaler.matchWidthOrHeight = DOT, 0.5 end
end

function phone:update(seconds)
    if not self.controls then return end
    if not self.is_placed then self:place_player() end
    self:fit_to_screen()
    self:hide_controls(pause:covers_room())
    self.fingers:Find("Menu"):SetActive(not pause.has_ad()) -- the menu doesn't open on top of an ad
    self:keep_pace(engine.Time.unscaledFrameTime)
    self:use_hands(seconds)
    self:sweep()
    self:look_from_hands()
    self:follow_finger_beside_joystick()
    self:open_empty_hands(seconds)
    self:offer_use()
    self:offer_seat()
    if not self.hidden then
        self:watch_task()
        self:watch_hands()
        if self.task and prepare:is_leaving() then self.hint:SetActive(false) end
    end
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
