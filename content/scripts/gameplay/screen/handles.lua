-- Without a headset, a closing hand moves to the lever, drawer or wheel under the aiming dot, because these can't come to the hand.
-- The hand then follows the view: players pull and turn by looking around and by walking, or drag with the mouse. On a ladder, the
-- hand pulls the player up. A pen or a stethoscope is held against the place under the dot.
local aim = require "gameplay.screen.aim"
local SOLID = require("gameplay.layers").SOLID
local handles = { reaching = {}, passed = { Left = {}, Right = {} } }

local THERE, STRAIGHT = 0.01, 3 -- metres and degrees between the hand and its target that count as arrived
local RUNG = 0.1    -- metres from a rung or rail at which the hand grips it, because the edge of the floor may stop the hand before that
local LONGEST = 0.5 -- seconds after which the hand grips anyway, because something may block its path
local ARM = 1.5     -- metres: maximum distance of the hand from the eyes
local HOLD = 0.7    -- fraction of a handle's `BreakDistance` that the hand moves away from it while the player looks around or drags
-- `BreakDistance` is multiplied by this while the player stands near the handle. The hand turns with the view until the next frame;
-- otherwise, it would slip off in a quick swipe on a slow phone.
local SLACK = 2
local HUB = 0.1     -- metres from the middle of a steering wheel within which the dot selects no particular part of the rim
local WRIST = 4     -- degrees that a dial turns for each degree of the view
local STEER = 3     -- degrees that a steering wheel turns for each degree of the view
local PULL = 1.2    -- metres per second that the hand moves on a ladder and towards a touched surface
local TURN = 60     -- degrees per second that a touching hand turns
local HASTE = 6     -- added to PULL and TURN for each remaining metre and degree
local SAME = 0.01   -- metres that the dot may move and still count as being in the same place
local SWAY = 0.05   -- metres that a touched surface may come nearer or recede from one frame to the next
local STEP = 0.2    -- metres that the player walks until an inserted needle comes out
local ROOM = 0.15   -- metres that a hand needs below a touched place
local BEFORE, BESIDE = 0.1, 0.003 -- metres: a pen stops before the touched place until it is no farther than this beside it
local LANDING = 0.7 -- metres per second that the pen moves from there to the surface
local LONG = 1 / 30 -- seconds: longest step of a pen on its way to that point
local TAPPED = 0.1  -- seconds that an item stays at the touched place when the trigger was released on its way there
-- Metres for a blow with a hammer, which is first raised in front of the place: otherwise it could get caught on a trolley on its way,
-- and would be too slow when it is already near the patient. RAISED is the distance to the place, READY that to the raised position at
-- which the blow begins. The hammer aims BEHIND the surface and moves as if it were farther away by SWING, because the hand would slow
-- down before the surface.
local RAISED, READY, BEHIND, SWING = 0.28, 0.1, 0.03, 0.4
local RAISING = 0.5 -- seconds after which the hammer strikes anyway, because something may block its path
local WAIT = 0.5    -- seconds after which the pen touches the place anyway, because a patient may walk away from it
local RETURN = 0.5  -- seconds until a hand that has touched something is back
local GAP = 0.02    -- metres in front of the touched surface where this room is measured
-- Heights relative to the eyes, in metres: the hand's after it has pulled the player up (PULLED) or let them down (LET_DOWN). It
-- pulls them up by at least the distance between two rungs, NEXT.
local PULLED, LET_DOWN, NEXT = -1.1, -0.4, 0.3
local FEET, WAIST = 0.05, 0.75 -- metres above the floor or the rung that the player stands on
local ROUND = 180   -- degrees per second that players turn round after they have got over the edge to climb down
local OVER = 0.3    -- metres that the hand moves behind the player at the top of a ladder, which takes the player over the edge
local STANDS = 0.05 -- metres above the floor at which a player who takes a low rung stands upstairs, not on the ladder
local HIPS, WIDTH = 0.8, 0.15 -- metres from the eyes down to the hips, and half their width
local HIGHER = 0.3  -- metres above the climber's feet at which a floor is worth climbing over the edge
-- Metres that a climber may be beside the held rail or the middle of the held rung. Farther away, there may be no floor at the top, and
-- the player would get past the ladder into its opening.
local ASIDE, CENTRAL = 0.4, 0.05
-- Metres above, in front of and beside the eyes: the hand of a player who hangs on a zipline. Its sleeve would otherwise cover the view.
local HANGING, ARMS, SHOULDER = 0.2, 0.3, 0.25
local PRESSED = 0.15 -- metres that the hand presses a door's handle down

