-- The cards of players with mouse and keyboard: the most important keys are shown for a while, then the task, and H shows all keys. Players
-- with a game controller see its buttons.
local dot = require "gameplay.screen.dot"
local gamepad = require "gameplay.screen.gamepad"
local hands = require "gameplay.hands"
local pause = require "gameplay.pause"
local prepare = require "gameplay.prepare"
local uses = require "gameplay.uses"
local cards = { used = {}, driven = {} }

local READING, GLANCE = 16, 8 -- seconds that the cards are shown: the most important keys, and a new task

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

function cards:open()
    self.keys, self.names = engine.Instantiate("ui/keys"), {}
    self:show_task("First", READING)
    self.key, self.desk = engine.Load("input/keys", engine.InputAction), engine.Load("input/desk", engine.InputAction)
    self.buttons = engine.Load("input/buttons", engine.InputAction)
end
function cards:close()
    app.timers:cancel(self.hide_timer)
    GameUtility.Destroy(self.keys)
    self.keys = nil
end
-- Shows the card with this name, or none.
function cards:show(card)
    app.timers:cancel(self.hide_timer)
    self.shown = card
    if card == "First" or card == "All" then self:name_keys(card, keys_of) end -- the player may have changed the keyboard layout
    for _, name in ipairs({ "First", "Task", "All", "Pad" }) do self.keys:Find(name):SetActive(name == card) end
end

-- Replaces the names of actions on a card, such as <jump>, by their keys. The player may change to another make of game controller.
function cards:name_keys(card, labels)
    local label = self.keys:Find(card):FindDeep("Key"):GetComponent("engine.Label")
    self.names[card] = self.names[card] or label.text
    label.text = self.names[card]:gsub("<(%w+)>", labels)
end

-- Whether the player needs to see the task until it is done, because no board shows it.
local function is_task_kept()
    return app.room and app.room.task and not app.room.board and not app.room.is_endless
end
-- Returns the key or button that uses the item in the hand `side_to_use`; for a steering wheel those of both hands.
function cards:keys_to_use()
    local side, labels = self.side_to_use, gamepad.is_used and buttons_of or keys_of
    if uses.steers(hands[side].HeldGrabbable) then return labels("leftTrigger") .. "   " .. labels("rightTrigger") end
    return labels(side:lower() .. "Trigger")
end
-- Shows a card with the current task, because the room's board is mostly out of sight.
function cards:show_task(card, time)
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
    return uses.can_use(item) and not (syringe and syringe.bEmptyAmmo)
end
-- Whether the player knows how to use the item: they do so now or, to steer the car, have both driven and reversed it.
function cards:knows_use(side, item)
    local input = Hestan.InputBridge.Instance
    if not uses.steers(item) then return input[side .. "Trigger"] >= 0.5 end
    for _, hand in ipairs(hands.sides) do self.driven[hand] = self.driven[hand] or input[hand .. "Trigger"] >= 0.5 end
    return self.driven.Left and self.driven.Right
end
-- Returns the side of a hand that holds an item which the player has never used, or nil. The card shows the key that uses it.
function cards:side_to_learn()
    local new
    for _, side in ipairs(hands.sides) do
        local item = hands[side].HeldGrabbable
        if item and not self.used[item.object.name] and has_use(item) then
            if self:knows_use(side, item) then self.used[item.object.name] = true else new = new or side end
        end
    end
    return new
end
function cards:watch_use()
    local before = self.side_to_use
    self.side_to_use = self:side_to_learn()
    if self.side_to_use and (not self.shown or (self.side_to_use ~= before and self.shown == "Task")) then self:show_task("Task") end
    if before and not self.side_to_use and self.shown == "Task" then self:remind() end -- the player may not have read the task yet
end
-- Shows the buttons of a game controller when the player uses one for the first time, and whenever they press the button for it: players
-- who pass the controller on haven't all seen the card. If the buttons replace the keys, the keys are shown again to whoever takes over
-- with mouse and keyboard.
function cards:watch_pad()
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
function cards:remind()
    if self.task then self:show_task("Task", GLANCE) else self:show() end
end

-- Whether the mouse points at a panel in the room that the card covers. All cards are in the screen's upper right corner.
function cards:hides_panel()
    local card = self.shown and self.keys:Find(self.shown)
    if not card or not engine.EventSystem.current:IsPointerOverGameObject() then return false end
    local rect, place = card:GetComponent("engine.Rectangle").rect, dot:position()
    local lower_left = card:TransformPoint(engine.Vector3(rect.x, rect.y, 0))
    return place.x > lower_left.x and place.y > lower_left.y
end

function cards:enter()
    self.task = nil
    if self.keys and self.shown ~= "All" then self:show() end -- the card shows the previous room's task
end
-- Fits the card to its text again, because the player may have changed the language in the menu.
function cards:resume()
    if self.keys and self.shown == "Task" then self:remind() end
end
function cards:update()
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

return cards
