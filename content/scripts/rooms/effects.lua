-- A room with effects side by side: an outlined ball, a dissolving chair, ten overlapping stickers, hair, a liquid behind glass,
-- and a world that ends after three metres. The effects change together: off, half on, on, and off again.
local effects = {}

local STICKERS = 10
local LIGHT = engine.Color(0.95, 0.94, 0.9, 1)

local function create(name, parent, mesh, material, position)
    local made = engine.Create(name, parent)
    made.position = position
    local renderer = made:AddComponent("engine.MeshRenderer")
    renderer.sharedMesh = mesh
    renderer:SetSharedMaterial(material)
    return made
end
local function painted(shader, color)
    local material = engine.Material.Of(shader)
    material.color = color
    return material
end

function effects:enter()
    local room = engine.Find("Effects(Clone)")
    self.outline = engine.Find("Ball"):GetComponent("Outline")
    self.dissolve = engine.Find("Chair"):GetComponent("GameObjectDissolveController")
    self.edge = engine.Find("WorldEdge"):GetComponent("WorldSpaceDissolveController")

    local head = create("Head", room, engine.Mesh.Sphere(0.115), painted("Lit", engine.Color(0.86, 0.68, 0.56, 1)), engine.Vector3(0.5, 0.9, 1.35))
    self.hair = create("Hair", head, engine.Mesh.Sphere(0.125), painted("Pipeline/Hair/Strands", engine.Color(0.45, 0.26, 0.14, 1)), engine.Vector3(0.5, 0.925, 1.37))

    local filling = engine.Find("Bottle"):FindDeep("bottle_liquid")
    filling:GetComponent("engine.MeshRenderer"):SetSharedMaterial(painted("Liquid", engine.Color(0.8, 0.2, 0.35, 1)))
    self.liquid = filling:AddComponent("engine.Liquid")

    create("Board", room, engine.Mesh.Box(engine.Vector3(0.7, 0.5, 0.03)), painted("Lit", LIGHT), engine.Vector3(1.15, 1.25, 1.7))
    self.stickers = {}
    for i = 1, STICKERS do
        local sticker = engine.Create("Sticker" .. i, room)
        sticker.position = engine.Vector3(0.88 + i * 0.05, 1.25 + math.sin(i * 1.9) * 0.1, 1.69)
        local projector = sticker:AddComponent("engine.DecalProjector")
        projector.size, projector.pivot = engine.Vector3(0.16, 0.16, 0.1), engine.Vector3(0, 0, 0)
        projector.material = painted("Decal", engine.Color(0.5 + 0.5 * math.sin(i * 2), 0.5 + 0.5 * math.sin(i * 2 + 2), 0.5 + 0.5 * math.sin(i * 2 + 4), 1))
        sticker:AddComponent("DecalProjectorHelper")
        self.stickers[i] = projector
    end
    self.time = 0
    self:show(0)
end

-- Sets the strength of all effects, from 0 to 1.
function effects:show(strength)
    self.strength = strength
    self.outline.enabled = strength > 0
    if strength > 0 then self.outline.OutlineColor = engine.Color(1, 0.6, 0.1, strength) end
    self.dissolve.currentHeight = 0.7 - 0.75 * strength
    for _, projector in ipairs(self.stickers) do projector.fadeFactor = strength end
    self.hair:SetActive(strength > 0)
    self.liquid.level = strength
    self.edge.enabled = strength > 0
    self.edge.dissolveDistance = 3 + (1 - strength) * 4
end

-- Shows each step for two seconds: off, half, on, and off again.
function effects:update(seconds)
    self.time = self.time + seconds
    local steps = { 0, 0.5, 1, 0 }
    local strength = steps[math.min(#steps, 1 + self.time // 2)]
    if strength ~= self.strength then self:show(strength) end
end

return effects
