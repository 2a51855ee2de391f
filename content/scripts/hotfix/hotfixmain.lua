-- Repairs that reach players as content. In `start`, a script function takes the place of an operation:
--     hotfix(Varnholt.GameLaunch, "RecordStartupLog", function(launcher, step) print("step", step) end)
HotfixMain = {}

-- Once the game is played it would hang in the room, before the patient.
local function hide_panel()
    if UpdateTip.Instance then UpdateTip.Instance.object:SetActive(false) end
end

-- Newer content arrives while the game is played, and counts from the next start. The deployment's "versionUrl" says
-- where to ask.
local function update()
    local updater, package = Updater.Instance, UncomporessResource.Instance
    coroutine.yield() -- the panel listens from its first frame on
    package:Startup()
    while not package.IsInitialized do
        if app then return hide_panel() end -- no network: what is here is played
        coroutine.yield()
    end
    updater:Startup()
    while not updater.IsInitialized do
        if app then hide_panel() end
        updater:CheckNetworkStatus()
        coroutine.yield()
    end
end

-- Newer scripts may arrive after the former ones have begun to load each other. The app is made of the newer ones alone.
local function forget_former()
    for _, modules in ipairs({ package.loaded, package.preload }) do
        for name in pairs(modules) do
            if name:find("^gameplay%.") or name:find("^rooms%.") or name:find("^base%.") then modules[name] = nil end
        end
    end
end

function HotfixMain.start()
    if not app then forget_former() end
    require("gameplay.prepare"):start(engine.WantedScene() or require("gameplay.rules").scene)
    local updater = Updater.Instance
    if UpdateTip.Instance or not updater.VersionURL:find("^https?://") then return end
    engine.Instantiate("ui/update", engine.Find("Boot/UIRoot/RootOffset"))
    updater:StartRoutine(coroutine.create(update))
end
function HotfixMain.stop() end
