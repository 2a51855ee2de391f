-- A patient follows when they are led by a hand, an arm or the body. They lose their balance when they are pulled down or by a
-- leg. A patient with a seat gets up to follow, and sits down again when left alone, also after a fall.
local aim = require "gameplay.aim"
local ways = require "gameplay.ways"
local company = {}
company.__index = company

local ARM, NEAR = 0.6, 0.45      -- metres to the leading hand at which the patient starts to walk, and stops
local UP = 0.8                   -- metres at which a seated patient gets up; with a nearer hand they stay seated
local BODY = 0.3                 -- subtracted from these distances when the body is held, and not an arm that reaches out
local ROPE = 0.8                 -- metres: minimum length of the rope by which a player without a headset leads
local PACE, START, TURN = 0.95, 4, 150 -- metres per second, metres per second squared, and degrees per second
local HASTE = 0.4                -- maximum increase of the pace, as a fraction, when the hand is far ahead: players walk at 1.25 m/s
local ROOM = 0.55                -- metres that the patient keeps from the player's eyes
local STUCK = 0.2                -- metres that the body is behind its animation when something is in the way
local BENT, STUMBLES = 0.75, 0.4 -- metres above the floor below which the head is too low; seconds until the patient then falls
local STRIDE = 0.6               -- metres that a leg can be pulled until the patient falls
local ALONE = 3                  -- seconds until a patient who is left alone returns to the seat
local GIVES_UP, RESTS = 2, 4     -- seconds until a blocked patient gives up; additional seconds until they try again
local Posture = engine.RagdollController.Posture

-- With a `seat`, the patient sits on it and returns to their present rotation. `known_ways` are those of a previous patient in
-- this room.
function company.of(patient, seat, known_ways)
    local figure = patient:Find("b_00001_1")
    local self = setmetatable({
        figure = figure, moves = figure:GetComponent("engine.Animator"), limbs = figure:GetComponent("RagdollMuscleHelper"),
        body = patient:GetComponentInChildren("PatientRagdoll"), walks = false, bent = 0, speed = 0,
        ways = known_ways or ways.new(),
    }, company)
    if seat then
        self.seat, self.home, self.alone, self.stuck = seat, figure.rotation, 0, 0
        self.body:Sit(seat)
    end
    return self
end

local function horizontal(vector) return engine.Vector3(vector.x, 0, vector.z) end

-- Whether a hand with this item leads the patient. Attached items, such as needles and what the patient wears, don't.
local function leads(item) return not (item and item.attachToGrabbable) end

-- Returns the position of the player's hand that holds one of these parts, and the part.
function company:held(...)
    for _, limb in ipairs(self.limbs.rigidGrabs) do
        local hand = limb.onGrab and limb.heldGrabber
        if hand and leads(hand.HeldGrabbable) then
            for _, part in ipairs({...}) do
                if limb.object.name:find(part) then return hand.object.position, limb.object end
            end
        end
    end
end

-- Returns the point to which the patient is led, and how many metres nearer they come than when led by the hand. Without a
-- headset the player's hand hangs in the view, far from the patient's, and swings as the player looks around. There the player
-- leads as if by a rope, which gets shorter as they walk.
function company:lead()
    local hand, part = self:held("Hand", "Forearm", "UpperArm")
    local nearer = hand and 0 or BODY
    if not hand then hand, part = self:held("Spine", "Pelvis", "Head") end
    if not hand or not aim.mark then
        self.rope = nil
        return hand, nearer
    end
    local eyes = horizontal(engine.Camera.main.object.position)
    local rope = self.rope or { place = horizontal(part.position), eyes = eyes }
    local offset = rope.place - eyes
    rope.length = rope.length or offset.length
    if self.body.posture ~= Posture.Sitting then rope.length = math.max(ROPE, rope.length - (eyes - rope.eyes).length) end
    if offset.length > rope.length then rope.place = eyes + offset.normalized * rope.length end
    self.rope, rope.eyes = rope, eyes
    return rope.place, nearer
end

