-- The clinic: one patient who is short of breath. A hand to hold calms; a blow frightens. The oximeter shows it.
local ads = require "gameplay.ads"
local company = require "gameplay.company"
local gaze = require "gameplay.gaze"
local instruments = require "gameplay.instruments"
local mirror = require "gameplay.mirror"
local people = require "gameplay.people"
local tidy = require "gameplay.tidy"
local clinic = {}

local REST, CALM, FRIGHT = 88, 98, 75 -- blood oxygen in percent: alone, with a hand to hold, and at the worst after blows
local PEOPLE = 8     -- their layer: what shines in the room does not mirror them
local BREATHLESS = 1 -- the illness on the board
local FEE, CURE = 20, 100 -- coins: for the first reading, and once it is low no more
local AD = 10             -- coins for an ad that was seen to its end
local DRESSING = 5        -- frames that a patient takes to put his things on
local SETTLES = 0.4       -- seconds until he sits still
local HINTS = {           -- the board's, for who is here for the first time
    measure = "Put the oximeter from the tray onto a finger\n把托盘里的血氧仪夹到病人手指上",
    calm = "Short of breath: hold the patient's hand\n呼吸困难：握住病人的手",
    cured = "Well again! Call the next one below the board\n已好转！在屏幕下方叫下一位病人",
}
local LIGHT = engine.Color(0.81, 0.91, 0.89) -- the notice's

clinic.task = HINTS.measure

local function risk_of(oxygen)
    if oxygen >= 95 then return "low" end
    if oxygen >= 90 then return "mid" end
    return "high"
end

function clinic:enter()
    self.owed = nil
    self:call_patient()
    self:prepare_oximeter()
    instruments:enter(self)
    self:fill_board()
    self:hide(function() self:hang_mirror() end)
    self.bring_back = tidy("Things")
    AudioManager.Instance:Play("event:/gameplay/room", nil, AudioManager.PlayMode.Single)
end

function clinic:update(passed)
    instruments:update()
    if engine.IsAlive(self.patient) then self.company:update(passed) end
end

function clinic:leave()
    self:leave_view()
    if self.mirror then self.mirror:take_down() end
    instruments:leave()
    self.look_away()
    if engine.IsAlive(self.patient) then GameUtility.Destroy(self.patient) end
    AudioManager.Instance:Stop("event:/gameplay/room")
end

-- --- what nobody should see

-- It is done a step a frame, and meanwhile the view has the notice's light. A teleport would uncover it too early: so it is
-- covered anew in each frame.
function clinic:hide(work)
    local begin = engine.Time.time
    self.is_hidden = true
    self.steps = coroutine.wrap(function()
        work()
        while engine.Time.time < begin + SETTLES do coroutine.yield(true) end
    end)
    self:cover_view()
end
function clinic:late_update()
    local steps = self.steps
    self.steps = nil -- one that fails ends them, and the view opens
    if steps and steps() then self.steps = steps end
    if self.steps then return self:cover_view() end
    if self.is_hidden then self:open_view() end
    if self.mirror then self.mirror:late_update() end
end

function clinic:light_view()
    local view = engine.FindComponent(Hestan.ScreenFader)
    if not view then return end
    app.timers:cancel(self.darkening)
    self.usual_fade = self.usual_fade or view.FadeColor
    view.FadeColor = LIGHT
    return view
end
function clinic:cover_view()
    local view = self:light_view()
    if view then view:SetSceneAlpha(1, true) end
end
function clinic:open_view()
    self.is_hidden = false
    local view = self:light_view()
    if not view then return end
    view:DoFadeOut()
    self.darkening = app.timers:after(0.8, function() view.FadeColor = self.usual_fade end)
end
function clinic:leave_view()
    app.timers:cancel(self.calling)
    app.timers:cancel(self.darkening)
    local view = engine.FindComponent(Hestan.ScreenFader)
    if not view then return end
    view.FadeColor = self.usual_fade
    if self.calling or self.is_hidden then view:DoFadeOut() end -- the next patient was called
end

function clinic:hang_mirror()
    self.mirror = mirror.hang(engine.Vector3(-0.75, 1.05, -3))
    coroutine.yield(true)
    local room = self.mirror:show_room("models/clinic.glb", { "wall_near", "door_frame" })
    room:Find("stool").localPosition = engine.Find("stool").position
    room:Find("ceiling").localScale = engine.Vector3(1, 1, 0.95) -- or it would reach into the loft's floor
    coroutine.yield(true)
    self:mirror_patient()
end
function clinic:mirror_patient()
    people.dress(self.mirror:show_figure("models/patient.glb", self.patient:Find("b_00001_1")), self.person)
    for _ = 1, DRESSING do coroutine.yield(true) end
end

