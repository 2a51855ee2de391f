-- An ad comes only when the player asks for it, and the button says before what it pays. A room offers one:
--     ads:offer(button, function() earn(10) end)
local ads = { ready = false }

local UNIT = "coins" -- boot.json names it too
local RETRY = 30     -- seconds, while the service can't be reached

function ads:enter()
    if self.manager then return end
    self.manager = Varnholt.Framework.AdsManager2.Instance
    local function on(event, call) -- other scripts may have units of their own
        event:add(function(unit) if unit == UNIT then call() end end)
    end
    on(self.manager.OnRewardedAdLoaded, function() self:set_ready(true) end)
    on(self.manager.OnRewardedAdDisplayed, function() self:set_ready(false) end)
    on(self.manager.OnRewardedAdDisplayFailed, function() self:set_ready(true) end) -- the player may try again
    on(self.manager.OnRewardedAdReceivedReward, function()
        local pay = self.owed
        self.owed = nil
        if pay then pay() end
    end)
    self.manager.OnManagerInitialized:add(function(succeeded)
        if not succeeded then app.timers:after(RETRY, function() self.manager:Initialize() end) end
    end)
    self.manager:Initialize()
end

function ads:set_ready(ready)
    self.ready = ready
    if engine.IsAlive(self.button) then self.button.interactable = ready end
end

function ads:offer(button, pay)
    self.button = button
    if self.owed then self.owed = pay end -- an ad is still shown that was asked for in another room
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
