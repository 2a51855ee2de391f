-- The game's start makes everybody equally tall. Who sat then, or had not put the headset on yet, would stand too high for all
-- instruments once he is up.
local height = { rise = 0, still = 0 }

local TIPTOE = 0.3   -- metres above the player's usual eyes
local STILL = 0.05   -- metres: who is on his way up is not there yet
local PATIENCE = 0.7 -- seconds
local LYING = 0.9    -- metres above the real floor: eyes are higher on any chair, and a headset on a table is lower

function height:update(passed)
    local player = engine.FindComponent(Hestan.HestanPlayerController)
    local rise = player.CenterEyeAnchor.position.y - player.object.position.y - player.playerHeight
    if rise < TIPTOE or math.abs(rise - self.rise) > STILL or not Hestan.InputBridge.Instance.HMDActive then
        self.rise, self.still = rise, 0
        return
    end
    self.still = self.still + passed
    if self.still < PATIENCE then return end
    local before = player.CenterEyeAnchor.position.y - player.TrackingSpace.position.y - rise
    player:OnSetCameraRigPosRecenter()
    if before < LYING then app:place_player() end -- the headset lay elsewhere, and looked elsewhere
end

return height
