-- Without a headset, the hand that grips goes to the lever, drawer or wheel under the dot, because these can't come to the hand.
-- From then on the hand is where the player looks: they pull and turn by looking around and by walking, or drag with the mouse.
-- On a ladder the hand pulls the player up. A pen or a stethoscope is held against the place under the dot.
local aim = require "gameplay.aim"
local handles = { reaching = {}, sights = {} }

local THERE, STRAIGHT = 0.05, 10 -- metres and degrees between the hand and its target that count as arrived
local LONGEST = 0.5 -- seconds after which the hand grips anyway, because something may block its path
local ARM = 1.5     -- metres: maximum distance of the hand from the eyes
local WRIST = 4     -- degrees that a dial turns for each degree of the view
local PULL = 1.2    -- metres per second, on a ladder and towards a touched surface
local TURN = 60     -- degrees per second that a touching hand turns
local HASTE = 6     -- added to PULL and TURN for each remaining metre and degree
local SAME = 0.01   -- metres between two positions of the dot that count as the same place
local STEP, AWAY = 0.2, 30 -- metres that the player walks, or degrees that they look away, until an inserted needle comes out
-- Height of the hand relative to the eyes in metres: after pulling the player up, and after letting them down from a rung below
-- the height FEET.
local PULLED, LET_DOWN, FEET = -1.1, -0.4, -0.9
local OVER = 0.3    -- metres that the hand then moves behind the player, which takes them over the edge above the ladder

-- Classes that react to the trigger without `GrabbableRelayEvents`.
local USED = {
    Hestan.RaycastWeapon, Hestan.Bow, Hestan.GrappleShot, Hestan.HandJet, Hestan.Zipline, Hestan.SteeringWheel, WaterGun,
}
-- Whether the trigger does something with the item.
function handles.can_use(item)
    if not item then return false end
    local wired = item.object:GetComponent(Hestan.GrabbableRelayEvents)
    if wired and wired:HearsTrigger() or item.object:FindDeep("Contact") then return true end
    for _, kind in ipairs(USED) do
        if item.object:GetComponentInChildren(kind) then return true end
    end
    return false
end

-- Moves a hand to a position in the view's coordinates.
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
    aim.hands[side].FreshGrip = false -- it takes no other item on the way
    put(side, way.place)
end
-- Moves the held handle with the mouse pointer.
function handles:drag(side, way)
    local ahead = aim.place and engine.Camera.main.object:InverseTransformDirection(aim.ahead)
    if ahead and way.pointed then
        way.place = way.place + (ahead - way.pointed) * way.far
        put(side, way.place)
    end
    way.pointed = ahead
end
-- Returns the transform that the hand follows, with its pose at the dial's grab point that faces the view best.
function handles:wrist_for(side, thing)
    local wrist, ahead, least = { object = aim.hands[side].handPhysics.AttachTo, turned = 0 }, engine.Camera.main.object.forward, 180
    for _, grip in ipairs(thing:GetComponentsInChildren(Hestan.GrabPoint)) do
        local off = engine.Vector3.Angle(grip.object.forward, ahead)
        if grip[side .. "HandIsValid"] and off < least then
            least, wrist.rotation, wrist.arm = off, grip.object.rotation, grip.object.position - thing.position
        end
    end
    if not wrist.arm then return end
    GameUtility.IgnoreCollision(aim.hands[side].handPhysics.object, thing, true) -- otherwise the hand would turn the dial on its way
    return wrist
end
-- Turns a dial with the view, by a larger angle than the head. The hand stays on the dial.
function handles:turn(_, way)
    local ahead, wrist = engine.Camera.main.object:TransformDirection(way.place), way.wrist
    local yaw = math.deg(math.atan(ahead.x, ahead.z))
    wrist.turned, wrist.yaw = wrist.turned + WRIST * ((yaw - (wrist.yaw or yaw) + 180) % 360 - 180), yaw
    local turn = engine.Quaternion.AngleAxis(wrist.turned, way.thing.up)
    wrist.object.position, wrist.object.rotation = way.thing.position + turn * wrist.arm, turn * wrist.rotation
end
-- Pulls the player up, then over the edge, wherever they look.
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
-- Tips a stick when the player looks farther away or nearer: the hand on it keeps its height.
function handles:tip(side, way)
    local eye, ahead = engine.Camera.main.object, way.place.normalized
    local fall = -eye:TransformDirection(ahead).y
    if fall <= 0 then return end
    put(side, ahead * math.min((eye.position.y - way.height) / fall, ARM))