-- Returns whether the patient has walked.
function company:update(seconds)
    if not self.body.isInitialised then return false end -- the patient was created in this frame
    self.ways:look_around(self.figure.position)
    self:keep_balance(seconds)
    if self.seat and self:is_busy_with_seat(seconds) then return false end
    local hand, nearer = self:lead()
    local distance = hand and horizontal(hand - self.figure.position).length + nearer or 0
    local offset = distance > (self.walks and NEAR or ARM) and self:offset_to(hand)
    if offset and self:is_at_player(offset) then offset = nil end
    return self:go(offset, offset, seconds, 1 + math.max(0, math.min(HASTE, distance - ARM)))
end

-- Whether the player is in the way; the leading hand may be beside or behind them.
function company:is_at_player(offset)
    local there = horizontal(engine.Camera.main.object.position - self.figure.position)
    return there.length < ROOM and there.x * offset.x + there.z * offset.z > 0
end

-- Returns the offset to the next point on the path around the furniture, or nil.
function company:offset_to(goal, close)
    local here = horizontal(self.figure.position)
    local next = self.ways:next(here, horizontal(goal), close)
    return next and next - here
end

function company:go(offset, wants_to_walk, seconds, haste)
    local walks = wants_to_walk and self.body.posture == Posture.Standing or false
    if walks ~= self.walks then self.moves:SetBool("walks", walks) end
    self.walks, self.speed = walks, walks and math.min(PACE * (haste or 1), self.speed + START * seconds) or 0
    if not walks then return false end
    self.moves:SetFloat("pace", haste or 1)
    self.figure.rotation = engine.Quaternion.RotateTowards(self.figure.rotation, engine.Quaternion.LookRotation(offset), TURN * seconds)
    local hips = self.body:Find("Bip001 Pelvis")
    local ahead = horizontal(hips.animatedPosition - hips.transform.position)
    if ahead.length > STUCK and ahead.x * offset.x + ahead.z * offset.z > 0 then return false end
    self.figure.position = self.figure.position + offset.normalized * math.min(offset.length, self.speed * seconds)
    return true
end

-- --- the seat

-- Returns whether the patient sits, or is on the way to or from the seat.
function company:is_busy_with_seat(seconds)
    if not self.body.isBalanced then return false end
    if self.body.posture == Posture.Standing then
        self.alone = self:is_held() and 0 or self.alone + seconds
        return self.alone > ALONE and self:go_home(seconds)
    end
    self.alone = 0
    if self.body.posture == Posture.Sitting then
        local hand, nearer = self:lead()
        if hand and horizontal(hand - self.figure.position).length + nearer > UP then self.body:StandUp() end
    end
    return true
end

function company:is_held()
    for _, limb in ipairs(self.limbs.rigidGrabs) do
        if limb.onGrab then return true end
    end
    return false
end

function company:go_home(seconds)
    local goal = horizontal(self.seat.position) + self.home * engine.Vector3(0, 0, self.body.legRoom)
    local offset = self:offset_to(goal, true) or goal - horizontal(self.figure.position)
    if offset.length > 0.02 then
        self.stuck = self:go(offset, true, seconds) and 0 or self.stuck + seconds
        if self.stuck > GIVES_UP then
            self.stuck, self.alone = 0, -RESTS
            self:go(offset, false, seconds)
            if self.was_stuck then self.body:Fall() end -- to get out from between the furniture
            self.was_stuck = not self.was_stuck
        end
        return true
    end
    self:go(offset, false, seconds)
    self.figure.rotation = engine.Quaternion.RotateTowards(self.figure.rotation, self.home, TURN * seconds)
    if engine.Quaternion.Angle(self.figure.rotation, self.home) > 1 then return true end
    self.was_stuck = false
    self.body:Sit(self.seat)
    return true
end

function company:keep_balance(seconds)
    local hand, leg = self:held("Foot", "Calf", "Thigh")
    self.body.risesByItself = not leg
    if self.body.posture == Posture.Fallen then return end
    local height = self.body:Find("Bip001 Head").transform.position.y - self.figure.position.y
    self.bent = self.body.isBalanced and height < BENT and self.bent + seconds or 0
    -- Without a headset the hand is far from the leg from the start, so only its movement since then counts.
    local offset = leg and hand - self.body:Find(leg.name).animatedPosition
    self.reach = offset and (self.reach or aim.mark and offset or engine.Vector3(0, 0, 0))
    local is_tripped = offset and (offset - self.reach).length > STRIDE
    if is_tripped or self.bent > STUMBLES then self.body:Fall() end
end

return company
