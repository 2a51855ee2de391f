-- Without a headset, players can't pull their hands apart to draw a bow. While one hand holds a bow, the trigger of either hand
-- moves the free hand to the string, takes an arrow and draws. Releasing the trigger shoots.
local aim = require "gameplay.screen.aim"
local dot = require "gameplay.screen.dot"
local hands = require "gameplay.hands"
local SOLID = require("gameplay.layers").SOLID
local archery = {}

local PACE = 1.2 -- metres per second at which the string is drawn
-- A tap also draws the string to this fraction of its maximum, or for this time in seconds. Before that, the arrow points elsewhere.
local DRAWN, LONGEST = 0.9, 1
-- Position of the hand with the bow while the string is drawn, in the view's coordinates, in metres.
local AT_EYES = { Left = engine.Vector3(-0.1, -0.12, 0.6), Right = engine.Vector3(0.1, -0.12, 0.6) }
local FAR, NEAREST = 20, 1 -- metres from the eyes: maximum and minimum distance of a target; the bow itself is nearer
local OTHER = { Left = "Right", Right = "Left" }

local function held_bow()
    for _, bow in ipairs(engine.FindComponents(Hestan.Bow)) do
        local hand = bow.grab.BeingHeld and bow.grab:GetPrimaryGrabber()
        if hand then return bow, hand.HandSide == Hestan.ControllerHand.Left and "Left" or "Right" end
    end
end
local function is_free(side) return not hands[side].HoldingItem end

-- Returns the point at which the arrow is aimed: above the place under the aiming dot, because the arrow drops on its way.
local function goal_of(bow)
    local spot, speed = aim:point(FAR, SOLID, NEAREST), bow.BowForce * math.max(bow.StringDistance, DRAWN * bow.MaxStringDistance)
    return spot - engine.Space.gravity * (((spot - dot.eye).length / speed) ^ 2 / 2)
end

function archery:return_hands()
    for _, side in ipairs(hands.sides) do hands:move(side) end
    self.drawn = nil
end

function archery:update(seconds)
    if not dot.is_used then -- the headset is on
        if self.drawn then self:return_hands() end
        return
    end
    local bow, side = held_bow()
    local input = Hestan.InputBridge.Instance
    if bow and (self.drawn or is_free(OTHER[side])) then -- the trigger of the hand with the bow also draws it
        input[OTHER[side] .. "Trigger"] = math.max(input[OTHER[side] .. "Trigger"], input[side .. "Trigger"])
    end
    self.seconds = self.drawn and self.seconds + seconds or 0
    local is_drawing = bow and self.drawn and self.seconds < LONGEST and bow.StringDistance < DRAWN * bow.MaxStringDistance
    if is_drawing then input[OTHER[side] .. "Trigger"] = 1 end
    local pull = bow and input[OTHER[side] .. "Trigger"] or 0
    if self.drawn and pull < 0.2 then return self:return_hands() end
    if not self.drawn then
        if pull < 0.75 or not is_free(OTHER[side]) then return end
        self.drawn = (bow.ArrowRest.position - bow.ArrowKnock.position).length
    end
    -- Stop at the string's maximum: with the hand farther back, the arrow would point in another direction.
    if bow.GrabbedArrow then self.drawn = math.min(self.drawn + PACE * seconds, bow.MaxStringDistance) end
    local eye = engine.Camera.main.object
    local rest, goal = eye:InverseTransformPoint(bow.ArrowRest.position), eye:InverseTransformPoint(goal_of(bow))
    hands:move(side, AT_EYES[side])
    hands:move(OTHER[side], rest - (goal - rest).normalized * self.drawn)
end

return archery
