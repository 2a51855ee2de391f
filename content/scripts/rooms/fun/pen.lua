-- A pen that writes on the patient, and signs a form. A signed form pays coins and is replaced with a new one.
local purse = require "gameplay.purse"
local LIMBS = require("gameplay.layers").LIMBS
local pen = {}

local TRUNK = {["Bip001 Pelvis"] = true, ["Bip001 Spine1"] = true}
local INK = engine.Color(0.05, 0.08, 0.3, 1)
local LINE = 0.0025                              -- metres: half the width of a line
local BREAKS = 0.15                              -- seconds off the skin after which a line ends
local COVERS = 0.01                              -- metres to the side within which cloth still covers a place on the skin
local THICK = 0.01                               -- metres: more than the thickness of the cloth
local TICKLES = 0.3                              -- seconds that a touch of the pen makes the patient smile
local LIFTED = 1                                 -- seconds without a stroke after which the signature is complete
local SCRIBBLE = "event:/gameplay/scribble"
local SETTLED = 0.3                              -- seconds until the skin's texture can be copied quickly
local COARSE = {"body_LOD1", "body_LOD2"}        -- the figure at larger distances; its first materials are skin, shirt and shorts
local COINS = 25
local SHEET = engine.Vector3(0, 0.0052, -0.006)  -- position of the form on the clipboard

function pen:enter()
    self.signed, self.scribbled, self.time_off_skin = 0, 0, 0
    local marker = engine.Find("marker")
    self.tip = marker:FindDeep("pen_tip")
    local painter, grabbable = marker:GetComponentInChildren("TipPainter"), marker:GetComponent("Hestan.Grabbable")
    painter.onHit:add(function(touched) self:write(touched.object) end)
    grabbable.OnGrabEvent:add(function() painter.enabled = true end)
    grabbable.OnReleaseEvent:add(function() self.released_body = marker:GetComponent("engine.Body") end)
    self.skin, self.cloth, self.shorts = self:surface("body", 0, 0), self:surface("clothes", 0, 1), self:surface("clothes", 1, 2)
    self.shirt_triangles = #self.cloth.mesh.sharedMesh:GetTriangles(0) / 3
    self.coins = engine.Load("ui/icons.png", engine.Texture) -- keeps the texture loaded while there is no form
    self:lay_form()
end
function pen:surface(name, slot, coarse_slot)
    local mesh = self.room.figure:FindDeep(name):GetComponent("engine.SkinnedMeshRenderer")
    local surface = {mesh = mesh, ink = mesh.object:AddComponent("engine.Paintable"), is_inked = false}
    surface.ink.slot = slot
    mesh:NearestPlace(mesh.object, engine.Vector3(0, 0, 0)) -- the first search is slow, so it is done before the first stroke
    app.timers:after(SETTLED, function() -- copies the texture, which would also delay the first stroke
        if not engine.IsAlive(mesh) then return end
        surface.picture = surface.ink.picture
        for _, coarse in ipairs(COARSE) do
            self.room.figure:FindDeep(coarse):GetComponent("engine.Renderer"):SetSharedMaterial(mesh:GetSharedMaterial(slot), coarse_slot)
        end
    end)
    return surface
end
function pen:wash()
    for _, surface in ipairs({self.skin, self.cloth, self.shorts}) do
        if surface.is_inked then surface.ink:Clean() end
        surface.is_inked = false
    end
    self.scribbled = 0
end

function pen:write(touched)
    if touched == self.form then
        self.time_since_stroke = 0
    elseif 1 << touched.layer == LIMBS and not self.room:is_frozen() then
        self:scribble(touched)
    end
end

local function nearest(surface, part, point) return surface.mesh:NearestPlace(part, part:InverseTransformPoint(point)) end

-- Draws on the skin, or on the cloth that covers it.
function pen:scribble(limb)
    local at, ahead, surface = self.tip.position, self.tip.forward, self.skin
    local place = nearest(surface, limb, at)
    local height = engine.Vector3.Dot(at - place.point, place.normal)
    if height < 0 then -- between hips and chest, the tip sinks into the skin
        at = at + ahead * height
        place = nearest(surface, limb, at)
    end
    -- At the waist, the shirt moves with the chest, but the skin with the hips, so all cloth is searched there.
    local part = TRUNK[limb.name] and self.cloth.mesh.object or limb
    local cloth = nearest(self.cloth, part, at)
    -- If the found point is on the inside of the cloth, searches again from the outside.
    if engine.Vector3.Dot(cloth.normal, ahead) > 0 then cloth = nearest(self.cloth, part, cloth.point - ahead * THICK) end
    local offset = cloth.point - place.point
    local out = engine.Vector3.Dot(offset, place.normal)
    if cloth.triangle >= 0 and (offset - place.normal * out).length < math.max(COVERS, out) then
        place, surface = cloth, cloth.triangle < self.shirt_triangles and self.cloth or self.shorts
    end
    surface.is_inked = true
    surface.ink:PaintOnSkin(self.last_surface == surface and self.last_place or place, place, LINE, INK)
    if not self.last_place then AudioManager.Instance:Play(SCRIBBLE, self.tip) end
    self.last_place, self.last_surface, self.time_off_skin, self.scribbled = place, surface, 0, self.scribbled + 1
    self.room:feel("smile", TICKLES)
end

function pen:lay_form()
    self.form = engine.Instantiate("props/form", engine.Find("clipboard"))
    self.form.localPosition = SHEET
    self.form:GetComponent("PaperHelper"):ShowCoin(COINS)
end

function pen:lift(seconds)
    if self.released_body then self.released_body.isKinematic, self.released_body = false, nil end -- otherwise the pen would stay in the air
    self.time_off_skin = self.time_off_skin + seconds
    if not self.last_place or self.time_off_skin < BREAKS then return end
    self.last_place = nil
    AudioManager.Instance:Stop(SCRIBBLE)
end

function pen:update(seconds)
    self:lift(seconds)
    if not self.time_since_stroke then return end
    self.time_since_stroke = self.time_since_stroke + seconds
    if self.time_since_stroke < LIFTED then return end
    self.time_since_stroke, self.signed = nil, self.signed + 1
    self.form:GetComponent("PaperHelper"):Disappear()
    self.form = nil -- the pen may still write on it meanwhile
    purse:earn(COINS, 0)
    self.room:feel("smile", 2)
    AudioManager.Instance:Play("event:/ui/common/coin", nil, AudioManager.PlayMode.Single)
    self.next = app.timers:after(1.5, function() self:lay_form() end)
end
function pen:leave()
    app.timers:cancel(self.next)
    AudioManager.Instance:Stop(SCRIBBLE)
end

return pen
