-- A fitting room: an avatar, a mirror that shows its back, and a panel whose buttons go through all clothes.
local thumb = require "gameplay.screen.thumb"
local PEOPLE = require("gameplay.layers").PEOPLE
local wardrobe = { task = "Dress up in front of the mirror", is_endless = true }

-- The kinds of clothes: their index in the avatar's tables, and the clothes of this kind.
local KINDS = {
    Top = { index = 8, "wardrobe/tops/tshirt", "wardrobe/tops/sweater", "wardrobe/tops/tank", "wardrobe/tops/checked" },
    Trousers = { index = 9, "wardrobe/trousers/trousers", "wardrobe/trousers/skirt", "wardrobe/trousers/shorts" },
    Shoes = { index = 10, "wardrobe/shoes/sneakers", "wardrobe/shoes/boots", "wardrobe/shoes/socks" },
}
local MAKEUP = { Lipstick = "wardrobe/makeup/lipstick", Blush = "wardrobe/makeup/blush", Shadow = "wardrobe/makeup/eyeshadow" }
local MAKEUP_INDICES = { Lipstick = 0, Blush = 1, Shadow = 2 }
local ATTACHED = { -- items that are attached to a point of the skeleton
    Hair = {
        point = "tofa_virtual", "wardrobe/hair/short", "wardrobe/hair/curls", "wardrobe/hair/long",
        "wardrobe/hair/bun", -- from the front, it looks like short hair, so it doesn't come after it
        "wardrobe/hair/cropped", "wardrobe/hair/ring",
    },
    Glasses = { point = "glasses_virtual", "wardrobe/loose/glasses" },
    Hat = { point = "hat_virtual", "wardrobe/loose/party_hat" },
}
local COLOURS = { -- colours of top, trousers, shoes, hair, lips and eyelids
    { "#3f8f9c", "#3d4f7a", "#f0efe9", "#4a2e1f", "#c2304a", "#5b7fb5" },
    { "#e0a33a", "#7a4a55", "#7b4b32", "#c08a4a", "#8e2f6b", "#7a5bb5" },
    { "#b9475a", "#5f6f5a", "#2e3138", "#1d1b1e", "#e0664f", "#4f9a76" },
}
local PANELS = 5 -- layer
-- Panel on phones in landscape format, and in portrait format, where it hangs below the mirror.
local WIDE = { scale = 1.65, position = engine.Vector3(0.91, 1.24, 1.16) }
local TALL = { scale = 1.34, position = engine.Vector3(0.24, 0.9, 1.16) }
local SKINS = { "#ffffff", "#d8c4b8", "#9a8176" }

local function colour(text) return GameUtility.HexToColor(text) end

function wardrobe:enter()
    self.avatar = engine.Find("Avatar")
    self.refusals = { [self.avatar] = "Use the buttons to dress up" }
    self.data = self.avatar:GetComponent("Vestiary.DressData")
    self.combiner = self.avatar:GetComponent("Vestiary.SkinnedMeshCombiner")
    self.worn, self.loaded = {}, {}
    self.mirror = engine.Find("Mirror"):FindDeep("Glass"):GetComponent("Varnholt.CreateRTAndCamera")
    local panel = engine.Find("Wardrobe(Clone)/Panel") -- an update has a panel, too
    thumb.enlarge(panel, WIDE, TALL)
    for name in pairs(KINDS) do self:on_click(panel, name, function() self:next_garment(name) end) end
    for name in pairs(MAKEUP) do
        self:on_click(panel, name, function()
            self.worn[name] = not self.worn[name] and 1 or nil
            self:paint(name)
            self:show()
        end)
    end
    for name in pairs(ATTACHED) do
        self:on_click(panel, name, function()
            self:next_attached(name)
            self:save()
        end)
    end
    self:on_click(panel, "Colour", function() self:recolour() end)
    self:on_click(panel, "Skin", function()
        self.skin = self.skin % #SKINS + 1
        self.data:SetSkinColor(colour(SKINS[self.skin]))
        self:save()
    end)
    self:on_click(panel, "Undress", function() self:undress() end)
    self:restore()
end

-- Remembers what the avatar wears. `restore` dresses it again when the player returns.
function wardrobe:save()
    for _, list in ipairs { KINDS, MAKEUP, ATTACHED } do
        for name in pairs(list) do engine.Settings.Set("wardrobe." .. name, self.worn[name] or 0) end
    end
    engine.Settings.Set("wardrobe.colours", self.colours)
    engine.Settings.Set("wardrobe.skin", self.skin)
    engine.Settings.Save() -- otherwise the clothes would be lost if the game is killed
