-- The game starts here: the host loads this module and then calls the functions of the table "app".
local events = require "base.events"
local timers = require "base.timers"
local rules = require "gameplay.rules"

app = { observer = events.new(), timers = timers.new(), parts = {} }

function app:init_app()
    engine.Camera.main.cullingMask = 0xFFFFFFFF -- the launcher shows nothing but logo and notice
    for _, name in ipairs(rules.parts) do
        self.parts[#self.parts + 1] = require(name)
    end
    self:enter(rules.scene)
end

-- Leaves the present scene for another one; each part hears of it once that stands.
function app:enter(scene)
    print("entering " .. scene)
    local former = self.scene or engine.Find("Boot/Ground")
    self.scene = engine.Instantiate(scene)
    if former then GameUtility.Destroy(former) end -- at once, or the parts would find its things
    self:tell("enter", scene)
end

-- Calls this function of each part that has one. One that fails is logged, and the others have their turn.
function app:tell(what, ...)
    for _, part in ipairs(self.parts) do
        if part[what] then
            local done, why = xpcall(part[what], debug.traceback, part, ...)
            if not done then Varnholt.Logger.LogError(what .. ": " .. why) end
        end
    end
end

function app:update(passed)
    self.timers:update(passed)
    self:tell("update", passed)
end
function app:late_update(passed)
    self:tell("late_update", passed)
end
function app:on_timer_tick(passed)
    self:tell("on_timer_tick", passed)
end
function app:dispose()
    self:tell("dispose")
end
