-- A sweet that the patient likes, a strawberry that gives them a rash, and ice that freezes them.
local meals = require "gameplay.food"
local food = setmetatable({}, {__index = meals})

local SMILE = 3.5 -- seconds after a sweet

function food:enter()
    meals.enter(self)
    self:serve("sweet", engine.Color(0.9, 0.25, 0.2, 1), function() self.room:feel("smile", SMILE) end)
    self:serve("strawberry", engine.Color(0.85, 0.08, 0.15, 1), function() self.room.rash:break_out() end)
    self:serve("ice_lolly", engine.Color(0.3, 0.7, 0.95, 1), function() self.room.ice:freeze() end)
end

return food