-- Classes that react to the trigger without `GrabbableRelayEvents`.
local USED = {
    Hestan.RaycastWeapon, Hestan.GrappleShot, Hestan.HandJet, Hestan.Flashlight, Hestan.LaserSword, Hestan.Zipline,
    Hestan.SteeringWheel, WaterGun,
}
-- Whether no hand holds anything but the bow and its arrow. The other hand has to draw the string.
local function can_draw()
    for _, hand in pairs(aim.hands) do
        local item = hand.HeldGrabbable
        if item and not item.object:GetComponent(Hestan.Bow) and not item.object:GetComponent(Hestan.Arrow) then return false end
    end
    return true
end
-- Whether the trigger does something with the item.
function handles.can_use(item)
    if not item then return false end
    if item.object:GetComponent(Hestan.Bow) then return can_draw() end
    local cuff = item.object:GetComponent(BpMonitorController)
    if cuff then return cuff.State ~= BpMonitorController.BpMonitorState.Idle end -- it can only be pumped on an arm
    local wired = item.object:GetComponent(Hestan.GrabbableRelayEvents)
    if wired and wired:HearsTrigger() or item.object:FindDeep("Contact") then return true end
    for _, kind in ipairs(USED) do
        if item.object:GetComponentInChildren(kind) then return true end
    end
    return false
end

-- Whether the item is a steering wheel. The triggers of both hands then drive the car, also if only one hand holds the wheel.
function handles.steers(item) return item ~= nil and item.object:GetComponent(Hestan.SteeringWheel) ~= nil end

local function yaw_of(direction) return math.deg(math.atan(direction.x, direction.z)) end

-- Returns the position of the nearest grab point for this hand. A door's handle has some on both sides of the door, and the hand would
-- otherwise also reach through the closed door.
local function near_grip(side, handle)
    local found, least_distance
    for _, point in ipairs(handle:GetComponent(Hestan.Grabbable).GrabPoints) do
        local distance = (point.position - aim.eye).length
        if point:GetComponent(Hestan.GrabPoint)[side .. "HandIsValid"] and distance < (least_distance or distance + 1) then
            found, least_distance = point.position, distance
        end
    end
    return found
end

-- Returns the object whose children are the rungs and rails of the ladder that a rung or rail belongs to, or nil.
local function ladder_of(thing)
    local ladder = thing:GetComponent(Hestan.Climbable) and thing.parent and thing.parent.parent
    return ladder and #ladder:GetComponentsInChildren(Hestan.Climbable) > 1 and ladder
end

function handles:reach(side, thing, place)
    local eye, stick = engine.Camera.main.object, thing:GetComponent(Hestan.JoystickControl)
    if stick then place = thing.position + engine.Vector3.Project(place - thing.position, thing.forward) end -- beside its axis, the hand would tip it
    if thing:GetComponentInParent(Hestan.DoorHelper) then place = near_grip(side, thing) or place end
    local is_at_hub = aim:is_inside_rim(thing, HUB)
    if is_at_hub then -- each hand takes its own side of the wheel
        local aside = engine.Vector3.ProjectOnPlane(eye.right, thing.forward).normalized * aim.RIM
        place = thing.position + aside * (side == "Right" and 1 or -1)
    end
    local reach = { thing = thing, left = LONGEST, at = place, place = eye:InverseTransformPoint(place), is_at_hub = is_at_hub }
    reach.distance, reach.pointed = reach.place.length, aim.place and eye:InverseTransformDirection(aim.ahead)
    reach.wrist = thing:GetComponent(Hestan.HingeHelper) and self:wrist_for(side, thing)
    if reach.wrist then reach.follow, reach.wrist.yaw = self.turn, yaw_of(place - eye.position)
    elseif thing:GetComponent(Hestan.Climbable) then reach.follow = self.climb
    elseif stick or thing:GetComponent(Hestan.Lever) then reach.follow = self.tip
    elseif thing:GetComponent(Hestan.SteeringWheel) then reach.follow = self.steer end
    local body = thing:GetComponentInParent(engine.Body)
    reach.part = ladder_of(thing) or body and (stick or reach.wrist or not body.isKinematic) and body.object
    if reach.part then aim.hands[side].handPhysics:IgnoreGameObjectCollisions(reach.part, true) end -- otherwise the hand would push it on its way, or be stopped by it
    self.reaching[side] = reach
    aim.hands[side].FreshGrip = false -- the hand takes no other item on the way
    aim:move_hand(side, reach.place)
