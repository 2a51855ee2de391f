-- In a headset a late picture is worse than a soft one: the picture gets softer until the headset's rate is held.
local sharpness = {}

local FULL = { [0] = 0.5, 0.6, 0.7 } -- of the size, by quality level, as the game begins
local SOFTEST = 0.5 -- with less, panels can't be read
local HELD = 7 / 8 -- of the headset's rate; with less, too many pictures are late

local function is_worn()
    return not engine.FindComponent(Hestan.HestanPlayerController).ElevateCameraIfNoHMDPresent
end

function sharpness:begin()
    self.full = FULL[Varnholt.Framework.GraphSetting.Instance.qualityLevel]
    self.scaler = engine.Create("Sharpness"):AddComponent("AdaptiveFFRManager")
    self.scaler.maxResolutionScale, self.scaler.minResolutionScale = self.full, SOFTEST
    self.scaler.appPerfRate = engine.PlayerScreen.refreshRate
    self.scaler.lowFrameRateThreshold = HELD * engine.PlayerScreen.refreshRate
    -- What was too much once would be so again, and a picture that goes to and fro is the worst.
    self.scaler.highFrameRateThreshold = math.huge
end
function sharpness:finish()
    self.scaler:SetResolutionScale(self.full)
    self.scaler:SetPefreshRate(-1) -- the desk has its own
    GameUtility.Destroy(self.scaler.object)
end

function sharpness:update()
    local scales = engine.IsAlive(self.scaler) -- each scene begins anew
    if is_worn() == scales then return end
    if scales then self:finish() else self:begin() end
end

return sharpness
