-- Returns items to their original positions when they are out of the room, under or behind furniture, hidden by a patient, or out of the
-- player's reach.
-- For small or seated players the view is raised, so the floor of their real room is above the game's floor, and items that lie low
-- are out of reach. An item that the player has put under furniture stays there if it is visible from farther away.
local headset = require "gameplay.headset"
local tidy = require "gameplay.tidy"
local LIMBS = require("gameplay.layers").LIMBS
local SOLID = require("gameplay.layers").SOLID
local lost = {}

local ABYSS = -1   -- metres, below all floors
local REACH = 0.07 -- metres below the real room's floor at which a hand can still take every item
local STEP = 0.15  -- metres by which the floor may be above or below the player's feet
local PATIENCE = 3 -- seconds until a lost item returns
local MOVED = 0.3  -- metres: an item that is nearer to its original position isn't lost
local EYES = 1.5   -- metres above the floor
local ARM = 2      -- metres from the eyes that a hand or the dot can reach
local HIGHEST = 2.25 -- metres above the player's feet, which may be on a trolley: higher items are on another floor
local THICK = 0.05 -- metres: the centre of a thin item may be as low as the surface below it
-- Metres from which an item has to be visible: minimum, maximum, and maximum for items that the player has put down.
local CLOSE, NEAR, FAR = 0.4, 1, 2.5
local LEAN = 0.3   -- metres to each side that a player leans to look past a patient
local SHADE = 0.7  -- metres behind a patient in which an item can be hidden
local LOW, HIGH, BROAD = 0.4, 1.1, 0.24 -- metres: lower and upper end and radius of the player's body, which must fit between the furniture

-- Watches all props, and all items below the scene's object "Things". Other items only return when they fall out of the world.
function lost:enter()
    local things, items = engine.Find("Things"), app.scene:GetComponentsInChildren("Hestan.Grabbable")
    self.watched, self.lost_for, self.held, self.laid = {}, {}, {}, {}
    for _, item in ipairs(items) do
        self.watched[item.object] = item.object:GetComponent(PropItem) ~= nil or things ~= nil and item.object:IsBelow(things)
    end
    self.bring_back, self.places = tidy(items)
end

-- Also watches an item that the room adds later. `position` is where it returns to.
function lost:keep(thing, position)
    self.watched[thing] = true
    table.insert(self.places, { item = thing:GetComponent("Hestan.Grabbable"), position = position, rotation = thing.rotation })
end

-- Whether no wall or furniture, which are colliders without a body, is between two points. With a `tag`, only colliders with this
-- tag count.
local function is_open(from, to, tag)
    local offset = to - from
    for _, hit in ipairs(engine.Space.RayAll(from, offset, offset.length, SOLID, engine.Triggers.Ignore)) do
        if not hit.collider.body and (not tag or hit.collider.object.tag == tag) then return false end
    end
    return true
end
-- False while the player climbs to another floor.
local function is_standing(player)
    local foot = player.object.position + engine.Vector3(0, STEP, 0)
    local hit = engine.Space.Ray(foot, engine.Vector3(0, -1, 0), 2 * STEP, SOLID, engine.Triggers.Ignore)
    return hit and hit.collider ~= nil
end
local function is_free(foot)
    local low, high = foot + engine.Vector3(0, LOW, 0), foot + engine.Vector3(0, HIGH, 0)
    for _, thing in ipairs(engine.Space.OverlapCapsule(low, high, BROAD, SOLID, engine.Triggers.Ignore)) do
        if not thing.body then return false end
    end
    return true
end

-- Whether the player sees a place, or could see it from a free place on the floor at most `max_distance` metres away.
local function is_in_sight(place, floor, max_distance)
    local eye = engine.Camera.main.object.position
    if (place - eye).length < ARM and is_open(eye, place) then return true end
    for distance = CLOSE, max_distance, 0.3 do
        for turn = 0, 315, 45 do
            local foot = engine.Vector3(place.x, floor, place.z) + engine.Quaternion.Euler(0, turn, 0) * engine.Vector3(0, 0, distance)
            if is_free(foot) and is_open(foot + engine.Vector3(0, EYES, 0), place) then return true end
        end
    end
    return false
end

-- Whether a place is hidden from the player, also when they lean to the side: by furniture, or by a patient right in front of it, such as
-- the rear of their seat or its foot. For an item that the player has put down, furniture alone doesn't count.
local function is_hidden(place, is_laid)
    local eye, result = engine.Camera.main.object, not is_laid
    for _, aside in ipairs { 0, -LEAN, LEAN } do
        local from = eye.position + eye.right * aside
        local offset = place - from
        local limbs = engine.Space.RayAll(from, offset, offset.length, LIMBS, engine.Triggers.Ignore)
        local gap = limbs[1] and limbs[#limbs].point - place
        local is_patient = gap and engine.Vector3(gap.x, 0, gap.z).length < SHADE
        if not is_patient and is_open(from, place) then return false end
        result = result or is_patient
    end
    return result
end

-- Whether the floor of a headset player's real room is low enough for a hand to reach a place.
function lost.reaches_down_to(place)
    local floor = engine.FindComponent(Hestan.HestanPlayerController).TrackingSpace.position.y
    return not headset.is_on() or place.y >= floor - REACH
end

function lost:is_out_of_reach(thing, original)
    local place, player = thing.position, engine.FindComponent(Hestan.HestanPlayerController)
    local floor = player.object.position.y
    if place.y < floor - STEP or place.y > floor + HIGHEST or not is_standing(player) then return false end -- the item is on another floor
    if thing.parent and not thing:IsBelow(app.scene) then return false end -- the item is attached to a person
    if not lost.reaches_down_to(place) and lost.reaches_down_to(original - engine.Vector3(0, THICK, 0)) then return true end
    -- An item near its original position or in a snap zone isn't lost.
    if (place - original).length < MOVED or thing:GetComponentInParent(Hestan.SnapZone) then return false end
    local function at_eyes(point) return engine.Vector3(point.x, floor + EYES, point.z) end
    local is_walled_off = not is_open(at_eyes(original), at_eyes(place), "World")
    local is_laid = self.laid[thing] and (place - self.laid[thing]).length < MOVED
    local top = place + engine.Vector3(0, THICK, 0)
    return is_walled_off or is_hidden(top, is_laid) or not is_in_sight(top, floor, is_laid and FAR or NEAR)
end

-- Remembers where the player has put items down.
function lost:watch_hands()
    for _, place in ipairs(self.places) do
        local item = place.item
        local thing = engine.IsAlive(item) and item.object
        if thing and item.BeingHeld then
            self.held[thing] = true
        elseif thing and self.held[thing] then
            self.held[thing], self.laid[thing] = nil, thing.position
        end
    end
end

function lost:on_timer_tick(seconds)
    self:watch_hands()
    self.bring_back(function(thing, original)
        local is_lost = self.watched[thing] and self:is_out_of_reach(thing, original)
        self.lost_for[thing] = is_lost and (self.lost_for[thing] or 0) + seconds or nil
        return thing.position.y < ABYSS or (self.lost_for[thing] or 0) > PATIENCE
    end)
end

return lost
