-- A patient follows when they are led by a hand, an arm or the body. They lose their balance when they are pulled down or by a
-- leg. A patient with a seat gets up to follow, and sits down again when left alone, also after a fall. While `is_waiting` is true, for
-- example for food, the patient only walks when led.
local dot = require "gameplay.screen.dot"
local paths = require "gameplay.paths"
local SOLID = require("gameplay.layers").SOLID
local follower = {}
follower.__index = follower

local ARM, NEAR = 0.6, 0.45      -- metres to the leading hand at which the patient starts to walk, and stops
local UP = 0.8                   -- metres to the leading hand at which a seated patient gets up
local BODY = 0.3                 -- metres that the patient comes closer when led by the body instead of an outstretched arm
local BEHIND, ASIDE = 120, 80     -- degrees between view and path at which a pushed patient starts to step backwards, and turns around
local TRAIL = 0.8                -- minimum metres between the player and the point that the patient follows, without a headset
local PACE, START, TURN = 0.95, 4, 150 -- walking speed, acceleration and turning speed, in metres, degrees and seconds
local HASTE = 0.4                -- maximum increase of the pace, as a fraction, when the hand is far ahead: players walk at 1.25 m/s
local CLOSEST = 0.55             -- metres that the patient keeps from the player's eyes, and from other patients
local STUCK = 0.2                -- metres between the body and its animated pose when something blocks the patient
local BENT, STUMBLES = 0.75, 0.4 -- metres: minimum height of the head; seconds below it until the patient falls
local STRIDE = 0.6               -- metres that a leg can be pulled until the patient falls
local ALONE = 3                  -- seconds until a patient who is left alone returns to the seat
local GIVES_UP, RESTS = 2, 4     -- seconds until a blocked patient gives up; additional seconds until they try again
local DESCENT = 2                -- metres per second that a patient climbs down from furniture
local KNEE = 0.4                 -- metres above the feet from which the ground is searched, because a couch is uneven
local FLOOR = 2                  -- metres of height between a hand and the part it holds at which the player is on another floor
local PATIENCE = 1               -- seconds that a patient waits for a person in their way before they try another path
local Posture = engine.RagdollController.Posture
local all = {} -- the followers of all patients

