-- A patient's face: blend shapes by name, and a mouth that opens gradually. The face of an unconscious patient is relaxed.
local face = {}
face.__index = face

local function towards(value, goal, max_change)
    return value + math.max(-max_change, math.min(max_change, goal - value))
end

function face.of(patient)
    local eyes = patient:GetComponentInChildren("engine.EyeModule")
    local parent = eyes.object.parent
    return setmetatable({mesh = eyes.face, body = parent and parent:GetComponentInChildren("PatientRagdoll"), open = 0}, face)
end

function face:is_unconscious()
    return engine.IsAlive(self.body) and self.body.state == engine.RagdollController.State.Dead
end

local function index_of(name, mesh)
    local index = mesh.sharedMesh:GetBlendShapeIndex(name)
    return index >= 0 and index or error("a face has no shape " .. name)
end
function face:shape(name, weight)
    self.mesh:SetBlendShapeWeight(index_of(name, self.mesh), self:is_unconscious() and 0 or weight)
end
function face:weight(name)
    return self.mesh:GetBlendShapeWeight(index_of(name, self.mesh))
end

-- `glide` and `open_mouth` change a value towards `goal` by at most `max_change`. Shapes range from 0 to 100, the mouth from 0 to 1
-- (wide open).
function face:glide(name, goal, max_change)
    self:shape(name, towards(self:weight(name), goal, max_change))
end
function face:open_mouth(goal, max_change)
    self.open = towards(self.open, self:is_unconscious() and 0 or goal, max_change)
    self:shape("jaw_open", 100 * self.open)
end

return face
