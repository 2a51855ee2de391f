-- The settings panel: `ui/settings` names the fields and functions of this table on its controls. A button whose click
-- raises event 18002 opens it, such as the pause menu's. One more setting is a field here, what it does in APPLY, and in the
-- panel a line with its binding, for which the panel grows.
local settings = { sound = 1, music = 1, silence = false, comfort = 1, picture = 1, teleport = false }

local in_sight = require("gameplay.in_sight")

local OPEN = 18002

local APPLY = {
    sound = function(set, part) set:SetVolumeByVCA("vca:/Effects", part) end,
    music = function(set, part) set:SetVolumeByBus("bus:/Music", part) end,
    silence = function(set, on) set:SetMuteByBus("bus:/", on) end,
    comfort = function(set, level) set:SetMaskDizziness(level) end,
    picture = function(_, fine) Varnholt.Framework.GraphSetting.Instance:SetQualityLevel(fine + 1) end,
    teleport = function(_, on) -- instead of walking
        local way = on and Hestan.LocomotionType.Teleport or Hestan.LocomotionType.SmoothLocomotion
        engine.FindComponent(Hestan.LocomotionManager):ChangeLocomotion(way, false)
    end,
}
local function percent(part) return string.format("%.0f %%", part * 100) end
local function one_of(words)
    return function(level) return words[level + 1] end
end
local TEXTS = {
    sound = percent, music = percent, comfort = one_of { "off", "some", "much" }, picture = one_of { "fast", "fine" },
}

-- One button goes through all languages. It has the next one's own name, which who speaks that can read.
local function next_language()
    local words = MultiLangManager.Instance
    local all, next_one = words.languages, 1
    for i, name in ipairs(all) do
        if name == words.language then next_one = i % #all + 1 end
    end
    return all[next_one], words:nameOf(all[next_one])
end
function settings:speak_next()
    MultiLangManager.Instance.language = next_language()
    self:offer_language()
end
function settings:offer_language() self.next_language = select(2, next_language()) end

-- Called for each field that changes, whoever changes it.
function settings:changed(field, value)
    if not APPLY[field] then return end
    APPLY[field](SetManager.Instance, value)
    engine.Settings.Set("settings." .. field, value)
    self:describe(field)
end
function settings:describe(field)
    if TEXTS[field] then self[field .. "_text"] = TEXTS[field](self[field]) end
end

-- What the player chose the last time counts from the start.
function settings:enter()
    if self.opener then return end
    self.opener = app.observer:add_listener(OPEN, function() self:open() end)
    for field, apply in pairs(APPLY) do
        local name, usual = "settings." .. field, self[field]
        if engine.Settings.Has(name) then
            local chosen = engine.Settings.Get(name, usual == true and 1 or usual or 0) -- somebody may have written anything there
            if type(usual) == "boolean" then chosen = chosen == 1
            elseif TEXTS[field] ~= percent then chosen = math.floor(chosen) end
            self[field] = chosen
            apply(SetManager.Instance, chosen)
        end
        self:describe(field)
    end
end

function settings:open()
    if engine.IsAlive(self.panel) then return end
    self:offer_language()
    self.panel = engine.Instantiate("ui/settings", engine.Find("Boot/UIRoot/RootOffset"))
    in_sight(self.panel)
    self.context = self.context or Orvane.Context(function() return { modules = { settings = "gameplay.settings" } } end, Varnholt.LuaManager.LuaEnv)
    self.context:Attach(self.panel)
    if engine.FindComponent(Hestan.HestanPlayerController).ElevateCameraIfNoHMDPresent then -- keys and fingers walk, and the view never narrows
        for _, name in ipairs({ "Teleport", "Comfort" }) do self.panel:FindDeep(name):SetActive(false) end
    end
end
function settings:close()
    if not engine.IsAlive(self.panel) then return end
    GameUtility.Destroy(self.panel)
    engine.Settings.Save() -- a game that is killed would forget them
end
settings.resume = settings.close -- with the pause menu
settings.dispose = settings.close

return settings
