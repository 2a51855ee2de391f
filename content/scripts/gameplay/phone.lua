-- On a phone, fingers do what controllers do elsewhere: a joystick walks, two buttons open and close the hands, what a closed
-- hand holds is used by a third one above it, and a finger anywhere else looks about.
local aim = require "gameplay.aim"
local desk = require "gameplay.desk"
local handles = require "gameplay.handles"
local pause = require "gameplay.pause"
local prepare = require "gameplay.prepare"
local thumb = require "gameplay.thumb"
local phone = { empty = { Left = 0, Right = 0 }, had = {}, held = {}, done = {} }

local TURN = 110    -- degrees for a finger's way across the screen's shorter side
local FASTEST = 500 -- degrees a second
local DOWN = 25     -- degrees of the first look: what one needs lies lower than the eyes
local WOBBLE = 0.04 -- of the screen's shorter side, that a thumb on a button moves
local DOT = engine.Vector2(900, 450) -- units across the screen and up: larger than at a desk
local HAND = { x = 0.17, y = -0.3, z = 0.55 } -- metres from the eyes: both are seen whole, however the phone is held
local READING, GLANCE = 20, 8 -- seconds: how one plays, and a task that one has done before
local EMPTY = 0.7  -- seconds: a thing flies to the hand meanwhile
local LOST = 0.1   -- the same once it has held something
local TAKE, LET_GO = "take", "let go"
local HOW_TO_PUT = "Let go, and it goes where the dot is"
local PLAYING = { "Joystick", "LeftHand", "RightHand", "Hint" }

local function is_phone()
    return Varnholt.Framework.GraphSetting.Instance:GetDeviceType() == "Handheld"
end

function phone:enter()
    if not is_phone() then return end
    if not Palmvane.MobileInputManager.Instance then self.own = engine.Instantiate("player/fingers") end -- a scene may bring its own
    if not self.controls then
        self:show_controls()
        self:take_rig()
    end
    self:make_room()
    self.is_placed = false
end

-- A scene with touch controls of its own has the screen to itself. The way to the menu goes where none of them is.
function phone:make_room()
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
    self.fingers = self.controls:Find("Controls")
    self.hint = self.fingers:Find("Hint")
    self:show_hint(self.hint:Find("Text"):GetComponent("engine.Label").text)
    self.toggles = {}
    engine.FindComponent(Hestan.SpeechFader).enabled = false -- a screen makes nobody dizzy
    Palmvane.MobileInputManager.OnSingleTap:add(function(place)
        if not self.hidden then thumb.press_beside(place) end
    end)
    local held, before, calls_menu = self.held, {}, false
    for _, side in ipairs({ "Left", "Right" }) do
        local grip, trigger = side .. "Grip", side .. "Trigger"
        held[grip], held[trigger], before[grip], before[trigger] = false, false, false, false
        local hand = self.fingers:Find(side .. "Hand")
        self.toggles[side] = hand:GetComponent("engine.Toggle")
        self.toggles[side].onValueChanged:add(function(closed)
            held[grip], held[trigger], self.user = closed, false, nil
            hand:Find("Text"):GetComponent("engine.Label").text = closed and LET_GO or TAKE
            if closed and not next(aim.on) then thumb.press_ahead() end -- the dot may be on a panel
        end)
        local finger = self.fingers:Find(side .. "Use"):GetComponent("Hestan.PointerEvents")
        finger.OnPointerDownEvent:add(function(pointer) held[trigger], self.user, self.sweeps = true, pointer, false end)
        finger.OnPointerUpEvent:add(function() held[trigger], self.user = false, nil end)
    end
    self.fingers:Find("Menu"):GetComponent("engine.Button").onClick:add(function() calls_menu = true end)
    Hestan.InputBridge.OnInputsUpdated:add(function()
        local input = Hestan.InputBridge.Instance
        for control, is_held in pairs(held) do
            input[control] = is_held and 1 or 0
            input[control .. "Down"] = is_held and not before[control]
            input[control .. "Up"] = before[control] and not is_held
            before[control] = is_held
        end
        input.BackButtonDown = calls_menu and app.stands -- in a room's first frame nobody would hear of it
        calls_menu = calls_menu and not app.stands
    end)
end

