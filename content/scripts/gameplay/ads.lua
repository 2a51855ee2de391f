-- Offers coins for ads. An ad is shown only when the player presses a button that says what it pays. In a room:
--     ads:offer(button, function() earn(10) end)
local clear_fraction = require "gameplay.clear_fraction"
local headset = require "gameplay.headset"
local pause = require "gameplay.pause"
local ads = { ready = false }

local UNIT = "coins" -- id of the ad unit, the same as in boot.json
local RETRY = 30     -- seconds until the next attempt when the service can't be reached

function ads:enter()
    if self.manager then return end
    self.manager = Varnholt.Framework.AdsManager2.Instance
    local function on(event, call) -- ignores the ad units of other scripts
        event:add(function(unit) if unit == UNIT then call() end end)
    end
    on(self.manager.OnRewardedAdLoaded, function() self:set_ready(true) end)
    on(self.manager.OnRewardedAdDisplayed, function() self:set_ready(false) end)
    on(self.manager.OnRewardedAdDisplayFailed, function() self:set_ready(true) end) -- the player may try again
    on(self.manager.OnRewardedAdReceivedReward, function() if self.pay then self.pay() end end) -- once for each ad, maybe late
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
    self.pay = pay -- also for an ad from another room that is still running, and after the player has left this one
    button.interactable = self.ready
    button.onClick:add(function()
        if pause.is_covered() or not self.ready then return end -- an ad pauses the game, and would stay hidden
        self:set_ready(false)
        self.manager:ShowRewarded(UNIT)
    end)
end

-- With a headset, an ad appears at a fixed distance ahead of the player, even if that is behind a wall. Brings it in front of whatever
-- hides it, because the game is paused until the player closes it.
function ads:late_update()
    local ad = engine.FindComponent(engine.AdPanel)
    if not ad or not headset.is_on() then self.place = nil return end
    local panel, eye = ad.object, engine.Camera.main.object.position
    if panel.position == self.place then return end -- it moves only to follow the player
    local scale = clear_fraction(panel, panel:GetComponent("engine.Rectangle").size)
    panel.position, panel.localScale = eye + (panel.position - eye) * scale, panel.localScale * scale
    self.place = panel.position
end

function ads:dispose() -- ends the subscriptions, because restarted scripts subscribe again
    if engine.IsAlive(self.manager) then self.manager:Dispose() end
end

return ads
