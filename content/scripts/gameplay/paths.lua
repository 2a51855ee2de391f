-- Finds paths around furniture on a grid of squares. Each square is checked only once, because furniture doesn't move.
local SOLID = require("gameplay.layers").SOLID
local paths = {}
paths.__index = paths

local SQUARE, BROAD = 0.2, 0.27   -- metres: size of a square, and half the width of a person with arms
local LOW, HIGH = 0.4, 1.1        -- metres above the floor: furniture between these heights is in the way
local SQUEEZE = 0.3               -- metres at either end of a path that may lead through furniture, such as the patient's seat
-- Additional cost of a square with furniture, equal to 10 free squares: it isn't blocked, so that a patient in it can get out.
local THROUGH = 20
local AWAY = 2                    -- squares between a path and a person
local MAX_SQUARES = 1500          -- maximum number of squares to search for a path
local AROUND, A_FRAME = 28, 8     -- width of the area that is checked in advance, and squares that are checked per frame
local STEPS = { { 1, 0, 2 }, { -1, 0, 2 }, { 0, 1, 2 }, { 0, -1, 2 }, { 1, 1, 3 }, { 1, -1, 3 }, { -1, 1, 3 }, { -1, -1, 3 } }

function paths.new() return setmetatable({ squares = {}, taken = {} }, paths) end

local function square(place) return math.floor(place.x / SQUARE + 0.5), math.floor(place.z / SQUARE + 0.5) end

function paths:is_free(x, z)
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

-- Treats the squares around a person as furniture until the next call. Without a `place`, nobody is in the way.
function paths:avoid(place)
    local x, z
    if place then x, z = square(place) end
    if x == self.avoided_x and z == self.avoided_z then return end
    for key in pairs(self.taken) do self.squares[key] = true end
    self.avoided_x, self.avoided_z, self.taken, self.path = x, z, {}, nil
    if not place then return end
    for i = -AWAY, AWAY do
        for k = -AWAY, AWAY do
            local key, is_corner = (x + i) * 4096 + z + k, math.abs(i * k) == AWAY * AWAY
            if not is_corner and self:is_free(x + i, z + k) then self.squares[key], self.taken[key] = false, true end
        end
    end
end

-- Checks some squares in advance. Called in each frame, so that the first search doesn't have to check the whole room.
function paths:look_around(place)
    if not self.middle then self.middle, self.looked = { square(place) }, 0 end
    for i = self.looked, math.min(self.looked + A_FRAME, AROUND * AROUND) - 1 do
        self:is_free(self.middle[1] + i % AROUND - AROUND // 2, self.middle[2] + i // AROUND - AROUND // 2)
        self.looked = i + 1
    end
end

-- Whether the straight path between two points is free. Either point may be close to furniture.
function paths:is_open(from, to)
    local offset, was_free, is_near = to - from, false, false
    for distance = 0, offset.length, SQUARE / 2 do
        local is_free = self:is_free(square(from + offset.normalized * distance))
        if is_free and is_near then return false end
        if not is_free and (was_free and offset.length - distance or distance) > SQUEEZE then return false end
        was_free, is_near = was_free or is_free, was_free and not is_free
    end
    return true
end

-- A* search. Returns the predecessor of each square, and the last square. `open` contains the squares to visit by their cost.
function paths:search(from, to)
    local x, z = square(from)
    local goal_x, goal_z = square(to)
    local function rest(x, z)
        local a, b = math.abs(goal_x - x), math.abs(goal_z - z)
        return 2 * math.max(a, b) + math.min(a, b)
    end
    local squares = self.squares -- faster for squares that are already known, which most are
    local function is_free(x, z)
        local known = squares[x * 4096 + z]
        if known == nil then return self:is_free(x, z) end
        return known
    end
    local costs, before, done, open = { [x * 4096 + z] = 0 }, {}, {}, {}
    local cost, last, count = rest(x, z), rest(x, z), 0
    open[cost] = { { x, z } }
    while cost <= last and count < MAX_SQUARES do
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
                local fits = is_free(x, z) and is_free(x, here[2]) and is_free(here[1], z) -- doesn't cut corners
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

-- Returns the points of the path. It ends in front of furniture, unless `into_furniture` is true, for example to reach a seat.
function paths:find(from, to, into_furniture)
    local before, here = self:search(from, to)
    local path = {}
    while here do
        if into_furniture or #path > 0 or self:is_free(here[1], here[2]) then
            table.insert(path, 1, engine.Vector3(here[1] * SQUARE, 0, here[2] * SQUARE))
        end
        here = before[here[1] * 4096 + here[2]]
    end
    if into_furniture or self:is_open(path[#path] or from, to) then path[#path + 1] = to end
    return path
end

-- Returns the next point on the path, or nil at its end. All points are on the floor.
function paths:next(from, to, into_furniture)
    if self:is_open(from, to) then
        self.path = nil
        return to
    end
    local was_moved = self.path and (from - self.here).length > SQUARE -- by a fall, or by somebody who led the patient
    if not self.path or was_moved or (to - self.goal).length > SQUARE then self.path, self.goal = self:find(from, to, into_furniture), to end
    self.here = from
    local path = self.path
    while path[2] and ((path[1] - from).length < 0.05 or self:is_open(from, path[2])) do table.remove(path, 1) end
    if path[1] and (path[2] or (path[1] - from).length > SQUARE / 2) then return path[1] end
end

return paths
