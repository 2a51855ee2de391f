-- Strawberries give it a rash. Cream takes that away, where one rubs it.
local rash = {}

-- Parts of the skin, as they lie on its picture: the middle, and half the width.
local PATCHES = {{0.222, 0.69, 0.07}, {0.384, 0.69, 0.07}, {0.303, 0.86, 0.07}} -- right cheek, left cheek, brow
local NEAR = 0.03   -- metres between nozzle and skin
local RUB = 0.3     -- of a patch's width
local CURED = 0.35  -- of it is still there
local ITCHES = 1.2  -- seconds
local RELIEF = 2.5

function rash:enter()
    self.count, self.cured = 0, 0
    self.skin, self.head = self.room.face.mesh, self.room.patient:Find("RagdollRoot"):FindDeep("Bip001 Head")
    self.nozzle = engine.Find("cream"):FindDeep("cream_tip")
    self.baker = self.skin.object:AddComponent("MeshVertexBaker")
    self.baker.body = self.skin.object
    local body = self.skin.sharedMesh
    local points, places, corners = body:GetVertices(), body:GetUVs(0), body:GetTriangles(0)
    for i, patch in ipairs(PATCHES) do self.baker.aligns[i] = self:cut(patch, points, places, corners) end
end

-- A mesh of its own from the skin's triangles there.
function rash:cut(patch, points, places, corners)
    local x, y, reach = table.unpack(patch)
    local function is_in(place) return math.abs(place.x - x) < reach and math.abs(place.y - y) < reach end
    local of_body, own, vertices, uvs, triangles = {}, {}, {}, {}, {}
    for t = 1, #corners, 3 do
        local a, b, c = corners[t], corners[t + 1], corners[t + 2]
        if is_in(places[a + 1]) and is_in(places[b + 1]) and is_in(places[c + 1]) then
            for _, corner in ipairs({a, b, c}) do
                if not own[corner] then
                    own[corner], of_body[#of_body + 1] = #of_body, corner
                    vertices[#vertices + 1], uvs[#uvs + 1] = points[corner + 1], self:on_patch(places[corner + 1], patch)
                end
                triangles[#triangles + 1] = own[corner]
            end
        end
    end
    local mesh = engine.Mesh.Quad()
    mesh:Clear()
    mesh:SetVertices(vertices)
    mesh:SetUVs(0, uvs)
    mesh:SetTriangles(triangles)
    mesh:RecalculateNormals()
    return self:spread(mesh, of_body)
end
function rash:on_patch(place, patch)
    local x, y, reach = table.unpack(patch)
    return engine.Vector2((place.x - x) / reach / 2 + 0.5, (place.y - y) / reach / 2 + 0.5)
end
function rash:spread(mesh, of_body)
    local patch = engine.Create("Rash")
    patch:SetParent(self.skin.object, false)
    local shown = patch:AddComponent("engine.MeshRenderer")
    shown.sharedMesh = mesh
    local align = patch:AddComponent("MeshVertexAlign")
    align.baker, align.vertexIndexMap = self.baker, of_body
    return align
end

function rash:renew(patch)
    local former = patch:GetComponent("engine.Paintable")
    if former then GameUtility.Destroy(former) end
    patch:GetComponent("engine.MeshRenderer"):SetSharedMaterial(engine.Load("props/rash.material", engine.Material))
    patch:AddComponent("engine.Paintable")
end

function rash:break_out()
    for _, patch in ipairs(self.baker.aligns) do self:renew(patch.object) end
    self.patch, self.count = PATCHES[self.baker:CreateIllness() + 1], self.count + 1
    self.ink = self.baker:GetDirtyObj():GetComponent("engine.Paintable")
    self.whole = self.baker:GetDirty()
    self.room:feel("startled", ITCHES)
end

function rash:update()
    if not self.patch then return end
    local place = self.skin:NearestPlace(self.head, self.head:InverseTransformPoint(self.nozzle.position))
    if place.distance > NEAR then return end
    self.ink:Paint(self:on_patch(place.uv, self.patch), RUB, engine.Color(1, 1, 1, 0))
    self.room:feel("smile", 0.3)
    if self.baker:GetDirty() > CURED * self.whole then return end
    self.baker:Cure()
    self.patch, self.cured = nil, self.cured + 1
    self.room:feel("smile", RELIEF, "tip")
end

return rash
