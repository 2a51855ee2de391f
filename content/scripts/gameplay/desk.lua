-- At a desk, with mouse and keyboard: a card names the task and the first keys until the player has read it, and H shows all.
local aim = require "gameplay.aim"
local handles = require "gameplay.handles"
local pause = require "gameplay.pause"
local prepare = require "gameplay.prepare"
local desk = { used = {} }

local READING, GLANCE = 16, 8 -- seconds: the keys, and a task that is new
local STEP = 0.3   -- metres
local USES = { Right = "F", Left = "Z" } -- the keys
local DOWN = 25    -- degrees of the first look: what one needs lies lower than the eyes, and the ceiling shows nothing

local device
local function is_desk()
    if not engine.FindComponent(Hestan.HestanPlayerController).ElevateCameraIfNoHMDPresent then return false end
    device = device or Varnholt.Framework.GraphSetting.Instance:GetDeviceType() -- which stays what it is
    return device == "Desktop"
end

-- A screen shows less than a headset. From a scene's `PhoneStart` one sees at once whom to help, and what with; else the first
-- look is at who needs help, if anybody does.
function desk.place_player()
    local start, patient = engine.Find("PhoneStart"), GameDataController.Instance:GetNpc()
    local turn = start and start.rotation
    if not start and patient then
        start = engine.Find("PlayerStart")
        local way = start and patient.position - start.position
        turn = way and engine.Quaternion.LookRotation(engine.Vector3(way.x, 0, way.z))
    end
    local view = engine.FindComponent(Hestan.VREmulator)
    if start or view.mouseRotationY ~= 0 then view.mouseRotationY = DOWN end -- he may have looked elsewhere in the former room
    if not start then return end
    app:put_player(start.position, turn)
    desk.first_place = start.position
end
-- A headset shows more: who has not walked yet stands between the trolleys with it, and not before one.
local function leave_first_place()
    local way = desk.first_place and engine.FindComponent(Hestan.HestanPlayerController).object.position - desk.first_place
    if way and engine.Vector3(way.x, 0, way.z).length < STEP then app:place_player() end
end

-- The mouse points: a hand that hangs on the view would press whatever panel it happens to be over.
local function let_mouse_point(alone)
    Hestan.VRUISystem.Instance.allowInput = not alone
end

function desk:begin()
    let_mouse_point(true)
    self.keys = engine.Instantiate("ui/keys")
    for _, card in ipairs({ "First", "All" }) do -- keys have other letters in other countries
        local label = self.keys:Find(card .. "/Key"):GetComponent("engine.Label")
        label.text = label.text:gsub("%f[%w]%u%f[%W]", engine.Keyboard.Label)
    end
    self:show_task("First", READING)
    self.key = engine.Load("input/keys", engine.InputAction)
    -- A controller's stick either walks or teleports. Here each has its own keys, and the emulator walks by itself.
    local movement = engine.FindComponent(Hestan.LocomotionManager)
    self.walks = movement.SelectedLocomotion
    movement:ChangeLocomotion(Hestan.LocomotionType.Teleport, false)
    engine.Load("input/locomotion", engine.InputAction):Disable() -- so there is nothing to choose
    self.fader = engine.FindComponent(Hestan.SpeechFader)
    self.fader.enabled = false -- a screen makes nobody dizzy
    local turning = engine.FindComponent(Hestan.PlayerRotation) -- nor does turning without steps, by which one aims
    self.turns, self.pace = turning.RotationType, turning.SmoothTurnSpeed
    turning.RotationType, turning.SmoothTurnSpeed = Hestan.RotationMechanic.Smooth, 90
end

-- Somebody has put the headset on: all is as if there had been no desk.
function desk:finish()
    let_mouse_point(false)
    app.timers:cancel(self.reading)
    GameUtility.Destroy(self.keys)
    self.keys = nil
    leave_first_place()
    engine.FindComponent(Hestan.LocomotionManager):ChangeLocomotion(self.walks, false)
    engine.Load("input/locomotion", engine.InputAction):Enable()
    self.fader.enabled = true
    local turning = engine.FindComponent(Hestan.PlayerRotation)
    turning.RotationType, turning.SmoothTurnSpeed = self.turns, self.pace
end

-- What there is to do now. The board that tells it, too, is mostly out of sight.
function desk:show_task(card, time)
    self.task = app.room and app.room.task
    local title, lines = self.keys:Find(card .. "/Title"):GetComponent("engine.Label"), { self.task }
    if card == "Task" and self.use then
        lines[#lines + 1] = "<color=#1A858C>" .. engine.Keyboard.Label(USES[self.use]) .. "</color>  use what the hand holds"
    end
    if #lines > 0 then title.text = table.concat(lines, "\n") end
    self:show(card)
    if card == "Task" then
        local height = title.preferredHeight
        title.object:GetComponent("engine.Rectangle").sizeDelta = engine.Vector2(500, height)
        self.keys:Find(card):GetComponent("engine.Rectangle").sizeDelta = engine.Vector2(540, height + 20)
    end
    if time then self.reading = app.timers:after(time, function() self:show() end) end
end
-- The hand with something that the player has not used yet: the key for it stays in sight until he has.
local function has_use(item)
    local syringe = item.object:GetComponent(SyringeControll)
    return handles.can_use(item) and not (syringe and syringe.bEmptyAmmo)
end
function desk:learns()
    local input, new = Hestan.InputBridge.Instance, nil
    for _, side in ipairs(aim.sides) do
        local item = aim.hands[side] and aim.hands[side].HeldGrabbable
        if item and not self.used[item.object.name] and has_use(item) then
            if input[side .. "Trigger"] < 0.5 then new = new or side else self.used[item.object.name] = true end
        end
    end
    return new
end
function desk:watch_use()
    local before = self.use
    self.use = self:learns()
    if self.use and (not self.shown or (self.use ~= before and self.shown == "Task")) then self:show_task("Task") end
    if before and not self.use and self.shown == "Task" then self:remind() end -- what there is to do may not be read yet
end
function desk:remind()
    if self.task then self:show_task("Task", GLANCE) else self:show() end
end

function desk:enter()
    self.is_placed, self.first_place, self.task = false, nil, nil
    if self.keys and self.shown ~= "All" then self:show() end -- the former room's task
end

function desk:update()
    local is_here = is_desk()
    if is_here ~= (self.keys ~= nil) then -- a headset comes and goes at any time
        if self.keys then self:finish() else self:begin() end
    end
    if is_here and not self.is_placed then desk.place_player() end
    self.is_placed = true
    if not self.keys then return end
    local task = app.room and app.room.task
    if task and task ~= self.task and self.shown ~= "All" then self:show_task("Task", not self.use and GLANCE) end
    self:watch_use()
    -- A card would hide the menu, and what closes an ad.
    local is_in_the_way = engine.IsAlive(pause.menu) or engine.IsAlive(pause.question) or engine.FindComponent(engine.AdPanel) ~= nil
    if not is_in_the_way and self.key:WasPerformed() then
        if self.shown == "All" then self:remind() else self:show("All") end -- who asks for the keys may have missed it
    end
    local is_over = self.shown ~= "All" and prepare:is_leaving()
    self.keys:SetActive(self.shown ~= nil and not is_in_the_way and not is_over)
end
-- One of the cards, or none.
function desk:show(card)
    app.timers:cancel(self.reading)
    self.shown = card
    for _, name in ipairs({ "First", "Task", "All" }) do self.keys:Find(name):SetActive(name == card) end
end

function desk:dispose()
    if engine.IsAlive(self.keys) then GameUtility.Destroy(self.keys) end
    self.keys = nil
end

return desk
