-- The base of illnesses that are visible on the skin, at `spot`. Looking at the spot for a moment diagnoses them.
local dot = require "gameplay.screen.dot"
local sight = {}

local NEAR, BESIDE = 2.3, 9 -- maximum distance in metres, and angle to the line of sight in degrees
local BROAD = 0.2           -- metres from the line of sight: players who bend over an arm only turn their eyes to a wound
local MOMENT = 0.7          -- seconds that the player has to look at the spot

function sight:update(seconds)
    if self.is_found then return end
    local eye = engine.Camera.main.object
    local offset = self.spot.position - eye.position
    local angle = engine.Vector3.Angle(offset, dot.is_used and dot.ahead or eye.forward)
    local is_seen = offset.length < NEAR and angle < math.max(BESIDE, math.deg(math.atan(BROAD / offset.length)))
    self.seen = is_seen and (self.seen or 0) + seconds or 0
    if self.seen > MOMENT then self:found() end
end

return sight
