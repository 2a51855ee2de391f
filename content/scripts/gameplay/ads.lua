-- An ad comes only when the player asks for it, and the button says before what it pays. A room offers one:
--     ads:offer(button, function() earn(10) end)
local ads = { ready = false }

local UNIT = "coins" -- boot.json names it too

function ads:enter()
    if self.manager then return end
    self.manager = Varnholt.Framework.AdsManager2.Instance
    self.manager.OnRewardedAdLoaded:add(function() self:set_ready(true) end)
    self.manager.OnRewardedAdDisplayed:add(function() self:set_ready(false) end)
    self.manager.OnRewardedAdDisplayFailed:add(function() self:set_ready(true) end) -- the player may try again
    self.manager.OnRewardedAdReceivedReward:add(function()
        local pay = self.owed
        self.owed = nil
        if pay then pay() end
    end)
    self.manager:Initialize()
end

function ads:set_ready(ready)
    self.ready = ready
    if engine.IsAlive(self.button) then self.button.interactable = ready end
end

function ads:offer(button, pay)
    self.button = button
    button.interactable = self.ready
    button.onClick:add(function()
        self:set_ready(false)
        self.owed = pay -- also when the room has been left meanwhile
        self.manager:ShowRewarded(UNIT)
    end)
end

function ads:dispose() -- scripts that start anew hear of their ads anew
    if engine.IsAlive(self.manager) then self.manager:Dispose() end
end

return ads
