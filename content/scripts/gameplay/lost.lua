-- Whatever a scene has below "Things" comes back to where it lay once it has left the world, or lies where the player's hands
-- cannot go: who is small, or sits, sees the room from as high as others do, and has his own floor above the room's.
local tidy = require "gameplay.tidy"
local lost = {}

local ABYSS = -1   -- metres, below all floors
local REACH = 0.15 -- metres below the player's floor
local PATIENCE = 3 -- seconds

function lost:enter()
    self.things = engine.Find("Things")
    self.bring_back, self.since = self.things and tidy("Things"), {}
end

function lost:is_below_hands(thing, place)
    local player, height = engine.FindComponent(Hestan.HestanPlayerController), thing.position.y
    local lowest = player.TrackingSpace.position.y - REACH
    return Hestan.InputBridge.Instance.HMDActive and height < lowest and place.y > lowest
        and height > player.object.position.y - REACH -- else it lies a floor below
        and thing:IsBelow(self.things) -- else it hangs on somebody
end

function lost:on_timer_tick(passed)
    if not self.bring_back then return end
    self.bring_back(function(thing, place)
        self.since[thing] = self:is_below_hands(thing, place) and (self.since[thing] or 0) + passed or nil
        return thing.position.y < ABYSS or (self.since[thing] or 0) > PATIENCE
    end)
end

return lost