end
-- Moves the held handle with the mouse pointer.
function handles:drag(reach)
    local ahead = aim.place and engine.Camera.main.object:InverseTransformDirection(aim.ahead)
    if ahead and reach.pointed then reach.place = reach.place + (ahead - reach.pointed) * reach.distance end
    reach.pointed = ahead
end
-- Moves the hand to a position in the view's coordinates, but keeps it near the held handle. It only slips off when the player walks
-- away, not when they drag a slider beyond its end.
local function pull(side, reach, place)
    local handle, longest = engine.Camera.main.object:InverseTransformPoint(reach.thing.position), HOLD * reach.slip
    local offset, is_near = place - handle, handle.length < ARM
    if longest > 0 and offset.length > longest and is_near then place = handle + offset.normalized * longest end
    reach.grip.BreakDistance = (is_near and SLACK or 1) * reach.slip
    aim:move_hand(side, place)
end
-- Returns the transform that the hand follows, and its pose at a dial. Of the dial's grab points, the hand uses the one that faces
-- the view best.
function handles:wrist_for(side, thing)
    local wrist, ahead, least_angle = { object = aim.hands[side].handPhysics.AttachTo, turned = 0 }, engine.Camera.main.object.forward, 180
    for _, grip in ipairs(thing:GetComponentsInChildren(Hestan.GrabPoint)) do
        local angle = engine.Vector3.Angle(grip.object.forward, ahead)
        if grip[side .. "HandIsValid"] and angle < least_angle then
            least_angle, wrist.rotation, wrist.arm = angle, grip.object.rotation, grip.object.position - thing.position
        end
    end
    if not wrist.arm then return end
    return wrist
end
-- Turns a dial with the view, by a larger angle than the head. The hand stays on the dial.
function handles:turn(_, reach)
    local yaw, wrist = yaw_of(engine.Camera.main.object:TransformDirection(reach.place)), reach.wrist
    wrist.turned, wrist.yaw = wrist.turned + WRIST * ((yaw - wrist.yaw + 180) % 360 - 180), yaw
    local turn = engine.Quaternion.AngleAxis(wrist.turned, reach.thing.up)
    wrist.object.position, wrist.object.rotation = reach.thing.position + turn * wrist.arm, turn * wrist.rotation
end
-- Whether there is a higher floor below the hips of a player with these eyes. Behind the lower rungs of a ladder, there is none.
local function is_above_floor(eyes)
    local feet, hips = engine.FindComponent(Hestan.HestanPlayerController).object.position.y + HIGHER, eyes - engine.Vector3(0, HIPS, 0)
    local hits = engine.Space.RayAll(hips, engine.Vector3(0, -1, 0), math.max(hips.y - feet, 0), SOLID, engine.Triggers.Ignore)
    for _, hit in ipairs(hits) do
        if hit.normal.y > 0.5 and not hit.collider.object:GetComponent(Hestan.Climbable) then return true end
    end
    return false
end
-- Turns the player to face the ladder, also if they let go meanwhile. `round` is the remaining angle in degrees.
function handles:turn_round(seconds)
    local angle, turning = math.max(-ROUND * seconds, math.min(self.round, ROUND * seconds)), engine.FindComponent(Hestan.PlayerRotation)
    turning.OnBeforeRotate:raise() -- hands and held items turn with the player
    turning.object:Rotate(engine.Vector3(0, angle, 0))
    turning.OnAfterRotate:raise()
    self.round = self.round ~= angle and self.round - angle or nil
