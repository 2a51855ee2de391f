-- A rung or rail of a ladder. The hand pulls the player up, then over the edge at the ladder's top, or lets them down. The player can
-- look in any direction meanwhile.
local dot = require "gameplay.screen.dot"
local hands = require "gameplay.hands"
local handle = require "gameplay.screen.handles.handle"
local SOLID = require("gameplay.layers").SOLID
local ladder = handle:kind()

local RUNGS = 0.16 -- metres between the dot and a rung within which the dot selects it: a bit more than half the gap between two rungs
local NEAR = 0.1   -- metres from a rung or rail at which the hand grips it, because the edge of the floor may stop the hand before that
local PULL = 1.2   -- metres per second that the hand moves
-- Heights relative to the eyes, in metres: the hand's after it has pulled the player up (PULLED) or let them down (LET_DOWN). It
-- pulls them up by at least the distance between two rungs, NEXT.
local PULLED, LET_DOWN, NEXT = -1.1, -0.4, 0.3
local FEET, WAIST = 0.05, 0.75 -- metres above the floor or the rung that the player stands on
local STANDS = 0.05 -- metres above the floor at which a player who takes a low rung stands upstairs, not on the ladder
local OVER = 0.3    -- metres that the hand moves behind the player at the top of a ladder, which takes the player over the edge
ladder.HIPS = 0.8   -- metres from the eyes down to the hips
local HIGHER = 0.3  -- metres above the climber's feet at which a floor is worth climbing over the edge
-- Metres that a climber may be beside the held rail or the middle of the held rung. Farther away, there may be no floor at the top, and
-- the player would get past the ladder into its opening.
local ASIDE, CENTRAL = 0.4, 0.05
local ROUND = 180   -- degrees per second that players turn round after they have got over the edge to climb down

function ladder.fits(thing) return thing:GetComponent(Hestan.Climbable) ~= nil end
function ladder.miss(_, angle, distance) return math.min(angle, dot.NEAR * math.rad(angle) * distance / RUNGS) end

function ladder:obstacle()
    local whole = self.thing.parent and self.thing.parent.parent
    if whole and #whole:GetComponentsInChildren(Hestan.Climbable) > 1 then return whole end
end
function ladder:is_there()
    return (self.hand.object.position - self.hand.handPhysics.AttachTo.position).length < NEAR
end

-- Whether there is a higher floor below the hips of a player with these eyes. Behind the lower rungs of a ladder, there is none.
local function is_above_floor(eyes, feet)
    local hips = eyes - engine.Vector3(0, ladder.HIPS, 0)
    local length = math.max(hips.y - feet.y - HIGHER, 0)
    for _, hit in ipairs(engine.Space.RayAll(hips, engine.Vector3(0, -1, 0), length, SOLID, engine.Triggers.Ignore)) do
        if hit.normal.y > 0.5 and not hit.collider.object:GetComponent(Hestan.Climbable) then return true end
    end
    return false
end
-- Plans the hand's path relative to the eyes, from `arm` to `goal`, and then to `last_goal`. Players who have got over the edge to climb
-- down then turn by `turn` degrees.
function ladder:plan(eye)
    local player, thing, arm = engine.FindComponent(Hestan.HestanPlayerController), self.thing, self.arm
    local rise, stands = self.at.y - player.object.position.y, player.DistanceFromGround < STANDS
    -- A hold below the feet lets the player down. On the way down, holds up to the waist do so, too.
    if rise < FEET then ladder.descends = true elseif rise > WAIST or stands then ladder.descends = false end
    local goal = engine.Vector3(arm.x, ladder.descends and LET_DOWN or math.min(PULLED, arm.y - NEXT), arm.z)
    -- Rungs and rails point over the edge with their z axis. The player stays beside a rail.
    local ahead, level, is_rung = thing.forward, engine.Vector3(arm.x, 0, arm.z), thing.name == "rung"
    local distance = engine.Vector3.Dot(level, ahead)
    local beside, most = is_rung and thing.position - eye.position or level, is_rung and CENTRAL or ASIDE
    local aside = engine.Vector3.ProjectOnPlane(engine.Vector3(beside.x, 0, beside.z), ahead)
    if aside.length > most then goal = goal - aside.normalized * (aside.length - most) end
    -- Players who climb down from a floor may already stand on the ladder's front side, beside the opening.
    local leaves_floor = ladder.descends and stands
    local over = goal - ahead * (distance + ((distance < 0 or leaves_floor) and -OVER or OVER))
    if leaves_floor then
        self.goal, self.last_goal = engine.Vector3(over.x, arm.y, over.z), over -- first over the edge
        self.turn = handle.turn_between(handle.yaw_of(eye.forward), handle.yaw_of(ahead))
    else
        local gets_up = not ladder.descends and is_above_floor(self.at - over, player.object.position)
        self.goal, self.last_goal = goal, gets_up and over or goal
    end
end
function ladder:follow(seconds)
    local eye, controller = engine.Camera.main.object, engine.FindComponent(Hestan.PlayerClimbing)[self.side .. "ControllerTransform"]
    if not self.arm then
        self.arm = controller.position - eye.position -- the floor may have stopped the hand above the hold
        self:plan(eye)
    end
    if (self.arm - self.goal).length < 0.01 then
        self.goal = self.last_goal
        ladder.turn_left, self.turn = self.turn or ladder.turn_left, nil
    end
    self.arm = engine.Vector3.MoveTowards(self.arm, self.goal, PULL * seconds)
    hands:move(self.side, eye:InverseTransformDirection(self.arm))
    -- This takes effect in the next frame. Until then, a turn of the view would move the hand, and with it the player.
    controller.position = eye.position + self.arm
end

-- Turns the player to face the ladder, also if they let go meanwhile. `turn_left` is the remaining angle in degrees, or nil.
function ladder.turn_player(seconds)
    if not ladder.turn_left then return end
    local turning, step = engine.FindComponent(Hestan.PlayerRotation), ROUND * seconds
    local angle = math.max(-step, math.min(ladder.turn_left, step))
    turning.OnBeforeRotate:raise() -- hands and held items turn with the player
    turning.object:Rotate(engine.Vector3(0, angle, 0))
    turning.OnAfterRotate:raise()
    ladder.turn_left = ladder.turn_left ~= angle and ladder.turn_left - angle or nil
end

return ladder
