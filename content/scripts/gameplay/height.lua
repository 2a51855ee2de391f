-- Raises or lowers the view to the usual eye level, so that players of any height reach all instruments. This happens when the game
-- starts, when a seated player gets up, and when somebody else puts the headset on. Seated players and children get a lower eye level;
-- otherwise they would have to bend far down to a seated patient's hands.
-- `usual` is the usual eye level, and `rise` the height of the eyes above the player's own one, in metres; `still` and `away` are the
-- seconds that the player has stood still, and been without the headset. `stature` is the upright player's height above the usual eye
-- level: short rises below `TIPTOE` don't adjust the view, only the size of the player's reflection. `raised` is the seconds that the
-- current rise has lasted.
-- `is_lying` is true while the headset lies on a table, also after it was switched off there.
local headset = require "gameplay.headset"
local height = { rise = 0, still = 0, away = 0, stature = 0, raised = 0 }

local SMALL = 1.37   -- metres above the real floor: lower eyes are those of seated players and children
local LOWER = 0.15   -- metres by which their eye level is below the usual one
local TIPTOE = 0.3   -- metres above the player's usual eye level: less may be standing on tiptoe
local STILL = 0.05   -- metres: a player whose eyes move more is still getting up
local CROUCH = 0.12  -- metres: players whose eyes are lower than this below their stature don't stand upright
local PACE = 0.5     -- metres per second by which the stature changes
local TIRED = 8      -- seconds that a player can crouch or stand on tiptoe at most: then their height has changed
local PATIENCE = 0.7 -- seconds that the player has to stand still
local AWAY = 2       -- seconds without the headset, after which another player may put it on
local LYING = 0.9    -- metres above the real floor: the eyes of seated players are higher, a headset on a table is lower
local LONGEST = 0.1  -- seconds that a frame counts at most

function height:place_view(player)
    local eyes = player.CenterEyeAnchor.position.y - player.TrackingSpace.position.y
    self.stature = eyes < SMALL and -LOWER or 0
    player.playerHeight = self.usual + self.stature
    player:OnSetCameraRigPosRecenter()
end
function height:enter()
    if self.usual then return end -- only when the game starts
    local player = engine.FindComponent(Hestan.HestanPlayerController)
    self.usual = player.playerHeight
    if headset.is_on() then self:place_view(player) end
end

function height:update()
    local seconds = math.min(engine.Time.unscaledFrameTime, LONGEST) -- players also pause the game to pass the headset on
    local player = engine.FindComponent(Hestan.HestanPlayerController)
    local rise = player.CenterEyeAnchor.position.y - player.object.position.y - player.playerHeight
    if headset.is_on() then self.is_lying = player.CenterEyeAnchor.position.y - player.TrackingSpace.position.y < LYING end
    local is_worn = engine.PlayerScreen.isWorn
    if not is_worn then self.away = self.away + seconds elseif self.away < AWAY then self.away = 0 end
    self.raised = is_worn and rise > CROUCH and self.raised + seconds or 0
    if math.abs(rise - self.rise) > STILL or not is_worn then
        self.rise, self.still = rise, 0
        return
    end
    self.still = self.still + seconds
    if self.still < PATIENCE then return end
    if rise < TIPTOE and self.away < AWAY and self.raised < TIRED then
        local growth = math.max(rise, 0) + player.playerHeight - self.usual - self.stature
        if growth > -CROUCH or self.still > TIRED then
            self.stature = self.stature + math.max(-PACE * seconds, math.min(growth, PACE * seconds))
        end
        return
    end
    local previous_height = player.CenterEyeAnchor.position.y - player.TrackingSpace.position.y - rise
    self:place_view(player)
    self.away, self.still, self.raised = 0, 0, 0
    if previous_height < LYING then app:place_player() end -- the headset lay in another place, facing another way
end

function height:dispose()
    if self.usual then engine.FindComponent(Hestan.HestanPlayerController).playerHeight = self.usual end
end

return height
