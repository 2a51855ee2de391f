-- Patches for players who already have the game. `start` can replace compiled operations with script functions:
--     hotfix(Varnholt.GameLaunch, "RecordStartupLog", function(launcher, step) print("step", step) end)
HotfixMain = {}

-- Hides the update panel, which would otherwise be in the room, in front of the patient.
local function hide_panel()
    if UpdateTip.Instance then UpdateTip.Instance.object:SetActive(false) end
end

-- Downloads newer content while the game runs. The next start uses it. The address is the `versionUrl` in
-- deployment.json.
local function update()
    local updater, package = Updater.Instance, UncomporessResource.Instance
    coroutine.yield() -- the update panel subscribes to both objects in its first frame
    package:Startup()
    while not package.IsInitialized do
        if app then return hide_panel() end -- without a network, the app has started with the installed content
        coroutine.yield()
    end
    updater:Startup()
    while not updater.IsInitialized do
        if app then hide_panel() end
        updater:CheckNetworkStatus()
        coroutine.yield()
    end
end

-- Unloads scripts that were loaded before newer ones arrived, so that the app doesn't mix old and new ones.
local function unload_scripts()
    for _, modules in ipairs({ package.loaded, package.preload }) do
        for name in pairs(modules) do
            if name:find("^gameplay%.") or name:find("^rooms%.") or name:find("^base%.") then modules[name] = nil end
        end
    end
end

local function start_update()
    local updater = Updater.Instance
    if UpdateTip.Instance or not updater.VersionURL:find("^https?://") then return end
    engine.Instantiate("ui/update", engine.Find("Boot/UIRoot/RootOffset"))
    updater:StartRoutine(coroutine.create(update))
end

function HotfixMain.start()
    start_update() -- first: after an error in this release's scripts, players still get the next release
    if not app then unload_scripts() end
    require("gameplay.prepare"):start(engine.WantedScene() or require("gameplay.rules").scene)
end
function HotfixMain.stop() end
