-- A patient comes along by whatever he is taken by, but a leg. One who is pulled down, or by a leg, loses his balance. One with a seat
-- gets up to come along, and sits down again once he is left alone, also after a fall.
local aim = require "gameplay.aim"
local ways = require "gameplay.ways"
local company = {}
company.__index = company

local ARM, NEAR = 0.6, 0.45      -- metres to the hand that leads it: from there it walks, and stops
local UP = 0.8                   -- the same for one who sits: a hand that is only held leaves him there
local BODY = 0.3                 -- metres less for who is taken by the body itself, and not by an arm that reaches out
local ROPE = 0.8                 -- metres that it is from a player's eyes who has no headset
local PACE, START, TURN = 0.95, 4, 150 -- metres a second, how fast it gets there, and degrees a second
local HASTE = 0.4                -- more than that, if the hand is far ahead: players walk at 1.25 m/s
local ROOM = 0.55                -- metres that he keeps from the player's eyes
local STUCK = 0.2                -- metres that its body is behind: something is in the way
local BENT, STUMBLES = 0.75, 0.4 -- metres that its head is above the ground at least; seconds that it stands lower
local STRIDE = 0.6               -- metres that a leg can be pulled from its place
local FEET, RISE = 0.39, 0.8     -- metres that who sits has his feet before the seat; seconds to stand up or to sit down
local DRIFT, SLIDE = 0.5, 2.4    -- metres a second: so fast he goes somewhere already, and so fast he leaves a seat when he falls
local ALONE = 3                  -- seconds until he goes back
local GIVES_UP, RESTS = 2, 4     -- seconds that something is in his way, and that he waits longer then

-- With a seat he is on it, and looks where he looks now. Who came before him in this room may know its ways.
function company.of(patient, seat, known_ways)
    local figure = patient:Find("b_00001_1")
    local self = setmetatable({
        figure = figure, moves = figure:GetComponent("engine.Animator"), limbs = figure:GetComponent("RagdollMuscleHelper"),
        body = patient:GetComponentInChildren("PatientRagdoll"), walks = false, bent = 0, speed = 0,
        ways = known_ways or ways.new(),
    }, company)
    if seat then
        self.patient, self.seat, self.home, self.pose, self.alone = patient, seat, figure.rotation, "sits", 0
        self.stuck = 0
        GameUtility.IgnoreCollision(patient, seat, true)
        self.moves:SetBool("sits", true)
        self.moves:Play("Sit")
    end
    return self
end

local function level(way) return engine.Vector3(way.x, 0, way.z) end

-- A needle in him holds nobody, and what he wears comes off.
local function leads(item) return not (item and item.attachToGrabbable) end

-- Where the player's hand is that holds one of these parts, and the part.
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

-- Where the hand that he is taken by should come, and how many metres nearer than one that holds his. Without a headset the player's
-- hand hangs in his view, far from the patient's, and swings as he looks around: there he leads as if by a rope, which gets shorter as
-- he goes.
function company:lead()
    local hand, own = self:held("Hand", "Forearm", "UpperArm")
    local nearer = hand and 0 or BODY
    if not hand then hand, own = self:held("Spine", "Pelvis", "Head") end
    if not hand or not aim.mark then
        self.rope = nil
        return hand, nearer
    end
    local eyes = level(engine.Camera.main.object.position)
    local rope = self.rope or { place = level(own.position), eyes = eyes }
    local way = rope.place - eyes
    rope.length = rope.length or way.length
    if self.pose ~= "sits" then rope.length = math.max(ROPE, rope.length - (eyes - rope.eyes).length) end
    if way.length > rope.length then rope.place = eyes + way.normalized * rope.length end
    self.rope, rope.eyes = rope, eyes
    return rope.place, nearer
end

-- Says whether it has gone on.
function company:update(passed)
    if not self.body.isInitialised then return false end -- he has come in this very frame
    self.limbs.staysAtHand = not aim.mark -- without a headset the player's hand hangs far from him
    self.ways:look_around(self.figure.position)
    self:keep_balance(passed)
    if self.seat and self:is_busy_with_seat(passed) then return false end
    local hand, nearer = self:lead()
    local far = hand and level(hand - self.figure.position).length + nearer or 0
    local way = far > (self.walks and NEAR or ARM) and self:way_to(hand)
    if way and self:is_at_player(way) then way = nil end
    return self:go(way, way, passed, 1 + math.max(0, math.min(HASTE, far - ARM)))
end

-- Whose hand may hang at his side, or behind him.
function company:is_at_player(way)
    local there = level(engine.Camera.main.object.position - self.figure.position)
    return there.length < ROOM and there.x * way.x + there.z * way.z > 0
end

-- Around the furniture.
function company:way_to(goal, close)
    local here = level(self.figure.position)
    local next = self.ways:next(here, level(goal), close)
    return next and next - here
end

function company:stands() return self.body.balance == engine.RagdollController.Balance.Standing end