end
-- Pulls the player up a ladder, then over the edge at its top, or lets them hang on a zipline. The player can look in any direction
-- meanwhile.
function handles:climb(side, reach, seconds)
    local eye, controller = engine.Camera.main.object, engine.FindComponent(Hestan.PlayerClimbing)[side .. "ControllerTransform"]
    if not reach.arm then
        reach.arm = controller.position - eye.position -- the floor may have stopped the hand above the hold
        local player = engine.FindComponent(Hestan.HestanPlayerController)
        local rise, stands = reach.at.y - player.object.position.y, player.DistanceFromGround < STANDS
        -- A hold below the feet lets the player down. On the way down, holds up to the waist do so, too.
        if rise < FEET then self.descends = true elseif rise > WAIST or stands then self.descends = false end
        local height = self.descends and LET_DOWN or math.min(PULLED, reach.arm.y - NEXT)
        reach.up = engine.Vector3(reach.arm.x, height, reach.arm.z)
        -- Rungs and rails point over the edge with their z axis. The player stays beside a rail.
        local ahead, level = reach.thing.forward, engine.Vector3(reach.arm.x, 0, reach.arm.z)
        local distance = engine.Vector3.Dot(level, ahead)
        local is_rung = reach.thing.name == "rung"
        local beside, most = is_rung and reach.thing.position - eye.position or level, is_rung and CENTRAL or ASIDE
        local aside = engine.Vector3.ProjectOnPlane(engine.Vector3(beside.x, 0, beside.z), ahead)
        if aside.length > most then reach.up = reach.up - aside.normalized * (aside.length - most) end
        -- Players who climb down from a floor may already stand on the ladder's front side, beside the opening.
        local leaves_floor = self.descends and stands
        reach.over = reach.up - ahead * (distance + ((distance < 0 or leaves_floor) and -OVER or OVER))
        if leaves_floor then
            reach.up = engine.Vector3(reach.over.x, reach.arm.y, reach.over.z) -- first over the edge
            reach.round = (yaw_of(ahead) - yaw_of(eye.forward) + 180) % 360 - 180
        elseif self.descends or not is_above_floor(reach.at - reach.over) then
            reach.over = reach.up
        end
        if reach.thing:GetComponent(Hestan.Zipline) then
            local front = level.normalized
            local right = engine.Vector3(front.z, 0, -front.x)
            reach.up = front * ARMS + right * (side == "Right" and SHOULDER or -SHOULDER) + engine.Vector3(0, HANGING, 0)
            reach.over = reach.up
            local way = reach.arm - reach.over
            way = engine.Vector3(way.x, 0, way.z)
            local hit = engine.Space.SphereCast(eye.position - engine.Vector3(0, HIPS, 0), WIDTH, way.normalized, way.length, SOLID, engine.Triggers.Ignore)
            if hit and hit.collider then -- first sideways past the post
                reach.up = engine.Vector3.Project(level, ahead) + engine.Vector3(0, reach.arm.y, 0)
            end
        end
    end
    if (reach.arm - reach.up).length < 0.01 then
        reach.up = reach.over
        self.round, reach.round = reach.round or self.round, nil
    end
    reach.arm = engine.Vector3.MoveTowards(reach.arm, reach.up, PULL * seconds)
    aim:move_hand(side, eye:InverseTransformDirection(reach.arm))
    -- This takes effect in the next frame. Until then, a turn of the view would move the hand, and with it the player.
    controller.position = eye.position + reach.arm
end
-- Tips a lever or joystick when the player looks up or down: the hand on it keeps its height.
function handles:tip(side, reach)
    local eye, ahead = engine.Camera.main.object, reach.place.normalized
    local fall = -eye:TransformDirection(ahead).y
    -- A player who looks above the horizon pushes the lever to its end.
    local distance = fall > 0 and math.min((eye.position.y - reach.at.y) / fall, ARM) or ARM
    pull(side, reach, ahead * distance)
