-- A toy car that drives around the patient. Players can take it; it drives on when it stands on the floor again. For seated players with
-- a headset, who can't reach the floor, it starts on the trolley, and the red button brings it back there.
local lost = require "gameplay.lost"
local car = {}

local WAIT = 1     -- seconds that it stands on the floor until it drives on
local FLOOR = 0.03 -- metres: maximum height at which it stands on the floor; on its side or roof it is higher
local STAND = engine.Vector3(-0.2, 0.01, -0.13) -- offset from the red button to a free place on the trolley, in metres

function car:enter()
    self.thing = engine.Find("toy_car")
    self.drive, self.motor = self.thing:GetComponent("AutoCar"), self.thing:GetComponent("engine.AudioSource")
    self.body, self.shape = self.thing:GetComponent("engine.Body"), self.thing:GetComponent("engine.Collider")
    self.grabbable = self.thing:GetComponent("Hestan.Grabbable")
    self.grabbable.OnGrabEvent:add(function() self:stop() end)
    engine.Find("push_button_cap"):GetComponent("Hestan.Button").onButtonDown:add(function()
        if self:is_in_reach() then self:start() else self:place_on_trolley() end
    end)
    if not self:is_in_reach() then self:place_on_trolley() end
end

function car:stop()
    self.drive.enabled, self.shape.isTrigger, self.body.isKinematic, self.standing_time = false, false, false, 0
    self.motor:Stop()
end

-- Whether the player reaches the driving car.
function car:is_in_reach() return lost.reaches_down_to(self.drive.points[1]) end
function car:place_on_trolley()
    if self.grabbable.BeingHeld then return end
    self:stop()
    self.thing.position, self.thing.rotation = engine.Find("push_button").position + STAND, engine.Quaternion.Euler(0, 90, 0)
end

-- Drives to the nearest point of its round. A driving car is only a trigger, otherwise it would push patients and players aside.
function car:start()
    if self.grabbable.BeingHeld then return end
    local place, points, nearest = self.thing.position, self.drive.points, 1
    for i, point in ipairs(points) do
        if (point - place).length < (points[nearest] - place).length then nearest = i end
    end
    self.body.isKinematic, self.shape.isTrigger, self.drive.enabled = true, true, true
    self.drive.currentPointIndex, self.drive.targetPoint = nearest - 1, points[nearest]
    local offset = points[nearest] - place
    if offset.length > 0.01 then self.thing.rotation = engine.Quaternion.LookRotation(-offset) end -- the model faces backwards
    self.motor:Play()
end

function car:update(seconds)
    if self.drive.enabled or self.grabbable.BeingHeld then return end
    self.body.isKinematic = false -- the hand has restored the state of the driving car
    self.standing_time = self.thing.position.y < FLOOR and self.standing_time + seconds or 0
    if self.standing_time > WAIT then self:start() end
end

return car
