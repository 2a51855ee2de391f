-- Connects instruments with the rules of a room that has a patient. The room calls `enter`, `update` and `leave`, and provides what
-- its instruments need:
--     room:pressure()       degrees of the blood-pressure monitor's needle
--     room:breathe(begins)  called when the oxygen mask is put on or taken off
--     room:inject(bottle, hit) called when the bottle's content is injected; `hit` is where the needle is
--     room:swab()           called when a swab is in a nostril
--     room.patient, room.body  the patient and their ragdoll, for the stethoscope
-- The thermometer asks the patient's script table for the temperature: get_npc_base_value(10001). `people.bring` sets this table to the room.
-- Without a headset, the hands stay in front of the camera and hardly reach small items, so the tools act on the object under the
-- aiming dot (see gameplay.screen.aim).
local aim = require "gameplay.screen.aim"
local answer = require "gameplay.screen.answer"
local dot = require "gameplay.screen.dot"
local hands = require "gameplay.hands"
local stethoscope = require "gameplay.instruments.stethoscope"
local instruments = { updates = {} }

local AWAY = 0.18 -- metres between a hand and the cuff on an arm at which the cuff comes off
local REACH = 0.4 -- metres between a hand and the cuff's bulb at which the hand lets go
local function ready_monitor(monitor)
    monitor.LuaObject = {}
    monitor.LuaGetBpData = function() return { death_rate = 0, bp_value = instruments.room and instruments.room:pressure() or 0 } end
    local item = monitor.object:GetComponent("Hestan.Grabbable")
    return function() -- a hand that moves away from the arm takes the cuff off; with a headset, a hand that is pumping releases only the bulb
        local hand = monitor.State ~= BpMonitorController.BpMonitorState.Idle and item:GetPrimaryGrabber()
        if not hand then return end
        local is_pumped = monitor.State == BpMonitorController.BpMonitorState.Measuring
        if (hand.object.position - item.object.position).length <= (is_pumped and REACH or AWAY) then return end
        if is_pumped and not dot.is_used then return item:DropItem(hand) end -- without a headset, the cuff can only be held by its bulb
        hands.pull_off(item, hand)
    end
end

local function ready_mask(cylinder)
    cylinder.LuaObject = {}
    cylinder.LuaStartUsing = function() if instruments.room then instruments.room:breathe(true) end end
    cylinder.LuaStopUsing = function() if instruments.room then instruments.room:breathe(false) end end
end

local FEVER, HIGH_FEVER = 37.5, 39 -- degrees Celsius; the thermometer's states 10003 and 10004
local SIGHT = 3        -- metres: range of the thermometer without a headset
local LASER_GAP = 0.03 -- metres between the thermometer's tip and the start of its laser
local function ready_thermometer(thermometer)
    local tip, rest = thermometer.laserStart, thermometer.laserStart.localPosition
    thermometer.LuaObject = {}
    thermometer.luaFunctionGetTemperatureState = function(_, reading)
        thermometer.thermometryState = reading >= HIGH_FEVER and 10004 or reading >= FEVER and 10003 or 0
    end
    -- Without a headset the laser points to the dot. It starts slightly in front of the tip, otherwise it would hit the thermometer
    -- itself. From too far away, the thermometer would show a low temperature, so the player is asked to step nearer.
    return function()
        if not dot.is_used or not thermometer.isActive then return end
        tip.localPosition = rest
        local skin = aim:seen_skin()
        if skin and (skin - tip.position).length > thermometer.maxExactDistance then answer:show("Step nearer") end
        local direction = (aim:point(SIGHT, thermometer.validLayers) - tip.position).normalized
        tip.position, tip.rotation = tip.position + direction * LASER_GAP, engine.Quaternion.LookRotation(direction)
    end
end

local REFILLS = 3 -- seconds until an emptied bottle is filled again
local function ready_bottle(bottle)
    local liquid = bottle.object:GetComponentInChildren(FluidFillController)
    if not liquid then return end
    liquid.OnFinishEvent:add(function()
        if liquid.finalLevel > 0 then return end
        app.timers:after(REFILLS, function() if engine.IsAlive(liquid) then liquid:RecoverLiquid(false) end end)
    end)
end

local function ready_swab(swab)
    swab.luaObject = {}
    swab.luaOnSwabAttach = function() if instruments.room and instruments.room.swab then instruments.room:swab() end end
    swab.object:GetComponent("Hestan.GrabbableRelayEvents").onTriggerDown:add(function()
        if swab.wasInsert then return end
        local nostril = dot.is_used and aim:nearest("engine.SphereCollider", function(c) return c.object.tag == "Nostril" end)
        if not nostril then return answer:show("Aim at a nostril") end
        swab.nostrilCollider = nostril:GetComponent("engine.SphereCollider")
        swab:TextTriggerEnter()
    end)
end

-- Classes of instruments, and the functions that prepare them for a room. Such a function can return another one, which is called in each
-- frame.
local KINDS = {
    { BpMonitorController, ready_monitor }, { OxygenCylinderController, ready_mask }, { ThermometerController, ready_thermometer },
    { PotionBottle, ready_bottle }, { NasalSwabController, ready_swab }, { TweezersController, require "gameplay.instruments.tweezers" },
    { SyringeControll, require "gameplay.instruments.syringe" },
}

function instruments:enter(room)
    self.room, self.updates = room, {}
    for _, kind in ipairs(KINDS) do
        local class, ready = table.unpack(kind)
        for _, tool in ipairs(engine.FindComponents(class)) do table.insert(self.updates, { tool = tool, update = ready(tool, self) }) end
    end
    stethoscope:enter(room)
end
function instruments:update()
    if engine.Time.frameTime == 0 then return end -- the hands also move while the game is paused
    for _, one in ipairs(self.updates) do
        if one.update and engine.IsAlive(one.tool) then one.update() end
    end
    stethoscope:update()
end
function instruments:leave()
    stethoscope:leave()
    self.room, self.updates = nil, {}
end

return instruments