end
-- Turns a steering wheel with the view, to the same side, wherever the hand holds the rim. The mouse drags the rim around, or sideways
-- if the player took the wheel at its hub.
function handles:steer(side, reach)
    local eye, axis = engine.Camera.main.object, reach.thing.forward
    local yaw, centre = yaw_of(eye.forward), reach.thing.position - eye.position
    reach.yaw, reach.arm, reach.dragged = reach.yaw or yaw, reach.arm or reach.at - eye.position, reach.dragged or reach.place
    local spoke, drag = reach.arm - centre, eye:TransformDirection(reach.place - reach.dragged)
    local clockwise = reach.is_at_hub and eye.right or engine.Vector3.Cross(spoke, axis).normalized
    local turn = STEER * ((yaw - reach.yaw + 180) % 360 - 180) + math.deg(engine.Vector3.Dot(drag, clockwise) / aim.RIM)
    reach.arm = centre + engine.Quaternion.AngleAxis(-turn, axis) * spoke
    reach.yaw, reach.dragged = yaw, reach.place
    pull(side, reach, eye:InverseTransformDirection(reach.arm))
end
function handles:let_go(side)
    local reach = self.reaching[side]
    aim:move_hand(side)
    if reach.wrist then
        reach.wrist.object.localPosition, reach.wrist.object.localEulerAngles = engine.Vector3(0, 0, 0), engine.Vector3(0, 0, 0)
    end
    if reach.part and engine.IsAlive(reach.part) then aim.hands[side].handPhysics:IgnoreGameObjectCollisions(reach.part, false) end
    if reach.slip and engine.IsAlive(reach.grip) then reach.grip.BreakDistance = reach.slip end
    self.reaching[side] = nil
    if not reach.contact then return end
    app.timers:after(RETURN, function()
        if self.reaching[side] then return end
        for other, item in pairs(self.passed[side]) do self:pass(side, item, other, false) end
    end)
end

function handles:take(side, hand, seconds)
    local reach = self.reaching[side]
    if reach.grip then
        if reach.distance then self:drag(reach) end
        if reach.follow then return reach.follow(self, side, reach, seconds) end
        return pull(side, reach, reach.place)
    end
    reach.left = reach.left - seconds
    aim:move_hand(side, engine.Camera.main.object:InverseTransformPoint(reach.at)) -- the player may already turn or drag
    if reach.wrist then reach.wrist.object.position, reach.wrist.object.rotation = reach.thing.position + reach.wrist.arm, reach.wrist.rotation end
    local goal = hand.handPhysics.AttachTo
    local distance = (hand.object.position - goal.position).length
    local is_there = distance < THERE and engine.Vector3.Angle(hand.object.forward, goal.forward) < STRAIGHT or
        distance < RUNG and reach.follow == self.climb
    if reach.left > 0 and not is_there then return end
    reach.grip = reach.thing:GetComponent(Hestan.Grabbable)
    local other = self.reaching[side == "Left" and "Right" or "Left"]
    reach.slip = other and other.grip == reach.grip and other.slip or reach.grip.BreakDistance
    hand:GrabGrabbable(reach.grip)
    if reach.thing:GetComponentInParent(Hestan.DoorHelper) then
        reach.place = reach.place - engine.Camera.main.object:InverseTransformDirection(engine.Vector3(0, PRESSED, 0))
        aim:move_hand(side, reach.place)
    end
end

-- Lets a hand and the item in it, or only the hand if `item` is false, pass through another object, or collide with it again.
function handles:pass(side, item, other, is_passing)
    if is_passing then self.passed[side][other] = item else self.passed[side][other] = nil end
    local hand = aim.hands[side].handPhysics.object
    local collides = item and engine.IsAlive(item) and not item:GetComponent("RopePoint") -- the stethoscope always passes through items
    for _, thing in ipairs({ hand, collides and item or nil }) do
        if engine.IsAlive(other) then GameUtility.IgnoreCollision(thing, other, is_passing) end
    end
end
-- Returns the place under the dot that the item touches, and updates the surface normal there, `reach.face`. With each
-- breath, a limb may sway away from the dot. Until the player moves the dot, the item stays at the limb.
local function touched_place(reach)
    if reach.is_tapped then return reach.touched end
    local range = (aim.spot - aim.eye).length
    local has_moved = not reach.spot or engine.Vector3.Cross(reach.spot - aim.eye, aim.ahead).length > SAME
    if has_moved or range < reach.range - SWAY then
        reach.spot, reach.face, reach.range = aim.spot, aim.face, range
    elseif range < reach.range + SWAY then
        reach.range = range
    end
    reach.touched = aim.eye + aim.ahead * reach.range
    return reach.touched
