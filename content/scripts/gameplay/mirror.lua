-- A mirror is a window: behind it is a mirrored copy of the room, with a second body that moves like the player's.
local people = require "gameplay.people"
local height = require "gameplay.height"
local mirror = {}
mirror.__index = mirror

-- Creates a mirror that is perpendicular to the z axis, with its centre at `place`. The space behind it has to be empty.
function mirror.hang(place)
    local V = engine.Vector3
    local self = setmetatable({ place = place, copies = {}, items = {}, marks = {} }, mirror)
    self.player = engine.FindComponent(Hestan.HestanPlayerController).object
    self.body = engine.Instantiate("player/body", self.player)
    for _, renderer in ipairs(self.body:GetComponentsInChildren("engine.Renderer")) do
        renderer.shadowCastingMode = engine.ShadowMode.ShadowsOnly -- players see only the shadow of their own body
    end
    self.root = engine.Create("Mirror")
    self.root.position, self.root.localScale = V(0, 0, place.z), V(1, 1, -1)
    self.beyond = engine.Create("Beyond", self.root)
    local side = place.z < 0 and 1 or -1 -- of the room
    engine.Shader.SetGlobalVector("_MirrorPlane", { 0, 0, side, -side * place.z }) -- the copy has the original's light and shadows
    local bind = self.body:GetComponent("Hestan.PlayerSkinBindingHelper")
    bind:StartBind()
    self.seen = bind:CreateDummyAvatar(V(0, 0, 0), engine.Quaternion.Euler(0, 0, 0), self.beyond).object
    people.dress(self.seen, "doctor")
    self.solver = self.body:GetComponent("engine.FullBodyIk")
    self.size, self.eye_level = self.solver.scale, height.usual
    return self
end

-- Makes the player's body as tall as the player. A smaller one would hang from the head, with its feet above the floor.
function mirror:fit_body()
    local size = self.size * (1 + height.stature / self.eye_level)
    if math.abs(size - self.solver.scale) < 0.001 then return end
    self.solver.scale, self.body.localScale = size, engine.Vector3(size, size, size)
    self.seen.localScale = self.body.localScale
end

-- Turns the player's body after the head, which can look aside without it.
local NECK, TURN = 40, 15 -- degrees between head and body, and degrees per second
function mirror:turn_body()
    local ahead, towards = self.player.rotation, engine.Quaternion.RotateTowards
    self.trunk = towards(ahead, towards(self.trunk or ahead, ahead, TURN * engine.Time.frameTime), NECK)
    self.body.rotation = self.trunk
end

-- Mirrors a model that doesn't move. `without` lists its parts on the mirror's own wall.
function mirror:show_room(address, without)
    local room = engine.Instantiate(address, self.root)
    room.localPosition = engine.Vector3(0, 0, -self.place.z)
    for _, name in ipairs(without) do room:Find(name):SetActive(false) end
    for _, collider in ipairs(room:GetComponentsInChildren("engine.Collider")) do collider.enabled = false end
    return room
end

function mirror:show_furniture(address, original)
    self:show_room(address, {}).localPosition = original.position - self.root.position
end

