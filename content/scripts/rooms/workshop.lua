-- All mechanisms that hands can operate. Some of them are connected here: the lever lights a lamp, the slider dims it, the
-- steering wheel drives the car, and a button slows time.
local workshop = { task = "Everything with a handle can be moved", is_endless = true }

local SLOW = 3 -- seconds in real time

function workshop:enter()
    local light = engine.Find("Lamp"):GetComponent("engine.Light")
    local lever = engine.Find("Workshop(Clone)/Lever/Handle"):GetComponent("Hestan.Lever")
    lever:SetLeverAngle(-45)
    lever.onLeverUp:add(function() light.enabled = true end)
    lever.onLeverDown:add(function() light.enabled = false end)
    engine.Find("Workshop(Clone)/Slider/Knob"):GetComponent("Hestan.Slider").onSliderChange:add(function(percent) light.intensity = 0.03 * percent end)

    local car = engine.Find("Car"):GetComponent("Hestan.VehicleController")
    local wheel = engine.Find("Steering/Column/Wheel")
    car.SteeringGrabbable = wheel:GetComponent("Hestan.Grabbable")
    wheel:GetComponent("Hestan.SteeringWheel").onValueChange:add(function(value) car:SetSteeringAngleInverted(value) end)

    self.lift, self.sensor = engine.Find("Lift/Platform"):GetComponent("MoveToWaypoint"), engine.Find("Lift/Platform/Sensor"):GetComponent("engine.TriggerBox")
    self.below, self.above = engine.Find("Lift/Below"):GetComponent("Waypoint"), engine.Find("Lift/Above"):GetComponent("Waypoint")

    local time = engine.Find("Time"):GetComponent("Hestan.TimeController")
    engine.Find("SlowButton/push_button_cap"):GetComponent("Hestan.Button").onButtonDown:add(function()
        time.ForceTimeScale = true
        app.timers:cancel(self.slow) -- pressing the button again extends the slow motion
        self.slow = app.timers:after(SLOW * time.SlowTimeScale, function() time.ForceTimeScale = false end)
    end)
end
-- The lift turns back before it comes down on something.
function workshop:update()
    if self.lift.Destination == self.below and #self.sensor.inside > 0 then self.lift.Destination = self.above end
end
function workshop:leave() app.timers:cancel(self.slow) end

return workshop