end
-- Instruments that work by touch have a child `Contact`, for example at a pen's tip. Its z axis points into the touched surface.
-- While the trigger is held, the hand moves and turns so that the contact is at the place under the dot.
function handles:touch(side, hand)
    local item = hand.HeldGrabbable
    local contact = item and item.object:FindDeep("Contact")
    if not contact then return end
    local needle = item.object:GetComponent(PunctureController)
    -- With an item on the needle, such as an apple, the hand doesn't reach out, because the item would push the patient.
    if needle and needle.IsPunctured and not item.attachToGrabbable then return end
    local palm = hand.handPhysics.object
    local reach = { thing = item.object, grip = item, control = "Trigger", follow = self.press, wrist = { object = hand.handPhysics.AttachTo } }
    reach.stay_left = TAPPED
    reach.contact, reach.place, reach.rotation = palm:InverseTransformPoint(contact.position), contact.position, palm.rotation
    local upright = engine.Quaternion.LookRotation(contact.forward, palm.forward + palm.up * 0.1) -- the forearm comes from below
    reach.turn = engine.Quaternion.Inverse(upright) * palm.rotation
    local is_pen = item.object:GetComponent(Hestan.Marker) or item.object:GetComponentInChildren("TipPainter")
    if is_pen then reach.pen, reach.wait_left = contact, WAIT end
    if item.object:GetComponent(HitCollisionReaction) then reach.hammer, reach.raise_left = contact, RAISING end
    for _, other in ipairs(engine.FindComponents(PropItem)) do -- otherwise the hand would sweep items off a trolley on its way
        local can_move = other.object:GetComponentInParent(engine.Body) -- unlike the ice around a patient, which the hammer is to break
        if can_move and other.object ~= item.object then self:pass(side, item.object, other.object, true) end
    end
    -- Only the item touches patients: the hand is as fast as a punch, and would knock them over with a limb that is in its way.
    for _, body in ipairs(reach.hammer and {} or engine.FindComponents(PatientRagdoll)) do self:pass(side, false, body.object, true) end
    touched_place(reach) -- now, because a tap can end before the next frame
    self.reaching[side] = reach
end
-- Whether a hand follows the dot with a pen or another instrument that works by touch.
function handles:is_touching()
    local left, right = self.reaching.Left, self.reaching.Right
    return left and left.contact ~= nil or right and right.contact ~= nil or false
end
-- Whether the hand still has to touch the place under the dot. A short tap on the trigger ends before the hand arrives there.
local function is_on_its_way(reach) return reach.contact and reach.face and reach.stay_left > 0 end
-- Whether the hand is about to hit the place under the dot with a hammer.
local function strikes(reach) return reach.hammer ~= nil and reach.stay_left > 0 end
-- Returns where the hammer has to be now for a blow on `place`, and whether it is still being raised.
local function swing(reach, place, seconds)
    local ahead = (aim.ahead - reach.face).normalized
    local raised = place - ahead * RAISED
    reach.raise_left = (reach.hammer.position - raised).length > READY and reach.raise_left - seconds or 0
    if reach.raise_left > 0 then return raised, true end
    return place + ahead * BEHIND, false
end
-- Whether furniture leaves no room for a hand below the touched place. Ignored at patients, whose limbs leave enough.
local function is_low(reach)
    if aim.on.limb or reach.face.y > 0.5 then return false end
    local start, down = reach.spot + reach.face * GAP, engine.Vector3(0, -1, 0)
    for _, hit in ipairs(engine.Space.RayAll(start, down, ROOM, SOLID, engine.Triggers.Ignore)) do
        if #aim:owners_of(hit.collider) == 0 and not aim:is_own(hit.collider) then return true end
    end
    return false
end
-- Whether a pen is right before the place that it is to touch, and points there. From the side, it would already draw on its way.
local function is_before(reach, place, seconds)
    reach.wait_left = reach.wait_left - seconds
    local ahead, offset = reach.pen.forward, place - reach.pen.position
    return reach.wait_left < 0 or engine.Vector3.Cross(offset, ahead).length < BESIDE and engine.Vector3.Dot(offset, ahead) > 0
