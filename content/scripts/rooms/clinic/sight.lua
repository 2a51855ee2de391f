-- What is to be seen on the skin, at `spot`: who looks at it for a moment has found it.
local aim = require "gameplay.aim"
local sight = {}

local NEAR, BESIDE = 2.3, 9 -- metres, degrees
local MOMENT = 0.7          -- seconds

function sight:update(passed)
    if self.is_found then return end
    local eye = engine.Camera.main.object
    local way = self.spot.position - eye.position
    local is_seen = way.length < NEAR and engine.Vector3.Angle(way, aim.mark and aim.ahead or eye.forward) < BESIDE
    self.seen = is_seen and (self.seen or 0) + passed or 0
    if self.seen > MOMENT then self:found() end
end

return sight
