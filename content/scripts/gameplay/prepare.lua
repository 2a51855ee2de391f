-- What a scene needs is read, decoded and built ahead, while the player still looks at something else: entering it takes no time
-- then.
local rules = require "gameplay.rules"
local prepare = {} -- `scene` is the latest one

-- No file says that an oximeter shows these.
local FACES = {
    "Assets/Res/element/pro/oximeter/textures/oximeter_mask.jpg",
    "Assets/Res/element/pro/oximeter/textures/oximeter.jpg"
}

local FOLDERS = { base = true, gameplay = true, rooms = true } -- of modules

-- One module a frame, and then those that it names. Whoever requires it runs it, as ever.
local function compile(modules)
    local queue, known = table.move(modules, 1, #modules, 1, {}), {}
    local function is_wanted(name) return not known[name] and not package.loaded[name] end
    for _, name in ipairs(queue) do -- it grows meanwhile
        if is_wanted(name) then coroutine.yield() end
        if is_wanted(name) and engine.HasContent((name:gsub("%.", "/"))) then
            local text = Varnholt.LuaManager.CustomLoader(name)
            for other, folder in text:gmatch('"((%l+)%.[%w_.]+)"') do
                if FOLDERS[folder] then queue[#queue + 1] = other end
            end
            local run = load(text, "@" .. name:gsub("%.", "/"))
            package.preload[name] = run and function(...)
                package.preload[name] = nil -- the next time its text may be another one
                return run(...)
            end
        end
        known[name] = true
    end
end

-- The scene itself, and the patients whom its rules seat in it.
local function things_of(scene, module)
    local things = { scene }
    local text = module and Varnholt.LuaManager.CustomLoader(module) or ""
    for patient in text:gmatch('engine%.Instantiate%("(patient/[%w_]+)"%)') do things[#things + 1] = patient end
    return things
end

function prepare:start(scene)
    if not engine.HasContent(scene) then return end -- nobody will get there
    self.scene = scene
    local room = scene:match("[^/]+$")
    local modules = engine.HasContent("rooms/" .. room) and { "rooms." .. room } or {}
    local things = things_of(scene, modules[1])
    table.move(rules.parts, 1, #rules.parts, #modules + 1, modules)
    modules[#modules + 1] = "base.viewmodel.orvane" -- which the host itself wants, for the first panel
    Varnholt.LuaManager.Instance:StartRoutine(coroutine.create(function() compile(modules) end))

    local needed = table.move(modules, 1, #modules, 2, { scene })
    table.move(FACES, 1, #FACES, #needed + 1, needed)
    for _, bank in ipairs(AudioManager.Instance.bankAddressablePaths) do needed[#needed + 1] = bank end
    engine.Prepare(needed)
    engine.BuildAhead(things)
end
-- The player goes there now. What was prepared for another scene is given back.
function prepare:finish(scene)
    if self.scene ~= scene then
        engine.Prepare({})
        engine.BuildAhead({})
    end
    self.scene = scene
end
-- The view gets dark, and the present scene's task is no longer the player's.
function prepare:is_leaving() return self.scene ~= app.address end

return prepare
