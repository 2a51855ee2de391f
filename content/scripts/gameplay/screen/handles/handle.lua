-- A hand at an object that can't come to it, such as a drawer, or on its way there. It follows the view: players pull by looking around
-- and by walking, or drag with the mouse.
--
-- The other files in this folder are kinds of handles. A handle has the first kind in the list of `kind_of.lua` that fits it. The kinds
-- inherit from this one, and replace some of these functions:
--     fits(thing)                   whether an object is a handle of this kind
--     miss(thing, angle, distance)  by how many degrees the dot misses the handle; the dot selects the nearest one
--     grip_at(place)                returns where the hand takes the handle when the dot is at `place`
--     obstacle()                    returns the object that the hand passes through; otherwise the hand would push it, or be stopped by it
--     approach(), is_there()        moves the hand to the handle; whether it has arrived
--     take()                        closes the hand
--     follow(seconds)               moves the closed hand in each frame
--     let_go()
-- They can use these fields:
--     thing, side, hand             the handle's object, "Left" or "Right", and the hand's grabber
--     at                            where the hand takes the handle
--     in_view                       position of the hand in the view's coordinates; the mouse drags it
--     grip                          the handle's grabbable, or nil until the hand has closed
local dot = require "gameplay.screen.dot"
local hands = require "gameplay.hands"
local handle = {}
handle.__index = handle

local THERE, STRAIGHT = 0.01, 3 -- metres and degrees between the hand and its target that count as arrived
local LONGEST = 0.5 -- seconds after which the hand grips anyway, because something may block its path
local ARM = 1.5     -- metres: maximum distance of the hand from the eyes
local HOLD = 0.7    -- fraction of a handle's `BreakDistance` that the hand moves away from it while the player looks around or drags
-- `BreakDistance` is multiplied by this while the player stands near the handle. The hand turns with the view until the next frame;
-- otherwise, it would slip off in a quick swipe on a slow phone.
local SLACK = 2
local break_distances = setmetatable({}, { __mode = "k" }) -- grabbable -> its original `BreakDistance`, also while both hands hold it

handle.ARM = ARM

-- Returns a new kind, which inherits from this one.
function handle:kind()
    local kind = setmetatable({}, self)
    kind.__index = kind
    return kind
end

function handle.yaw_of(direction) return math.deg(math.atan(direction.x, direction.z)) end
-- Returns the shorter turn from one yaw to another, in degrees.
function handle.turn_between(from, to) return (to - from + 180) % 360 - 180 end

function handle.fits() return true end
function handle.miss(_, angle) return angle end
function handle:grip_at(place) return place end
function handle:obstacle()
    local body = self.thing:GetComponentInParent(engine.Body)
    return body and body.object
end

-- Sends a hand to a handle, which the dot is on at `place`.
function handle:reach(side, thing, place)
    local eye, hand = engine.Camera.main.object, hands[side]
    local one = setmetatable({ side = side, hand = hand, thing = thing, left = LONGEST }, self)
    one.at = one:grip_at(place)
    one.in_view = eye:InverseTransformPoint(one.at)
    one.distance, one.pointed = one.in_view.length, dot.place and eye:InverseTransformDirection(dot.ahead)
    one.passed = one:obstacle()
    if one.passed then hand.handPhysics:IgnoreGameObjectCollisions(one.passed, true) end
    hand.FreshGrip = false -- the hand takes no other item on the way
    hands:move(side, one.in_view)
    return one
end
function handle:approach()
    hands:move(self.side, engine.Camera.main.object:InverseTransformPoint(self.at)) -- the player may already turn or drag
end
function handle:is_there()
    local hand, goal = self.hand.object, self.hand.handPhysics.AttachTo
    return (hand.position - goal.position).length < THERE and engine.Vector3.Angle(hand.forward, goal.forward) < STRAIGHT
end
function handle:take()
    self.grip = self.thing:GetComponent(Hestan.Grabbable)
    break_distances[self.grip] = break_distances[self.grip] or self.grip.BreakDistance
    self.hand:GrabGrabbable(self.grip)
end

-- Moves the hand with the mouse pointer.
function handle:drag()
    local ahead = dot.place and engine.Camera.main.object:InverseTransformDirection(dot.ahead)
    if ahead and self.pointed then self.in_view = self.in_view + (ahead - self.pointed) * self.distance end
    self.pointed = ahead
end
-- Moves the hand to a position in the view's coordinates, but keeps it near the held handle. It only slips off when the player walks
-- away, not when they drag a slider beyond its end.
function handle:pull(place)
    local centre, slip = engine.Camera.main.object:InverseTransformPoint(self.thing.position), break_distances[self.grip]
    local offset, longest, is_near = place - centre, HOLD * slip, centre.length < ARM
    if longest > 0 and offset.length > longest and is_near then place = centre + offset.normalized * longest end
    self.grip.BreakDistance = (is_near and SLACK or 1) * slip
    hands:move(self.side, place)
end
function handle:follow() self:pull(self.in_view) end

function handle:update(seconds)
    if self.grip then
        self:drag()
        return self:follow(seconds)
    end
    self.left = self.left - seconds
    self:approach()
    if self.left <= 0 or self:is_there() then self:take() end
end

function handle:is_over()
    local held = self.hand.HeldGrabbable
    if held and held.object ~= self.thing then return true end -- the handle was a snap zone, which has handed over its item
    return Hestan.InputBridge.Instance[self.side .. "Grip"] < 0.5 or not engine.IsAlive(self.thing) or self.grip ~= nil and not held
end
function handle:let_go()
    hands:move(self.side)
    if engine.IsAlive(self.passed) then self.hand.handPhysics:IgnoreGameObjectCollisions(self.passed, false) end
    if engine.IsAlive(self.grip) then self.grip.BreakDistance = break_distances[self.grip] or self.grip.BreakDistance end
end

return handle
