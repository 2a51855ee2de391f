-- A dozen recognisable characters and the doctor. Patients come in a fixed order, which starts with the first one for a new
-- player, so that recorded visits stay the same.
local PEOPLE = require("gameplay.layers").PEOPLE
local people = {}

local HAIR = {
    short = "wardrobe/hair/short", cropped = "wardrobe/hair/cropped", curls = "wardrobe/hair/curls",
    ring = "wardrobe/hair/ring", long = "wardrobe/hair/long", bun = "wardrobe/hair/bun",
}
local EYES = { brown = "wardrobe/eye_brown", grey = "wardrobe/eye_grey", hazel = "wardrobe/eye_hazel", green = "pictures/eye_green" }

-- `skin`, `gown` and `shorts` tint the model's own textures. `face` scales the length, depth and width of the head, `jaw` the
-- width of its lower part; `chest`, `belly` and `hips` scale depth and width. `wears` lists their own clothes. Patients
-- who are `bedded` stay longer and wear a gown.
local PERSONS = {
    {
        skin = "#fdfaf7", hair = "short #4a2e1f", gown = "#ffffff", shorts = "#4e8fa4", bedded = true,
        wears = { { "wardrobe/tops/checked", "#7fb0a8" }, { "wardrobe/trousers/trousers", "#5f6f8a" }, { "wardrobe/shoes/sneakers", "#f0efe9" } },
    },
    {
        skin = "#857063", hair = "cropped #1c1613", eyes = "brown", face = { 1.05, 1, 0.95 },
        chest = { 1, 1.05 }, jaw = 1.04, gown = "#ffd973", shorts = "#6b4a2b",
        wears = { { "wardrobe/tops/sweater", "#e0a33a" }, { "wardrobe/trousers/trousers", "#4a4a55" }, { "wardrobe/shoes/sneakers", "#6b4632" } },
    },
    {
        skin = "#ffffff", hair = "long #c98f45", eyes = "green", face = { 0.98, 1, 0.93 },
        chest = { 0.96, 0.94 }, belly = { 0.95, 0.94 }, jaw = 0.94, gown = "#99bfff", shorts = "#3d4a7a",
        wears = { { "wardrobe/tops/tshirt", "#c2506a" }, { "wardrobe/trousers/trousers", "#5b6f96" }, { "wardrobe/shoes/sneakers", "#f0efe9" } },
    },
    {
        skin = "#e3d4c4", hair = "ring #8b8781", beard = true, glasses = true, eyes = "hazel", face = { 0.98, 1.03, 1.06 },
        chest = { 1.08, 1.06 }, belly = { 1.35, 1.2 }, hips = { 1, 1.05 }, jaw = 1.06, gown = "#e0c8ff", shorts = "#7a3a45",
        wears = { { "wardrobe/tops/pullover", "#6f7f5a" }, { "wardrobe/trousers/trousers", "#7b6248" }, { "wardrobe/shoes/sneakers", "#5b3a2b" } },
    },
    {
        skin = "#b19580", hair = "curls #2a1a14", eyes = "brown", face = { 0.97, 1, 0.97 },
        chest = { 0.97, 0.95 }, belly = { 0.98, 0.96 }, hips = { 1, 1.06 }, jaw = 0.96, gown = "#99f299", shorts = "#3f6f4a", bedded = true,
        wears = { { "wardrobe/tops/tshirt", "#e8a24a" }, { "wardrobe/trousers/stiff_skirt", "#6f8fb5" }, { "wardrobe/shoes/sneakers", "#f0efe9" } },
    },
    {
        skin = "#ffffff", hair = "short #b8471f", beard = true, eyes = "grey", face = { 1.04, 1.02, 1.03 },
        chest = { 1.04, 1.05 }, jaw = 1.05, gown = "#d9a6ff", shorts = "#54407a",
        wears = { { "wardrobe/tops/checked", "#8fb0c9" }, { "wardrobe/trousers/shorts", "#8a6b4a" }, { "wardrobe/shoes/sneakers", "#3d6f7a" } },
    },
    {
        skin = "#f4f2eb", hair = "bun #b9b6b2", glasses = true, eyes = "grey", face = { 0.95, 1, 0.99 },
        chest = { 1, 0.97 }, belly = { 1.12, 1.06 }, hips = { 1, 1.05 }, gown = "#8cf2f2", shorts = "#3f7378",
        wears = { { "wardrobe/tops/pullover", "#a58bc7" }, { "wardrobe/trousers/stiff_skirt", "#8a5a6b" }, { "wardrobe/shoes/boots", "#4a3a35" } },
    },
    {
        skin = "#685852", hair = "curls #17110f", beard = true, eyes = "brown", face = { 1.02, 1, 1 },
        chest = { 1.06, 1.08 }, belly = { 0.98, 0.97 }, jaw = 1.06, gown = "#ffe08a", shorts = "#6f6f78",
        wears = { { "wardrobe/tops/tshirt", "#e0c83a" }, { "wardrobe/trousers/trousers", "#3d4f7a" }, { "wardrobe/shoes/sneakers", "#c23a3a" } },
    },
    {
        skin = "#f8f7e8", hair = "cropped #1a1614", eyes = "brown", face = { 0.96, 0.98, 1.05 },
        chest = { 0.97, 0.97 }, belly = { 0.92, 0.94 }, gown = "#f2f299", shorts = "#5a7a4a", bedded = true,
        wears = { { "wardrobe/tops/pullover", "#5f8fc0" }, { "wardrobe/trousers/shorts", "#c8b48a" }, { "wardrobe/shoes/sneakers", "#4a4a55" } },
    },
    {
        skin = "#ffffff", hair = "bun #e3d3a6", face = { 1.03, 1, 0.92 },
        chest = { 0.95, 0.93 }, belly = { 0.92, 0.92 }, jaw = 0.93, gown = "#ffc4f0", shorts = "#8a4a68",
        wears = { { "wardrobe/tops/plain", "#3f8f9c" }, { "wardrobe/trousers/shorts", "#4a4f6b" }, { "wardrobe/shoes/sneakers", "#d98a9a" } },
    },
    {
        skin = "#ccb6a2", hair = "long #2a1d18", glasses = true, eyes = "brown", face = { 0.97, 1, 0.95 },
        chest = { 0.97, 0.94 }, belly = { 0.95, 0.94 }, hips = { 1, 1.04 }, jaw = 0.95, gown = "#80a6e6", shorts = "#6b5f42",
        wears = { { "wardrobe/tops/plain", "#b9475a" }, { "wardrobe/trousers/shorts", "#4a4a55" }, { "wardrobe/shoes/boots", "#2e3138" } },
    },
    {
        skin = "#7a6860", hair = "ring #9a9894", eyes = "brown", face = { 1.05, 1.02, 1 },
        chest = { 1.06, 1.05 }, belly = { 1.25, 1.12 }, jaw = 1.04, gown = "#a8d8c0", shorts = "#43434a",
        wears = { { "wardrobe/tops/plain", "#7fb08a" }, { "wardrobe/trousers/trousers", "#5f5348" }, { "wardrobe/shoes/sneakers", "#e8e4da" } },
    },
    doctor = {
        skin = "#fdfaf7", hair = "short #4a2e1f", gown = "#ffffff", shorts = "#ffffff",
        wears = {
            { "wardrobe/tops/coat", "#ffffff" }, { "wardrobe/trousers/trousers", "#4f7f86" }, { "wardrobe/shoes/sneakers", "#f0efe9" },
            { "wardrobe/gloves/nitrile", "#4f9be0" },
        },
    },
}

