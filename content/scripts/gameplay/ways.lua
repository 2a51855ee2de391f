-- The way around the furniture, for who walks. The floor is looked at in squares, each once: what has no body stays where it is.
local ways = {}
ways.__index = ways

local SQUARE, BROAD = 0.2, 0.24   -- metres, and the half of somebody's breadth
local LOW, HIGH = 0.4, 1.1        -- metres above the floor, between which he does not fit through
local SQUEEZE = 0.3               -- metres that he gets near to a thing at either end of his way, as he sits down there
local THROUGH = 20                -- a square with furniture is as bad as 10 without: who stands in it gets out
local MOST = 1500                 -- squares to look at for one way
local AROUND, A_FRAME = 28, 8     -- so many squares are looked at ahead, to each side and in a frame
local SOLID = ~(1 << 2) & 0xFFFFFFFF -- layers: all but the player's own
local STEPS = { { 1, 0, 2 }, { -1, 0, 2 }, { 0, 1, 2 }, { 0, -1, 2 }, { 1, 1, 3 }, { 1, -1, 3 }, { -1, 1, 3 }, { -1, -1, 3 } }

function ways.new() return setmetatable({ squares = {} }, ways) end

local function square(place) return math.floor(place.x / SQUARE + 0.5), math.floor(place.z / SQUARE + 0.5) end

function ways:is_free(x, z)
    local key = x * 4096 + z
    if self.squares[key] == nil then
        local low, high = engine.Vector3(x * SQUARE, LOW, z * SQUARE), engine.Vector3(x * SQUARE, HIGH, z * SQUARE)
        self.squares[key] = true
        for _, thing in ipairs(engine.Space.OverlapCapsule(low, high, BROAD, SOLID, engine.Triggers.Ignore)) do
            if not thing.body then self.squares[key] = false end
        end
    end
    return self.squares[key]
end

-- Called in each frame: who wants to go somewhere later has not to look at the whole room at once.
function ways:look_around(place)
    if not self.middle then self.middle, self.looked = { square(place) }, 0 end
    for i = self.looked, math.min(self.looked + A_FRAME, AROUND * AROUND) - 1 do
        self:is_free(self.middle[1] + i % AROUND - AROUND // 2, self.middle[2] + i // AROUND - AROUND // 2)
        self.looked = i + 1
    end
end

-- Whether nothing stands between two places. Either may itself be close to something.
function ways:is_open(from, to)
    local way, was_free, is_near = to - from, false, false
    for far = 0, way.length, SQUARE / 2 do
        local is_free = self:is_free(square(from + way.normalized * far))
        if is_free and is_near then return false end
        if not is_free and (was_free and way.length - far or far) > SQUEEZE then return false end
        was_free, is_near = was_free or is_free, was_free and not is_free
    end
    return true
end

-- From which square one comes to which, and the last one: squares that cost the same are in one list, and the cheapest first.
function ways:search(from, to)
    local x, z = square(from)
    local goal_x, goal_z = square(to)
    local function rest(x, z)
        local a, b = math.abs(goal_x - x), math.abs(goal_z - z)
        return 2 * math.max(a, b) + math.min(a, b)
    end
    local squares = self.squares -- most are known by now, and looked up sooner here
    local function is_free(x, z)
        local known = squares[x * 4096 + z]
        if known == nil then return self:is_free(x, z) end
        return known
    end
    local costs, before, done, open = { [x * 4096 + z] = 0 }, {}, {}, {}
    local cost, last, count = rest(x, z), rest(x, z), 0
    open[cost] = { { x, z } }
    while cost <= last and count < MOST do
        local here = open[cost] and table.remove(open[cost])
        local key = here and here[1] * 4096 + here[2]
        if not here then
            cost = cost + 1
        elseif here[1] == goal_x and here[2] == goal_z then
            return before, here
        elseif not done[key] then
            done[key], count = true, count + 1
            for _, step in ipairs(STEPS) do
                local x, z = here[1] + step[1], here[2] + step[2]
                local fits = is_free(x, z) and is_free(x, here[2]) and is_free(here[1], z) -- round no corner too closely
                local next, spent = x * 4096 + z, costs[key] + step[3] + (fits and 0 or THROUGH)
                if spent < (costs[next] or math.huge) then
                    costs[next], before[next] = spent, here
                    local all = spent + rest(x, z)
                    open[all], last = open[all] or {}, math.max(last, all)
                    table.insert(open[all], { x, z })
                end
            end
        end
    end
end

-- The places to go to, one after another. He stops before furniture, unless he shall come as `close` as a seat wants it.
function ways:find(from, to, close)
    local before, here = self:search(from, to)
    local path = {}
    while here do
        if close or #path > 0 or self:is_free(here[1], here[2]) then
            table.insert(path, 1, engine.Vector3(here[1] * SQUARE, 0, here[2] * SQUARE))
        end
        here = before[here[1] * 4096 + here[2]]
    end
    if close or self:is_open(path[#path] or from, to) then path[#path + 1] = to end
    return path
end

-- Where to go next, or nothing if he is as near as he gets. All places are on the floor.
function ways:next(from, to, close)
    if self:is_open(from, to) then
        self.path = nil
        return to
    end
    local was_moved = self.path and (from - self.here).length > SQUARE -- he has fallen, or somebody had him by the hand
    if not self.path or was_moved or (to - self.goal).length > SQUARE then self.path, self.goal = self:find(from, to, close), to end
    self.here = from
    local path = self.path
    while path[2] and ((path[1] - from).length < 0.05 or self:is_open(from, path[2])) do table.remove(path, 1) end
    if path[1] and (path[2] or (path[1] - from).length > SQUARE / 2) then return path[1] end
end

return ways
