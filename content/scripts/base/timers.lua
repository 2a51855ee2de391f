-- Delayed and repeated function calls, in seconds of game time. Calls that are due at the same time run in the order in which their
-- timers were created.
local timers = {}
timers.__index = timers

function timers.new()
    return setmetatable({ time = 0, waiting = {}, count = 0 }, timers)
end

local function check(seconds, call)
    if type(seconds) ~= "number" or type(call) ~= "function" then error("a timer needs seconds and a function", 3) end
end

-- `after` and `every` return a handle for `cancel`.
function timers:after(seconds, call)
    check(seconds, call)
    self.count = self.count + 1
    local timer = { due = self.time + seconds, call = call, number = self.count }
    self.waiting[#self.waiting + 1] = timer
    return timer
end
function timers:every(seconds, call)
    check(seconds, call)
    local timer = self:after(seconds, call)
    timer.every = math.max(seconds, 0.01)
    return timer
end

function timers:cancel(timer)
    if timer then timer.gone = true end
end

function timers:update(seconds)
    self.time = self.time + seconds
    local due, later = {}, {}
    for _, timer in ipairs(self.waiting) do
        local list = timer.due <= self.time and due or later
        if not timer.gone then list[#list + 1] = timer end
    end
    self.waiting = later
    table.sort(due, function(a, b)
        if a.due == b.due then return a.number < b.number end
        return a.due < b.due
    end)
    for _, timer in ipairs(due) do
        if not timer.gone then
            local done, why = xpcall(timer.call, debug.traceback)
            if not done then Varnholt.Logger.LogError("a timer: " .. tostring(why)) end
            if timer.every then -- not reached after an endless loop, which would otherwise freeze the game again and again
                timer.due = math.max(timer.due + timer.every, self.time)
                self.waiting[#self.waiting + 1] = timer
            end
        end
    end
end

return timers
