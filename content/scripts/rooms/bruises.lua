-- A patient whose skin bruises, a hammer and a ball to hit it with, and a lamp that heals it while the trigger is held.
local follower = require "gameplay.follower"
local face = require "gameplay.face"
local gaze = require "gameplay.gaze"
local people = require "gameplay.people"
local bruises = {}

local HURTS = 0.9 -- seconds that a blow shows in the face

function bruises:enter()
    local stool = engine.Find("stool")
    people.bring(self, "patient/battered", people.next(), true, stool.position)
    self.follower = follower.of(self.patient, stool)
    self.mouth = self.patient:FindDeep("kouqiang_virtual")
    self.skin = self.patient:GetComponentInChildren("Plastrel_Model")
    self.look_away, self.face, self.pain = gaze:follow_player(self.patient), face.of(self.patient), 0
    for _, name in ipairs({ "reflex_hammer", "rubber_ball" }) do
        engine.Find(name):GetComponent("HitCollisionReaction").onHitReactionCallback:add(function(_, _, _, _, is_hit)
            if not is_hit then return end
            if self.pain <= 0 then AudioManager.Instance:Play("event:/gameplay/wonder", self.mouth, AudioManager.PlayMode.Single) end
            self.pain = HURTS
        end)
    end
end
function bruises:update(seconds)
    if not engine.IsAlive(self.patient) then return end
    self.follower:update(seconds)
    self.pain = math.max(0, self.pain - seconds)
    self.face:glide("pain", self.pain > 0 and 100 or 0, seconds * (self.pain > 0 and 1500 or 250))
end
function bruises:leave()
    self.look_away()
    if engine.IsAlive(self.patient) then GameUtility.Destroy(self.patient) end
end

-- Returns the strength of the worst bruise, from 0 to 1, and the number of bruised vertices. `where` is "left" or "right" for the
-- patient's arms, or "legs".
function bruises:look(where)
    local worst, count = 0, 0
    local skin = self.skin.initialModelData
    if not skin then return worst, count end
    for i, bad in ipairs(self.skin.workingModelData.m_vertColIncreases) do
        if bad > 0.02 then
            local x = skin.m_vertices[i].x
            local side = x < -0.25 and "left" or x > 0.25 and "right" or "legs"
            if side == where then worst, count = math.max(worst, bad), count + 1 end
        end
    end
    return worst, count
end

return bruises
