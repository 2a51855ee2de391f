-- The trigger of a syringe injects, or takes the bottle that the needle of an empty syringe is at. Otherwise the plunger only clicks. A
-- released bottle or syringe goes onto the other one. Without a headset, the patient under the aiming dot gets the injection.
local aim = require "gameplay.screen.aim"
local dot = require "gameplay.screen.dot"
local lying = require "gameplay.screen.lying"
local release = require "gameplay.screen.release"
local LIMBS = require("gameplay.layers").LIMBS

local NEEDLE = 2       -- metres: range of an injection at the dot
local AT_BOTTLE = 0.05 -- metres: maximum distance between a released syringe and the bottle that it joins

local function skin_ahead(direction)
    local hit = engine.Space.Ray(dot.eye, direction.normalized, NEEDLE, LIMBS, engine.Triggers.Ignore)
    return hit and hit.collider and hit
end
-- Without a headset: returns the hit on the patient under the dot, or nil.
local function skin_at_dot()
    local limb = aim.on.limb
    return skin_ahead(dot.ahead) or limb and skin_ahead(limb.position - dot.eye) or nil -- the dot may be slightly beside the limb
end
-- Without a headset: whether a released item belongs onto `target`, which is in the other hand or under the dot. `origin` is where
-- the released item lay before. If the dot is nearer to that place, the player only puts the item back.
local function is_meant(target, origin)
    local thing = not target.BeingHeld and aim:nearest(Hestan.Grabbable, function(one) return one == target end)
    return target.BeingHeld or thing and not (origin and aim.miss_point(origin.at) < aim:measure(thing))
end
-- With a headset: whether the bottle is at the syringe, anywhere between the needle and `part`.
local function is_at(syringe, part, bottle)
    local needle = syringe:GetComponent(PunctureController):GetPointer()
    for _, collider in ipairs(engine.Space.OverlapCapsule(needle.position, part.position, AT_BOTTLE)) do
        if collider.object:IsBelow(bottle) then return true end
    end
    return false
end
-- Returns the grabbables of all bottles.
local function bottles()
    local items = {}
    for _, bottle in ipairs(engine.FindComponents(PotionBottle)) do table.insert(items, bottle.object:GetComponent("Hestan.Grabbable")) end
    return items
end
-- Puts the bottle onto the syringe. A hand that held the bottle then holds both.
local function join(tool, seat, bottle)
    local hand = bottle:GetPrimaryGrabber()
    seat:GrabGrabbable(bottle, true)
    if not hand then return end
    tool.object.position = hand.object.position
    hand:GrabGrabbable(tool)
    if dot.is_used then release:track(tool, "held") end -- so that the syringe is put down even if the hand opens immediately
end

return function(syringe, instruments)
    local tool, seat = syringe.object:GetComponent("Hestan.Grabbable"), syringe.PotionSnapZone
    syringe.luaObject = {}
    syringe.luaFunctionPlayerAudio = function()
        local sound = syringe.bEmptyAmmo and "event:/gameplay/syringe_empty" or "event:/gameplay/syringe"
        AudioManager.Instance:Play(sound, syringe.object, AudioManager.PlayMode.Single)
    end
    -- `hit` is nil when the needle is in the air.
    local function inject(hit)
        -- A needle that isn't in anything may still be close to furniture, for example when the player crouches.
        if dot.is_used and not (hit and syringe.bPlug) then hit = skin_at_dot() or hit end
        local room = instruments.room
        if hit and room and room.inject then room:inject(syringe.HeldBottle, hit) end
    end
    syringe.luaFunctionOnRaycastHit = function(_, hit) inject(hit) end
    syringe.luaOnShootNoPlug = function()
        if not syringe.bEmptyAmmo then return inject() end
        for _, bottle in ipairs(dot.is_used and {} or bottles()) do
            if is_at(tool.object, seat.object, bottle.object) then return seat:GrabGrabbable(bottle, true) end
        end
    end
    -- A released bottle goes onto the syringe that is in the other hand or, without a headset, under the dot. The syringe's snap zone
    -- alone would miss a bottle that only touches the needle or the plunger.
    local plunger = tool.object:FindDeep("syringe_plunger_collider")
    for _, bottle in ipairs(bottles()) do
        bottle.OnReleaseEvent:add(function()
            if not engine.IsAlive(syringe) or seat.HeldItem then return end
            local is_on = not dot.is_used and tool.BeingHeld and is_at(tool.object, plunger, bottle.object)
            if is_on or dot.is_used and is_meant(tool, lying.places[bottle]) then seat:GrabGrabbable(bottle, true) end
        end)
    end
    -- Puts a released syringe onto a bottle, unless the player has just taken the bottle off it. When the needle goes into or
    -- out of something, the hand takes the syringe again within the same frame, which doesn't count as a release.
    local was_empty, origin
    return function()
        if tool.BeingHeld then
            was_empty, origin = was_empty ~= false and not seat.HeldItem, lying.places[tool]
            return
        end
        local can_join = was_empty and not seat.HeldItem and not tool.attachToGrabbable
        was_empty = nil
        for _, bottle in ipairs(can_join and bottles() or {}) do
            if dot.is_used and is_meant(bottle, origin) or not dot.is_used and is_at(tool.object, seat.object, bottle.object) then
                return join(tool, seat, bottle)
            end
        end
    end
end
