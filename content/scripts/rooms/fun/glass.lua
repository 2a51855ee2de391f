-- A bottle that breaks, and is soon replaced.
local lost = require "gameplay.lost"
local glass = {}

local LATER = 6 -- seconds until a broken bottle is replaced

function glass:enter()
    local bottle = engine.Find("bottle")
    self.shelf, self.position, self.rotation = bottle.parent, bottle.position, bottle.rotation
    self:watch(bottle)
end
function glass:leave() app.timers:cancel(self.next) end

function glass:watch(bottle)
    bottle:GetComponent("Breakable").OnDemolished:add(function()
        self.next = app.timers:after(LATER, function()
            GameUtility.Destroy(bottle)
            local another = engine.Instantiate("props/glass_bottle", self.shelf)
            another.position, another.rotation = self.position, self.rotation
            self.room.sleep:let_pop(another:GetComponent("PropItem"))
            lost:keep(another, self.position)
            self:watch(another)
        end)
    end)
end

return glass
