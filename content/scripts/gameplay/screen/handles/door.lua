-- A door's handle, which the hand presses down.
local dot = require "gameplay.screen.dot"
local hands = require "gameplay.hands"
local handle = require "gameplay.screen.handles.handle"
local door = handle:kind()

local PRESSED = 0.15 -- metres that the hand presses the handle down

function door.fits(thing) return thing:GetComponentInParent(Hestan.DoorHelper) ~= nil end

-- Returns the nearest grab point for this hand. There are some on both sides of the door, and the hand would otherwise also reach through
-- the closed door.
function door:grip_at(place)
    local least_distance = math.huge
    for _, point in ipairs(self.thing:GetComponent(Hestan.Grabbable).GrabPoints) do
        local distance = (point.position - dot.eye).length
        if point:GetComponent(Hestan.GrabPoint)[self.side .. "HandIsValid"] and distance < least_distance then
            place, least_distance = point.position, distance
        end
    end
    return place
end
function door:take()
    handle.take(self)
    self.in_view = self.in_view - engine.Camera.main.object:InverseTransformDirection(engine.Vector3(0, PRESSED, 0))
    hands:move(self.side, self.in_view)
end

return door
