-- A dial turns with the view, by a larger angle than the head. The hand stays on it.
local handle = require "gameplay.screen.handles.handle"
local dial = handle:kind()

local GEAR = 4 -- degrees that a dial turns for each degree of the view

function dial.fits(thing) return thing:GetComponent(Hestan.HingeHelper) ~= nil end

-- Of the dial's grab points, the hand uses the one that faces the view best. Without any, it takes the dial at `place`.
function dial:grip_at(place)
    local eye, least_angle = engine.Camera.main.object, 180
    self.rotation, self.arm = self.hand.object.rotation, place - self.thing.position
    for _, grip in ipairs(self.thing:GetComponentsInChildren(Hestan.GrabPoint)) do
        local angle = engine.Vector3.Angle(grip.object.forward, eye.forward)
        if grip[self.side .. "HandIsValid"] and angle < least_angle then
            least_angle, self.rotation, self.arm = angle, grip.object.rotation, grip.object.position - self.thing.position
        end
    end
    self.turned, self.yaw = 0, handle.yaw_of(place - eye.position)
    return place
end
function dial:hold()
    local wrist, turn = self.hand.handPhysics.AttachTo, engine.Quaternion.AngleAxis(self.turned, self.thing.up)
    wrist.position, wrist.rotation = self.thing.position + turn * self.arm, turn * self.rotation
end
function dial:approach()
    handle.approach(self)
    self:hold()
end
function dial:follow()
    local yaw = handle.yaw_of(engine.Camera.main.object:TransformDirection(self.in_view))
    self.turned, self.yaw = self.turned + GEAR * handle.turn_between(self.yaw, yaw), yaw
    self:hold()
end
function dial:let_go()
    handle.let_go(self)
    local wrist = self.hand.handPhysics.AttachTo
    wrist.localPosition, wrist.localEulerAngles = engine.Vector3(0, 0, 0), engine.Vector3(0, 0, 0)
end

return dial
