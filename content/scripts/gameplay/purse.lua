-- What the player has, wherever he earns or spends it:
--     purse:open(function() label.text = purse.Coin end) -- as a room begins, and whenever it changes
--     purse:earn(10, 0)
-- What the disk does not take counts all the same, and is saved as soon as it does.
local purse = { Coin = 0, Reputation = 0, is_saved = true, show = function() end } -- until he is found, what he has earned since

local RETRY = 5    -- seconds
local READING = 12 -- seconds

local function look_up(call) -- with the saved player, or with none
    local found
    DataManager.GetMainPlayerInfoAsync(function(player) found = player end):OnDone(function() call(found) end)
end

function purse:open(show)
    self.show = show
    show()
    self:settle()
end

function purse:earn(coins, reputation)
    self.Coin, self.Reputation, self.is_saved = self.Coin + coins, self.Reputation + reputation, false
    self:settle()
    self.show()
end

function purse:settle()
    app.timers:cancel(self.again)
    if self.player and not self.is_saved then self:save() elseif not self.is_searching then self:find() end
end

-- Nothing is written before what is there was read: the new is added to it. In each room anew, as others may have written there.
function purse:find()
    local coins, reputation = 0, 0 -- that were there before
    if self.player then coins, reputation = self.Coin, self.Reputation end
    self.is_searching = true
    look_up(function(player)
        self.is_searching = false
        if not player then return self:warn() end
        self.player, self.Coin, self.Reputation = player, self.Coin + player.Coin - coins, self.Reputation + player.Reputation - reputation
        if not self.is_saved then self:save() end
        self.show()
    end)
end

function purse:save()
    local coins, reputation = self.Coin, self.Reputation
    self.player.Coin, self.player.Reputation = coins, reputation
    DataManager.SaveMainPlayerInfoAsync(self.player)
    look_up(function(kept)
        if self.Coin ~= coins or self.Reputation ~= reputation then return end -- and saved again meanwhile
        self.is_saved = kept ~= nil and kept.Coin == coins and kept.Reputation == reputation
        if not self.is_saved then return self:warn() end
        self.is_read = false
        self:close()
    end)
end

function purse:warn()
    app.timers:cancel(self.again)
    self.again = app.timers:after(RETRY, function() self:settle() end)
    if self.is_read or engine.IsAlive(self.card) or engine.Time.scale == 0 then return end -- it would lie over the menu
    self.card = engine.Instantiate("ui/unsaved")
    self.reading = app.timers:after(READING, function()
        self.is_read = true
        self:close()
    end)
end
function purse:close()
    app.timers:cancel(self.reading)
    if engine.IsAlive(self.card) then GameUtility.Destroy(self.card) end
end
purse.enter, purse.pause = purse.close, purse.close -- who has not read it yet sees it again
function purse:dispose() -- there may be room since the last try
    self:close()
    if self.player and not self.is_saved then self:save() end
end

return purse
