-- Loads a scene's assets and creates its objects in advance, while the player still looks at something else, so that entering the
-- scene takes no time.
local rules = require "gameplay.rules"
local prepare = {} -- its field `scene` is the address of the scene that was prepared last

-- Textures of the oximeter. They are listed here because no scene or script names them.
local OXIMETER_TEXTURES = {
    "Assets/Res/element/pro/oximeter/textures/oximeter_mask.jpg",
    "Assets/Res/element/pro/oximeter/textures/oximeter.jpg"
}

local FOLDERS = { base = true, gameplay = true, rooms = true } -- folders of modules

-- Compiles one module per frame, and then the modules that it names. They run when they are required, as usual.
local function compile(modules)
    local queue, known = table.move(modules, 1, #modules, 1, {}), {}
    local function is_wanted(name) return not known[name] and not package.loaded[name] end
    for _, name in ipairs(queue) do -- the loop appends more modules
        if is_wanted(name) then coroutine.yield() end
        if is_wanted(name) and engine.HasContent((name:gsub("%.", "/"))) then
            local text = Varnholt.LuaManager.CustomLoader(name)
            for other, folder in text:gmatch('"((%l+)%.[%w_.]+)"') do
                if FOLDERS[folder] then queue[#queue + 1] = other end
            end
            local run = load(text, "@" .. name:gsub("%.", "/"))
            package.preload[name] = run and function(...)
                package.preload[name] = nil -- the file may have changed when it is loaded the next time
                return run(...)
            end
        end
        known[name] = true
    end
end

-- Returns the scene and the patients that its rules create.
local function things_of(scene, module)
    local things = { scene }
    local text = module and Varnholt.LuaManager.CustomLoader(module) or ""
    for patient in text:gmatch('"(patient/[%w_]+)"') do things[#things + 1] = patient end
    return things
end

function prepare:start(scene)
    if not engine.HasContent(scene) then return end -- entering it fails anyway
    self.scene = scene
    local room = scene:match("[^/]+$")
    local modules = engine.HasContent("rooms/" .. room) and { "rooms." .. room } or {}
    local things = things_of(scene, modules[1])
    table.move(rules.parts, 1, #rules.parts, #modules + 1, modules)
    modules[#modules + 1] = "base.viewmodel.orvane" -- the game itself loads it for the first panel
    Varnholt.LuaManager.Instance:StartRoutine(coroutine.create(function() compile(modules) end))

    local needed = table.move(modules, 1, #modules, 2, { scene })
    table.move(OXIMETER_TEXTURES, 1, #OXIMETER_TEXTURES, #needed + 1, needed)
    for _, bank in ipairs(AudioManager.Instance.bankAddressablePaths) do needed[#needed + 1] = bank end
    engine.Prepare(needed)
    engine.BuildAhead(things)
end
-- Called when the player enters a scene. Releases assets that were prepared for another scene.
function prepare:finish(scene)
    if self.scene ~= scene then
        engine.Prepare({})
        engine.BuildAhead({})
    end
    self.scene = scene
end
-- Whether the player is leaving the current scene: the view fades out, and the scene's task no longer counts.
function prepare:is_leaving() return self.scene ~= app.address end

return prepare
