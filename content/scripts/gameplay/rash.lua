-- A rash that can be wiped off: a patch that is cut out of the mesh of the body's skin, and deforms with it.
local rash = {}

local RED = engine.Color(0.72, 0.1, 0.08, 1)
local BLUSH = engine.Color(0.8, 0.2, 0.15, 1) -- on the lightest skin
-- Radii as fractions of the patch's width, and how strongly the skin blushes there.
local RIM = {{0.42, 0.06}, {0.4, 0.13}, {0.37, 0.2}, {0.34, 0.26}, {0.3, 0.3}}
local GONE = engine.Color(0.72, 0.1, 0.08, 0)
local MIDDLE = engine.Vector2(0.5, 0.5)
local SPOTS = 36
local WIPED = 0.16 -- fraction of the patch's width that is wiped off at once
local LEFT = 0.15 -- fraction of the spots that may be left when the rash counts as cured

-- Distributes the work over several frames if it runs in a routine, because a body has thousands of vertices.
local PACE = 30000 -- vertices or triangles per second
local left = 0     -- of them in this frame
local function yield_regularly()
    left = left - 1
    if left > 0 or not coroutine.isyieldable() then return end
    coroutine.yield()
    left = PACE * engine.Time.frameTime
end

-- Cuts out the skin around a point of the body in its rest pose. Returns the mesh, the body's vertex for each of its vertices,
-- and its texture coordinates.
local function cut(skin, place, radius)
    local vertices, normals, triangles = skin:GetVertices(), skin:GetNormals(), skin:GetTriangles(0)
    local middle, least_distance = 1, math.huge
    for i, vertex in ipairs(vertices) do
        local distance = (vertex - place).length
        if distance < least_distance then middle, least_distance = i, distance end
        yield_regularly()
    end
    local center, out = vertices[middle], normals[middle].normalized
    local right = engine.Vector3.Cross(out, engine.Vector3(0, 0, 1)).normalized
    local up = engine.Vector3.Cross(right, out)
    local numbers, map, own, directions, uvs, kept, near = {}, {}, {}, {}, {}, {}, {}
    local function is_near(corner) -- cached, because several triangles share a corner
        if near[corner] == nil then
            near[corner] = (vertices[corner + 1] - center).length < radius and engine.Vector3.Dot(normals[corner + 1], out) > 0
        end
        return near[corner]
    end
    local function number(corner)
        if not numbers[corner] then
            local from = vertices[corner + 1] - center
            map[#map + 1], own[#own + 1], directions[#directions + 1] = corner, vertices[corner + 1], normals[corner + 1]
            uvs[#uvs + 1] = engine.Vector2(0.5 + engine.Vector3.Dot(from, right) / (2 * radius), 0.5 + engine.Vector3.Dot(from, up) / (2 * radius))
            numbers[corner] = #own - 1
        end
        return numbers[corner]
    end
    for t = 1, #triangles, 3 do
        local a, b, c = triangles[t], triangles[t + 1], triangles[t + 2]
        if is_near(a) and is_near(b) and is_near(c) then
            kept[#kept + 1], kept[#kept + 2], kept[#kept + 3] = number(a), number(b), number(c)
        end
        yield_regularly()
    end
    local mesh = engine.Mesh()
    mesh:SetVertices(own)
    mesh:SetNormals(directions)
    mesh:SetUVs(0, uvs)
    mesh:SetTriangles(kept)
    return mesh, map, uvs
end

-- Creates a rash. `place` is a point on the skin of the body in its rest pose, in metres. In a routine, this takes several
-- frames.
function rash.on(figure, place, radius)
    local self = setmetatable({}, {__index = rash})
    local body = figure:FindDeep("body")
    local patch, skin = engine.Create("Rash", body), body:GetComponent("engine.Renderer"):GetSharedMaterial().color
    self.blush = engine.Color(BLUSH.r * skin.r, BLUSH.g * skin.g, BLUSH.b * skin.b, 1)
    patch.localPosition, patch.localEulerAngles = engine.Vector3(0, 0, 0), engine.Vector3(0, 0, 0)
    local mesh, map
    mesh, map, self.uvs = cut(body:GetComponent("engine.SkinnedMeshRenderer").sharedMesh, place, radius)
    local renderer = patch:AddComponent("engine.MeshRenderer")
    renderer.sharedMesh = mesh
    renderer.shadowCastingMode = "Off"
    local material = engine.Material.Of("Lit")
    material:SetFloat("_Surface", 1)
    material:SetFloat("_Smoothness", 0.45)
    material:SetFloat("_Skin", 1)
    renderer:SetSharedMaterial(material)

    self.picture = patch:AddComponent("engine.Paintable")
    self.picture.size, self.picture.ground = 128, GONE

    self.patch = patch:AddComponent("MeshVertexAlign")
    self.baker = figure:AddComponent("MeshVertexBaker")
    self.baker.body, self.baker.aligns = body, {self.patch}
    self.patch.baker, self.patch.vertexIndexMap = self.baker, map
    self:break_out()
    return self
end

function rash:break_out()
    self.picture:Paint(MIDDLE, 1, GONE) -- removes what is left of the previous rash
    for _, ring in ipairs(RIM) do
        self.blush.a = ring[2]
        self.picture:Paint(MIDDLE, ring[1], self.blush)
    end
    for i = 1, SPOTS do -- arranged like the seeds of a sunflower
        local distance, turn = 0.36 * math.sqrt(i / SPOTS), i * 2.4
        self.picture:Paint(engine.Vector2(0.5 + distance * math.cos(turn), 0.5 + distance * math.sin(turn)), 0.018 + 0.012 * (i * 7 % 5) / 5, RED)
    end
    self.whole = self.picture:Count(3)
    self.is_cured = false
    self.baker:CreateIllness()
end
function rash:cure()
    self.baker:Cure()
    self.is_cured = true
end

-- Returns the current position of the rash's centre, or nil until it has been rendered.
function rash:middle()
    local list = self.patch.mesh and self.patch.mesh:GetVertices() or {}
    local least_distance, middle = 1, nil
    for i, uv in ipairs(self.uvs) do
        local distance = (uv - MIDDLE).length
        if list[i] and distance < least_distance then least_distance, middle = distance, list[i] end
    end
    return middle and self.patch.object:TransformPoint(middle)
end

-- Wipes the rash off around its vertex nearest to `point`, if that is within `reach`. `width` is a fraction of the rash's width.
-- Returns true once the rash is cured.
function rash:wipe(point, reach, width)
    if self.is_cured or not self.patch.mesh then return self.is_cured end
    local here, nearest = self.patch.object, nil
    for i, vertex in ipairs(self.patch.mesh:GetVertices()) do
        local distance = (here:TransformPoint(vertex) - point).length
        if distance < reach then reach, nearest = distance, self.uvs[i] end
    end
    if nearest then self.picture:Paint(nearest, width or WIPED, GONE) end
    if self.baker:GetDirty() < LEFT * self.whole then self:cure() end
    return self.is_cured
end

return rash
