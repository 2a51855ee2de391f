-- The player's coins and reputation in all rooms:
--     purse:open(function() label.text = purse.Coin end) -- calls the function now and after each change
--     purse:earn(10, 0)
-- Earnings that can't be saved, for example because the disk is full, count all the same, and are saved as soon as possible.
-- Until the saved player has been loaded, `Coin` and `Reputation` contain only the new earnings.
-- The settings, which record what was paid for, are saved after the earnings: a game that is killed in between pays again, not never.
local purse = { Coin = 0, Reputation = 0, new_coins = 0, new_reputation = 0, is_saved = true, show = function() end }

local RETRY = 5    -- seconds until the next attempt to save
local READING = 12 -- seconds that the warning is shown

local function look_up(call) -- passes the saved player to `call`, or nil
    local found
    DataManager.GetMainPlayerInfoAsync(function(player) found = player end):OnDone(function() call(found) end)
end

function purse:open(show)
    self.show = show
    show()
    self:settle()
end

function purse:earn(coins, reputation)
    self.new_coins, self.new_reputation, self.is_saved = self.new_coins + coins, self.new_reputation + reputation, false
    self.Coin, self.Reputation = self.Coin + coins, self.Reputation + reputation
    self:settle()
    self.show()
end

-- Loads the saved player and adds the new earnings. The player is loaded again each time, because other scripts may have saved it.
function purse:settle()
    app.timers:cancel(self.retry_timer)
    if self.is_searching then return end
    self.is_searching = true
    look_up(function(player)
        self.is_searching = false
        if not player then return self:warn() end
        local has_failed = self.written and not self:confirm(player)
        self.player, self.written = player, nil
        self.Coin, self.Reputation = player.Coin + self.new_coins, player.Reputation + self.new_reputation
        self.show()
        if has_failed then return self:warn() end
        if not self.is_saved then return self:save() end
        self.is_read = false
        self:close()
    end)
end

function purse:save()
    local player = self.player
    player.Coin, player.Reputation = self.Coin, self.Reputation
    self.written = { player = player, coins = self.new_coins, reputation = self.new_reputation }
    DataManager.SaveMainPlayerInfoAsync(player)
    self:settle() -- checks whether this has succeeded
end

-- Returns whether the loaded player contains the earnings that were written last. They are then no longer new.
function purse:confirm(player)
    local written = self.written
    if player.Coin ~= written.player.Coin or player.Reputation ~= written.player.Reputation then return false end
    self.new_coins, self.new_reputation = self.new_coins - written.coins, self.new_reputation - written.reputation
    self.is_saved = self.new_coins == 0 and self.new_reputation == 0
    if self.is_saved then engine.Settings.Save() end
    return true
end

function purse:warn()
    app.timers:cancel(self.retry_timer)
    self.retry_timer = app.timers:after(RETRY, function() self:settle() end)
    if self.is_read or engine.IsAlive(self.card) or engine.Time.scale == 0 then return end -- the warning would cover the menu
    self.card = engine.Instantiate("ui/unsaved")
    self.hide_timer = app.timers:after(READING, function()
        self.is_read = true
        self:close()
    end)
end
function purse:close()
    app.timers:cancel(self.hide_timer)
    if engine.IsAlive(self.card) then GameUtility.Destroy(self.card) end
end
purse.enter, purse.pause = purse.close, purse.close -- a warning that wasn't read is shown again later
function purse:dispose() -- last attempt: the disk may have free space again
    self:close()
    if self.player and not self.is_saved then self:save() end
end

return purse
