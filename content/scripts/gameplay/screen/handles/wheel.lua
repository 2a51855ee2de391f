-- A steering wheel turns with the view, to the same side, wherever the hand holds the rim. The mouse drags the rim around, or sideways if
-- the player took the wheel at its hub. Hub and spokes have no colliders.
local dot = require "gameplay.screen.dot"
local handle = require "gameplay.screen.handles.handle"
local wheel = handle:kind()

local RIM = 0.17    -- metres from the middle of the wheel to its rim
local HUB = 0.1     -- metres from the middle within which the dot selects no particular part of the rim
local INWARDS = 0.1 -- factor for the angle between the rim and a dot inside it, so that the dot selects the nearest part of the rim
local GEAR = 3      -- degrees that the wheel turns for each degree of the view

-- Whether the dot is within `radius` metres of the wheel's middle.
local function is_within(thing, radius) return engine.Vector3.Cross(thing.position - dot.eye, dot.ahead).length < radius end

function wheel.fits(thing) return thing:GetComponent(Hestan.SteeringWheel) ~= nil end
function wheel.miss(thing, angle) return is_within(thing, RIM) and angle * INWARDS or angle end

function wheel:grip_at(place)
    self.is_at_hub = is_within(self.thing, HUB)
    if not self.is_at_hub then return place end
    local aside = engine.Vector3.ProjectOnPlane(engine.Camera.main.object.right, self.thing.forward).normalized * RIM
    return self.thing.position + aside * (self.side == "Right" and 1 or -1) -- each hand takes its own side of the wheel
end
function wheel:follow()
    local eye, axis = engine.Camera.main.object, self.thing.forward
    local yaw, centre = handle.yaw_of(eye.forward), self.thing.position - eye.position
    self.yaw, self.arm, self.dragged = self.yaw or yaw, self.arm or self.at - eye.position, self.dragged or self.in_view
    local spoke, drag = self.arm - centre, eye:TransformDirection(self.in_view - self.dragged)
    local clockwise = self.is_at_hub and eye.right or engine.Vector3.Cross(spoke, axis).normalized
    local turn = GEAR * handle.turn_between(self.yaw, yaw) + math.deg(engine.Vector3.Dot(drag, clockwise) / RIM)
    self.arm = centre + engine.Quaternion.AngleAxis(-turn, axis) * spoke
    self.yaw, self.dragged = yaw, self.in_view
    self:pull(eye:InverseTransformDirection(self.arm))
end

return wheel