end
function handles:let_go(side)
    local way, hand = self.reaching[side], aim.hands[side]
    local is_in = way.contact and hand.HeldGrabbable == way.grip and way.grip.attachToGrabbable
    if is_in and not way.was_in then aim.pull_off(way.grip, hand) end -- otherwise the hand would drag the patient along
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

-- Instruments that work by touch have a child `Contact`, for example at a pen's tip. Its z axis points into the touched surface.
-- While the trigger is held, the hand moves and turns so that the contact is at the place under the dot.
function handles:touch(side, hand)
    local item = hand.HeldGrabbable
    local contact = item and item.object:FindDeep("Contact")
    if not contact then return end
    local needle = item.object:GetComponent(PunctureController)
    -- Something else is on the needle, such as an apple, which would push the patient.
    if needle and needle.IsPunctured and not item.attachToGrabbable then return end
    local palm = hand.handPhysics.object
    local way = { thing = item.object, grip = item, control = "Trigger", follow = self.press, wrist = { object = hand.handPhysics.AttachTo } }
    way.contact, way.place, way.rotation = palm:InverseTransformPoint(contact.position), contact.position, palm.rotation
    local upright = engine.Quaternion.LookRotation(contact.forward, palm.forward + palm.up * 0.1) -- the forearm comes from below
    way.turn = engine.Quaternion.Inverse(upright) * palm.rotation
    way.was_in = item.attachToGrabbable ~= nil -- the needle was already in the patient
    self:start(side, way)
end
function handles:press(side, way, passed)
    local wrist = way.wrist.object
    local rotation = wrist.parent.rotation
    local place = wrist.parent.position + rotation * way.contact
    if aim.face then -- halfway between the line of sight and the surface normal, as one holds a pen
        -- Keep the normal while the dot stays in its place. Where two limbs meet, it would otherwise change with each breath.
        if not way.face or (aim.spot - way.spot).length > SAME then way.spot, way.face = aim.spot, aim.face end
        place, rotation = aim.spot, engine.Quaternion.LookRotation(aim.ahead - way.face, engine.Camera.main.object.up) * way.turn
    end
    if way.grip.attachToGrabbable then -- an inserted needle stays in its place, otherwise it would drag the patient off the stool
        local palm, eye = aim.hands[side].handPhysics.object, engine.Camera.main.object.position
        if not way.depth then
            -- The pose in which the needle went in. With the present one, the needle would slowly come out.
            local pin = way.grip.object:GetComponent(FixJoint)
            local place = pin and pin.springController and pin.springController.position or palm.position
            way.place, way.rotation = place + palm.rotation * way.contact, palm.rotation
            way.depth = (way.place - eye).length
        end
        if (way.place - eye).length > way.depth + STEP then return self:let_go(side) end -- walking away takes the needle out
    else -- slows down near the target, because a hand can push a patient off the stool
        way.depth = nil
        local far, off = (place - way.place).length, engine.Quaternion.Angle(way.rotation, rotation)
        way.place = engine.Vector3.MoveTowards(way.place, place, (PULL + HASTE * far) * passed)
        way.rotation = engine.Quaternion.RotateTowards(way.rotation, rotation, (TURN + HASTE * off) * passed)
    end
    wrist.position, wrist.rotation = way.place - way.rotation * way.contact, way.rotation
end

-- Takes an inserted needle or swab out when the player looks away; otherwise the hand in the view would drag the patient along.
function handles:draw_out(side, hand)
    local item, ahead = hand.HeldGrabbable, engine.Camera.main.object.forward
    local is_in = item and item.attachToGrabbable
        and (item.object:GetComponent(PunctureController) or item.object:GetComponent(NasalSwabController))
    self.sights[side] = is_in and (self.sights[side] or ahead) or nil
    if is_in and engine.Vector3.Angle(ahead, self.sights[side]) > AWAY then aim.pull_off(item, hand) end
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
            local has_another = held and held.object ~= way.thing -- the handle was a snap zone, which has handed over its item
            local is_over = input[side .. (way.control or "Grip")] < 0.5 or not engine.IsAlive(way.thing) or (way.grip and not held)
            if is_over or has_another then self:let_go(side) else self:take(side, hand, passed) end
        elseif hand then
            self:draw_out(side, hand)
            if input[side .. "TriggerDown"] then
                self:touch(side, hand)
            elseif aim.on.handle and input[side .. "GripDown"] and not hand.HoldingItem and not hand.RemoteGrabbingItem then
                self:reach(side, aim.on.handle, aim.on.at)
            end
        end
    end
end

return handles
