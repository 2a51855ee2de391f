-- A patient's face: blend shapes by name, and a mouth that opens gradually.
local face = {}
face.__index = face

local function towards(value, goal, max_change)
    return value + math.max(-max_change, math.min(max_change, goal - value))
end

function face.of(patient)
    return setmetatable({mesh = patient:GetComponentInChildren("engine.EyeModule").face, open = 0}, face)
end

local function index_of(name, mesh)
    local index = mesh.sharedMesh:GetBlendShapeIndex(name)
    return index >= 0 and index or error("a face has no shape " .. name)
end
function face:shape(name, weight)
    self.mesh:SetBlendShapeWeight(index_of(name, self.mesh), weight)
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
    self.open = towards(self.open, goal, max_change)
    self:shape("jaw_open", 100 * self.open)
end

return face
