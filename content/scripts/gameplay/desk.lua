-- Controls with mouse and keyboard: a card shows the task and the most important keys for a while, and H shows all keys.
local aim = require "gameplay.aim"
local handles = require "gameplay.handles"
local pause = require "gameplay.pause"
local prepare = require "gameplay.prepare"
local desk = { used = {} }

local READING, GLANCE = 16, 8 -- seconds that the keys, and a new task, are shown
local STEP = 0.3   -- metres: a player who has moved less hasn't walked yet
local USES = { Right = "F", Left = "Z" } -- the keys that use the item in each hand
local DOWN = 25    -- degrees that the player looks down at first, because everything important is below eye level

local device
local function is_desk()
    if not engine.FindComponent(Hestan.HestanPlayerController).ElevateCameraIfNoHMDPresent then return false end
    device = device or Varnholt.Framework.GraphSetting.Instance:GetDeviceType() -- cached, because it never changes
    return device == "Desktop"
end

-- A screen shows less than a headset. The player therefore starts at the scene's `PhoneStart`, from where patient and instruments
-- are visible. Without one, they face the patient, if there is one.
function desk.place_player()
    local start, patient = engine.Find("PhoneStart"), GameDataController.Instance:GetNpc()
    local turn = start and start.rotation
    if not start and patient then
        start = engine.Find("PlayerStart")
        local offset = start and patient.position - start.position
        turn = offset and engine.Quaternion.LookRotation(engine.Vector3(offset.x, 0, offset.z))
    end
    local view = engine.FindComponent(Hestan.VREmulator)
    if start or view.mouseRotationY ~= 0 then view.mouseRotationY = DOWN end -- the view may still be turned from the previous room
    if not start then return end
    app:put_player(start.position, turn)
    desk.first_place = start.position
end
-- A player who puts on a headset and hasn't walked yet starts between the trolleys instead, because a headset shows more.
local function leave_first_place()
    local offset = desk.first_place and engine.FindComponent(Hestan.HestanPlayerController).object.position - desk.first_place
    if offset and engine.Vector3(offset.x, 0, offset.z).length < STEP then app:place_player() end
end

-- Lets only the mouse operate panels; a hand in the view would press any panel that it happens to be over.
local function let_mouse_point(alone)
    Hestan.VRUISystem.Instance.allowInput = not alone
end

function desk:begin()
    let_mouse_point(true)
    self.keys = engine.Instantiate("ui/keys")
    for _, card in ipairs({ "First", "All" }) do -- keyboards have other letters in other countries
        local label = self.keys:Find(card .. "/Key"):GetComponent("engine.Label")
        label.text = label.text:gsub("%f[%w]%u%f[%W]", engine.Keyboard.Label)
    end
    self:show_task("First", READING)
    self.key = engine.Load("input/keys", engine.InputAction)
    -- A controller's stick either walks or teleports. A keyboard has keys for both, and the emulator does the walking.
    local movement = engine.FindComponent(Hestan.LocomotionManager)
    self.walks = movement.SelectedLocomotion
    movement:ChangeLocomotion(Hestan.LocomotionType.Teleport, false)
    engine.Load("input/locomotion", engine.InputAction):Disable() -- switches between walking and teleporting
    self.fader = engine.FindComponent(Hestan.SpeechFader)
    self.fader.enabled = false -- a screen doesn't cause motion sickness
    local turning = engine.FindComponent(Hestan.PlayerRotation) -- smooth turning doesn't either, and is needed to aim
    self.turns, self.pace = turning.RotationType, turning.SmoothTurnSpeed
    turning.RotationType, turning.SmoothTurnSpeed = Hestan.RotationMechanic.Smooth, 90
end

-- Restores the headset's controls when somebody puts it on.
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

-- Shows a card with the current task, because the room's board is mostly out of sight.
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
-- Whether the trigger does something with the item now.
local function has_use(item)
    local syringe = item.object:GetComponent(SyringeControll)
    return handles.can_use(item) and not (syringe and syringe.bEmptyAmmo)
end
-- Returns the side of the hand with an item that the player hasn't used yet. Its key is shown until then.
function desk:side_to_learn()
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
    self.use = self:side_to_learn()
    if self.use and (not self.shown or (self.use ~= before and self.shown == "Task")) then self:show_task("Task") end
    if before and not self.use and self.shown == "Task" then self:remind() end -- the player may not have read the task yet
end
function desk:remind()
    if self.task then self:show_task("Task", GLANCE) else self:show() end
end

function desk:enter()
    self.is_placed, self.first_place, self.task = false, nil, nil
    if self.keys and self.shown ~= "All" then self:show() end -- the card shows the previous room's task
end

function desk:update()
    local is_here = is_desk()
    if is_here ~= (self.keys ~= nil) then -- the headset can be put on or taken off at any time
        if self.keys then self:finish() else self:begin() end
    end
    if is_here and not self.is_placed then desk.place_player() end
    self.is_placed = true
    if not self.keys then return end
    local task = app.room and app.room.task
    if task and task ~= self.task and self.shown ~= "All" then self:show_task("Task", not self.use and GLANCE) end
    self:watch_use()
    -- The cards are hidden behind the menu and ads, because they would cover their buttons.
    local is_in_the_way = engine.IsAlive(pause.menu) or engine.IsAlive(pause.question) or engine.FindComponent(engine.AdPanel) ~= nil
    if not is_in_the_way and self.key:WasPerformed() then
        if self.shown == "All" then self:remind() else self:show("All") end -- the player may have missed the task
    end
    local is_over = self.shown ~= "All" and prepare:is_leaving()
    self.keys:SetActive(self.shown ~= nil and not is_in_the_way and not is_over)
end
-- Shows one of the cards, or none.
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