-- Creates a copy of an object that moves, and pairs their parts. Their poses are copied in every frame.
local function pair(address, original, root)
    local copy = engine.Instantiate(address, root)
    local pairs_of = {}
    local function add(from, to)
        pairs_of[#pairs_of + 1] = { from, to }
        for i = 0, to.childCount - 1 do
            local part = to:GetChild(i)
            local same = from:Find(part.name)
            if same then add(same, part) end
        end
    end
    add(original, copy)
    return pairs_of
end
local function follow_original(copy, root)
    local original, seen = copy[1][1], copy[1][2]
    if not engine.IsAlive(original) then return end
    seen.localPosition, seen.localRotation = original.position - root.position, original.rotation
    for i = 2, #copy do
        local from, to = copy[i][1], copy[i][2]
        to.localPosition, to.localRotation = from.localPosition, from.localRotation
    end
end

-- Mirrors another person.
function mirror:show_figure(address, figure)
    local copy = pair(address, figure, self.root)
    self.copies[#self.copies + 1] = copy
    return copy[1][2]
end

-- Mirrors an item, also while a hand holds it.
function mirror:show_item(address, item)
    local copy = pair(address, item, self.root)
    copy[1][2].name = "Mirrored " .. item.name -- so that a search by name finds the original
    for _, collider in ipairs(copy[1][2]:GetComponentsInChildren("engine.Collider")) do collider.enabled = false end
    self.items[#self.items + 1] = copy
end

-- Mirrors an object on or in a person's skin. `bone` is its parent in the person's copy. Only the appearance is copied, not the
-- behaviour.
local LOOKS = {
    ["engine.DecalProjector"] = { "material", "size", "pivot", "fadeFactor" }, ["engine.MeshRenderer"] = { "sharedMesh", "sharedMaterials" },
}
function mirror:show_mark(mark, bone)
    local seen = engine.Create("Mirrored " .. mark.name, bone) -- renamed, so that a search by name finds the original
    seen.layer, seen.localScale = mark.layer, mark.localScale
    for kind, fields in pairs(LOOKS) do
        local look = mark:GetComponent(kind)
        local same = look and seen:AddComponent(kind)
        for _, field in ipairs(look and fields or {}) do same[field] = look[field] end
    end
    self.marks[#self.marks + 1] = { mark, seen, mark.parent }
    for i = 0, mark.childCount - 1 do self:show_mark(mark:GetChild(i), seen) end
end
local function mirrored(direction) return engine.Vector3(direction.x, direction.y, -direction.z) end
-- Updates a mirrored mark; hides it when the original has healed or was pulled out.
local function follow(mark, seen, place)
    local is_there = engine.IsAlive(mark) and mark.active and mark.parent == place
    seen:SetActive(is_there)
    if not is_there then return end
    seen.localPosition, seen.localRotation = mark.localPosition, mark.localRotation
    local decal = mark:GetComponent("engine.DecalProjector")
    if not decal then return end
    seen:GetComponent("engine.DecalProjector").fadeFactor = decal.fadeFactor
    -- The decal's projection direction, independent of the bone's scale.
    seen.rotation = engine.Quaternion.LookRotation(mirrored(mark.forward), mirrored(mark.up))
end

-- Removes all mirrored persons, so that others can replace them.
function mirror:hide_figures()
    for _, copy in ipairs(self.copies) do GameUtility.Destroy(copy[1][2]) end
    self.copies, self.marks = {}, {}
end

-- Call this after the frame's update, when all bones are in place. Players who stand beside the glass can't see themselves in it;
-- their reflection is hidden, because its belly would stick out of the wall.
local BESIDE = 1.2 -- metres from the mirror's centre within which the player's hands can be visible
local CORNER = 1.3 -- metres from the centre of the glass to its corners, which can be in view when the centre isn't
function mirror:late_update()
    self:fit_body()
    self:turn_body()
    local eye = engine.Camera.main.object
    local offset = self.place - eye.position
    local is_seen = offset.length < 8 and engine.Vector3.Dot(offset, eye.forward) > 0.1 * offset.length - CORNER
    if is_seen ~= self.root.active then self.root:SetActive(is_seen) end
    if not is_seen then return end
    self.beyond:SetActive(math.abs(offset.x) < BESIDE)
    self.beyond.localPosition = self.player.position - self.root.position
    self.beyond.localRotation = self.player.rotation
    for _, copy in ipairs(self.copies) do follow_original(copy, self.root) end
    for _, copy in ipairs(self.items) do
        local item, seen = copy[1][1], copy[1][2]
        seen:SetActive(engine.IsAlive(item) and item.active)
        follow_original(copy, self.root)
    end
    for _, mark in ipairs(self.marks) do follow(table.unpack(mark)) end
end

function mirror:take_down()
    engine.Shader.SetGlobalVector("_MirrorPlane", { 0, 0, 0, 0 })
    for _, object in ipairs({ self.body, self.root }) do -- they may already be destroyed when the game ends
        if engine.IsAlive(object) then GameUtility.Destroy(object) end
    end
end

return mirror