-- With a `seat`, the patient sits down on it, and later returns to it and to their current rotation. `known_paths` is the field
-- `paths` of a previous patient in this room; with it, the room's furniture isn't searched again.
function follower.of(patient, seat, known_paths)
    local figure = patient:Find("b_00001_1")
    local self = setmetatable({
        figure = figure, animator = figure:GetComponent("engine.Animator"), limbs = figure:GetComponent("RagdollMuscleHelper"),
        body = patient:GetComponentInChildren("PatientRagdoll"), is_walking = false, bent = 0, speed = 0, alone = 0, stuck = 0,
        paths = known_paths or paths.new(),
    }, follower)
    if seat then
        self.seat, self.seat_rotation = seat, figure.rotation
        self.body:Sit(seat)
    end
    for i = #all, 1, -1 do
        if not engine.IsAlive(all[i].figure) then table.remove(all, i) end
    end
    all[#all + 1] = self
    return self
end

local function horizontal(vector) return engine.Vector3(vector.x, 0, vector.z) end

-- Returns the offset to the nearest person: the player, or another patient.
function follower:nearest_person()
    local here = self.figure.position
    local nearest = horizontal(engine.Camera.main.object.position - here)
    for _, other in ipairs(all) do
        if other ~= self and engine.IsAlive(other.figure) then
            local offset = horizontal(other.figure.position - here)
            if offset.length < nearest.length then nearest = offset end
        end
    end
    return nearest
end

-- False for an item that is attached to the patient, such as a needle or clothes: a hand that holds it doesn't lead the patient.
local function can_lead(item) return not (item and item.attachToGrabbable) end

-- Returns the position of the player's hand that holds one of these parts, and the part.
function follower:held(...)
    for _, limb in ipairs(self.limbs.rigidGrabs) do
        local hand = limb.onGrab and limb.heldGrabber
        if hand and can_lead(hand.HeldGrabbable) then
            for _, part in ipairs({...}) do
                if limb.object.name:find(part) then return hand.object.position, limb.object end
            end
        end
    end
end

-- Returns the point to which the patient is led, and how many metres closer they come than when led by an arm. With a headset, the
-- point is the player's hand. Without one, that hand swings as the player looks around, so the point trails behind the player
-- instead, at a distance that shrinks as they walk.
function follower:lead()
    local hand, part = self:held("Hand", "Forearm", "UpperArm")
    local nearer = hand and 0 or BODY
    if not hand then hand, part = self:held("Spine", "Pelvis", "Head") end
    if not hand or not dot.is_used then
        self.trail = nil
        return hand, nearer
    end
    local eyes = horizontal(engine.Camera.main.object.position)
    local trail = self.trail or { place = horizontal(part.position), eyes = eyes }
    local offset = trail.place - eyes
    trail.length = trail.length or offset.length
    if self.body.posture ~= Posture.Sitting then trail.length = math.max(TRAIL, trail.length - (eyes - trail.eyes).length) end
    if offset.length > trail.length then trail.place = eyes + offset.normalized * trail.length end
    self.trail, trail.eyes = trail, eyes
    return trail.place, nearer
end

-- Returns whether the patient has walked.
function follower:update(seconds)
    if not self.body.isInitialised then return false end -- the patient was created in this frame
    self.paths:look_around(self.figure.position)
    self:release_hands_on_other_floors()
    self:keep_balance(seconds)
    self:climb_down(seconds)
    if self:step_away(seconds) then return true end
    if engine.IsAlive(self.seat) and self:is_busy_with_seat(seconds) then return false end
    if self.goal and self:is_held() then self.goal = nil end
    if self.goal and not self.is_waiting and self.body.posture == Posture.Standing then
        if self:walk_to(self.goal, self.goal_rotation, seconds) then self.goal = nil end
        return self.is_walking
    end
    local hand, nearer = self:lead()
    local distance = hand and horizontal(hand - self.figure.position).length + nearer or 0
    local offset = distance > (self.is_walking and NEAR or ARM) and self:offset_to(hand)
    if offset and self:is_at_person(offset, 90) then offset = nil end
    return self:go(offset, offset, seconds, 1 + math.max(0, math.min(HASTE, distance - ARM)), nearer > 0)
end

-- A player can teleport to another floor while holding the patient, who can't follow there. The glove would stay with the patient.
function follower:release_hands_on_other_floors()
    for _, limb in ipairs(self.limbs.rigidGrabs) do
        local hand = limb.onGrab and limb.heldGrabber
        if hand and math.abs(hand.object.position.y - limb.object.position.y) > FLOOR then hand:TryRelease() end
    end
end

-- Whether a person is in the patient's way, for example the player when the leading hand is beside or behind them. `angle` is the
-- maximum angle between the directions of the person and of `offset`, in degrees.
function follower:is_at_person(offset, angle)
    local there = self:nearest_person()
    return there.length < CLOSEST and engine.Vector3.Angle(there, offset) < angle
end

-- Returns the offset to the next point on the path around the furniture, or nil.
function follower:offset_to(goal, into_furniture)
    local here = horizontal(self.figure.position)
    self.paths:avoid(into_furniture and not self.walks_past and here + self:nearest_person())
    local next = self.paths:next(here, horizontal(goal), into_furniture)
    return next and next - here
end

-- Whether the patient can stand on the collider. Items and other people don't count, because they may move away.
local function carries(collider)
    local body = collider.body
    return not body or body.isKinematic and not collider.object:GetComponentInParent("PatientRagdoll")
end

-- A patient who has got up on furniture, such as a couch, climbs down at its edge.
function follower:climb_down(seconds)
    local place, down = self.figure.position, engine.Vector3(0, -1, 0)
    if place.y < 0.001 or self.body.posture ~= Posture.Standing then return end
    local height = place.y -- above the furniture or the floor below the patient
    for _, hit in ipairs(engine.Space.RayAll(place - down * KNEE, down, place.y + KNEE, SOLID, engine.Triggers.Ignore)) do
        if carries(hit.collider) then height = math.min(height, place.y - hit.point.y) end
    end
    self.figure.position = place + down * math.max(0, math.min(height, DESCENT * seconds))
end

-- A patient who has got up right in front of a person steps away from them. Returns whether the patient has walked.
function follower:step_away(seconds)
    if self.body.posture == Posture.Fallen then self.step_time = GIVES_UP end
    if not self.step_time or self.body.posture ~= Posture.Standing then return false end
    local there = self:nearest_person()
    self.step_time = there.length < CLOSEST and self.step_time > 0 and not self:is_held() and self.step_time - seconds or nil
    return self:go(there * -1, self.step_time ~= nil, seconds, 1, true)
end

-- A patient who is pushed or pulled by the body, not by an arm, may step backwards. Otherwise they turn to where they walk.
function follower:go(offset, wants_to_walk, seconds, haste, may_step_back)
    local is_walking = wants_to_walk and self.body.posture == Posture.Standing or false
    if is_walking ~= self.is_walking then self.animator:SetBool("walks", is_walking) end
    self.is_walking, self.speed = is_walking, is_walking and math.min(PACE * (haste or 1), self.speed + START * seconds) or 0
    local angle = is_walking and may_step_back and engine.Vector3.Angle(self.figure.forward, offset) or 0
    self.steps_back = angle > (self.steps_back and ASIDE or BEHIND)
    if not is_walking then return false end
    local ahead_or_back = self.steps_back and -1 or 1
    self.animator:SetFloat("pace", ahead_or_back * (haste or 1))
    local view = engine.Quaternion.LookRotation(offset * ahead_or_back)
    self.figure.rotation = engine.Quaternion.RotateTowards(self.figure.rotation, view, TURN * seconds)
    local hips = self.body:Find("Bip001 Pelvis")
    local ahead = horizontal(hips.animatedPosition - hips.transform.position)
    if ahead.length > STUCK and ahead.x * offset.x + ahead.z * offset.z > 0 then return false end
    self.figure.position = self.figure.position + offset.normalized * math.min(offset.length, self.speed * seconds)
    return true
end

-- --- the seat

-- Returns whether the patient sits, or is on the way to or from the seat.
function follower:is_busy_with_seat(seconds)
    if not self.body.isBalanced then return false end
    if self.body.posture == Posture.Standing then
        self.alone = (self:is_held() or self.is_waiting) and 0 or self.alone + seconds
        return self.alone > ALONE and self:return_to_seat(seconds)
    end
    self.alone = 0
    if self.body.posture == Posture.Sitting then
        local hand, nearer = self:lead()
        if hand and horizontal(hand - self.figure.position).length + nearer > UP then self.body:StandUp() end
    end
    return true
end

function follower:is_held()
    for _, limb in ipairs(self.limbs.rigidGrabs) do
        if limb.onGrab then return true end
    end
    return false
end

function follower:return_to_seat(seconds)
    local goal = horizontal(self.seat.position) + self.seat_rotation * engine.Vector3(0, 0, self.body.legRoom)
    if self:walk_to(goal, self.seat_rotation, seconds) then self.body:Sit(self.seat) end
    return true
end

-- Makes a patient without a seat walk to a place, unless somebody holds them.
function follower:go_to(place, rotation) self.goal, self.goal_rotation = place, rotation end

-- Returns whether the patient has arrived.
function follower:walk_to(goal, rotation, seconds)
    local offset = self:offset_to(goal, true) or goal - horizontal(self.figure.position)
    if offset.length > 0.02 then
        local waits = self:is_at_person(offset, 45) -- until the person steps aside
        self.waited = waits and (self.waited or 0) + seconds or 0
        -- The path around the person may be blocked by them, too, while there is room to walk closely past them.
        if self.waited > PATIENCE then self.walks_past, self.waited = not self.walks_past, 0 end
        self.stuck = (self:go(offset, not waits, seconds) or waits) and 0 or self.stuck + seconds
        if self.stuck > GIVES_UP then
            self.stuck, self.alone = 0, -RESTS
            self:go(offset, false, seconds)
            if self.was_stuck then self.body:Fall() end -- to get out from between the furniture
            self.was_stuck = not self.was_stuck
        end
        return false
    end
    self:go(offset, false, seconds)
    self.figure.rotation = engine.Quaternion.RotateTowards(self.figure.rotation, rotation, TURN * seconds)
    if engine.Quaternion.Angle(self.figure.rotation, rotation) > 1 then return false end
    self.was_stuck = false
    return true
end

function follower:keep_balance(seconds)
    local hand, leg = self:held("Foot", "Calf", "Thigh")
    self.body.risesByItself = not leg
    if self.body.posture == Posture.Fallen then return end
    local height = self.body:Find("Bip001 Head").transform.position.y - self.figure.position.y
    self.bent = self.body.isBalanced and height < BENT and self.bent + seconds or 0
    -- Without a headset, the hand holds the leg from a distance, so only the hand's movement since the grip counts.
    local offset = leg and hand - self.body:Find(leg.name).animatedPosition
    self.reach = offset and (self.reach or dot.is_used and offset or engine.Vector3(0, 0, 0))
    local is_tripped = offset and (offset - self.reach).length > STRIDE
    if is_tripped or self.bent > STUMBLES then self.body:Fall() end
end

return follower