local USUAL = { 1, 1, 1 } -- default scale
local SHOWS_LEGS = "wardrobe/trousers/stiff_skirt" -- a skirt without cloth simulation, because that would be too slow in a crowd
local HIDES_ARMS = { "wardrobe/tops/sweater", "wardrobe/tops/pullover", "wardrobe/tops/coat" }
local HIDES_LEGS = { "wardrobe/trousers/trousers" }
local EYEBALLS = { "l_eye", "r_eye" }
local DETAILED = { "body", "clothes", "l_eye", "r_eye", "mouth", "tongue" } -- meshes that the coarser levels of detail replace

local colour = GameUtility.HexToColor

local function turn() return math.floor(engine.Settings.Get("people.turn", 0)) end

-- Returns the number of the next person. If `who` is given, this person comes again, and then the ones after them.
function people.next(who)
    local now = who and who - 1 or turn()
    engine.Settings.Set("people.turn", (now + 1) % #PERSONS)
    return now % #PERSONS + 1
end

-- Remembers who was cured last, and returns that person; before the first cure, the last one whom the player will meet.
function people.cure(who) engine.Settings.Set("people.cured", who) end
function people.cured() return (math.floor(engine.Settings.Get("people.cured", #PERSONS)) - 1) % #PERSONS + 1 end

local function wears(person, ...)
    for _, one in ipairs(person.wears) do
        for _, thing in ipairs({ ... }) do
            if one[1] == thing then return true end
        end
    end
end

local function renderer_of(figure, name) return figure:FindDeep(name):GetComponent("engine.Renderer") end
local function tinted(renderer, slot, tint)
    local material = renderer:GetSharedMaterial(slot):Copy()
    material.color = colour(tint)
    return material
end

-- For each dressed figure, the objects that it wears (`things`), and its materials before clothes and eye colour replaced them.
local worn = {}
local function take_off(figure)
    for known in pairs(worn) do
        if not engine.IsAlive(known) then worn[known] = nil end
    end
    local former = worn[figure] or { things = {} }
    worn[figure] = { things = {} }
    for _, thing in ipairs(former.things) do
        if engine.IsAlive(thing) then GameUtility.Destroy(thing) end
    end
    if former.skin then renderer_of(figure, "body"):SetSharedMaterial(former.skin) end
    if not former.eye then return end
    for _, name in ipairs(EYEBALLS) do renderer_of(figure, name):SetSharedMaterial(former.eye) end
end
local function put(thing, place, figure)
    local made = engine.Instantiate(thing, place)
    table.insert(worn[figure].things, made)
    return made
end

-- Returns the skin without the arms and legs that clothes cover. Strongly bent limbs would poke through sleeves and trouser legs;
-- at coarse levels of detail, limbs would do so in any pose.
local function covered(person, skin)
    local arms, legs = wears(person, table.unpack(HIDES_ARMS)), wears(person, table.unpack(HIDES_LEGS))
    if not arms and not legs then return skin end
    local material = skin:Copy()
    material.mainTexture = engine.Load(
        arms and legs and "wardrobe/skin_without_arms_legs" or arms and "wardrobe/skin_without_arms" or "wardrobe/skin_without_legs", engine.Texture)
    material:SetFloat("_AlphaClip", 1)
    return material
end

-- Hides the parts of the body that clothes cover. The coarser levels of detail have everything in one mesh, including hair.
local function cover(figure, person, in_gown)
    local hidden = engine.Load("patient/hidden.material", engine.Material)
    local body, clothes = renderer_of(figure, "body"), renderer_of(figure, "clothes")
    local skin, gown, shorts = body:GetSharedMaterial(), clothes:GetSharedMaterial(), clothes:GetSharedMaterial(1)
    if not in_gown then worn[figure].skin, skin = skin, covered(person, skin) end
    body:SetSharedMaterials({ skin, hidden, not in_gown and wears(person, SHOWS_LEGS) and shorts or hidden })
    for _, name in ipairs({ "body_LOD1", "body_LOD2" }) do
        local coarse = renderer_of(figure, name)
        coarse:SetSharedMaterials({ skin, in_gown and gown or hidden, in_gown and shorts or hidden, hidden, renderer_of(figure, "l_eye"):GetSharedMaterial() })
    end
    clothes.object:SetActive(in_gown)
end

local function paint(figure, person)
    local body, clothes = renderer_of(figure, "body"), renderer_of(figure, "clothes")
    local skin = tinted(body, 0, person.skin)
    skin:SetFloat("_Skin", 1)
    skin:SetColor("_HairColor", colour(person.hair:match("#.*")))
    body:SetSharedMaterial(skin)
    clothes:SetSharedMaterials({ tinted(clothes, 0, person.gown), tinted(clothes, 1, person.shorts) })
end

local function build(figure, person)
    local chest, belly, hips = person.chest or USUAL, person.belly or USUAL, person.hips or USUAL
    local function scale(bone, x, y, z) figure:FindDeep(bone).localScale = engine.Vector3(x, y, z) end
    scale("Bip001 Head", table.unpack(person.face or USUAL))
    scale("xiaba02", 1, 1, person.jaw or 1) -- only the width, because a longer jaw would part the lips
    -- Child bones cancel out the scale of their parent.
    scale("Bip001 Pelvis", 1, hips[1], hips[2])
    scale("Bip001 Spine", 1, belly[1] / hips[1], belly[2] / hips[2])
    scale("Bip001 Spine1", 1, chest[1] / belly[1], chest[2] / belly[2])
    scale("Bip001 Neck", 1, 1 / chest[1], 1 / chest[2])
    for _, side in ipairs({ "L", "R" }) do
        scale("Bip001 " .. side .. " Clavicle", 1 / chest[2], 1 / chest[1], 1)
        scale("Bip001 " .. side .. " Thigh", 1, 1 / hips[1], 1 / hips[2])
    end
end

-- Returns a copy of a garment in its own colour, because everybody who wears the original shares its colours.
local function recoloured(thing, tint, renderer)
    local made, from = Vestiary.DressSlotDataAsset(), engine.Load(thing, Vestiary.DressSlotDataAsset)
    made:UpdateSlotData(from.asset, engine.Load(renderer, Vestiary.DressRendererAsset), { Vestiary.OverlayData(from.overlayList[1].asset) }, {})
    made.overlayList[1]:SetColor(0, colour(tint))
    return made
end

-- An eye mask replaces the glasses while it is worn.
local function put_on_glasses(figure)
    local place = figure:FindDeep("glasses_virtual")
    local glasses, zone = put("wardrobe/loose/glasses", place, figure), place:GetComponent(Hestan.SnapZone)
    glasses.layer = figure.layer
    if not zone then return end
    zone.OnSnapEvent:add(function(mask) -- the zone passes the mask on to the head, where it stays until it is pulled off
        if not engine.IsAlive(glasses) then return end -- the patient has been dressed again
        glasses:SetActive(false)
        local function show()
            mask.OnPullOffEvent:remove(show)
            if engine.IsAlive(glasses) then glasses:SetActive(true) end
        end
        mask.OnPullOffEvent:add(show)
    end)
end

local function put_on_head(figure, person)
    local style, tint = person.hair:match("(%S+) (%S+)")
    local hair = put(HAIR[style], figure:FindDeep("tofa_virtual"), figure):GetComponent("engine.Renderer")
    hair:SetSharedMaterial(tinted(hair, 0, tint))
    hair.object.layer = figure.layer
    figure:FindDeep("hair"):SetActive(false)
    if person.glasses then put_on_glasses(figure) end
    worn[figure].eye = renderer_of(figure, "l_eye"):GetSharedMaterial()
    local eye = worn[figure].eye:Copy()
    eye:SetFloat("_Eye", 1)
    if person.eyes then eye.mainTexture = engine.Load(EYES[person.eyes], engine.Texture) end
    for _, name in ipairs(EYEBALLS) do renderer_of(figure, name):SetSharedMaterial(eye) end
end

local function garments_of(person, in_gown)
    local things = {}
    for _, one in ipairs(in_gown and {} or person.wears) do things[#things + 1] = recoloured(one[1], one[2], "wardrobe/renderer_outfit") end
    if person.beard then things[#things + 1] = recoloured("wardrobe/hair/beard", person.hair:match("#.*"), "wardrobe/renderer_beard") end
    return things
end

local function put_on(figure, things)
    if #things == 0 then return end
    local outfit = put("wardrobe/outfit", figure, figure)
    local data = outfit:GetComponent("Vestiary.DressData")
    data.dressRoot = figure
    data.slotDataAssetTableList0[1].slotDataAssets = things
    outfit:GetComponent("Vestiary.SkinnedMeshCombiner"):CombineSkinMesh(data, true, 0)
    outfit:SetLayerOfTree(figure.layer)
    local beard = data:GetRendererByName("beard", 0)
    if beard then beard.object:AddComponent("engine.FacePart").face = renderer_of(figure, "body") end
end

-- Configures the levels of detail. The coarser figures wear the same clothes and hair.
local function choose_levels(figure)
    local group, fine = figure:FindDeep("body"):GetComponent("engine.LodGroup"), {}
    for _, name in ipairs(DETAILED) do fine[#fine + 1] = renderer_of(figure, name) end
    group.levels[1].renderers = fine
    for level, height in ipairs({ 0.3, 0.12, 0 }) do group.levels[level].screenRelativeTransitionHeight = height end
    group.size, group.localReferencePoint = 1.7, engine.Vector3(0, 0.9, 0)
end

-- Hair, garments and outfit take a moment each, so they are done in separate frames, one person after another.
local free_frame = 0 -- the first frame in which no figure is being dressed
local function change(figure, person, in_gown, on_ready)
    local begin = math.max(free_frame, engine.Time.frame + 2) -- the figure's first frames have enough other work
    free_frame = begin + 3
    Varnholt.LuaManager.Instance:StartRoutine(coroutine.create(function()
        while engine.Time.frame < begin do coroutine.yield() end
        if not engine.IsAlive(figure) then return end
        take_off(figure) -- an earlier call may have dressed the figure meanwhile
        put_on_head(figure, person)
        coroutine.yield()
        local things = garments_of(person, in_gown)
        coroutine.yield()
        if not engine.IsAlive(figure) then return end
        put_on(figure, things)
        cover(figure, person, in_gown)
        if on_ready then on_ready() end
    end))
end

-- Turns a figure into a person. Call this before anything is painted onto the figure, because bruises and stickers lie over these
-- materials. `in_gown` leaves arms and legs free for treatment; by default it depends on the person. In the first frames, while
-- the view is still faded out, everybody wears a gown. `on_ready` is called once the person is dressed.
function people.dress(figure, who, in_gown, on_ready)
    figure = figure:FindDeep("Bip001").parent
    local person = PERSONS[who]
    take_off(figure)
    paint(figure, person)
    build(figure, person)
    cover(figure, person, true)
    choose_levels(figure)
    if in_gown == nil then in_gown = person.bedded or false end
    change(figure, person, in_gown, on_ready)
end

-- Dresses a crowd of everybody except one person. Each figure is activated once it is dressed.
function people.arrive(figures, except)
    for i, figure in ipairs(figures) do
        people.dress(figure, (except + i - 1) % #PERSONS + 1, false, function() figure:SetActive(true) end)
    end
end

-- Brings a patient into a room: creates `figure` from the prefab at `address`, dresses it as the person `who`, and lets it face the
-- player. Sets the room's fields `patient`, `figure` and `bridge`, the component through which the game calls the room's functions.
function people.bring(room, address, who, in_gown, position)
    room.patient = engine.Instantiate(address)
    people.dress(room.patient, who, in_gown)
    room.patient.position, room.patient.eulerAngles = position, engine.Vector3(0, 180, 0)
    room.figure = room.patient:Find("b_00001_1")
    room.figure:SetLayerOfTree(PEOPLE)
    GameDataController.Instance:SetNpc(room.figure)
    room.bridge = room.figure:GetComponent("ExtensionsBehaviourTree")
    room.bridge.IsPatient = true
    room.bridge:SetLuaObject(room)
end

return people
