-- The script debugger: breakpoints, steps, and the values of a stopped function. In debug mode, the game loads it and
-- forwards the commands of tools/debugger.py to the functions of ldbhost.ldb. Coroutines stop only if coroutine.create or
-- coroutine.wrap created them.

local host = Varnholt.Framework.LuaDebugger

local ldb = {}
ldbhost = { ldb = ldb }

local breakpoints = {}                          -- number -> {file = "gameplay/app", line = 10}
local lastNumber = 0
local filesByLine = {}                          -- line -> files with a breakpoint on this line; lines without breakpoints run fast
local step                                      -- nil, "in" (stop at the next line), or the coroutine and stack depth to stop in
local threads = setmetatable({}, { __mode = "k" })
local stopped                                   -- values, names and trace of the stopped function

local function module(source) return (source:gsub("^[@=]", ""):gsub("%.lua$", ""):gsub("%.", "/")) end
local ownFile = module(debug.getinfo(1, "S").source)
local function isIn(source, file) return source == file or source:sub(-#file - 1) == "/" .. file end

local function depth()
    local level = 3
    while debug.getinfo(level, "l") do level = level + 1 end
    return level
end

local function variablesAt(level)
    local values, names = {}, {}
    local function note(name, value)
        if name:sub(1, 1) ~= "(" then names[name], values[name] = true, value end
    end
    local running = debug.getinfo(level, "f").func
    for i = 1, 255 do
        local name, value = debug.getupvalue(running, i)
        if not name then break end
        if name ~= "_ENV" then note(name, value) end
    end
    for i = 1, 255 do
        local name, value = debug.getlocal(level, i)
        if not name then break end
        note(name, value)
    end
    return { values = values, names = names }
end

local function isConnected()
    local debugger = host.Instance
    return debugger and engine.IsAlive(debugger) and debugger:IsConnected()
end

-- Stops the game, and processes the developer's commands until one of them resumes it or the developer disconnects.
local function stop(source, line)
    step = nil
    if not isConnected() then return end
    stopped = variablesAt(4)
    stopped.trace = debug.traceback("", 3)
    stopped.place = { thread = coroutine.running(), depth = depth() }
    host.OnBreak(source, line, host.MD5(source) or "")
    while stopped and isConnected() do
        host.Instance:Tick()
        if stopped and isConnected() then host.Instance:Wait(0.05) end
    end
    stopped = nil
end

local function isSteppedTo()
    if step == "in" then return true end
    if coroutine.status(step.thread) == "dead" then return true end
    return step.thread == coroutine.running() and depth() <= step.depth
end
local function onLine(_, line)
    local files = filesByLine[line]
    if not files and not step then return end
    local source = module(debug.getinfo(2, "S").source)
    if source == ownFile then return end -- the debugger itself is never stopped
    local hasBreakpoint = false
    for _, file in ipairs(files or {}) do hasBreakpoint = hasBreakpoint or isIn(source, file) end
    if hasBreakpoint or (step and isSteppedTo()) then stop(source, line) end
end

local function watchLines()
    filesByLine = {}
    for _, point in pairs(breakpoints) do
        filesByLine[point.line] = filesByLine[point.line] or {}
        table.insert(filesByLine[point.line], point.file)
    end
    for thread in pairs(threads) do
        if step or next(breakpoints) then debug.sethook(thread, onLine, "l") else debug.sethook(thread) end
    end
end

local create = coroutine.create
function coroutine.create(f)
    local thread = create(f)
    threads[thread] = true
    if step or next(breakpoints) then debug.sethook(thread, onLine, "l") end
    return thread
end
function coroutine.wrap(f)
    local thread = coroutine.create(f)
    local function pass(isFine, ...)
        if isFine then return ... end
        error((...), 0)
    end
    return function(...) return pass(coroutine.resume(thread, ...)) end
end
threads[coroutine.running()] = true

-- --- commands of the developer

local function text(value, isInside)
    if type(value) == "string" then return string.format("%q", value) end
    if type(value) ~= "table" or isInside then return tostring(value) end
    local parts = {}
    for key, entry in pairs(value) do
        if #parts == 100 then
            table.insert(parts, "…")
            break
        end
        table.insert(parts, tostring(key) .. " = " .. text(entry, true))
    end
    return "{" .. table.concat(parts, ", ") .. "}"
end

local function scope()
    if not stopped then return _G end
    local frame = stopped
    return setmetatable({}, {
        __index = function(_, name)
            if frame.names[name] then return frame.values[name] end
            return _G[name]
        end,
        __newindex = function(_, name, value)
            if frame.names[name] then error(name .. " can only be read", 0) end
            _G[name] = value
        end,
    })
end

function ldb.printExpr(expression)
    local run, why = load("return " .. expression, "=expression", "t", scope())
    if not run then run, why = load(expression, "=expression", "t", scope()) end
    if not run then return "False", "syntax", why end
    local results = table.pack(pcall(run))
    if not results[1] then return "False", "error", tostring(results[2]) end
    local shown = {}
    for i = 2, results.n do shown[i - 1] = text(results[i]) end
    return "True", "value", table.concat(shown, ", ")
end

function ldb.addBreakPoint(file, line)
    local name = module(file)
    if not (engine.HasContent(name) or package.loaded[name:gsub("/", ".")]) then host.Output("there is no " .. name .. ".lua yet") end
    lastNumber = lastNumber + 1
    breakpoints[lastNumber] = { file = module(file), line = line }
    watchLines()
    return lastNumber
end
function ldb.delBreakPoint(number)
    breakpoints[number] = nil
    watchLines()
end
function ldb.clearBreakPoint()
    breakpoints = {}
    watchLines()
end
function ldb.showBreakPointList()
    local list = {}
    for number = 1, lastNumber do
        local point = breakpoints[number]
        if point then table.insert(list, string.format("#%d %s.lua:%d", number, point.file, point.line)) end
    end
    host.Output(table.concat(list, "\n"))
end

function ldb.watch()
    local list = {}
    for name in pairs(stopped and stopped.names or {}) do table.insert(list, name .. " = " .. text(stopped.values[name])) end
    table.sort(list)
    host.Output(table.concat(list, "\n"))
end
function ldb.bt() host.Output(stopped and stopped.trace or "nothing is stopped") end

local function resume(how)
    step = how
    stopped = nil
    watchLines()
end
ldb["continue"] = function() resume(nil) end
function ldb.stepIn() resume("in") end
function ldb.stepOver() resume(stopped and stopped.place or "in") end

return ldb
