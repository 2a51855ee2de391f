-- The game's start makes everybody equally tall. Who sat then, or had not put the headset on yet, would stand too high for all
-- instruments once he is up; and who gets the headset from somebody taller would hardly see over a trolley.
local height = { rise = 0, still = 0, away = 0 }

local TIPTOE = 0.3   -- metres above the player's usual eyes
local STILL = 0.05   -- metres: who is on his way up is not there yet
local PATIENCE = 0.7 -- seconds
local AWAY = 2       -- seconds without the headset: then it may be somebody else who puts it on
local LYING = 0.9    -- metres above the real floor: eyes are higher on any chair, and a headset on a table is lower

function height:update(passed)
    local player = engine.FindComponent(Hestan.HestanPlayerController)
    local rise = player.CenterEyeAnchor.position.y - player.object.position.y - player.playerHeight
    local is_worn = engine.PlayerScreen.isWorn
    if not is_worn then self.away = self.away + passed elseif self.away < AWAY then self.away = 0 end
    local is_usual = rise < TIPTOE and self.away < AWAY
    if is_usual or math.abs(rise - self.rise) > STILL or not is_worn then
        self.rise, self.still = rise, 0
        return
    end
    self.still = self.still + passed
    if self.still < PATIENCE then return end
    local before = player.CenterEyeAnchor.position.y - player.TrackingSpace.position.y - rise
    player:OnSetCameraRigPosRecenter()
    self.away = 0
    if before < LYING then app:place_player() end -- the headset lay elsewhere, and looked elsewhere
end

return height
