-- A ladder to a loft, a stool, and a mirror that shows the player's whole body.
local mirror = require "gameplay.mirror"
local loft = {}

local GLASS = 2.9 -- metres ahead: where the mirror hangs

local function piece(name, parent, size, position, color, tag)
    local made = engine.Create(name, parent)
    made.position = position
    made.layer = 17 -- Surface
    if tag then made.tag = tag end
    local material = engine.Material.Of("Lit")
    material.color = color
    local renderer = made:AddComponent("engine.MeshRenderer")
    renderer.sharedMesh = engine.Mesh.Box(size)
    renderer:SetSharedMaterial(material)
    made:AddComponent("engine.BoxCollider").size = size
    return made
end

function loft:enter()
    local room, V = engine.Find("Loft(Clone)"), engine.Vector3
    local paint, wood, steel = engine.Color(0.6, 0.8, 0.71, 1), engine.Color(0.72, 0.5, 0.32, 1), engine.Color(0.75, 0.78, 0.8, 1)

    -- The far wall has a window into a room of mirrored things: there is only one of them.
    piece("WallLeft", room, V(2.8, 4.4, 0.1), V(-2.1, 2.2, GLASS + 0.05), paint, "World")
    piece("WallRight", room, V(2.8, 4.4, 0.1), V(2.1, 2.2, GLASS + 0.05), paint, "World")
    piece("WallAbove", room, V(1.4, 2.3, 0.1), V(0, 3.25, GLASS + 0.05), paint, "World")
    piece("WallBelow", room, V(1.4, 0.1, 0.1), V(0, 0.05, GLASS + 0.05), paint, "World")
    local glass = engine.Create("Glass", room)
    glass.position, glass.tag = V(0, 1.1, GLASS + 0.05), "World"
    glass:AddComponent("engine.BoxCollider").size = V(1.4, 2, 0.1)
    piece("FloorBehind", room, V(8, 0.1, GLASS + 3), V(0, -0.05, 1.5 * GLASS + 1.6), engine.Color(0.8, 0.65, 0.48, 1))
    piece("Behind", room, V(8, 4, 0.1), V(0, 1.5, 2 * GLASS + 3), engine.Color(0.86, 0.82, 0.75, 1))

    piece("Floor", room, V(2, 0.1, 1.2), V(2, 1.95, 2.3), wood)
    for i = 1, 6 do self:rung("Rung" .. i, room, V(0.5, 0.035, 0.035), V(2, 0.3 * i, 1.62), wood) end
    for side = -1, 1, 2 do
        piece("Post", room, V(0.04, 2, 0.04), V(2 + 0.27 * side, 1, 1.62), wood)
        self:rung(side < 0 and "RailLeft" or "RailRight", room, V(0.04, 0.04, 0.7), V(2 + 0.4 * side, 2.55, 2.05), steel)
    end
    self.mirror = mirror.hang(V(0, 1.1, GLASS))
    self.player = self.mirror.player
end

function loft:rung(name, parent, size, position, color)
    piece(name, parent, size, position, color):AddComponent("Hestan.Climbable")
end

function loft:late_update() self.mirror:late_update() end
function loft:leave() self.mirror:take_down() end

return loft
