-- The player's coins and reputation in all rooms:
--     purse:open(function() label.text = purse.Coin end) -- calls the function now and after each change
--     purse:earn(10, 0)
-- Earnings that can't be saved, for example because the disk is full, count all the same, and are saved as soon as possible.
-- Until the saved player has been loaded, `Coin` and `Reputation` contain only the new earnings.
local purse = { Coin = 0, Reputation = 0, is_saved = true, show = function() end }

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
    self.Coin, self.Reputation, self.is_saved = self.Coin + coins, self.Reputation + reputation, false
    self:settle()
    self.show()
end

function purse:settle()
    app.timers:cancel(self.retry_timer)
    if self.player and not self.is_saved then self:save() elseif not self.is_searching then self:find() end
end

-- Loads the saved player, to which new earnings are added, before anything is written. This is repeated in each room, because
-- other scripts may have saved the player.
function purse:find()
    local coins, reputation = 0, 0 -- the previous totals, which the loaded ones replace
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
        if self.Coin ~= coins or self.Reputation ~= reputation then return end -- the player has earned more, which is saved separately
        self.is_saved = kept ~= nil and kept.Coin == coins and kept.Reputation == reputation
        if not self.is_saved then return self:warn() end
        self.is_read = false
        self:close()
    end)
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
