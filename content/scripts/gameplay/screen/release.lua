-- Without a headset, released items go where the dot is: to a place for them, such as the finger for an oximeter, or they are laid down.
local aim = require "gameplay.screen.aim"
local dot = require "gameplay.screen.dot"
local hands = require "gameplay.hands"
local lying = require "gameplay.screen.lying"
local release = {
    held = {}, -- lists the items in the hands and on their way there, and maps each to "held" or "flying"
    -- item -> time when it was last attached to a patient, or held by a hand that moves by itself
    last_away = setmetatable({}, { __mode = "k" }),
}

-- Notes that an item is in a hand ("held") or on its way there ("flying").
function release:track(item, how)
    if not self.held[item] then table.insert(self.held, item) end
    self.held[item] = how
end

-- Moving the mouse away takes a held item off the patient who wears it, because the hand itself doesn't follow the pointer.
local OFF = 0.3 -- metres: distance between the dot and an attached item at which the item comes off
-- Whether the mouse has moved the dot that far away from an item.
function release.has_dot_left(thing)
    if not dot.place then return false end
    local angle, distance = aim:measure(thing)
    return distance * math.sin(math.rad(angle)) > OFF
end
local function take_off()
    for _, side in ipairs(hands.sides) do
        local hand = hands[side]
        local item = hand.HeldGrabbable
        local wearer = item and item.attachToGrabbable
        if wearer and wearer.object:GetComponent(LimbGrabbableCondition) and release.has_dot_left(item.object) then hands.pull_off(item, hand) end
    end
end

-- Returns "L" or "R" if the object is on a patient's arm or hand, otherwise nil. The patient may have left since the last frame.
local function arm_of(object)
    while engine.IsAlive(object) do
        local side, part = object.name:match("^Bip001 ([LR]) (%a+)$")
        if part == "Hand" or part == "Forearm" or part == "UpperArm" then return side end
        object = object.parent
    end
end
-- Returns the free snap zone under the dot that accepts the item, on a patient or a shelf. On a patient it may be up to ARM away
-- from the dot, but not on the other arm: the cuff belongs on the forearm, but most people hold it to the upper arm.
local ARM = 0.4 -- metres
local function place_for(item)
    local name = item.object.name
    local function is_open(zone)
        for _, part in ipairs(zone.ExcludeTransformNames) do
            if name:find(part, 1, true) then return false end
        end
        return not zone.HeldItem and item.CanBeSnappedToSnapZone
    end
    local function takes(zone)
        for _, allowed in ipairs(zone.OnlyAllowNames) do
            if allowed == name then return is_open(zone) end
        end
        return false
    end
    -- A zone without a list of names takes all items, except on a tool, which checks them itself.
    local function takes_all(zone)
        local above = zone.object.parent
        return #zone.OnlyAllowNames == 0 and is_open(zone) and not (above and above:GetComponentInParent(Hestan.Grabbable))
    end
    local found = aim:nearest(Hestan.SnapZone, function(zone) return takes(zone) or takes_all(zone) end)
    local least_distance = ARM
    local skin = aim.on.limb and aim.on.at or aim.skin
    if found or not skin then return found end
    local arm = arm_of(aim.skin and aim.skin_limb or aim.on.limb)
    local function is_on_other_arm(zone)
        local other = arm_of(zone.object)
        return arm and other and other ~= arm
    end
    for _, zone in ipairs(engine.FindComponents(Hestan.SnapZone)) do
        local place = zone.object.position
        local distance = (place - skin).length
        if distance < least_distance and (place - dot.eye).length < aim.FAR and takes(zone) and not is_on_other_arm(zone) then
            found, least_distance = zone.object, distance
        end
    end
    return found
end

-- An item that was at a patient or touched something flies back to the hand's place in the view. When it is released during this
-- flight, it isn't thrown.
local BACK = 0.6 -- seconds until hand and item are back and their velocity is forgotten
local function stop_if_back(item)
    local still = engine.Vector3(0, 0, 0)
    if engine.Time.time - (release.last_away[item] or -BACK) < BACK then item:Release(still, still) end
end
-- Puts an item into a snap zone. Returns false if the zone rejects it, for example because it has just left this zone.
local function put_into(place, item)
    local zone, oximeter = place:GetComponent("Hestan.SnapZone"), item.object:GetComponent(OximeterController)
    if oximeter then
        oximeter:OnPutOnPhone(zone)
        return true
    end
    zone:GrabGrabbable(item, true)
    return not (engine.IsAlive(item) and engine.IsAlive(zone)) or zone.LastSnapTime == engine.Time.time
end
local function put_down(item, is_flying)
    -- A released needle comes out, because in the patient the syringe would be hidden behind the dot.
    if item.attachToGrabbable and item.object:GetComponent(PunctureController) then item:DetachFromGrabbable(true) end
    if item.attachToGrabbable then return end
    local place = place_for(item)
    if place and put_into(place, item) then return end
    stop_if_back(item)
    local is_elsewhere = lying.lay(item, is_flying)
    if is_elsewhere and not dot.follows_pointer then aim:keep_selected() end
end

-- Puts down the items that were released since the last call, and returns whether a hand holds an item over a place for it. After a short
-- tap on the key, an item may still have been flying to the hand.
function release:update()
    take_off()
    local former, is_over = self.held, false
    self.held = {}
    for _, side in ipairs(hands.sides) do
        local item, flying = hands[side].HeldGrabbable, hands[side].RemoteGrabbingGrabbable
        if item then self:track(item, "held") end -- also at a patient: it may come off and be released in the same frame
        if item and item.attachToGrabbable then
            self.last_away[item] = engine.Time.time
        elseif item then
            is_over = is_over or place_for(item) ~= nil
        end
        if flying and not item then self:track(flying, "flying") end
    end
    for _, item in ipairs(former) do
        if engine.IsAlive(item) and not self.held[item] and not item.BeingHeld then put_down(item, former[item] == "flying") end
    end
    return is_over
end

-- An item that was released in order to click in the menu, or to put on a headset, returns to where it lay.
function release:put_back()
    for _, item in ipairs(self.held) do
        if engine.IsAlive(item) and not item.BeingHeld then lying.put_back(item) end
    end
    self.held = {}
end

return release
