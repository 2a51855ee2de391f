-- With a headset, late frames are worse than a low resolution, so the resolution is reduced until the headset's frame rate is
-- reached.
local headset = require("gameplay.headset")
local sharpness = {}

local FULL = { [0] = 1, 0.7, 0.6 } -- initial resolution scale by quality level
local SOFTEST = 0.5 -- minimum resolution scale: with less, panels can't be read
local HELD = 7 / 8 -- minimum fraction of the headset's frame rate: with less, too many frames are late

function sharpness:begin()
    self.pipeline = engine.Quality.current.pipeline
    self.rate, self.full = 0, FULL[Varnholt.Framework.GraphSetting.Instance.qualityLevel]
    self.scaler = engine.Create("Sharpness"):AddComponent("AdaptiveFFRManager")
    self.scaler.maxResolutionScale, self.scaler.minResolutionScale = self.full, SOFTEST
    self.scaler.appPerfRate = engine.PlayerScreen.refreshRate
    self:follow(engine.PlayerScreen.refreshRate)
    -- At the same frame rate, the resolution is never increased again. It would be too high again, and a resolution that keeps changing
    -- is the worst.
    self.scaler.highFrameRateThreshold = math.huge
end

-- The player can change the headset's frame rate at any time. A lower one allows the full resolution again.
function sharpness:follow(rate)
    if rate < self.rate then self.scaler:SetResolutionScale(self.full) end
    self.rate, self.scaler.lowFrameRateThreshold = rate, HELD * rate
end

function sharpness:finish()
    self.pipeline.renderScale = self.full
    self.scaler:SetPefreshRate(-1) -- no fixed frame rate on a screen
    GameUtility.Destroy(self.scaler.object)
end

function sharpness:update()
    local is_scaling = engine.IsAlive(self.scaler) -- the scaler is destroyed with its scene
    if is_scaling and engine.Quality.current.pipeline ~= self.pipeline then -- the player has chosen another picture quality
        self:finish()
        is_scaling = false
    end
    if headset.is_on() ~= is_scaling then
        if is_scaling then self:finish() else self:begin() end
    elseif is_scaling and engine.PlayerScreen.refreshRate ~= self.rate then
        self:follow(engine.PlayerScreen.refreshRate)
    end
end

return sharpness
