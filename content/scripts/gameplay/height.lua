-- When the game starts, it adjusts the view to the player's height. Players who were seated at that moment, or weren't wearing the
-- headset yet, would be too tall for all instruments once they stand. Players who get the headset from somebody taller would hardly
-- see over a trolley. This module adjusts the view again for them.
-- `rise` is the height of the eyes above the usual eye level, in metres; `still` and `away` are the seconds that the player has
-- stood still, and been without the headset. `stature` is the rise of a player who stands upright: smaller ones than `TIPTOE` don't
-- adjust the view, only the size of the player's reflection.
-- `is_lying` is true while the headset lies on a table, also after it was switched off there.
local headset = require "gameplay.headset"
local height = { rise = 0, still = 0, away = 0, stature = 0 }

local TIPTOE = 0.3   -- metres above the player's usual eye level: less may be standing on tiptoe
local STILL = 0.05   -- metres: a player whose eyes move more is still getting up
local CROUCH = 0.12  -- metres: players whose eyes are lower than this below their stature don't stand upright
local PACE = 0.5     -- metres per second by which the stature changes
local TIRED = 8      -- seconds that a player can crouch: somebody who is lower for longer isn't as tall any more
local PATIENCE = 0.7 -- seconds that the player has to stand still
local AWAY = 2       -- seconds without the headset, after which another player may put it on
local LYING = 0.9    -- metres above the real floor: the eyes of seated players are higher, a headset on a table is lower

function height:update(seconds)
    local player = engine.FindComponent(Hestan.HestanPlayerController)
    local rise = player.CenterEyeAnchor.position.y - player.object.position.y - player.playerHeight
    if headset.is_on() then self.is_lying = player.CenterEyeAnchor.position.y - player.TrackingSpace.position.y < LYING end
    local is_worn = engine.PlayerScreen.isWorn
    if not is_worn then self.away = self.away + seconds elseif self.away < AWAY then self.away = 0 end
    if math.abs(rise - self.rise) > STILL or not is_worn then
        self.rise, self.still = rise, 0
        return
    end
    self.still = self.still + seconds
    if self.still < PATIENCE then return end
    if rise < TIPTOE and self.away < AWAY then
        local growth = math.max(rise, 0) - self.stature
        if growth > -CROUCH or self.still > TIRED then
            self.stature = self.stature + math.max(-PACE * seconds, math.min(growth, PACE * seconds))
        end
        return
    end
    local previous_height = player.CenterEyeAnchor.position.y - player.TrackingSpace.position.y - rise
    player:OnSetCameraRigPosRecenter()
    self.away, self.still, self.stature = 0, 0, 0
    if previous_height < LYING then app:place_player() end -- the headset lay in another place, facing another way
end

return height
