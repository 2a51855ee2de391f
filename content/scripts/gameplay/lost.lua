-- Whatever a scene has below "Things" comes back to where it lay once it has left the world.
local tidy = require "gameplay.tidy"
local lost = {}

function lost:enter()
    self.bring_back = engine.Find("Things") and tidy("Things")
end
function lost:on_timer_tick()
    if self.bring_back then self.bring_back(true) end
end

return lost