-- What there is to do now, as the board that tells it, too, is mostly out of sight; and how, for who is new to it. What he
-- has never done stays there until he has.
function phone:show_hint(how)
    self.task, self.how = app.room and app.room.task, how
    local lines = { self.task and "<b>" .. self.task .. "</b>" }
    lines[#lines + 1] = how
    if #lines == 0 then return self.hint:SetActive(false) end
    local text = self.hint:Find("Text"):GetComponent("engine.Label")
    text.text = table.concat(lines, "\n")
    self.hint:SetActive(true)
    self.hint:GetComponent("engine.Rectangle").sizeDelta = engine.Vector2(510, text.preferredHeight + 32)
    app.timers:cancel(self.reading)
    if self.task and not self.done[self.task] then return end
    self.reading = app.timers:after(how and READING or GLANCE, function() self.hint:SetActive(false) end)
end
function phone:watch_task()
    local task = app.room and app.room.task
    if task == self.task then return end
    if self.task then self.done[self.task] = true end
    self:show_hint(not self.has_taken and self.how or nil)
end
-- Who has taken a thing for the first time wants to know what then.
function phone:watch_hands()
    for side, hand in pairs(self.has_taken and {} or aim.hands) do
        local item = hand.HoldingItem and not handles.reaching[side] and hand.HeldGrabbable
        if item and not item.object:GetComponent(LimbGrabbableCondition) then
            self.has_taken = true
            return self:show_hint(HOW_TO_PUT)
        end
    end
end

function phone:take_rig()
    aim.points = false
    Hestan.VRUISystem.Instance.allowInput = false -- fingers press panels, no hand's ray
    local emulator = engine.FindComponent(Hestan.VREmulator)
    emulator.LeftControllerPosition = engine.Vector3(-HAND.x, HAND.y, HAND.z)
    emulator.RightControllerPosition = engine.Vector3(HAND.x, HAND.y, HAND.z)
    -- By pixels alone, a fine screen turns too fast to aim at anything.
    self.turn = TURN / thumb.shorter_side()
end

function phone:place_player()
    self.is_placed = true
    if engine.IsAlive(self.own) then thumb.tune(self.own) end
    desk.place_player()
    engine.FindComponent(Hestan.VREmulator).mouseRotationY = DOWN
end

-- The emulator smooths by frames: a finger shall turn the view as far and as softly with 15 of them a second as with 120.
function phone:keep_pace(passed)
    local emulator, frames = engine.FindComponent(Hestan.VREmulator), passed * 72
    local turn = self.hidden and 0 or self.turn -- or a finger beside the menu would turn it out of sight
    emulator.MobileCameraSensitivityX, emulator.MobileCameraSensitivityY = turn, turn
    emulator.MaxRotationSpeedPerFrame = FASTEST * passed / self.turn
    emulator.MobileSmoothingFactor, emulator.InputDecayRate = 0.65 ^ frames, 0.6 ^ frames
end

-- The finger that uses a thing looks about, too, once it has left its place: it pulls with tweezers, and sweeps with a jet.
function phone:sweep()
    local finger = self.user
    if not finger or self.hidden then return end
    self.sweeps = self.sweeps or (finger.position - finger.pressPosition).length > WOBBLE * thumb.shorter_side()
    local way = finger.delta * self.turn
    if not self.sweeps or way.length == 0 then return end
    local emulator, turning = engine.FindComponent(Hestan.VREmulator), engine.FindComponent(Hestan.PlayerRotation)
    emulator.mouseRotationY = emulator.mouseRotationY - way.y
    turning.OnBeforeRotate:raise() -- hands and what they hold turn along
    turning.object:Rotate(engine.Vector3(0, way.x, 0))
    turning.OnAfterRotate:raise()
end

-- A hand that has found nothing, or has pushed a button, opens again: the next touch shall take. One that sculpts is busy.
function phone:open_empty_hands(passed)
    local is_busy = app.room and app.room.is_busy
    for side, hand in pairs(aim.hands) do
        local is_on_its_way = hand.RemoteGrabbingItem or handles.reaching[side]
        local is_empty = self.toggles[side].isOn and not hand.HoldingItem and not is_on_its_way and not is_busy
        self.empty[side] = is_empty and self.empty[side] + passed or 0
        self.had[side] = self.toggles[side].isOn and (self.had[side] or hand.HoldingItem)
        if self.empty[side] > (self.had[side] and LOST or EMPTY) then self.toggles[side].isOn = false end
    end
end
-- The third button is there for what can be used. Once it is hidden it does not hear of the finger's end.
function phone:offer_use()
    local is_busy = app.room and app.room.is_busy
    for side, hand in pairs(aim.hands) do
        local use, is_closed = self.fingers:Find(side .. "Use"), self.toggles[side].isOn and not self.hidden
        local is_wanted = is_closed and (is_busy or handles.can_use(hand.HeldGrabbable)) or false
        if use.active ~= is_wanted then
            use:SetActive(is_wanted)
            self.held[side .. "Trigger"], self.user = false, nil
        end
    end
end

-- The menu wants the whole screen, but for the button that closes it. Who comes back from it reads again what there is to do.
function phone:make_way(is_wanted)
    if is_wanted == (self.hidden ~= nil) then return end
    if is_wanted then
        self.hidden = {}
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

function phone:update(passed)
    if not self.controls then return end
    if not self.is_placed then self:place_player() end
    self:make_way(engine.IsAlive(pause.menu) or engine.IsAlive(pause.question) or engine.FindComponent(engine.AdPanel) ~= nil)
    self:keep_pace(engine.Time.unscaledFrameTime)
    self:sweep()
    self:open_empty_hands(passed)
    self:offer_use()
    if not self.hidden then
        self:watch_task()
        self:watch_hands()
        if self.task and prepare:is_leaving() then self.hint:SetActive(false) end
    end
    self:enlarge_dot()
    local chosen = engine.EventSystem.current.currentSelectedGameObject -- who writes has a keyboard there
    local field = chosen and chosen:GetComponent("engine.InputField")
    self.fingers:SetActive(not (field and field.isFocused))
end

function phone:dispose()
    if engine.IsAlive(self.controls) then GameUtility.Destroy(self.controls) end
    self.controls = nil -- an open menu closes after this
end

return phone
