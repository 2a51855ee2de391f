-- The settings panel. The controls of `ui/settings` are bound to the fields and functions of this table. A button that raises
-- event 18002 opens the panel, such as the one in the pause menu. To add a setting, add a field here and its effect to APPLY. Then
-- make the panel higher, also in HEIGHT of gameplay/menus.lua, and add a control that is bound to the field.
local settings = { sound = 1, music = 1, silence = false, comfort = 1, picture = 1, teleport = false }

local headset = require("gameplay.headset")
local menus = require("gameplay.menus")

local OPEN = 18002

local function gain(loudness) return loudness ^ 1.66 end -- a sound is half as loud when it is 10 dB quieter

local APPLY = {
    sound = function(set, loudness) set:SetVolumeByVCA("vca:/Effects", gain(loudness)) end,
    music = function(set, loudness) set:SetVolumeByBus("bus:/Music", gain(loudness)) end,
    silence = function(set, on) set:SetMuteByBus("bus:/", on) end,
    comfort = function(set, level) set:SetMaskDizziness(level) end,
    picture = function(_, fine) Varnholt.Framework.GraphSetting.Instance:SetQualityLevel(2 - fine) end, -- 2 is the lowest quality
    teleport = function(_, on) -- instead of walking
        local locomotion = on and Hestan.LocomotionType.Teleport or Hestan.LocomotionType.SmoothLocomotion
        engine.FindComponent(Hestan.LocomotionManager):ChangeLocomotion(locomotion, false)
    end,
}
local function percent(fraction) return string.format("%.0f%%", fraction * 100) end
local function one_of(words)
    return function(level) return words[level + 1] end
end
local TEXTS = {
    sound = percent, music = percent, comfort = one_of { "off", "low", "high" }, picture = one_of { "smooth", "sharp" },
}

-- A button cycles through all languages. It shows the next language's own name, so that its speakers can read it.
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

-- Called whenever a field changes.
function settings:changed(field, value)
    if not APPLY[field] then return end
    APPLY[field](SetManager.Instance, value)
    engine.Settings.Set("settings." .. field, value)
    self:describe(field)
end
function settings:describe(field)
    if TEXTS[field] then self[field .. "_text"] = TEXTS[field](self[field]) end
end

-- Restores the player's settings when the game starts.
function settings:enter()
    if self.opener then return end
    self.opener = app.observer:add_listener(OPEN, function() self:open() end)
    for field, apply in pairs(APPLY) do
        local name, usual = "settings." .. field, self[field]
        if engine.Settings.Has(name) then
            local chosen = engine.Settings.Get(name, usual == true and 1 or usual or 0) -- the stored value may be of another type
            if type(usual) == "boolean" then chosen = chosen == 1
            elseif TEXTS[field] ~= percent then chosen = math.floor(chosen) end
            if not TEXTS[field] or TEXTS[field](chosen) then -- another version of the game may have stored a level that this one lacks
                self[field] = chosen
                apply(SetManager.Instance, chosen)
            end
        end
        self:describe(field)
    end
end

function settings:open()
    if engine.IsAlive(self.panel) then return end
    self:offer_language()
    self.panel = menus.open("ui/settings")
    self.context = self.context or Orvane.Context(function() return { modules = { settings = "gameplay.settings" } } end, Varnholt.LuaManager.LuaEnv)
    self.context:Attach(self.panel)
    self:update()
end
-- Hides the settings that have no effect without a headset, which can be put on or taken off while the panel is open.
function settings:update()
    if not engine.IsAlive(self.panel) then return end
    for _, name in ipairs({ "Teleport", "Comfort" }) do self.panel:FindDeep(name):SetActive(headset.is_on()) end
    if not headset.is_on() then return end
    local locomotion = engine.FindComponent(Hestan.LocomotionManager).selectedLocomotion
    self.teleport = locomotion == Hestan.LocomotionType.Teleport -- a key switches it, too
end
function settings:close()
    if not engine.IsAlive(self.panel) then return end
    GameUtility.Destroy(self.panel)
    engine.Settings.Save() -- otherwise the settings would be lost if the game is killed
end
settings.resume = settings.close -- closes together with the pause menu
settings.dispose = settings.close

return settings