end
function wardrobe:restore()
    local function last(name, least) return math.max(math.floor(engine.Settings.Get("wardrobe." .. name, 0)), least or 0) end
    self.colours, self.skin = math.min(last("colours", 1), #COLOURS), math.min(last("skin", 1), #SKINS)
    self.data:SetSkinColor(colour(SKINS[self.skin]))
    for kind, list in pairs(KINDS) do
        self.worn[kind] = list[last(kind)] and last(kind)
        self:dress(kind)
    end
    for name in pairs(MAKEUP) do
        self.worn[name] = last(name) == 1 and 1 or nil
        self:paint(name)
    end
    for name in pairs(ATTACHED) do self:attach(name, last(name)) end
    self:show()
end

function wardrobe:on_click(panel, name, press) panel:Find(name):GetComponent("engine.Button").onClick:add(press) end

-- Puts on the next garment of a kind, or none after the last one.
function wardrobe:next_garment(kind)
    local list = KINDS[kind]
    local number = (self.worn[kind] or 0) + 1
    self.worn[kind] = number <= #list and number or nil
    self:dress(kind)
    self:show()
end

-- Loads an asset, and keeps it loaded.
function wardrobe:load(address, class)
    self.loaded[address] = self.loaded[address] or engine.Load(address, class)
    return self.loaded[address]
end

function wardrobe:dress(kind)
    local list, number = KINDS[kind], self.worn[kind]
    local things = {}
    if number then
        things[1] = self:load(list[number], Vestiary.DressSlotDataAsset)
        local order = { Top = 1, Trousers = 2, Shoes = 3 }
        things[1].overlayList[1]:SetColor(0, colour(COLOURS[self.colours][order[kind]]))
    end
    self.data.slotDataAssetTableList0[list.index].slotDataAssets = things
end

function wardrobe:paint(name)
    local index = MAKEUP_INDICES[name]
    if not self.worn[name] then return self.data:PutOffLip(index) end
    self.data:PutOnLip(self:load(MAKEUP[name], Vestiary.OverlayDataAsset), index)
    self:tint()
end

function wardrobe:tint()
    local now = COLOURS[self.colours]
    self.data:SetLipstickColor(colour(now[5]))
    self.data:SetEyeShadowColor(colour(now[6]))
    self.data:SetBlushColor(colour("#b03a3a"))
end

function wardrobe:next_attached(name) self:attach(name, (self.worn[name] or 0) + 1) end
-- Attaches an item of a kind. If the kind has no item with this number, the avatar wears none, or the first hair.
function wardrobe:attach(name, number)
    local list = ATTACHED[name]
    if not list[number] and name == "Hair" then number = 1 end
    self.worn[name] = list[number] and number
    if not self.worn[name] then return self.data:PutOff(list.point) end
    self.data:PutOn(self:load(list[number], engine.Template), list.point)
    if name == "Hair" then self.data:SetHairColor(colour(COLOURS[self.colours][4])) end
end

function wardrobe:recolour()
    self.colours = self.colours % #COLOURS + 1
    for kind in pairs(KINDS) do self:dress(kind) end
    self:tint()
    self.data:SetHairColor(colour(COLOURS[self.colours][4]))
    self:show()
end

function wardrobe:undress()
    for kind in pairs(KINDS) do
        self.worn[kind] = nil
        self:dress(kind)
    end
    for name, index in pairs(MAKEUP_INDICES) do
        self.worn[name] = nil
        self.data:PutOffLip(index)
    end
    for _, name in ipairs { "Glasses", "Hat" } do
        if self.worn[name] then self:next_attached(name) end
    end
    self:show()
end

-- Applies all changes to the avatar at once.
function wardrobe:show()
    self.combiner:CombineSkinMesh(self.data, true, 0)
    self.data:ComebineMeshComplete(0)
    self:save()
end

function wardrobe:update()
    if self.is_mirror_ready or not engine.IsAlive(self.mirror.mirrorCamera) then return end -- the mirror creates its camera when it starts
    self.is_mirror_ready = true
    self.mirror:SwitchZoomType(true)
    self.mirror:SetFOV(86)
    self.mirror:LookatTarget(self.avatar:FindDeep("Bip001 Pelvis"))
    for _, hand in ipairs(engine.FindComponents(Hestan.HandPhysics)) do
        for _, part in ipairs(hand.HandModel:GetComponentsInChildren("engine.Renderer")) do part.object.layer = PEOPLE end
    end
    -- Without panels, because the room's task would hang in the mirror, and without hands, because the player has no body in it.
    self.mirror.mirrorCamera.cullingMask = ~(1 << PANELS | 1 << PEOPLE)
end

-- Returns the avatar's renderer with this name.
function wardrobe:part(name) return self.data:GetRendererByName(name, 0) end

return wardrobe
