-- Instruments that work by touch, such as pens and stethoscopes, have a child `Contact`, for example at a pen's tip. Its z axis points into
-- the touched surface. While the trigger is held, the hand moves and turns so that the contact is at the place under the dot.
local aim = require "gameplay.screen.aim"
local dot = require "gameplay.screen.dot"
local hands = require "gameplay.hands"
local SOLID = require("gameplay.layers").SOLID
local contact = {}
contact.__index = contact

local THERE = 0.01  -- metres between the contact and the place that count as arrived
local PULL, TURN = 1.2, 60 -- metres and degrees per second that the hand moves and turns
local HASTE = 6     -- added to PULL and TURN for each remaining metre and degree
local SAME = 0.01   -- metres that the dot may move and still count as being in the same place
local SWAY = 0.05   -- metres that a touched surface may come nearer or recede from one frame to the next
local STEP = 0.2    -- metres that the player walks until an inserted needle comes out
local ROOM = 0.15   -- metres that a hand needs below a touched place
local GAP = 0.02    -- metres in front of the touched surface where this room is measured
local TAPPED = 0.1  -- seconds that an item stays at the touched place when the trigger was released on its way there
local RETURN = 0.5  -- seconds until a hand that has touched something is back

-- Pens and hammers first go to a point in front of the place, `distance` metres away, until they are ready to touch it.
local WAIT = 0.5    -- seconds after which they touch it anyway: something may block their path, or a patient walk away from a pen
-- From the side, a pen would already draw on its way, so it has to point at the place, and be no farther than BESIDE metres beside it.
local BESIDE, LANDING = 0.003, 0.7 -- metres; metres per second that the pen moves from there to the surface
local LONG = 1 / 30 -- seconds: longest step of a pen on its way to that point; in longer frames, it would swing past the place
local pen = { distance = 0.1 }
function pen.is_ready(tip, place)
    local offset = place - tip.position
    return engine.Vector3.Cross(offset, tip.forward).length < BESIDE and engine.Vector3.Dot(offset, tip.forward) > 0
end
-- A hammer needs the distance for a blow; otherwise it would be too slow when it is already near the patient. It aims BEHIND the surface and
-- moves as if it were farther away by SWING, because the hand would slow down before the surface.
local READY, BEHIND, SWING = 0.1, 0.03, 0.4 -- metres
local hammer = { distance = 0.28 }
function hammer.is_ready(face, place, start) return (face.position - start).length <= READY end

local touching = {} -- side -> the contact of this hand's item
local passed = { Left = {}, Right = {} } -- for each hand the objects that it passes through, and the item in it that does so, too, or false
-- Lets a hand and the item in it, or only the hand if `item` is false, pass through another object, or collide with it again.
local function pass(side, item, other, is_passing)
    if is_passing then passed[side][other] = item else passed[side][other] = nil end
    local collides = item and engine.IsAlive(item) and not item:GetComponent("RopePoint") -- the stethoscope always passes through items
    for _, thing in ipairs({ hands[side].handPhysics.object, collides and item or nil }) do
        if engine.IsAlive(other) then GameUtility.IgnoreCollision(thing, other, is_passing) end
    end
end
-- Lets a hand and the item in it pass through all furniture, or collide with it again. Doors and the stethoscope, which players can't teleport
-- onto either, have a body and don't count.
local function pass_furniture(side, item, is_passing)
    for _, one in ipairs(engine.FindComponents(Hestan.InvalidTeleportArea)) do
        if not one.object:GetComponentInChildren(engine.Body) then pass(side, item, one.object, is_passing) end
    end
end

-- Lets a hand touch the place under the dot with its item. Returns nil if the item doesn't work by touch.
function contact.begin(side)
    local hand = hands[side]
    local item = hand.HeldGrabbable
    local tip = item and item.object:FindDeep("Contact")
    if not tip then return nil end
    local needle = item.object:GetComponent(PunctureController)
    -- With an item on the needle, such as an apple, the hand doesn't reach out, because the item would push the patient.
    if needle and needle.IsPunctured and not item.attachToGrabbable then return nil end
    local palm = hand.handPhysics.object
    local self = setmetatable({ side = side, hand = hand, grip = item, thing = item.object, tip = tip }, contact)
    self.stay_left, self.wait_left = TAPPED, WAIT
    self.offset, self.place, self.rotation = palm:InverseTransformPoint(tip.position), tip.position, palm.rotation
    local upright = engine.Quaternion.LookRotation(tip.forward, palm.forward + palm.up * 0.1) -- the forearm comes from below
    self.turn = engine.Quaternion.Inverse(upright) * palm.rotation
    local is_pen = item.object:GetComponent(Hestan.Marker) or item.object:GetComponentInChildren("TipPainter")
    self.tool = is_pen and pen or item.object:GetComponent(HitCollisionReaction) and hammer or nil
    self.is_waiting = self.tool ~= nil
    for _, other in ipairs(engine.FindComponents(PropItem)) do -- otherwise the hand would sweep items off a trolley on its way
        local can_move = other.object:GetComponentInParent(engine.Body) -- unlike the ice around a patient, which the hammer is to break
        if can_move and other.object ~= item.object then pass(side, item.object, other.object, true) end
    end
    if aim.skin then pass_furniture(side, item.object, true) end -- otherwise the item could get caught on a trolley on its way to the patient
    -- Only the item touches patients: the hand is as fast as a punch, and would knock them over with a limb that is in its way.
    for _, body in ipairs(self.tool == hammer and {} or engine.FindComponents(PatientRagdoll)) do pass(side, false, body.object, true) end
    self:find_place() -- now, because a tap can end before the next frame
    touching[side] = self
    return self
