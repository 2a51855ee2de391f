-- All mechanisms that hands can operate. Some of them are connected here: the lever lights a lamp, the slider dims it, the
-- steering wheel drives the car, and a button slows time.
local dot = require "gameplay.screen.dot"
local TASK = "Everything with a handle can be moved"
-- Tasks without a headset, while the player holds the steering wheel or hangs on the zipline
local DRIVING, RIDING = "Use the right hand to drive, the left hand to reverse", "Keep using the handle to ride"
local workshop = { task = TASK, is_endless = true }

local SLOW = 3   -- seconds in real time
local EDGE = 0.8 -- metres from the middle of the lift to its edge
local THERE = 0.1 -- metres from the end of the zipline at which a ride is over
-- Items that also need the trigger. With a headset, players who hold one are told so until they have pulled it.
local TRIGGERED = {
    { "Bow", "The other hand's trigger draws an arrow" }, { "Zipline/Trolley", "Hold the trigger to ride" },
    { "Steering/Column/Wheel", "The triggers drive the car" },
}

function workshop:enter()
    local light = engine.Find("Lamp"):GetComponent("engine.Light")
    local lever = engine.Find("Workshop(Clone)/Lever/Handle"):GetComponent("Hestan.Lever")
    lever:SetLeverAngle(-45)
    lever.onLeverUp:add(function() light.enabled = true end)
    lever.onLeverDown:add(function() light.enabled = false end)
    local knob = engine.Find("Workshop(Clone)/Slider/Knob")
    local grip = knob:Find("Grip"):GetComponent("Hestan.Grabbable")
    knob:GetComponent("Hestan.Slider").onSliderChange:add(function(percent)
        light.intensity = 0.03 * percent
        light.enabled = light.enabled or grip.BeingHeld -- otherwise nothing would answer a player who begins with the slider
    end)

    local car = engine.Find("Car"):GetComponent("Hestan.VehicleController")
    local wheel = engine.Find("Steering/Column/Wheel")
    self.car, self.wheel = car, wheel:GetComponent("Hestan.Grabbable")
    car.SteeringGrabbable = self.wheel
    self.wheel.OnGrabEvent:add(function() car:CrankEngine() end) -- otherwise the car would wait for its engine at the first trigger
    wheel:GetComponent("Hestan.SteeringWheel").onValueChange:add(function(value) car:SetSteeringAngleInverted(value) end)

    local marker = engine.Find("Marker")
    local tip = marker:GetComponentInChildren("TipPainter") -- makes the sound on the board; releasing the marker disables it
    marker:GetComponent("Hestan.Grabbable").OnGrabEvent:add(function() tip.enabled = true end)

    self.lift, self.sensor = engine.Find("Lift/Platform"):GetComponent("MoveToWaypoint"), engine.Find("Lift/Platform/Sensor"):GetComponent("engine.TriggerBox")
    self.below, self.above = engine.Find("Lift/Below"):GetComponent("Waypoint"), engine.Find("Lift/Above"):GetComponent("Waypoint")

    self.task, self.hints = TASK, {}
    for i, hint in ipairs(TRIGGERED) do self.hints[i] = { item = engine.Find(hint[1]):GetComponent("Hestan.Grabbable"), text = hint[2] } end
    self.zipline = engine.Find("Zipline/Trolley"):GetComponent("Hestan.Zipline")
    self.trolley = self.zipline.object:GetComponent("Hestan.Climbable")

    local time = engine.Find("Time"):GetComponent("Hestan.TimeController")
    engine.Find("SlowButton/push_button_cap"):GetComponent("Hestan.Button").onButtonDown:add(function()
        time.ForceTimeScale = true
        app.timers:cancel(self.slow) -- pressing the button again extends the slow motion
        self.slow = app.timers:after(SLOW * time.SlowTimeScale, function() time.ForceTimeScale = false end)
    end)
end
-- Whether something is below the lift that it could press on. Hands give way, and so do players who wait at its edge.
function workshop:is_blocked()
    for _, object in ipairs(self.sensor.inside) do
        local from = object.position - self.lift.object.position
        local waits = object.tag == "Player" and math.max(math.abs(from.x), math.abs(from.z)) > EDGE
        local is_hand = object.tag == "Hand" or object.parent and object.parent.tag == "Hand"
        if not waits and not is_hand then return true end
    end
    return false
end
-- After a ride, the next one goes back.
function workshop:turn_zipline()
    local line, trolley = self.zipline, self.zipline.object
    if self.trolley.BeingHeld or (trolley.position - line.ZiplineEnd.position).length > THERE then return end
    line.ZiplineStart, line.ZiplineEnd = line.ZiplineEnd, line.ZiplineStart
    trolley.rotation = engine.Quaternion.LookRotation(line.ZiplineEnd.position - trolley.position)
end
-- A car that fell over, for example when it drove off the lift, lands on its wheels once the player drives on.
function workshop:right_car()
    local car = self.car.object
    if car.up.y > 0.5 or self.car.MotorInput == 0 or self.car.CurrentSpeed > 0.5 then return end
    car.rotation = engine.Quaternion.Euler(0, car.eulerAngles.y, 0)
end
function workshop:next_task()
    if dot.is_used then return self.wheel.BeingHeld and DRIVING or self.trolley.BeingHeld and RIDING or TASK end -- no headset
    local input = Hestan.InputBridge.Instance
    for _, hint in ipairs(self.hints) do
        if hint.item.BeingHeld and not hint.is_known then
            hint.is_known = math.max(input.LeftTrigger, input.RightTrigger) > 0.5
            self.hint = hint
            return hint.text
        end
    end
    -- A hint stays until the player has followed it and released the item.
    if self.hint and self.hint.is_known and not self.hint.item.BeingHeld then self.hint = nil end
    return self.hint and self.hint.text or TASK
end
function workshop:update()
    self.task = self:next_task()
    self:turn_zipline()
    self:right_car()
    -- The lift turns back before it comes down on something.
    if self.lift.Destination == self.below and self:is_blocked() then self.lift.Destination = self.above end
end
function workshop:leave() app.timers:cancel(self.slow) end

return workshop
