-- Connects instruments with the rules of a room that has a patient. The room calls `enter`, `update` and `leave`, and provides what
-- its instruments need:
--     room:pressure()       degrees of the blood-pressure monitor's needle
--     room:breathe(begins)  called when the oxygen mask is put on or taken off
--     room:inject(bottle, hit) called when the bottle's content is injected; `hit` is where the needle is
--     room:swab()           called when a swab is in a nostril
--     room.patient, room.body  the patient and their ragdoll, for the stethoscope (see gameplay.stethoscope)
-- Without a headset, the hands stay in front of the camera and hardly reach small items, so the tools act on the object under the
-- aiming dot (see gameplay.screen.aim).
-- The thermometer asks the patient's script table for the temperature: get_npc_base_value(10001).
local aim = require "gameplay.screen.aim"
local answer = require "gameplay.screen.answer"
local dot = require "gameplay.screen.dot"
local hands = require "gameplay.hands"
local lying = require "gameplay.screen.lying"
local release = require "gameplay.screen.release"
local stethoscope = require "gameplay.stethoscope"
local LIMBS = require("gameplay.layers").LIMBS
local instruments = {}

local FEVER, HIGH_FEVER = 37.5, 39 -- degrees Celsius; the thermometer's states 10003 and 10004
local AWAY = 0.18                  -- metres between a hand and the cuff on an arm at which the cuff comes off
local REACH = 0.4                  -- metres between a hand and the cuff's bulb at which the hand lets go
local SIGHT = 3                    -- metres: range of the thermometer without a headset
local LASER_GAP = 0.03             -- metres between the thermometer's tip and the start of its laser
local NEEDLE = 2                   -- metres: range of an injection at the dot
local AT_BOTTLE = 0.05             -- metres: maximum distance between a released syringe and the bottle that it joins
local REFILLS = 3                  -- seconds until an emptied bottle is filled again

function instruments:enter(room)
    self.room, self.monitors, self.thermometers, self.tweezers, self.syringes = room, {}, {}, {}, {}
    self:each(BpMonitorController, self.ready_monitor)
    self:each(OxygenCylinderController, self.ready_mask)
    self:each(ThermometerController, self.ready_thermometer)
    self:each(PotionBottle, self.ready_bottle)
    self:each(SyringeControll, self.ready_syringe)
    self:each(TweezersController, self.ready_tweezers)
    self:each(NasalSwabController, self.ready_swab)
    stethoscope:enter(room)
end
function instruments:each(class, ready)
    for _, tool in ipairs(engine.FindComponents(class)) do ready(self, tool) end
end
function instruments:leave()
    stethoscope:leave()
    self.room, self.monitors, self.thermometers, self.tweezers, self.syringes = nil, {}, {}, {}, {}
end

