-- The entry point of the scripts: the game loads this module and then calls the functions of the table `app`.
local events = require "base.events"
local timers = require "base.timers"
local prepare = require "gameplay.prepare"
local rules = require "gameplay.rules"

app = { observer = events.new(), timers = timers.new(), parts = {}, endless = {} }

app.ABYSS = -3 -- metres, below all floors: players and patients who fall there return

-- Returns the table of functions that a module returns. Unlike `require`, it names a module that has forgotten to return one.
function app.load_module(name)
    local module = require(name)
    if type(module) == "table" then return module end
    error("the module " .. name .. " returns no table of functions: does its last line say \"return\"?", 0)
end

function app:init_app()
    engine.Camera.main.cullingMask = 0xFFFFFFFF -- all layers; during the launch, the camera shows only the logo and the notice
    AudioManager.Instance:SetAudioListener(engine.FindComponent(engine.AudioListener)) -- sounds without a position are played at the listener
    for _, name in ipairs(rules.parts) do
        self.parts[#self.parts + 1] = app.load_module(name)
    end
    self:enter(engine.WantedScene() or rules.scene)
end

-- Loads a scene in advance. Call this before the view is covered for a scene change.
function app:prepare(scene) prepare:start(scene) end

-- Replaces the current scene, then calls `enter` of its rules and of the modules that all scenes share. Objects with
-- `survivesScenes` are kept if they have no parent or a hand holds them.
function app:enter(scene)
    if not engine.HasContent(scene) then error("there is no " .. scene, 2) end -- the current scene continues
    print("entering " .. scene)
    prepare:finish(scene)
    self:leave_room()
    for _, hand in ipairs(engine.FindComponents(Hestan.Grabber)) do
        local item = hand.HeldGrabbable
        if not (item and item.object.survivesScenes) then hand:TryRelease() -- otherwise the item would remain a child of the hand
        elseif engine.IsAlive(self.scene) and item.object:IsBelow(self.scene) then item.object:SetParent(nil) end
    end
    local former, address = self.scene or engine.Find("Boot/Ground"), self.address
    self.address, self.previous_address = nil, address -- nil when the game starts
    local done, made = pcall(engine.EnterScene, scene)
    if not done then -- the current scene still exists, but without the objects that its rules had added, so enter it again
        if address then self:enter(address) end
        error(made, 0)
    end
    self.scene, self.address, self.is_running = made, scene, false
    if engine.IsAlive(former) then GameUtility.Destroy(former) end -- immediately, otherwise the modules would find its objects
    self.arrival = nil
    self:place_player()
    local player = engine.FindComponent(Hestan.HestanPlayerController)
    self.arrival = player and { position = player.object.position, rotation = player.object.rotation }
    self:load_room(scene:match("[^/]+$"))
    self:tell_while(function() return self.scene == made end, "enter", scene) -- a module may enter another scene
end

-- Without a `PlayerStart`, players stay where they were, and return there when they fall off the floor.
function app:place_player()
    local start = engine.Find("PlayerStart") or self.arrival
    if start then self:put_player(start.position, start.rotation) end
end
-- Moves the player immediately; otherwise they would see the new room from their position in the previous one.
function app:put_player(place, rotation)
    local player = engine.FindComponent(Hestan.PlayerTeleport)
    if not player then return end
    player:StopRoutines() -- a teleport that has already begun would still move the player to its own goal
    local usual = player.TeleportDelay
    player.TeleportDelay = 0
    player:TeleportPlayerNoAuto(place, rotation)
    player.TeleportDelay = usual
end

-- The functions of a room that the game calls, by their names in lower case without underscores.
local CALLED = {
    enter = "enter", leave = "leave", dispose = "dispose", update = "update", lateupdate = "late_update", ontimertick = "on_timer_tick",
    pause = "pause", resume = "resume",
}
-- Reports functions such as `Enter` and `onTimerTick`, which the game would silently not call.
local function report_misspelled(room, module)
    for name in pairs(room) do
        local called = CALLED[tostring(name):gsub("_", ""):lower()]
        if called and not room[called] then print("the game doesn't call " .. name .. " of " .. module .. ", but " .. called) end
    end
end

-- Loads a scene's own rules: the module in rooms/ with the scene's name.
function app:load_room(name)
    if not engine.HasContent("rooms/" .. name) then return print("the scene has no rules of its own: there is no rooms/" .. name .. ".lua") end
    self.room_module = "rooms." .. name
    local done, room = xpcall(app.load_module, debug.traceback, self.room_module)
    if not done then return Varnholt.Logger.LogError(tostring(room)) end
    self.room = room
    report_misspelled(room, self.room_module)
end
function app:leave_room()
    while self.room_module do -- repeated, because `leave` may enter another scene
        package.loaded[self.room_module] = nil
        self.room_module = nil -- before the call, so that `leave` is called only once
        if self.room then self:call(self.room, "leave") end
    end
    self.room = nil
    engine.Settings.Save() -- otherwise the room's settings would be lost if the game is killed later
end

-- Calls the function `what` of the shared modules and of the room, if they have it.
function app:tell(what, ...) self:tell_while(function() return true end, what, ...) end
-- Ends as soon as `goes_on()` returns false, because one of the modules may change the scene for the others.
function app:tell_while(goes_on, what, ...)
    for _, part in ipairs(self.parts) do
        if goes_on() then self:call(part, what, ...) end
    end
    if self.room and goes_on() then self:call(self.room, what, ...) end
end
-- Logs errors, so that the other modules are still called.
function app:call(part, what, ...)
    if not part[what] then return end
    local outer_part, outer_what = self.part, self.what
    self.part, self.what = part, what
    local done, why = xpcall(part[what], debug.traceback, part, ...)
    if not done then
        Varnholt.Logger.LogError(what .. ": " .. tostring(why)) -- an error can be any value
        if tostring(why):find("stack overflow") then self:drop_endless_function() end -- an endless recursion takes seconds, too
    end
    self.part, self.what = outer_part, outer_what
end
-- The game ends a function that runs for 5 seconds, together with its callers, so that `part` and `what` still name it in the next
-- update. If that happens twice, the function is not called again, because an endless loop would freeze the game in every frame.
function app:drop_endless_function()
    local part, what = self.part, self.what
    self.part = nil
    if not part or not part[what] then return end
    if self.endless[part[what]] then
        part[what] = false
        Varnholt.Logger.LogError(what .. " had to be ended twice, and is not called again")
    else
        self.endless[part[what]] = true
    end
end

-- Updates all modules while the scene is running: its objects start in the frame after `enter`, and are destroyed when the scripts end.
function app:update_modules(what, seconds)
    self:drop_endless_function()
    self:tell_while(function() return self.is_running end, what, seconds)
end
function app:update(seconds)
    self.timers:update(seconds)
    self:update_modules("update", seconds)
end
function app:late_update(seconds)
    self:update_modules("late_update", seconds)
    self.is_running = true
end
function app:on_timer_tick(seconds)
    if engine.Camera.main.object.position.y < app.ABYSS then self:place_player() end -- a player who has walked off the floor would fall forever
    self:update_modules("on_timer_tick", seconds)
end
-- Called when the game ends or the scripts restart. The scene is destroyed, because restarted scripts create it again.
function app:dispose()
    self:tell("dispose")
    self:leave_room()
    if engine.IsAlive(self.scene) then GameUtility.Destroy(self.scene) end
    self.is_running = false
end
