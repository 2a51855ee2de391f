-- Raises or lowers the view to the usual eye level, so that players of any height reach all instruments. This happens when the game
-- starts, when the player sits down or gets up, and when somebody else puts the headset on. Seated players and children get a lower eye
-- level; otherwise they would have to bend far down to a seated patient's hands.
-- `usual` is the usual eye level, and `rise` the height of the eyes above the player's own one, in metres; `still` and `away` are the
-- seconds that the player has stood still, and been without the headset, and `changed` those that the eyes have been higher or lower
-- by `CHANGE` while the hands were empty. `stature` is the upright player's height above the usual eye level: smaller rises don't
-- adjust the view, only the size of the player's reflection.
-- `is_lying` is true while the headset lies on a table, also after it was switched off there.
local hands = require "gameplay.hands"
local headset = require "gameplay.headset"
local loading = require "gameplay.loading"
local prepare = require "gameplay.prepare"
local height = { rise = 0, still = 0, away = 0, changed = 0, stature = 0 }

local SMALL = 1.37   -- metres above the real floor: lower eyes are those of seated players and children
local LOWER = 0.15   -- metres by which their eye level is below the usual one
local TIPTOE = 0.3   -- metres above the player's usual eye level: less may be standing on tiptoe
local CHANGE = 0.2   -- metres: players whose eyes stay this much lower or higher have sat down or got up
local LONG = 15      -- seconds after which they have: players who crouch, kneel or stand on tiptoe for an item return sooner
local SHORT = 3      -- seconds that are enough on a stool, where nobody crouches, and while the view is covered
local DOWN = 40      -- degrees: players who look farther down may be bending over a patient, or kneeling for an item
local JUMP = 0.5     -- metres
local STILL = 0.05   -- metres: a player whose eyes move more is still getting up
local CROUCH = 0.12  -- metres: players whose eyes are lower than this below their stature don't stand upright
local PACE = 0.5     -- metres per second by which the stature changes
local TIRED = 8      -- seconds that a player can crouch: somebody who is lower for longer isn't as tall any more
local PATIENCE = 0.7 -- seconds that the player has to stand still
local AWAY = 2       -- seconds without the headset, after which another player may put it on
local LYING = 0.9    -- metres above the real floor: the eyes of seated players are higher, a headset on a table is lower
local LONGEST = 0.1  -- seconds that a frame counts at most

-- Height of the eyes above the player's eye level, in metres. A stool of the room lowers both.
local function rise_of(player)
    return player.CenterEyeAnchor.position.y - player.object.position.y - player.playerHeight - player.TrackingSpace.localPosition.y
end
local function real_height(player) return player.CenterEyeAnchor.position.y - player.TrackingSpace.position.y end

-- Whether the view was placed for a headset on a table.
local function was_lying(player) return real_height(player) - rise_of(player) < LYING end

function height:place_view(player)
    local eyes, stool, is_put_on = real_height(player), player.TrackingSpace.localPosition.y, was_lying(player)
    self.stature = eyes < SMALL and -LOWER or 0
    player.playerHeight = self.usual + self.stature + stool
    player:OnSetCameraRigPosRecenter()
    player.playerHeight = self.usual + self.stature
    self.away, self.still, self.changed = 0, 0, 0
    if is_put_on then app:place_player() end -- the headset lay in another place, facing another way
end
function height:enter()
    if self.usual then return end -- only when the game starts
    local player = engine.FindComponent(Hestan.HestanPlayerController)
    self.usual = player.playerHeight
    if headset.is_on() then self:place_view(player) end
end

-- Places the view while it is dark, because a visible change of height causes dizziness.
function height:place_in_the_dark(player)
    if self.fading then return end
    if loading.is_covered() then return self:place_view(player) end
    local fader = engine.FindComponent(Hestan.ScreenFader)
    fader:DoFadeIn()
    self.fading = app.timers:after(1 / fader.FadeInSpeed, function()
        self.fading = nil
        self:place_view(player)
        if not prepare:is_leaving() then fader:DoFadeOut() end
    end)
end

-- Recentring the headset's view moves it farther than a head moves in a frame.
function height:is_recentred(eyes)
    local previous = self.place or eyes.localPosition
    self.place = eyes.localPosition
    return (self.place - previous).length > JUMP
end

-- Adjusts the view to a player who has sat down, or got up without rising far. Held items and patients would be moved with the hands,
-- and players who work at a patient for long may be kneeling, and get up when they let go.
function height:notice_seat(player, rise, seconds)
    local eyes = player.CenterEyeAnchor
    local is_recentred = self:is_recentred(eyes)
    local has_empty_hands = hands:are_empty()
    if math.abs(rise) < CHANGE or real_height(player) < LYING then self.changed = 0
    elseif is_recentred then self.changed = LONG
    elseif has_empty_hands then
        local looks_down = engine.Vector3.Angle(eyes.forward, engine.Vector3(0, -1, 0)) < 90 - DOWN
        self.changed = math.max(self.changed + (looks_down and -seconds or seconds), 0)
    end
    local is_on_stool = player.TrackingSpace.localPosition.y < 0
    local enough = (is_on_stool or loading.is_covered()) and SHORT or LONG
    if self.changed >= enough and has_empty_hands then self:place_in_the_dark(player) end
end

function height:update()
    local seconds = math.min(engine.Time.unscaledFrameTime, LONGEST) -- players also pause the game to pass the headset on
    local player = engine.FindComponent(Hestan.HestanPlayerController)
    local rise = rise_of(player)
    if headset.is_on() then self.is_lying = real_height(player) < LYING end
    local is_worn = engine.PlayerScreen.isWorn
    if not is_worn then self.away = self.away + seconds elseif self.away < AWAY then self.away = 0 end
    if is_worn and self.away < AWAY then self:notice_seat(player, rise, seconds) end
    if math.abs(rise - self.rise) > STILL or not is_worn then
        self.rise, self.still = rise, 0
        return
    end
    self.still = self.still + seconds
    if self.still < PATIENCE then return end
    if rise < TIPTOE and self.away < AWAY then
        local growth = math.max(rise, 0) + player.playerHeight - self.usual - self.stature
        if growth > -CROUCH or self.still > TIRED then
            self.stature = self.stature + math.max(-PACE * seconds, math.min(growth, PACE * seconds))
        end
        return
    end
    if self.away < AWAY and not was_lying(player) then self:place_in_the_dark(player) else self:place_view(player) end
end

function height:dispose()
    if self.usual then engine.FindComponent(Hestan.HestanPlayerController).playerHeight = self.usual end
end

return height
