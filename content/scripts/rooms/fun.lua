-- What one does to a patient when nobody watches: stickers, water, sweets, a spray, a flame. Its face answers at once.
local gaze = require "gameplay.gaze"
local room = {}

local HOME = engine.Vector3(0, 0, 1.2)
local PEOPLE = 8        -- their layer
local SQUINT = 0.3      -- seconds after the last drop
local SPRAYED = 0.7     -- metres from the mouth to a spray that it minds
local SMILE = 2         -- seconds after a present
local CHEWING = 1.5     -- seconds
local BITES = 3         -- a second

function room:enter()
    self.patient = engine.Instantiate("patient/playful")
    self.patient.position, self.patient.eulerAngles = HOME, engine.Vector3(0, 180, 0)
    self.figure = self.patient:Find("b_00001_1")
    self.figure:SetLayerOfTree(PEOPLE)
    GameDataController.Instance:SetNpc(self.figure)
    self.bridge = self.figure:GetComponent("ExtensionsBehaviourTree")
    self.bridge.IsPatient = true
    self.bridge:SetLuaObject(self)
    self.look_away = gaze:follow_player(self.patient)
    self.face = self.figure:GetComponent("engine.EyeModule").face
    self.wet, self.happy, self.chewing, self.open = 0, 0, 0, 0
    self.stickers, self.bites = 0, 0
    self:prepare_sweet()

    engine.Find("sticker_roll"):GetComponent("DecalSticker").OnHitCallBack:add(function()
        self.happy, self.stickers = SMILE, self.stickers + 1
        AudioManager.Instance:Play("event:/gameplay/item_attach", self.figure, AudioManager.PlayMode.Single)
    end)
    local gun = engine.Find("water_gun"):GetComponent("PropItem")
    gun.luaObject, gun.luaOnWaterGunHitNpc = self, function() self.wet = SQUINT end
    self:prepare_flame()
    self.mouth, self.cloud = self.figure:FindDeep("kouqiang_virtual"), engine.Find("spray_can"):Find("effect")
end

-- A flame leaves black marks, which water washes off.
function room:prepare_flame()
    self.bridge:SetBlackboardVariable("is_treatment", true)
    local thrower, nothing = engine.Find("flamethrower"), function() end
    local marks = thrower:Find("Scorch"):GetComponent("PropDecal")
    thrower:GetComponent("FlamethrowerDetector"):InitCallBack(function()
        self.wet, self.burns = SQUINT, (self.burns or 0) + 1
        marks:CalculateCrossSection()
    end, nothing, nothing)
end

function room:leave()
    app.timers:cancel(self.refill)
    self.look_away()
    if engine.IsAlive(self.patient) then GameUtility.Destroy(self.patient) end
end

-- The mouth opens for a sweet, and there is a new one on the trolley once it is eaten.
function room:prepare_sweet()
    local sweet = engine.Find("sweet")
    local food, place, hand = sweet:GetComponent("FeedController"), sweet:GetComponent("RecordGrabbablepos"), sweet:GetComponent("Hestan.Grabbable")
    food:InitCallBack(function() self.wants = true end, function() self.wants = false end, function()
        self.wants, self.chewing, self.happy, self.bites = false, CHEWING, CHEWING + SMILE, self.bites + 1
        AudioManager.Instance:Play("event:/gameplay/pull", self.figure, AudioManager.PlayMode.Single)
        local holder = hand:GetPrimaryGrabber()
        if holder then hand:DropItem(holder) end
        sweet:SetActive(false)
        self.refill = app.timers:after(CHEWING, function()
            sweet:SetActive(true)
            food:Recover()
            place:OnReset()
        end)
    end)
end

local function towards(value, goal, most)
    return value + math.max(-most, math.min(most, goal - value))
end
function room:shape(name, weight)
    self.face:SetBlendShapeWeight(self.face.sharedMesh:GetBlendShapeIndex(name), weight)
end

function room:update(passed)
    if not engine.IsAlive(self.figure) then return end
    if self.cloud.activeInTree and (self.cloud.position - self.mouth.position).length < SPRAYED then self.wet = SQUINT end
    self.wet, self.happy, self.chewing = math.max(0, self.wet - passed), math.max(0, self.happy - passed), math.max(0, self.chewing - passed)
    local goal = self.wants and 1 or self.chewing > 0 and 0.25 + 0.25 * math.sin(self.chewing * BITES * 2 * math.pi) or 0
    self.open = towards(self.open, goal, passed / 0.15)
    self:shape("jaw_open", 100 * self.open)
    self:shape("pain", self.wet > 0 and 100 or 0)
    self:shape("smile", self.happy > 0 and self.wet == 0 and 100 * (1 - self.open) or 0)
end

return room