end
function contact.is_touching() return next(touching) ~= nil end

-- Returns the place under the dot that the item touches, and updates `normal`, the surface normal there. With each breath, a limb may sway
-- away from the dot. Until the player moves the dot, the item stays at the limb.
function contact:find_place()
    if self.is_tapped then return self.touched end
    local range = (aim.spot - dot.eye).length
    local has_moved = not self.spot or engine.Vector3.Cross(self.spot - dot.eye, dot.ahead).length > SAME
    if has_moved or range < self.range - SWAY then
        self.spot, self.normal, self.range = aim.spot, aim.normal, range
    elseif range < self.range + SWAY then
        self.range = range
    end
    self.touched = dot.eye + dot.ahead * self.range
    return self.touched
end
-- Whether furniture leaves no room for a hand below the touched place. Ignored at patients, whose limbs leave enough.
function contact:is_low()
    if aim.on.limb or self.normal.y > 0.5 then return false end
    local start, down = self.spot + self.normal * GAP, engine.Vector3(0, -1, 0)
    for _, hit in ipairs(engine.Space.RayAll(start, down, ROOM, SOLID, engine.Triggers.Ignore)) do
        if aim:is_scenery(hit.collider) then return true end
    end
    return false
end

-- Returns the pose of the contact in the hand's usual place.
function contact:usual_pose()
    local arm = self.hand.handPhysics.AttachTo.parent
    return arm.position + arm.rotation * self.offset, arm.rotation
end
-- Returns the pose that the contact is to have now, on its way to `place`.
function contact:next_pose(place, seconds)
    if not self.normal then return self:usual_pose() end
    -- Halfway between the line of sight and the surface normal, as one holds a pen. A low hand comes from the side.
    local eye, ahead = engine.Camera.main.object, dot.ahead - self.normal
    local up = self:is_low() and eye.right * (self.side == "Right" and -1 or 1) - eye.up * 0.4 or eye.up
    local rotation = engine.Quaternion.LookRotation(ahead, up) * self.turn
    if self.is_waiting then
        local start = place - ahead.normalized * self.tool.distance
        self.wait_left = self.wait_left - seconds
        self.is_waiting = self.wait_left > 0 and not self.tool.is_ready(self.tip, place, start)
        self.lands = self.tool == pen and not self.is_waiting
        if self.is_waiting then return start, rotation end
    end
    local strikes = self.tool == hammer and self.stay_left > 0
    return strikes and place + ahead.normalized * BEHIND or place, rotation
end
-- Moves the contact to a pose. It slows down near it, because a hand can push a patient off the stool.
function contact:move(place, rotation, seconds)
    local distance, angle = (place - self.place).length, engine.Quaternion.Angle(self.rotation, rotation)
    if distance < THERE and not self.is_waiting then self.stay_left = self.stay_left - seconds end
    if self.tool == pen and self.is_waiting then seconds = math.min(seconds, LONG) end
    self.lands = self.lands and distance > 0
    local swing = self.tool == hammer and self.stay_left > 0 and SWING or 0
    local pace = self.lands and LANDING or PULL + HASTE * (distance + swing)
    self.place = engine.Vector3.MoveTowards(self.place, place, pace * seconds)
    self.rotation = engine.Quaternion.RotateTowards(self.rotation, rotation, (TURN + HASTE * angle) * seconds)
end
-- Keeps an inserted needle in its place, otherwise it would drag the patient off the stool.
function contact:keep_inserted(seconds)
    self.stay_left = self.stay_left - seconds
    if self.depth then return end
    -- The pose in which the needle went in. With the current pose, it would slowly come out.
    local palm, pin = self.hand.handPhysics.object, self.thing:GetComponent(FixJoint)
    local place = pin and pin.springController and pin.springController.position or palm.position
    self.place, self.rotation = place + palm.rotation * self.offset, palm.rotation
    self.depth = (self.place - engine.Camera.main.object.position).length
end

function contact:update(seconds)
    -- This item is to be touched, unless the dot is on a patient beside it.
    if not aim.skin and passed[self.side][aim.on.thing] then pass(self.side, self.thing, aim.on.thing, false) end
    local touched = self:find_place()
    if self.grip.attachToGrabbable then
        self:keep_inserted(seconds)
    else
        self.depth = nil
        local place, rotation = self:next_pose(touched, seconds)
        self:move(place, rotation, seconds)
    end
    local wrist = self.hand.handPhysics.AttachTo
    wrist.position, wrist.rotation = self.place - self.rotation * self.offset, self.rotation
end

function contact:is_over()
    if not engine.IsAlive(self.thing) or self.hand.HeldGrabbable ~= self.grip then return true end
    local distance = (self.place - engine.Camera.main.object.position).length
    if self.grip.attachToGrabbable and self.depth and distance > self.depth + STEP then return true end -- walking away takes the needle out
    -- A short tap on the trigger ends before the hand arrives at the place under the dot.
    local is_released = Hestan.InputBridge.Instance[self.side .. "Trigger"] < 0.5
    self.is_tapped = is_released and self.normal and self.stay_left > 0
    return is_released and not self.is_tapped
end
function contact:let_go()
    pass_furniture(self.side, self.thing, false) -- at once, because a released item may be laid down on a trolley
    hands:move(self.side)
    local wrist = self.hand.handPhysics.AttachTo
    wrist.localPosition, wrist.localEulerAngles = engine.Vector3(0, 0, 0), engine.Vector3(0, 0, 0)
    touching[self.side] = nil
    app.timers:after(RETURN, function()
        if touching[self.side] then return end
        for other, item in pairs(passed[self.side]) do pass(self.side, item, other, false) end
    end)
end

return contact
