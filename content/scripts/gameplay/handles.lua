-- Without a headset, a lever, a drawer or a wheel cannot come to the hand. The hand that grips goes to the one under the dot
-- instead, and from then on it is where the player looks: he pulls and turns by looking about and by walking, or drags it with
-- the mouse. On a ladder the hand pulls him up, and a pen or a stethoscope is held against what he looks at.
local aim = require "gameplay.aim"
local handles = { reaching = {} }

local THERE, STRAIGHT = 0.05, 10 -- metres and degrees from its place that count as there
local LONGEST = 0.5 -- seconds on the way: something may bar it
local ARM = 1.5     -- metres
local WRIST = 4     -- degrees that a dial turns for one of the view
local PULL = 1.2    -- metres a second, on a ladder and to what is touched
local TURN = 60     -- degrees a second, of a hand that touches
local HASTE = 6     -- more of both for each metre and degree that is left
local SAME = 0.01   -- metres that a place on a patient moves while the dot is kept there
local STEP = 0.2    -- metres that the player goes with a needle that is in somebody
-- Metres from the eyes up to the hand that has pulled, or has let the player down from a rung at his feet.
local PULLED, LET_DOWN, FEET = -1.1, -0.4, -0.9
local OVER = 0.3    -- metres that the hand is then behind him: what has no ladder above it he has passed

-- What answers the trigger without being wired for it.
local USED = {
    Hestan.RaycastWeapon, Hestan.Bow, Hestan.GrappleShot, Hestan.HandJet, Hestan.Zipline, Hestan.SteeringWheel, WaterGun,
}
-- Whether a hand can do more with it than hold it.
function handles.can_use(item)
    if not item then return false end
    local wired = item.object:GetComponent(Hestan.GrabbableRelayEvents)
    if wired and wired:HearsTrigger() or item.object:FindDeep("Contact") then return true end
    for _, kind in ipairs(USED) do
        if item.object:GetComponentInChildren(kind) then return true end
    end
    return false
end

-- In the view, which the hands hang on.
local function put(side, place) engine.FindComponent(Hestan.VREmulator)[side .. "ControllerPosition"] = place end

function handles:start(side, way)
    way.usual = engine.FindComponent(Hestan.VREmulator)[side .. "ControllerPosition"]
    self.reaching[side] = way
end
function handles:reach(side, thing, place)
    local eye = engine.Camera.main.object
    local way = { thing = thing, left = LONGEST, place = eye:InverseTransformPoint(place), height = place.y }
    way.far = way.place.length
    way.wrist = thing:GetComponent(Hestan.HingeHelper) and self:wrist_for(side, thing)
    if way.wrist then way.follow = self.turn
    elseif thing:GetComponent(Hestan.Climbable) then way.follow = self.climb
    elseif thing:GetComponent(Hestan.Lever) or thing:GetComponent(Hestan.JoystickControl) then way.follow = self.tip end
    self:start(side, way)
    aim.hands[side].FreshGrip = false -- it takes nothing by itself on the way
    put(side, way.place)
end
-- The mouse drags what is held, in step with the pointer.
function handles:drag(side, way)
    local ahead = aim.place and engine.Camera.main.object:InverseTransformDirection(aim.ahead)
    if ahead and way.pointed then
        way.place = way.place + (ahead - way.pointed) * way.far
        put(side, way.place)
    end
    way.pointed = ahead
end
-- What the hand hangs on, turned as it holds the dial by the nearest of its grips.
function handles:wrist_for(side, thing)
    local wrist, ahead, least = { object = aim.hands[side].handPhysics.AttachTo, turned = 0 }, engine.Camera.main.object.forward, 180
    for _, grip in ipairs(thing:GetComponentsInChildren(Hestan.GrabPoint)) do
        local off = engine.Vector3.Angle(grip.object.forward, ahead)
        if grip[side .. "HandIsValid"] and off < least then
            least, wrist.rotation, wrist.arm = off, grip.object.rotation, grip.object.position - thing.position
        end
    end
    if not wrist.arm then return end
    GameUtility.IgnoreCollision(aim.hands[side].handPhysics.object, thing, true) -- or it would knock the dial on the way
    return wrist
end
-- A dial turns with the view, further than a head does. The hand stays on it.
function handles:turn(_, way)
    local ahead, wrist = engine.Camera.main.object:TransformDirection(way.place), way.wrist
    local yaw = math.deg(math.atan(ahead.x, ahead.z))
    wrist.turned, wrist.yaw = wrist.turned + WRIST * ((yaw - (wrist.yaw or yaw) + 180) % 360 - 180), yaw
    local turn = engine.Quaternion.AngleAxis(wrist.turned, way.thing.up)
    wrist.object.position, wrist.object.rotation = way.thing.position + turn * wrist.arm, turn * wrist.rotation
end
-- Whatever the player looks at meanwhile: first he is pulled up, then over the edge.
function handles:climb(side, way, passed)
    local eye = engine.Camera.main.object
    if not way.arm then
        way.arm = eye:TransformDirection(way.place)
        local height = way.arm.y < FEET and LET_DOWN or PULLED
        way.up = engine.Vector3(way.arm.x, height, way.arm.z)
        way.over = engine.Vector3(-way.arm.x, 0, -way.arm.z).normalized * OVER + engine.Vector3(0, height, 0)
    end
    if (way.arm - way.up).length < 0.01 then way.up = way.over end
    way.arm = engine.Vector3.MoveTowards(way.arm, way.up, PULL * passed)
    put(side, eye:InverseTransformDirection(way.arm))
