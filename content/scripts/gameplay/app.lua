-- The game starts here: the host loads this module and then calls the functions of the table "app".
local events = require "base.events"
local timers = require "base.timers"
local prepare = require "gameplay.prepare"
local rules = require "gameplay.rules"

local ABYSS = -3 -- metres, below all floors

app = { observer = events.new(), timers = timers.new(), parts = {} }

local function rules_of(name)
    local module = require(name)
    if type(module) == "table" then return module end
    error("the module " .. name .. " returns no table of functions: does its last line say \"return\"?", 0)
end

function app:init_app()
    engine.Camera.main.cullingMask = 0xFFFFFFFF -- the launcher shows nothing but logo and notice
    AudioManager.Instance:SetAudioListener(engine.FindComponent(engine.AudioListener)) -- a sound that is played without a place is there
    for _, name in ipairs(rules.parts) do
        self.parts[#self.parts + 1] = rules_of(name)
    end
    self:enter(engine.WantedScene() or rules.scene)
end

-- Whoever covers the view before the player goes to another scene says so here first.
function app:prepare(scene) prepare:start(scene) end

-- Leaves the present scene for another one; its own rules and the parts hear of it once that stands. What belongs to no scene
-- sets its `survivesScenes`, and comes along in the hand that holds it.
function app:enter(scene)
    if not engine.HasContent(scene) then error("there is no " .. scene, 2) end -- the present one goes on
    print("entering " .. scene)
    prepare:finish(scene)
    self:leave_room()
    for _, hand in ipairs(engine.FindComponents(Hestan.Grabber)) do
        local item = hand.HeldGrabbable
        if not (item and item.object.survivesScenes) then hand:TryRelease() -- or it would stay below the hand
        elseif engine.IsAlive(self.scene) and item.object:IsBelow(self.scene) then item.object:SetParent(nil) end
    end
    local former, address = self.scene or engine.Find("Boot/Ground"), self.address
    self.address = nil
    local done, made = pcall(engine.EnterScene, scene)
    if not done then -- the present one still stands, but without what its rules had put there
        if address then self:enter(address) end
        error(made, 0)
    end
    self.scene, self.address, self.stands = made, scene, false
    if engine.IsAlive(former) then GameUtility.Destroy(former) end -- at once, or the parts would find its things
    self:place_player()
    self:load_room(scene:match("[^/]+$"))
    self:tell("enter", scene)
end

function app:place_player()
    local start = engine.Find("PlayerStart")
    if start then self:put_player(start.position, start.rotation) end
end
-- At once, or he would see the new room from where he stood in the former one.
function app:put_player(place, rotation)
    local player = engine.FindComponent(Hestan.PlayerTeleport)
    if not player then return end
    player:StopRoutines() -- a jump that he began before would still end where he aimed then
    local usual = player.TeleportDelay
    player.TeleportDelay = 0
    player:TeleportPlayerNoAuto(place, rotation)
    player.TeleportDelay = usual
end

-- A scene's own rules are the module in rooms/ that is named like it. They come and go with the scene.
function app:load_room(name)
    if not engine.HasContent("rooms/" .. name) then return print("it has no rules of its own: there is no rooms/" .. name .. ".lua") end
    self.room_module = "rooms." .. name
    local done, room = xpcall(rules_of, debug.traceback, self.room_module)
    if done then self.room = room else Varnholt.Logger.LogError(tostring(room)) end
end
function app:leave_room()
    while self.room_module do -- a `leave` may go elsewhere; one that never comes to its end is not called again
        package.loaded[self.room_module] = nil
        self.room_module = nil
        if self.room then self:call(self.room, "leave") end
    end
    self.room = nil
end

-- Calls this function of each part, and of the room, that has one.
function app:tell(what, ...)
    for _, part in ipairs(self.parts) do self:call(part, what, ...) end
    if self.room then self:call(self.room, what, ...) end
end
-- One that fails is logged, and the others have their turn.
function app:call(part, what, ...)
    if not part[what] then return end
    local done, why = xpcall(part[what], debug.traceback, part, ...)
    if not done then Varnholt.Logger.LogError(what .. ": " .. tostring(why)) end -- an error may be anything
end

-- A scene's things start in the frame after it was entered, and are gone once the scripts have ended. Either may happen amid
-- an update, and nobody plays with them then.
function app:play(what, passed)
    for _, part in ipairs(self.parts) do
        if self.stands then self:call(part, what, passed) end
    end
    if self.stands and self.room then self:call(self.room, what, passed) end
end
function app:update(passed)
    self.timers:update(passed)
    self:play("update", passed)
end
function app:late_update(passed)
    self:play("late_update", passed)
    self.stands = true
end
function app:on_timer_tick(passed)
    if engine.Camera.main.object.position.y < ABYSS then self:place_player() end -- who has walked off the floor falls for ever
    self:play("on_timer_tick", passed)
end
-- The game ends, or the scripts begin anew: then nothing of theirs may stand there twice.
function app:dispose()
    self:tell("dispose")
    self:leave_room()
    if engine.IsAlive(self.scene) then GameUtility.Destroy(self.scene) end
    self.stands = false
end