-- The patient sits down on the stool, before the player.
function clinic:call_patient()
    self.oxygen, self.paid, self.cured, self.touched, self.breathes = REST, false, false, false, false
    local stool = engine.Find("stool")
    self.patient = engine.Instantiate("patient/patient")
    self.person = people.next()
    people.dress(self.patient, self.person)
    self.patient.position = stool.position
    self.patient.eulerAngles = engine.Vector3(0, 180, 0)
    self.patient:Find("b_00001_1"):SetLayerOfTree(PEOPLE)
    GameDataController.Instance:SetNpc(self.patient:Find("b_00001_1"))
    local bridge = self.patient:GetComponentInChildren("ExtensionsBehaviourTree")
    bridge.IsPatient = true
    bridge:SetLuaObject(self)
    self.body = self.patient:GetComponentInChildren("PatientRagdoll")
    self.body.OnHitEvent:add(function(force, point, is_dead, counts)
        if counts then self.oxygen = math.max(FRIGHT, self.oxygen - 8) end
    end)
    self.company = company.of(self.patient, stool, self.company and self.company.ways)
    bridge:EnableNpcMoveToDoctor(true)
    bridge:StartBehaviourTree()

    self.eyes = self.patient:GetComponentInChildren("engine.EyeModule")
    self.look_away = gaze:follow_player(self.patient)

    self.voice = self.patient:GetComponentInChildren("engine.AudioSource")
    self.limbs = self.patient:GetComponentsInChildren("LimbGrabbableCondition")
    self.hands, self.parts = {}, {}
    for _, limb in ipairs(self.patient:GetComponentsInChildren("Hestan.Grabbable")) do
        self.parts[limb] = true
        local name = limb.object.name -- who takes it by the wrist holds its hand, too
        if name:find("Hand") or name:find("Forearm") then self.hands[#self.hands + 1] = limb end
    end
end

-- --- the next one, whenever the player wants

function clinic:offer_next()
    self.next = app.scene:FindDeep("NextPatient")
    self.next:Find("Call"):GetComponent("engine.Button").onClick:add(function()
        self.next:SetActive(false)
        engine.BuildAhead({ "patient/patient" })
        local view = self:light_view()
        if view then view:DoFadeIn() end
        self.calling = app.timers:after(view and 1 / view.FadeInSpeed or 0, function()
            self.calling = nil
            self:change_patient()
        end)
    end)
end

function clinic:change_patient()
    self:free_things()
    self.look_away()
    self.mirror:hide_figures()
    GameUtility.Destroy(self.patient)
    self:hide(function()
        coroutine.yield(true) -- he goes at this frame's end
        self:call_patient()
        for _ = 1, DRESSING do coroutine.yield(true) end
        self:mirror_patient()
        instruments:meet_patient()
        self.bring_back()
        self.board:UpdateIllness(BREATHLESS, IllnessState.New, CURE, 5)
        self:show_earnings()
        self:show_oxygen(nil)
        self:hint(HINTS.measure)
    end)
end

-- Hands let go of the patient, and what sits on it comes off, so that neither goes with it.
function clinic:free_things()
    for _, hand in ipairs(engine.FindComponents(Hestan.Grabber)) do
        local held = hand.HeldGrabbable
        if held and self.parts[held] then hand:TryRelease() end
    end
    for _, item in ipairs(engine.FindComponents(Hestan.Grabbable)) do
        if self.parts[item.attachToGrabbable] then item:DetachFromGrabbable(true) end
    end
    for _, item in ipairs(self.patient:GetComponentsInChildren("Hestan.Grabbable", true)) do
        if not self.parts[item] then item.object:SetParent(nil) end
    end
end

-- --- the oximeter asks these, always with its own table first

function clinic:prepare_oximeter()
    local tool = { clinic = self }
    local oximeter = engine.FindComponent(OximeterController)
    self.oximeter = oximeter.object:GetComponent("Hestan.Grabbable")
    oximeter.LuaObject = tool
    oximeter.LuaCheckIsAttachable = function() return engine.IsAlive(self.patient) end
    oximeter.LuaGetOximeterData = function(_, last) return self:read_oxygen(last) end
    oximeter.LuaOnPutOn = function() self:show_oxygen(nil) end
end

function clinic:read_oxygen(last)
    local value = math.floor(self.oxygen + 0.5)
    local is_changed = value ~= math.floor(last.BloodOxygenValue + 0.5)
    self:show_oxygen(value)
    self:pay(value)
    return {
        blood_oxygen_value = value, is_changed = is_changed, death_risk = risk_of(value),
        death_rate = self:danger(), is_vampire = false,
    }
end

function clinic:danger()
    return math.max(0, math.min(0.9, (CALM - self.oxygen) / 20))
end

-- --- and the other instruments

local TEMPERATURE = 10001 -- the key that instruments ask a patient by

function clinic:get_npc_base_value(key)
    if key == TEMPERATURE then return 37.9 - (self.cured and 1.2 or 0) end
end
-- 120 at rest, more the worse it feels.
function clinic:pressure() return 120 + 4 * math.max(0, CALM - self.oxygen) end
function clinic:breathe(begins) self.breathes = begins end

-- --- what the patient's behaviour tells

function clinic:on_movement_complete_callback()
    self.patient:GetComponentInChildren("ExtensionsBehaviourTree"):SetBlackboardVariable("is_treatment", true)
end
function clinic:notify_treatment_start() end
function clinic:notify_treatment_complete() end

-- --- how the patient feels

-- Who takes it by the oximeter holds the finger in it.
function clinic:is_held()
    for _, hand in ipairs(self.hands) do
        if hand.BeingHeld then return true end
    end
    return self.oximeter.BeingHeld and self.parts[self.oximeter.attachToGrabbable] ~= nil
end

-- A hand lies on it somewhere.
function clinic:is_touched()
    for _, limb in ipairs(self.limbs) do
        if limb.canLeftGrabbed or limb.canRightGrabbed then return true end
    end
    return false
end

local said = {} -- kept, as the next patient says it too
function clinic:say(sound)
    said[sound] = said[sound] or engine.Load(sound, engine.AudioClip)
    self.voice.clip = said[sound]
    self.voice:Play()
end

function clinic:on_timer_tick(passed)
    if not engine.IsAlive(self.patient) then return end
    if not self.touched and self:is_touched() then
        self.touched = true
        self:say("sounds/patient_touched")
    end
    local goal = (self.cured or self.breathes or self:is_held()) and CALM or REST
    local step = (goal > self.oxygen and 2.5 or 0.5) * passed
    self.oxygen = self.oxygen + math.max(-step, math.min(step, goal - self.oxygen))
    self:show_mood()
end

-- Short of breath: worried, lips parted. Well: smiles.
function clinic:show_mood()
    local face, ill = self.eyes.face, math.max(0, math.min(1, (CALM - self.oxygen) / (CALM - REST)))
    for shape, weight in pairs({ brows_up = 60 * ill, pain = 45 * ill, smile = 100 * (1 - ill), mouth_e = 30 * (1 - ill) }) do
        face:SetBlendShapeWeight(face.sharedMesh:GetBlendShapeIndex(shape), weight)
    end
end

-- --- the board on the wall, and what the player earns

function clinic:fill_board()
    local board = app.scene:FindDeep("Board") -- the developers' console has one, too
    self.board = board:GetComponent("ClincInfoManager")
    self.oxygen_label = board:Find("Oxygen/Value"):GetComponent("engine.Label")
    self.coin_label = board:Find("Coins/Text"):GetComponent("engine.Label")
    self.reputation_label = board:Find("Reputation/Text"):GetComponent("engine.Label")
    self.hint_label = board:Find("Hint"):GetComponent("engine.Label")
    self:hint(HINTS.measure)
    self.board:AddIllness(BREATHLESS, "Low oxygen 血氧过低", "ui/illness_breath.sprite")
    self.board:UpdateIllness(BREATHLESS, IllnessState.New, CURE, 5)
    DataManager.GetMainPlayerInfoAsync(function(player)
        self.player = player
        self:show_earnings()
        if self.owed then self:earn(self.owed, 0) end
    end)
    self:offer_next()
    ads:offer(engine.Find("Earn/Watch"):GetComponent("engine.Button"), function()
        if self.player then self:earn(AD, 0) else self.owed = AD end -- the player may still be looked up
    end)
end

-- What to do now, on the board and on a screen.
function clinic:hint(text)
    self.task, self.hint_label.text = text, text
end

function clinic:show_oxygen(value)
    self.oxygen_label.text = value and value .. " %" or "-- %"
    self.board:UpdateDeath(self:danger())
end

-- What the player has, in place of what this patient's illness brings.
function clinic:show_earnings()
    if not self.player or not engine.IsAlive(self.coin_label) then return end
    self.coin_label.text, self.reputation_label.text = tostring(self.player.Coin), tostring(self.player.Reputation)
end

function clinic:pay(value)
    if not self.player then return end
    if not self.paid then
        self.paid = true
        self:hint(HINTS.calm)
        self:earn(FEE, 0)
    end
    if not self.cured and risk_of(value) == "low" then
        self.cured = true
        self:hint(HINTS.cured)
        self.next:SetActive(true)
        self:say("sounds/patient_well")
        self.board:UpdateIllness(BREATHLESS, IllnessState.Cure, CURE, 5)
        self:earn(CURE, 5)
    end
end

function clinic:earn(coins, reputation)
    self.player.Coin = self.player.Coin + coins
    self.player.Reputation = self.player.Reputation + reputation
    DataManager.SaveMainPlayerInfoAsync(self.player)
    AudioManager.Instance:Play("event:/ui/common/coin", nil, AudioManager.PlayMode.Single)
    self:show_earnings()
    print("earned " .. coins .. " coins, now " .. self.player.Coin)
end

return clinic