function company:go(way, wants, passed, haste)
    local walks = wants and self:stands() or false
    if walks ~= self.walks then self.moves:SetBool("walks", walks) end
    self.walks, self.speed = walks, walks and math.min(PACE * (haste or 1), self.speed + START * passed) or 0
    if not walks then return false end
    self.moves:SetFloat("pace", haste or 1)
    self.figure.rotation = engine.Quaternion.RotateTowards(self.figure.rotation, engine.Quaternion.LookRotation(way), TURN * passed)
    local hips = self.body:Find("Bip001 Pelvis")
    local ahead = level(hips.animatedPosition - hips.transform.position)
    if ahead.length > STUCK and ahead.x * way.x + ahead.z * way.z > 0 then return false end
    self.figure.position = self.figure.position + way.normalized * math.min(way.length, self.speed * passed)
    return true
end

-- --- the seat

function company:is_busy_with_seat(passed)
    self.body:Find("Bip001 Pelvis").isCarried = self.pose == "sits"
    self.limbs.comesUpToHand = self.pose == "rises" and self.limbs.staysAtHand
    if not self:stands() then
        if self.pose ~= "stands" then self:slide_off() end
        self:leave_seat()
        return false
    end
    if self.pose == "sits" then
        local hand, nearer = self:lead()
        if hand and level(hand - self.figure.position).length + nearer > UP then
            self.pose, self.moved = "rises", 0
            self.moves:SetBool("sits", false)
        end
        return true
    end
    if self.pose ~= "stands" then return self:change_place(passed) end
    if self:is_held() then self.alone = 0 end
    self.alone = self.alone + passed
    return self.alone > ALONE and self:go_home(passed)
end

function company:is_held()
    for _, limb in ipairs(self.limbs.rigidGrabs) do
        if limb.onGrab then return true end
    end
    return false
end

-- The seat is in the way of who does not sit on it.
function company:leave_seat()
    if self.pose == "stands" then return end
    self.pose, self.alone = "stands", 0
    self.moves:SetBool("sits", false)
    GameUtility.IgnoreCollision(self.patient, self.seat, false)
end

-- Or he would lie on the seat: to the side where he is going already, else to the front.
function company:slide_off()
    local way = level(self.body:Find("Bip001 Spine1").body.velocity)
    if way.length < DRIFT then way = self.home * engine.Vector3(0, 0, 1) end
    for _, muscle in ipairs(self.body.muscles) do muscle.body:AddForce(way.normalized * SLIDE, engine.ForceMode.VelocityChange) end
end

-- Feet stay where they are while he stands up or sits down.
function company:change_place(passed)
    self.moved = math.min(1, self.moved + passed / RISE)
    local share = self.pose == "rises" and self.moved or 1 - self.moved
    self.figure.position = level(self.seat.position) + self.home * engine.Vector3(0, 0, FEET * share * share * (3 - 2 * share))
    if self.moved == 1 then
        if self.pose == "rises" then self:leave_seat() else self.pose = "sits" end
    end
    return true
end

function company:go_home(passed)
    local goal = level(self.seat.position) + self.home * engine.Vector3(0, 0, FEET)
    local way = self:way_to(goal, true) or goal - level(self.figure.position)
    if way.length > 0.02 then
        self.stuck = self:go(way, true, passed) and 0 or self.stuck + passed
        if self.stuck > GIVES_UP then
            self.stuck, self.alone = 0, -RESTS
            self:go(way, false, passed)
            if self.was_stuck then self.body:Fall() end -- he crawls out from between the furniture
            self.was_stuck = not self.was_stuck
        end
        return true
    end
    self:go(way, false, passed)
    self.figure.rotation = engine.Quaternion.RotateTowards(self.figure.rotation, self.home, TURN * passed)
    if engine.Quaternion.Angle(self.figure.rotation, self.home) > 1 then return true end
    self.pose, self.moved, self.was_stuck = "sits down", 0, false
    self.moves:SetBool("sits", true)
    GameUtility.IgnoreCollision(self.patient, self.seat, true)
    return true
end

function company:keep_balance(passed)
    local hand, leg = self:held("Foot", "Calf", "Thigh")
    self.body.risesByItself = not leg
    local balance, Balance = self.body.balance, engine.RagdollController.Balance
    local lies = balance == Balance.Fallen
    if lies and not self.lies then self.moves:Play("Fall") end -- it braces itself
    self.lies = lies
    if lies then return end
    local height = self.body:Find("Bip001 Head").transform.position.y - self.figure.position.y
    self.bent = balance == Balance.Standing and height < BENT and self.bent + passed or 0
    -- Without a headset the hand is far from the leg from the first: there it counts how far it has gone since.
    local way = leg and hand - self.body:Find(leg.name).animatedPosition
    self.reach = way and (self.reach or aim.mark and way or engine.Vector3(0, 0, 0))
    local is_tripped = way and (way - self.reach).length > STRIDE
    if is_tripped or self.bent > STUMBLES then self.body:Fall() end
end

return company