end
function handles:press(side, reach, seconds)
    if self.passed[side][aim.on.thing] then self:pass(side, reach.thing, aim.on.thing, false) end -- this item is to be touched
    local wrist = reach.wrist.object
    local rotation = wrist.parent.rotation
    local place = wrist.parent.position + rotation * reach.contact
    local touched, is_raised = touched_place(reach), false
    if reach.face then -- halfway between the line of sight and the surface normal, as one holds a pen
        local eye = engine.Camera.main.object
        local up = is_low(reach) and eye.right * (side == "Right" and -1 or 1) - eye.up * 0.4 or eye.up -- a low hand comes from the side
        place, rotation = touched, engine.Quaternion.LookRotation(aim.ahead - reach.face, up) * reach.turn
        if strikes(reach) then place, is_raised = swing(reach, place, seconds) end
    end
    local is_there = reach.grip.attachToGrabbable or not reach.pen and not is_raised and (place - reach.place).length < THERE
    if is_there then reach.stay_left = reach.stay_left - seconds end
    if reach.grip.attachToGrabbable then -- an inserted needle stays in its place, otherwise it would drag the patient off the stool
        local palm, eye = aim.hands[side].handPhysics.object, engine.Camera.main.object.position
        if not reach.depth then
            -- Keeps the pose in which the needle went in. With the current pose, the needle would slowly come out.
            local pin = reach.grip.object:GetComponent(FixJoint)
            local place = pin and pin.springController and pin.springController.position or palm.position
            reach.place, reach.rotation = place + palm.rotation * reach.contact, palm.rotation
            reach.depth = (reach.place - eye).length
        end
        if (reach.place - eye).length > reach.depth + STEP then return self:let_go(side) end -- walking away takes the needle out
    else -- slows down near the target, because a hand can push a patient off the stool
        reach.depth = nil
        if reach.pen and reach.face then
            if is_before(reach, place, seconds) then reach.pen, reach.lands = nil, true
            else place = place + (reach.face - aim.ahead).normalized * BEFORE end
            seconds = math.min(seconds, LONG) -- in long frames, the pen would swing past the place
        end
        local distance, angle = (place - reach.place).length, engine.Quaternion.Angle(reach.rotation, rotation)
        reach.lands = reach.lands and distance > 0
        local pace = reach.lands and LANDING or PULL + HASTE * (distance + (strikes(reach) and SWING or 0))
        reach.place = engine.Vector3.MoveTowards(reach.place, place, pace * seconds)
        reach.rotation = engine.Quaternion.RotateTowards(reach.rotation, rotation, (TURN + HASTE * angle) * seconds)
    end
    wrist.position, wrist.rotation = reach.place - reach.rotation * reach.contact, reach.rotation
end

function handles:update(seconds)
    if not aim.mark then -- the headset is on
        self.round = nil
        for _, side in ipairs(aim.sides) do
            if self.reaching[side] then self:let_go(side) end
        end
        return
    end
    if self.round then self:turn_round(seconds) end
    local input = Hestan.InputBridge.Instance
    for _, side in ipairs(aim.sides) do
        local hand, reach = aim.hands[side], self.reaching[side]
        if reach then
            local held = hand.HeldGrabbable
            if held then aim.last_away[held] = engine.Time.time end
            local has_another = held and held.object ~= reach.thing -- the handle was a snap zone, which has handed over its item
            local is_released = input[side .. (reach.control or "Grip")] < 0.5
            reach.is_tapped = is_released and is_on_its_way(reach)
            local is_over = is_released and not reach.is_tapped or not engine.IsAlive(reach.thing) or (reach.grip and not held)
            if is_over or has_another then self:let_go(side) else self:take(side, hand, seconds) end
        elseif hand and input[side .. "TriggerDown"] then
            self:touch(side, hand)
        elseif hand and aim.on.handle and input[side .. "GripDown"] and not hand.HoldingItem and not hand.RemoteGrabbingItem then
            self:reach(side, aim.on.handle, aim.on.at)
        elseif hand and hand.HeldGrabbable and hand.HeldGrabbable.object:GetComponent(Hestan.Climbable) then
            -- The dot was beside the ladder's rung, but the hand touched and took it.
            self:reach(side, hand.HeldGrabbable.object, hand.object.position)
            self.reaching[side].grip = hand.HeldGrabbable
        end
    end
end

return handles
