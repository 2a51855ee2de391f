-- A zipline. The hand moves above the eyes, so that the player hangs on it and its sleeve doesn't cover the view.
local ladder = require "gameplay.screen.handles.ladder"
local SOLID = require("gameplay.layers").SOLID
local zipline = ladder:kind()

local ABOVE, AHEAD, ASIDE = 0.2, 0.3, 0.25 -- metres from the eyes to the hand
local WIDTH = 0.15 -- metres: half the width of the hips

function zipline.fits(thing) return thing:GetComponent(Hestan.Zipline) ~= nil end

function zipline:obstacle() return self.thing.parent end
function zipline:plan(eye)
    local level = engine.Vector3(self.arm.x, 0, self.arm.z)
    local front = level.normalized
    local right = engine.Vector3(front.z, 0, -front.x)
    self.goal = front * AHEAD + right * (self.side == "Right" and ASIDE or -ASIDE) + engine.Vector3(0, ABOVE, 0)
    self.last_goal = self.goal
    local path = engine.Vector3(self.arm.x - self.goal.x, 0, self.arm.z - self.goal.z)
    local hips = eye.position - engine.Vector3(0, ladder.HIPS, 0)
    local hit = engine.Space.SphereCast(hips, WIDTH, path.normalized, path.length, SOLID, engine.Triggers.Ignore)
    if hit and hit.collider then -- first sideways past the post
        self.goal = engine.Vector3.Project(level, self.thing.forward) + engine.Vector3(0, self.arm.y, 0)
    end
end

return zipline