end
-- A stick is tipped by looking further away, or nearer: the hand on it stays at one height.
function handles:tip(side, way)
    local eye, ahead = engine.Camera.main.object, way.place.normalized
    local fall = -eye:TransformDirection(ahead).y
    if fall <= 0 then return end
    put(side, ahead * math.min((eye.position.y - way.height) / fall, ARM))
end
function handles:let_go(side)
    local way = self.reaching[side]
    put(side, way.usual)
    if way.wrist then
        way.wrist.object.localPosition, way.wrist.object.localEulerAngles = engine.Vector3(0, 0, 0), engine.Vector3(0, 0, 0)
        if way.wrist.arm and engine.IsAlive(way.thing) then GameUtility.IgnoreCollision(aim.hands[side].handPhysics.object, way.thing, false) end
    end
    self.reaching[side] = nil
end

function handles:take(side, hand, passed)
    local way = self.reaching[side]
    if way.grip then
        if way.far then self:drag(side, way) end
        return way.follow and way.follow(self, side, way, passed)
    end
    way.left = way.left - passed
    if way.wrist then way.wrist.object.position, way.wrist.object.rotation = way.thing.position + way.wrist.arm, way.wrist.rotation end
    local goal = hand.handPhysics.AttachTo
    local is_there = (hand.object.position - goal.position).length < THERE and engine.Vector3.Angle(hand.object.forward, goal.forward) < STRAIGHT
    if way.left > 0 and not is_there then return end
    way.grip = way.thing:GetComponent(Hestan.Grabbable)
    hand:GrabGrabbable(way.grip)
end

-- What works by touching has a `Contact` there: a pen at its tip, a stethoscope at its face. Its z axis goes into what is touched.
-- While the trigger is held, that is where the dot is, and the hand turns for it.
function handles:touch(side, hand)
    local item = hand.HeldGrabbable
    local contact = item and item.object:FindDeep("Contact")
    if not contact then return end
    local needle = item.object:GetComponent(PunctureController)
    if needle and needle.IsPunctured and not item.attachToGrabbable then return end -- the apple on it would push a patient about
    local palm = hand.handPhysics.object
    local way = { thing = item.object, grip = item, control = "Trigger", follow = self.press, wrist = { object = hand.handPhysics.AttachTo } }
    way.contact, way.place, way.rotation = palm:InverseTransformPoint(contact.position), contact.position, palm.rotation
    local upright = engine.Quaternion.LookRotation(contact.forward, palm.forward + palm.up * 0.1) -- the forearm comes from below
    way.turn = engine.Quaternion.Inverse(upright) * palm.rotation
    self:start(side, way)
end
function handles:press(side, way, passed)
    local wrist = way.wrist.object
    local rotation = wrist.parent.rotation
    local place = wrist.parent.position + rotation * way.contact
    if aim.face then -- between the line of sight and straight into it, as one holds a pen
        -- Where two limbs meet, each breath would turn the hand from the one's skin to the other's.
        if not way.face or (aim.spot - way.spot).length > SAME then way.spot, way.face = aim.spot, aim.face end
        place, rotation = aim.spot, engine.Quaternion.LookRotation(aim.ahead - way.face, engine.Camera.main.object.up) * way.turn
    end
    if way.grip.attachToGrabbable then -- a needle that is in somebody: moved on, it would take him along, off his chair
        local palm, eye = aim.hands[side].handPhysics.object, engine.Camera.main.object.position
        if not way.depth then
            -- Where it was when the needle went in: farther on it would draw it out, bit by bit.
            local pin = way.grip.object:GetComponent(FixJoint)
            local place = pin and pin.springController and pin.springController.position or palm.position
            way.place, way.rotation = place + palm.rotation * way.contact, palm.rotation
            way.depth = (way.place - eye).length
        end
        if (way.place - eye).length > way.depth + STEP then return self:let_go(side) end -- who walks off takes it out
    else -- gently at the end: a hand can push a patient off the chair
        way.depth = nil
        local far, off = (place - way.place).length, engine.Quaternion.Angle(way.rotation, rotation)
        way.place = engine.Vector3.MoveTowards(way.place, place, (PULL + HASTE * far) * passed)
        way.rotation = engine.Quaternion.RotateTowards(way.rotation, rotation, (TURN + HASTE * off) * passed)
    end
    wrist.position, wrist.rotation = way.place - way.rotation * way.contact, way.rotation
end

function handles:update(passed)
    if not aim.mark then -- the headset is on
        for side in pairs(self.reaching) do self:let_go(side) end
        return
    end
    local input = Hestan.InputBridge.Instance
    for _, side in ipairs(aim.sides) do
        local hand, way = aim.hands[side], self.reaching[side]
        if way then
            local held = hand.HeldGrabbable
            if held then aim.away[held] = engine.Time.time end
            local has_another = held and held.object ~= way.thing -- a shelf has handed it over
            local is_over = input[side .. (way.control or "Grip")] < 0.5 or not engine.IsAlive(way.thing) or (way.grip and not held)
            if is_over or has_another then self:let_go(side) else self:take(side, hand, passed) end
        elseif hand and input[side .. "TriggerDown"] then
            self:touch(side, hand)
        elseif hand and aim.on.handle and input[side .. "GripDown"] and not hand.HoldingItem and not hand.RemoteGrabbingItem then
            self:reach(side, aim.on.handle, aim.on.at)
        end
    end
end

return handles
