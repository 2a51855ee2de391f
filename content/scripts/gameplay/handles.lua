-- Without a headset, a lever, a drawer or a wheel cannot come to the hand. The hand that grips goes to the one under the dot
-- instead, and from then on it is where the player looks: he pulls and turns by looking about and by walking.
local aim = require "gameplay.aim"
local handles = { reaching = {} }

local THERE = 0.05  -- metres from its place that count as there
local LONGEST = 0.5 -- seconds on the way: something may bar it
local ARM = 1.5     -- metres

function handles:reach(side, thing)
    local eye, emulator = engine.Camera.main.object, engine.FindComponent(Hestan.VREmulator)
    local _, _, place = aim:measure(thing)
    local anchor = side .. "ControllerPosition"
    place = place or thing.position
    local way = { thing = thing, usual = emulator[anchor], left = LONGEST, place = eye:InverseTransformPoint(place) }
    if thing:GetComponent(Hestan.Lever) or thing:GetComponent(Hestan.JoystickControl) then way.height = place.y end
    self.reaching[side], emulator[anchor] = way, way.place
end
-- A stick is tipped by looking further away, or nearer: the hand on it stays at one height.
function handles:tip(side, way)
    local eye, ahead = engine.Camera.main.object, way.place.normalized
    local fall = -eye:TransformDirection(ahead).y
    if fall <= 0 then return end
    local far = math.min((eye.position.y - way.height) / fall, ARM)
    engine.FindComponent(Hestan.VREmulator)[side .. "ControllerPosition"] = ahead * far
end
function handles:let_go(side)
    engine.FindComponent(Hestan.VREmulator)[side .. "ControllerPosition"] = self.reaching[side].usual
    self.reaching[side] = nil
end

function handles:take(side, hand, passed)
    local way = self.reaching[side]
    if way.has then return way.height and self:tip(side, way) end
    way.left = way.left - passed
    local anchor = engine.FindComponent(Hestan.PlayerClimbing)[side .. "ControllerTransform"]
    if way.left > 0 and (hand.object.position - anchor.position).length > THERE then return end
    hand:GrabGrabbable(way.thing:GetComponent(Hestan.Grabbable))
    way.has = true
end

function handles:update(passed)
    if not aim.mark then return end
    local input = Hestan.InputBridge.Instance
    for _, hand in ipairs(engine.FindComponents(Hestan.Grabber)) do
        local side = not hand.IsProp and ({ [Hestan.ControllerHand.Left] = "Left", [Hestan.ControllerHand.Right] = "Right" })[hand.HandSide]
        local way = side and self.reaching[side]
        if way and (input[side .. "Grip"] < 0.5 or not engine.IsAlive(way.thing) or (way.has and not hand.HoldingItem)) then
            self:let_go(side)
        elseif way then
            self:take(side, hand, passed)
        elseif side and aim.on.handle and input[side .. "GripDown"] and not hand.HoldingItem and not hand.RemoteGrabbingItem then
            self:reach(side, aim.on.handle)
        end
    end
end

return handles
