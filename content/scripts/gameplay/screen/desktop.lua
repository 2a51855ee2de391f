-- Controls with mouse and keyboard: a card shows the task and the most important keys for a while, and H shows all keys.
local aim = require "gameplay.screen.aim"
local gamepad = require "gameplay.screen.gamepad"
local handles = require "gameplay.screen.handles"
local headset = require "gameplay.headset"
local height = require "gameplay.height"
local pause = require "gameplay.pause"
local prepare = require "gameplay.prepare"
local desktop = { used = {}, driven = {} }

local READING, GLANCE = 16, 8 -- seconds that the cards are shown: the most important keys, and a new task
local STEP = 0.3   -- metres: a player who has moved less hasn't walked yet
local RISE = 2     -- metres per second that a crouching player rises after a jump
local ABOVE = 0.15 -- metres above the eyes that must be free for this
local TURN = 90    -- degrees per second that the player turns at most
local DOWN = 25    -- degrees that the player looks down at first, because in most rooms everything important is below eye level

local device
local function is_desktop()
    if headset.is_on() then return false end
    device = device or Varnholt.Framework.GraphSetting.Instance:GetDeviceType() -- cached, because it never changes
    return device == "Desktop"
end

-- Returns the keys or buttons of an action as they are printed on a device. `pattern` matches the device's paths, and `label` returns
-- what is printed on a key.
local function labels_of(action, pattern, label)
    for _, binding in ipairs(engine.Load("input/" .. action, engine.InputAction).bindings) do
        local keys = {}
        for _, path in ipairs({ binding.path, binding.up, binding.left, binding.down, binding.right }) do
            local key = path:match(pattern)
            if key then keys[#keys + 1] = label(key) end
        end
        if #keys > 0 then return table.concat(keys, " ") end
    end
    return ""
end
-- On the player's keyboard: "F" for rightTrigger, "W A S D" for move.
local function keys_of(action)
    return labels_of(action, "^<Keyboard>/(.+)", function(key) return engine.Keyboard.Label((key:gsub("^%l", string.upper))) end)
end
-- On the player's game controller: "RT" or "R2" for rightTrigger.
local function buttons_of(action) return labels_of(action, "^<Gamepad>/(.+)", engine.GameController.Label) end

-- Returns the degrees that the player looks down at first. A room can have its own in `looks_down`.
function desktop.tilt() return app.room and app.room.looks_down or DOWN end

-- Returns the height of a standing player's view. The first call must be before the player can crouch.
local function full_height(player)
    desktop.height = desktop.height or player.ElevateCameraHeight
    return desktop.height
end

-- A screen has a narrower field of view than a headset. The player therefore starts at the scene's object `PhoneStart`, from where
-- the patient and the instruments are visible, or on a screen in portrait format at `PortraitStart`. Without these objects, they
-- start at `PlayerStart` and face the patient.
function desktop.place_player()
    local screen, patient = engine.Camera.main.pixelRect, GameDataController.Instance:GetNpc()
    local start = screen.height > screen.width and engine.Find("PortraitStart") or engine.Find("PhoneStart")
    local turn = start and start.rotation
    if not start and patient then
        start = engine.Find("PlayerStart")
        local offset = start and patient.position - start.position
        turn = offset and engine.Quaternion.LookRotation(engine.Vector3(offset.x, 0, offset.z))
    end
    local view, player = engine.FindComponent(Hestan.VREmulator), engine.FindComponent(Hestan.HestanPlayerController)
    player.ElevateCameraHeight = full_height(player) -- the player may have crouched in the previous room
    view.mouseRotationY = desktop.tilt()
    if not start then return end
    app:put_player(start.position, turn)
    desktop.first_place = start.position
end
-- Moves a player who puts on a headset and hasn't walked yet to `PlayerStart`, because a headset shows everything from there.
local function leave_first_place()
    if not headset.has_empty_hands() then return end
    local offset = desktop.first_place and engine.FindComponent(Hestan.HestanPlayerController).object.position - desktop.first_place
    if offset and engine.Vector3(offset.x, 0, offset.z).length < STEP then app:place_player() end
end

-- Lets only the mouse operate panels; a hand in the view would press any panel that it happens to be over.
local function let_mouse_point(alone)
    Hestan.VRUISystem.Instance.allowInput = not alone
end

function desktop:begin()
    let_mouse_point(true)
    self.keys, self.names = engine.Instantiate("ui/keys"), {}
    self:name_keys("First", keys_of)
    self:name_keys("All", keys_of)
    self:show_task("First", READING)
    self.key, self.desk = engine.Load("input/keys", engine.InputAction), engine.Load("input/desk", engine.InputAction)
    self.buttons = engine.Load("input/buttons", engine.InputAction)
    self.jump, self.sink = engine.Load("input/jump", engine.InputAction), engine.Load("input/sink", engine.InputAction)
    -- A controller's stick either walks or teleports. A keyboard has keys for both: the emulator handles those for walking, so the
    -- locomotion only has to teleport.
    local movement = engine.FindComponent(Hestan.LocomotionManager)
    self.locomotion = movement.SelectedLocomotion
    movement:ChangeLocomotion(Hestan.LocomotionType.Teleport, false)
    engine.Load("input/locomotion", engine.InputAction):Disable() -- this action would switch between walking and teleporting
    self.fader = engine.FindComponent(Hestan.SpeechFader)
    self.fader.enabled = false -- a screen doesn't cause motion sickness
    local turning = engine.FindComponent(Hestan.PlayerRotation) -- on a screen, smooth turning is comfortable, and needed to aim
    self.turning = { RotationType = turning.RotationType, SmoothTurnSpeed = turning.SmoothTurnSpeed, SmoothTurnMinInput = turning.SmoothTurnMinInput }
    turning.RotationType = Hestan.RotationMechanic.Smooth
    turning.SmoothTurnMinInput = 0 -- the slowest turn would jump over small targets; the stick's drift is already removed
end

-- Replaces the names of actions on a card, such as <jump>, by their keys. The player may change to another make of game controller.
function desktop:name_keys(card, labels)
    local label = self.keys:Find(card):FindDeep("Key"):GetComponent("engine.Label")
    self.names[card] = self.names[card] or label.text
    label.text = self.names[card]:gsub("<(%w+)>", labels)
end

-- Restores the controls for a headset when the player puts one on, or when the scripts end.
function desktop:finish()
    let_mouse_point(false)
    app.timers:cancel(self.hide_timer)
    GameUtility.Destroy(self.keys)
    self.keys = nil
    engine.FindComponent(Hestan.LocomotionManager):ChangeLocomotion(self.locomotion, false)
    engine.Load("input/locomotion", engine.InputAction):Enable()
    self.fader.enabled = true
    local turning = engine.FindComponent(Hestan.PlayerRotation)
    for name, value in pairs(self.turning) do turning[name] = value end
end

-- Whether the player needs to see the task until it is done, because no board shows it.
local function is_task_kept()
    return app.room and app.room.task and not app.room.board and not app.room.is_endless
end
-- Returns the key or button that uses the item in the hand `side_to_use`; for a steering wheel those of both hands.
function desktop:keys_to_use()
    local side, labels = self.side_to_use, gamepad.is_used and buttons_of or keys_of
    if handles.steers(aim.hands[side].HeldGrabbable) then return labels("leftTrigger") .. "   " .. labels("rightTrigger") end
    return labels(side:lower() .. "Trigger")
end
-- Shows a card with the current task, because the room's board is mostly out of sight.
function desktop:show_task(card, time)
    self.task = app.room and app.room.task
    local title, lines = self.keys:Find(card .. "/Title"):GetComponent("engine.Label"), { self.task }
    if card == "Task" and self.side_to_use then
        lines[#lines + 1] = "<color=#12737A>" .. self:keys_to_use() .. "</color>  use what the hand holds"
    end
    if #lines > 0 then title.text = table.concat(lines, "\n") end
    self:show(card)
    if card == "Task" then
        local height = title.preferredHeight
        title.object:GetComponent("engine.Rectangle").sizeDelta = engine.Vector2(500, height)
        self.keys:Find(card):GetComponent("engine.Rectangle").sizeDelta = engine.Vector2(540, height + 20)
    end
    if not time or (card == "Task" and is_task_kept()) then return end
    self.hide_timer = app.timers:after(time, function()
        if card == "Pad" or is_task_kept() then self:remind() else self:show() end -- the task may have changed a moment ago
    end)
end
-- Whether the trigger does something with the item now.
local function has_use(item)
    local syringe = item.object:GetComponent(SyringeControll)
    return handles.can_use(item) and not (syringe and syringe.bEmptyAmmo)
end
-- Whether the player knows how to use the item: they do so now or, to steer the car, have both driven and reversed it.
function desktop:knows_use(side, item)
    local input = Hestan.InputBridge.Instance
    if not handles.steers(item) then return input[side .. "Trigger"] >= 0.5 end
    for _, hand in ipairs(aim.sides) do self.driven[hand] = self.driven[hand] or input[hand .. "Trigger"] >= 0.5 end
    return self.driven.Left and self.driven.Right
end
-- Returns the side of a hand that holds an item which the player has never used, or nil. The card shows the key that uses it.
function desktop:side_to_learn()
    local new
    for _, side in ipairs(aim.sides) do
        local item = aim.hands[side] and aim.hands[side].HeldGrabbable
        if item and not self.used[item.object.name] and has_use(item) then
            if self:knows_use(side, item) then self.used[item.object.name] = true else new = new or side end
        end
    end
    return new
end
function desktop:watch_use()
    local before = self.side_to_use
    self.side_to_use = self:side_to_learn()
    if self.side_to_use and (not self.shown or (self.side_to_use ~= before and self.shown == "Task")) then self:show_task("Task") end
    if before and not self.side_to_use and self.shown == "Task" then self:remind() end -- the player may not have read the task yet
end
-- Shows the buttons of a game controller when the player uses one for the first time, and whenever they press the button for it: players
-- who pass the controller on haven't all seen the card. If the buttons replace the keys, the keys are shown again to whoever takes over
-- with mouse and keyboard.
function desktop:watch_pad()
    if self.owes_keys and self.shown ~= "All" and self.desk:WasPerformed() then
        self.owes_keys = false
        self:show_task("First", READING)
    end
    local is_asked = self.buttons:WasPerformed() and not pause:covers_room()
    if is_asked and self.shown == "Pad" then return self:remind() end
    if not is_asked and (self.has_pad or not gamepad.is_used) then return end
    self.has_pad, self.pad_end, self.owes_keys = true, engine.Time.time + READING, self.owes_keys or self.shown == "First"
    self:name_keys("Pad", buttons_of)
    self:show_task("Pad", READING)
end
function desktop:remind()
    if self.task then self:show_task("Task", GLANCE) else self:show() end
end

-- Lets a crouching player stand up with a jump. Players who took over a game controller may not know the button that raises the view.
function desktop:stand_up()
    if self.jump:WasPerformed() and not pause:covers_room() then self.rises = true end
    if self.sink:IsPressed() then self.rises = false end
    if not self.rises then return end
    local player, eye = engine.FindComponent(Hestan.HestanPlayerController), engine.Camera.main.object.position
    local ceiling = engine.Space.Ray(eye, engine.Vector3(0, 1, 0), ABOVE, player.GroundedLayers, engine.Triggers.Ignore)
    if ceiling and ceiling.collider then return end
    player.ElevateCameraHeight = math.min(player.ElevateCameraHeight + RISE * engine.Time.frameTime, full_height(player))
    self.rises = player.ElevateCameraHeight < full_height(player)
end

-- Fits the card to its text again, because the player may have changed the language in the menu.
function desktop:resume()
    if self.keys and self.shown == "Task" then self:remind() end
end

function desktop:enter()
    full_height(engine.FindComponent(Hestan.HestanPlayerController))
    self.is_placed, self.first_place, self.task = false, nil, nil
    if self.keys and self.shown ~= "All" then self:show() end -- the card shows the previous room's task
end

function desktop:update()
    local is_active = is_desktop()
    if is_active ~= (self.keys ~= nil) then -- the headset can be put on or taken off at any time
        if is_active then
            self:begin()
            self.is_placed = self.is_placed and not height.is_lying -- a headset on a table faces in any direction
            if self.is_placed then -- the headset was taken off, which leaves a level view without any instruments
                engine.FindComponent(Hestan.VREmulator).mouseRotationY = desktop.tilt()
            end
        else
            self:finish()
            leave_first_place()
        end
    end
    if is_active and not self.is_placed then desktop.place_player() end
    self.is_placed = true
    if not self.keys then return end
    self:stand_up()
    if engine.Time.scale > 0 then -- slow motion doesn't slow the view
        engine.FindComponent(Hestan.PlayerRotation).SmoothTurnSpeed = TURN / engine.Time.scale
    end
    local task = app.room and app.room.task
    if task and task ~= self.task and self.shown ~= "All" then
        if self.shown == "Pad" then
            self:show_task("Pad", self.pad_end - engine.Time.time)
        else
            self:show_task("Task", not self.side_to_use and GLANCE)
        end
    end
    self:watch_use()
    self:watch_pad()
    local is_in_the_way = pause:covers_room() -- the cards would cover the buttons of a menu
    if not is_in_the_way and self.key:WasPerformed() then
        if self.shown == "All" then self:remind() else self:show("All") end -- the player may have missed the task
    end
    local is_over = self.shown ~= "All" and prepare:is_leaving()
    self.keys:SetActive(self.shown ~= nil and not is_in_the_way and not is_over and not self:hides_panel())
end
-- Whether the mouse points at a panel in the room that the card covers. All cards are in the screen's upper right corner.
function desktop:hides_panel()
    local card = self.shown and self.keys:Find(self.shown)
    if not card or not engine.EventSystem.current:IsPointerOverGameObject() then return false end
    local rect, dot = card:GetComponent("engine.Rectangle").rect, aim:dot()
    local lower_left = card:TransformPoint(engine.Vector3(rect.x, rect.y, 0))
    return dot.x > lower_left.x and dot.y > lower_left.y
end
-- Shows the card with this name, or none.
function desktop:show(card)
    app.timers:cancel(self.hide_timer)
    self.shown = card
    for _, name in ipairs({ "First", "Task", "All", "Pad" }) do self.keys:Find(name):SetActive(name == card) end
end

function desktop:dispose()
    if engine.IsAlive(self.keys) then self:finish() end
end

return desktop