function instruments:ready_monitor(monitor)
    self.monitors[#self.monitors + 1] = monitor
    monitor.LuaObject = {}
    monitor.LuaGetBpData = function() return { death_rate = 0, bp_value = self.room and self.room:pressure() or 0 } end
end
-- A hand that moves away from the arm takes the cuff off. With a headset, a hand that is pumping releases only the bulb.
local function watch_monitor(monitor)
    if not engine.IsAlive(monitor) or monitor.State == BpMonitorController.BpMonitorState.Idle then return end
    local item = monitor.object:GetComponent("Hestan.Grabbable")
    local hand = item:GetPrimaryGrabber()
    if not hand then return end
    local is_pumped = monitor.State == BpMonitorController.BpMonitorState.Measuring
    if (hand.object.position - item.object.position).length <= (is_pumped and REACH or AWAY) then return end
    if is_pumped and not dot.is_used then return item:DropItem(hand) end -- without a headset, the cuff can only be held by its bulb
    hands.pull_off(item, hand)
end
-- Without a headset the laser points to the dot. It starts slightly in front of the tip, otherwise it would hit the thermometer
-- itself. From too far away, the thermometer would show a low temperature, so the player is asked to step nearer.
local function point(thermometer, rest)
    if not dot.is_used or not engine.IsAlive(thermometer) or not thermometer.isActive then return end
    local tip = thermometer.laserStart
    tip.localPosition = rest
    local skin = aim:seen_skin()
    if skin and (skin - tip.position).length > thermometer.maxExactDistance then answer:show("Step nearer") end
    local direction = (aim:point(SIGHT, thermometer.validLayers) - tip.position).normalized
    tip.position, tip.rotation = tip.position + direction * LASER_GAP, engine.Quaternion.LookRotation(direction)
end
-- Without a headset, moving the dot away or opening the tweezers pulls out what they hold, because the hand doesn't follow the dot,
-- and returns when they open.
local function pull_out(tweezers, is_opening)
    if not dot.is_used or not engine.IsAlive(tweezers) or tweezers.IsMouthOpen then return end
    for _, item in ipairs(engine.FindComponents(TweezerPullableController)) do
        if item.IsPulling and (is_opening or release.leaves(item.object)) then item:ForcePullOut(tweezers) end
    end
end
function instruments:update()
    if engine.Time.frameTime == 0 then return end -- the hands also move while the game is paused
    for _, monitor in ipairs(self.monitors) do watch_monitor(monitor) end
    for thermometer, rest in pairs(self.thermometers) do point(thermometer, rest) end
    for _, tweezers in ipairs(self.tweezers) do pull_out(tweezers) end
    for _, syringe in ipairs(self.syringes) do self:watch_syringe(syringe) end
    stethoscope:update()
end

function instruments:ready_mask(cylinder)
    cylinder.LuaObject = {}
    cylinder.LuaStartUsing = function() if self.room then self.room:breathe(true) end end
    cylinder.LuaStopUsing = function() if self.room then self.room:breathe(false) end end
end

function instruments:ready_thermometer(thermometer)
    self.thermometers[thermometer] = thermometer.laserStart.localPosition
    thermometer.LuaObject = {}
    thermometer.luaFunctionGetTemperatureState = function(_, reading)
        thermometer.thermometryState = reading >= HIGH_FEVER and 10004 or reading >= FEVER and 10003 or 0
    end
end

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
-- An emptied bottle is filled again after a while.
function instruments:ready_bottle(bottle)
    local liquid = bottle.object:GetComponentInChildren(FluidFillController)
    if not liquid then return end
    liquid.OnFinishEvent:add(function()
        if liquid.finalLevel > 0 then return end
        app.timers:after(REFILLS, function() if engine.IsAlive(liquid) then liquid:RecoverLiquid(false) end end)
    end)
end
-- The trigger injects, or takes the bottle that the needle of an empty syringe is at. Otherwise the plunger only clicks. Without a
-- headset, the patient under the dot gets the injection.
function instruments:ready_syringe(syringe)
    syringe.luaObject = {}
    syringe.luaFunctionPlayerAudio = function()
        AudioManager.Instance:Play(syringe.bEmptyAmmo and "event:/gameplay/syringe_empty" or "event:/gameplay/syringe", syringe.object, AudioManager.PlayMode.Single)
    end
    -- `hit` is nil when the needle is in the air.
    local function inject(hit)
        -- A needle that isn't in anything may still be close to furniture, for example when the player crouches.
        if dot.is_used and not (hit and syringe.bPlug) then hit = skin_at_dot() or hit end
        if hit and self.room and self.room.inject then self.room:inject(syringe.HeldBottle, hit) end
    end
    syringe.luaFunctionOnRaycastHit = function(_, hit) inject(hit) end
    local tool, seat = syringe.object:GetComponent("Hestan.Grabbable"), syringe.PotionSnapZone
    syringe.luaOnShootNoPlug = function()
        if not syringe.bEmptyAmmo then return inject() end
        for _, bottle in ipairs(dot.is_used and {} or engine.FindComponents(PotionBottle)) do
            if is_at(syringe.object, seat.object, bottle.object) then
                return seat:GrabGrabbable(bottle.object:GetComponent("Hestan.Grabbable"), true)
            end
        end
    end
    -- A released bottle goes onto the syringe that is in the other hand or, without a headset, under the dot. The syringe's snap zone
    -- alone would miss a bottle that only touches the needle or the plunger.
    local plunger = syringe.object:FindDeep("syringe_plunger_collider")
    for _, bottle in ipairs(engine.FindComponents(PotionBottle)) do
        local item = bottle.object:GetComponent("Hestan.Grabbable")
        item.OnReleaseEvent:add(function()
            if not engine.IsAlive(syringe) or seat.HeldItem then return end
            local is_on = not dot.is_used and tool.BeingHeld and is_at(syringe.object, plunger, bottle.object)
            if is_on or dot.is_used and is_meant(tool, lying.places[item]) then seat:GrabGrabbable(item, true) end
        end)
    end
    self.syringes[#self.syringes + 1] = { tool = tool, seat = seat }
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
-- Puts a released syringe onto a bottle, unless the player has just taken the bottle off it. When the needle goes into or
-- out of something, the hand takes the syringe again within the same frame, which doesn't count as a release.
function instruments:watch_syringe(syringe)
    local tool, seat = syringe.tool, syringe.seat
    if not engine.IsAlive(tool) then return end
    if tool.BeingHeld then
        syringe.was_empty = syringe.was_empty ~= false and not seat.HeldItem
        syringe.origin = lying.places[tool]
        return
    end
    local can_join = syringe.was_empty and not seat.HeldItem and not tool.attachToGrabbable
    syringe.was_empty = nil
    for _, bottle in ipairs(can_join and engine.FindComponents(PotionBottle) or {}) do
        local item = bottle.object:GetComponent("Hestan.Grabbable")
        if dot.is_used and is_meant(item, syringe.origin) or not dot.is_used and is_at(tool.object, seat.object, bottle.object) then
            return join(tool, seat, item)
        end
    end
end

-- The trigger closes the tweezers. An item that is stuck between their tips has to be pulled out, and a swelling is squeezed
-- until it bursts.
local CLOSED, OPEN = 0.4, 0.25 -- trigger values, 0 to 1
local AT_TIPS = 0.025            -- metres between the tips and a swelling that they squeeze
local NEAR_TIPS = 0.03           -- metres between the tips and an item that they grip: a lip keeps them away from a tooth

local function swelling_at(place)
    for _, shape in ipairs(engine.FindComponents(ShapeChangeController)) do
        if not shape.alreadyDestroyed and (shape.object.position - place).length < AT_TIPS then
            return shape.object:GetComponent("Hestan.Grabbable")
        end
    end
end
-- Returns the item nearest to the tips that has to be pulled out.
local function stuck_at(place)
    local nearest, distance = nil, NEAR_TIPS
    for _, item in ipairs(engine.FindComponents(TweezerPullableController)) do
        for _, part in ipairs(item.IsPulledOut and {} or item.object:GetComponentsInChildren(engine.Collider)) do
            local gap = (part:ClosestPoint(place) - place).length
            if gap < distance then nearest, distance = item, gap end
        end
    end
    return nearest and nearest.object:GetComponent("Hestan.Grabbable")
end
-- Chooses the item that the tweezers grip. Their thin ray alone would miss items right beside the tips. Without a headset, the
-- tweezers and the stuck item under the dot are brought together.
local function reach(tweezers)
    local ray = tweezers.clampRaycaster
    if not dot.is_used then
        ray.HoveredGrabbable = stuck_at(tweezers.clampPoint.position)
        return
    end
    local thing = aim:nearest(PropItem, aim.is_stuck)
    if not thing or ray.HoveredGrabbable then return end
    if thing:GetComponent("TweezerPullableController") then
        ray.HoveredGrabbable = thing:GetComponent("Hestan.Grabbable")
    else
        tweezers.object.position = tweezers.object.position + thing.position - tweezers.clampPoint.position
    end
end
local function close(tweezers)
    reach(tweezers)
    local swelling = swelling_at(tweezers.clampPoint.position)
    if not swelling then
        tweezers.clampRaycaster:TryPullOut()
        if not tweezers.clampRaycaster.IsGrabbing then
            AudioManager.Instance:Play("event:/gameplay/tweezers_empty", tweezers.object, AudioManager.PlayMode.Single)
        end
        -- Without a headset, the player's hand is shown at the tweezers until they open.
        if dot.is_used and tweezers.clampRaycaster.IsGrabbing then tweezers.selfGrabbable.ParentHandModel = true end
        return
    end
    tweezers.clampGrabber:GrabGrabbable(swelling)
    tweezers.selfGrabbable:AttachToGrabbable(swelling, Hestan.ControllerHand.None, 0, true, nil, PunctureType.Npc)
    tweezers:SwitchGrabMode(true) -- the tweezers stay on the swelling
end
local function is_squeezing(tweezers)
    local held = tweezers.clampGrabber.HeldGrabbable
    local shape = held and held.object:GetComponent("ShapeChangeController")
    return shape and not shape.alreadyDestroyed
end
function instruments:ready_tweezers(tweezers)
    self.tweezers[#self.tweezers + 1] = tweezers
    tweezers.object:GetComponent("Hestan.GrabbableRelayEvents").onTrigger:add(function(pull)
        -- Without a headset, a short press is enough, as for items that are pulled out.
        if dot.is_used and is_squeezing(tweezers) then pull = 1 end
        tweezers:UpdateClampingValue(pull)
        if pull > CLOSED and tweezers.IsMouthOpen then
            close(tweezers)
            tweezers.IsMouthOpen = false
        elseif pull < OPEN and not tweezers.IsMouthOpen then
            pull_out(tweezers, true)
            tweezers:TryReleaseByGrabber()
            tweezers.IsMouthOpen = true
        end
    end)
end

function instruments:ready_swab(swab)
    swab.luaObject = {}
    swab.luaOnSwabAttach = function() if self.room and self.room.swab then self.room:swab() end end
    swab.object:GetComponent("Hestan.GrabbableRelayEvents").onTriggerDown:add(function()
        if swab.wasInsert then return end
        local nostril = dot.is_used and aim:nearest("engine.SphereCollider", function(c) return c.object.tag == "Nostril" end)
        if not nostril then return answer:show("Aim at a nostril") end
        swab.nostrilCollider = nostril:GetComponent("engine.SphereCollider")
        swab:TextTriggerEnter()
    end)
end

return instruments
