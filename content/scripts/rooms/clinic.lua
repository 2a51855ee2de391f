-- The clinic: patients come one after another, with illnesses from clinic/chart.lua. A player who holds their hand calms them,
-- and a blow frightens them; the oximeter shows both.
local ads = require "gameplay.ads"
local chart = require "rooms.clinic.chart"
local follower = require "gameplay.follower"
local face = require "gameplay.face"
local food = require "gameplay.food"
local gaze = require "gameplay.gaze"
local hands = require "gameplay.hands"
local instruments = require "gameplay.instruments"
local mirror = require "gameplay.mirror"
local people = require "gameplay.people"
local purse = require "gameplay.purse"
local stethoscope = require "gameplay.instruments.stethoscope"
local thumb = require "gameplay.screen.thumb"
local tidy = require "gameplay.tidy"
local clinic = {}

local LOW, CALM, FRIGHT = 88, 98, 75 -- blood oxygen in percent: short of breath, well, and the minimum after blows
local SHOCK = 8           -- percent of oxygen that a blow takes
local RECOVERS, TIRES = 2.5, 0.5 -- percent of oxygen per second
local WARM = 36.7         -- degrees Celsius: temperature of a healthy patient
local AD = 10             -- coins for an ad that was watched to its end
local DRESSING = 5        -- frames until a new patient is dressed
local SETTLES = 0.4       -- seconds until a new patient sits still
local WONDERS = 1.2       -- seconds that a patient looks puzzled after a treatment that they don't need
local LIGHT = engine.Color(0.81, 0.91, 0.89) -- colour of a covered view, the same as that of the notice when the game starts
local ICE = engine.Color(0.3, 0.7, 0.95, 1)

local function risk_of(oxygen)
    if oxygen >= 95 then return "low" end
    if oxygen >= 90 then return "mid" end
    return "high"
end

function clinic:enter()
    self:call_patient()
    self:prepare_oximeter()
    self.thermometer = engine.FindComponent(ThermometerController)
    self.food = setmetatable({ room = self }, { __index = food })
    self.food:enter()
    self.food:serve("ice_lolly", ICE, function() self:treat("eats_ice") end)
    instruments:enter(self)
    self:fill_board()
    self.is_dark = app.previous_address ~= nil -- the view has faded out in the previous room
    self:change_covered(function() self:hang_mirror() end)
    self.bring_back = tidy("Things")
end

function clinic:update(seconds)
    instruments:update()
    if not engine.IsAlive(self.patient) then return end
    self.follower:update(seconds)
    self.food:update(seconds)
end

function clinic:leave()
    self:restore_view()
    if self.mirror then self.mirror:take_down() end
    instruments:leave()
    self.food:leave()
    self.look_away()
    if engine.IsAlive(self.patient) then GameUtility.Destroy(self.patient) end
end

-- --- changes while the view is covered

-- Runs `work` as a coroutine, one step per frame, while a single colour covers the player's view. The view is covered again in
-- each frame, because a teleport would uncover it too early.
function clinic:change_covered(work)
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
    self.steps = nil -- if a step raises an error, the next ones are skipped and the view is uncovered
    if steps and steps() then self.steps = steps end
    if self.steps then return self:cover_view() end
    if self.is_hidden then self:uncover_view() end
    if self.mirror then self.mirror:late_update() end
end

-- Returns the component that covers the view, or nil. Its colour is `LIGHT`, unless the view is already dark, because a sudden
-- change from dark to light would dazzle the player.
function clinic:view_fader()
    local fader = engine.FindComponent(Hestan.ScreenFader)
    if not fader then return end
    app.timers:cancel(self.colour_reset)
    self.usual_fade = self.usual_fade or fader.FadeColor
    fader.FadeColor = self.is_dark and self.usual_fade or LIGHT
    return fader
end
function clinic:cover_view()
    local fader = self:view_fader()
    if fader then fader:SetSceneAlpha(1, true) end
end
function clinic:uncover_view()
    self.is_hidden = false
    local fader = self:view_fader()
    if not fader then return end
    fader:DoFadeOut()
    self.colour_reset = app.timers:after(0.8, function() fader.FadeColor = self.usual_fade end)
end
function clinic:restore_view()
    app.timers:cancel(self.calling)
    app.timers:cancel(self.colour_reset)
    local fader = engine.FindComponent(Hestan.ScreenFader)
    if not fader then return end
    fader.FadeColor = self.usual_fade
    if self.calling or self.is_hidden then fader:DoFadeOut() end -- the view is still covered for the next patient
end

function clinic:hang_mirror()
    self.mirror = mirror.hang(engine.Vector3(-0.75, 1.05, -3))
    coroutine.yield(true)
    local room = self.mirror:show_room("models/clinic.glb", { "wall_near", "door_frame" })
    room:Find("stool").localPosition = engine.Find("stool").position
    room:Find("ceiling").localScale = engine.Vector3(1, 1, 0.95) -- otherwise the ceiling would reach into the loft's floor
    self.mirror:show_furniture("models/clinic.glb#stool", engine.Find("doctor_stool"))
    self.mirror:show_furniture("models/clinic.glb#trolley", engine.Find("instrument_trolley"))
    self.mirror:show_furniture("models/upstairs.glb#ladder", engine.Find("Upstairs"):FindDeep("ladder"))
    self.mirror:show_furniture("models/tray.glb", engine.Find("Tray"))
    for _, thing in ipairs(engine.Find("Things"):GetChildren()) do
        if thing.name == "stethoscope" then -- its two ends and the tube move on their own
            self.mirror:show_item("models/stethoscope_headset.glb", thing:Find("stethoscope_headset"))
            self.mirror:show_item("models/stethoscope_tube.glb", thing:Find("stethoscope_rope"))
            self.mirror:show_item("models/stethoscope_head.glb", thing:Find("stethoscope_head"))
        else
            local model = "models/" .. thing.name:gsub("%(Clone%)$", "") .. ".glb"
            if engine.HasContent(model) then self.mirror:show_item(model, thing) end
        end
    end
    coroutine.yield(true)
    self:mirror_patient()
end
function clinic:mirror_patient()
    local copy = self.mirror:show_figure("models/patient.glb", self.figure)
    people.dress(copy, self.person, self.chart.in_gown)
    for _, mark in ipairs(self.marks) do self.mirror:show_mark(mark, copy:FindDeep(mark.parent.name)) end
    for _ = 1, DRESSING do coroutine.yield(true) end
end

-- Creates the next patient, on the stool in front of the player.
function clinic:call_patient()
    self.touched, self.gets_oxygen, self.is_measured, self.puzzled_time = false, false, false, 0
    local stool = engine.Find("stool")
    self.person = chart.next_person()
    self.chart = chart.new(self)
    self.oxygen = self.chart:worst("oxygen", CALM)
    people.bring(self, "patient/patient", self.person, self.chart.in_gown, stool.position)
    self.body = self.patient:GetComponentInChildren("PatientRagdoll")
    self.body.OnHitEvent:add(function(force, point, is_dead, counts)
        if counts then self.oxygen = math.max(FRIGHT, self.oxygen - SHOCK) end
    end)
    self.follower = follower.of(self.patient, stool, self.follower and self.follower.paths)
    self.bridge:EnableNpcMoveToDoctor(true)
    self.bridge:StartBehaviourTree()

    self.face = face.of(self.patient)
    self.mouth = self.patient:FindDeep("kouqiang_virtual")
    self.look_away = gaze:follow_player(self.patient)

    self.voice = self.patient:GetComponentInChildren("engine.AudioSource")
    self.limbs = self.patient:GetComponentsInChildren("LimbGrabbableCondition")
    self.hands, self.parts, self.marks = {}, {}, {}
    for _, limb in ipairs(self.patient:GetComponentsInChildren("Hestan.Grabbable")) do
        self.parts[limb] = true
        local name = limb.object.name -- taking the patient's wrist counts as holding the hand
        if name:find("Hand") or name:find("Forearm") then self.hands[#self.hands + 1] = limb end
    end
    self.chart:tell("begin")
end

-- Adds a symptom to the patient's skin, which is also visible in the mirror.
function clinic:mark(address, bone, place)
    local mark = engine.Instantiate(address, bone)
    mark.localPosition = place
    self.marks[#self.marks + 1] = mark
    return mark
end

-- Applies a treatment. Patients who don't need it only look puzzled.
function clinic:treat(how)
    if not self.chart:tell(how) then self.puzzled_time = WONDERS end
end

-- --- the next patient, when the player asks for one

function clinic:offer_next()
    self.next = app.scene:FindDeep("NextPatient")
    self.next:Find("Call"):GetComponent("engine.Button").onClick:add(function()
        self.next:SetActive(false)
        engine.BuildAhead({ "patient/patient" })
        self.is_dark = false
        local fader = self:view_fader()
        if fader then fader:DoFadeIn() end
        self.calling = app.timers:after(fader and 1 / fader.FadeInSpeed or 0, function()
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
    chart.dismiss()
    self:change_covered(function()
        coroutine.yield(true) -- the previous patient is destroyed at the end of this frame
        self:call_patient()
        for _ = 1, DRESSING do coroutine.yield(true) end
        self:mirror_patient()
        stethoscope:meet_patient()
        self.bring_back(function(thing) return not stethoscope:is_worn(thing) end)
        self.board:ClearIllnessList()
        self:show_chart()
    end)
end

-- Makes the player's hands release the patient, and takes off the instruments that the patient wears. Otherwise both would be
-- destroyed with the patient.
function clinic:free_things()
    for _, hand in ipairs(engine.FindComponents(Hestan.Grabber)) do
        local held = hand.HeldGrabbable
        if held and self.parts[held] then hand:TryRelease() end
    end
    for _, item in ipairs(engine.FindComponents(Hestan.Grabbable)) do
        if self:wears(item) then
            local hand = item:GetPrimaryGrabber() -- a hand may hold the item, for example to pump the cuff
            if hand then hands.pull_off(item, hand) else item:DetachFromGrabbable(true) end
        end
    end
    for _, item in ipairs(self.patient:GetComponentsInChildren("Hestan.Grabbable", true)) do
        if not self.parts[item] then item.object:SetParent(nil) end
    end
end

-- Returns a used item to its place, for the next patient.
function clinic:put_back(item)
    self.bring_back(function(thing) return thing == item.object end)
end

-- --- the oximeter's callbacks, whose first argument is its `LuaObject`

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
    self.chart:tell("oxygen_read", risk_of(value) == "low")
    return {
        blood_oxygen_value = value, is_changed = is_changed, death_risk = risk_of(value),
        death_rate = self:danger(), is_vampire = false,
    }
end

function clinic:danger()
    return math.max(0, math.min(0.9, (CALM - self.oxygen) / 20))
end

-- --- the other instruments

local TEMPERATURE = 10001 -- the key with which instruments ask for a patient's temperature

function clinic:get_npc_base_value(key)
    if key ~= TEMPERATURE then return end
    self.is_measured = true
    return self.chart:worst("warmth", WARM)
end
-- Degrees of the monitor's needle: 120 for a healthy patient, and more with less oxygen.
function clinic:pressure() return 120 + 4 * math.max(0, CALM - self.oxygen) end
function clinic:breathe(begins)
    self.gets_oxygen = begins
    if begins and self.chart:worst("oxygen", CALM) == CALM then self.puzzled_time = WONDERS end
end

-- --- callbacks of the patient's behaviour tree

function clinic:on_movement_complete_callback()
    self.bridge:SetBlackboardVariable("is_treatment", true)
end
function clinic:notify_treatment_start() end
function clinic:notify_treatment_complete() end

-- --- how the patient feels

-- Whether an item, such as the eye mask, is on the patient.
function clinic:wears(item) return self.parts[item.attachToGrabbable] ~= nil end

-- Whether the player holds the patient's hand, or the oximeter on their finger.
function clinic:is_held()
    for _, hand in ipairs(self.hands) do
        if hand.BeingHeld then return true end
    end
    return self.oximeter.BeingHeld and self:wears(self.oximeter)
end

-- Whether a hand touches the patient.
function clinic:is_touched()
    for _, limb in ipairs(self.limbs) do
        if limb.canLeftGrabbed or limb.canRightGrabbed then return true end
    end
    return false
end

local loaded_sounds = {} -- kept for the next patient
function clinic:say(sound)
    loaded_sounds[sound] = loaded_sounds[sound] or engine.Load(sound, engine.AudioClip)
    self.voice.clip = loaded_sounds[sound]
    self.voice:Play()
end

function clinic:on_timer_tick(seconds)
    if not engine.IsAlive(self.patient) then return end
    if not self.touched and self:is_touched() then
        self.touched = true
        self:say("sounds/patient_touched")
    end
    self.chart:tell("update", seconds)
    -- `is_measured` stays true, because after a short press the thermometer displays the temperature later than it requests it.
    if self.is_measured and self.thermometer.currentTemperature > WARM + 1 then self.chart:tell("fever_read") end
    local goal = (self.gets_oxygen or self:is_held()) and CALM or self.chart:worst("oxygen", CALM)
    local step = (goal > self.oxygen and RECOVERS or TIRES) * seconds
    self.oxygen = self.oxygen + math.max(-step, math.min(step, goal - self.oxygen))
    self:show_mood(seconds)
    self:show_task() -- an illness or the oxygen mask may have changed the hint
end

-- Updates the breathing rate and the facial expression: worried and with parted lips when short of breath, smiling when well, and
-- otherwise that of the illness.
function clinic:show_mood(seconds)
    local breathless = math.max(0, math.min(1, (CALM - self.oxygen) / (CALM - LOW)))
    self.follower.animator:SetFloat("breath", 1 + 0.8 * breathless)
    local shapes = { brows_up = 60 * breathless, pain = 45 * breathless }
    local ill = math.max(breathless, self.chart:look(shapes, seconds))
    self.puzzled_time = self.puzzled_time - seconds
    if self.puzzled_time > 0 then shapes.brows_up, ill = 100, 1 end
    shapes.smile, shapes.mouth_e = 100 * (1 - ill) * (1 - self.face.open), 30 * (1 - ill)
    for shape, weight in pairs(shapes) do self.face:shape(shape, weight) end
end

-- --- the board on the wall, and what the player earns

-- On phones, the board is larger, so that its texts can be read, and above the patient's head. The button for ads keeps its size, beside
-- the head.
local function enlarge_board()
    local panel, earn = app.scene:FindDeep("wall_panel"), app.scene:FindDeep("Earn")
    panel.position, panel.localScale = engine.Vector3(-0.38, 1.75, 3), engine.Vector3(1.85, 1.85, 1)
    earn.localPosition, earn.localScale = engine.Vector3(0.47, -0.44, 0.012), earn.localScale * 0.7
end

function clinic:fill_board()
    if thumb.has_phone() then enlarge_board() end
    local board = app.scene:FindDeep("Board") -- the developer console has an object of this name, too
    self.board = board:GetComponent("ClincInfoManager")
    self.oxygen_label = board:Find("Oxygen/Value"):GetComponent("engine.Label")
    self.coin_label = board:Find("Coins/Text"):GetComponent("engine.Label")
    self.reputation_label = board:Find("Reputation/Text"):GetComponent("engine.Label")
    self.hint_label = board:Find("Hint"):GetComponent("engine.Label")
    self.arrow = board:Find("Info/Arrow")
    self.arrow:Find("Fold"):GetComponent("engine.Button").onClick:add(function()
        self.is_unfolded = not self.is_unfolded
        self:make_room_for_hint()
    end)
    chart.prepare(self.board)
    self:show_chart()
    self.chart:tell("board_ready")
    purse:open(function() self:show_earnings() end)
    self:offer_next()
    local watch = engine.Find("Earn/Watch")
    watch:Find("Text"):GetComponent("engine.Label").text = "Watch an ad: <b>+" .. AD .. "</b> coins"
    ads:offer(watch:GetComponent("engine.Button"), function() self:earn(AD, 0) end)
end

-- Centres the hint in the space that the list of illnesses leaves free.
function clinic:make_room_for_hint()
    local board, list = self.board.object:GetComponent("engine.Rectangle"), self.board.infoRect
    local hint, bottom = self.hint_label.object:GetComponent("engine.Rectangle"), list.anchoredPosition.y - list.size.y
    hint.anchoredPosition = engine.Vector2(hint.anchoredPosition.x, bottom)
    hint.sizeDelta = engine.Vector2(hint.sizeDelta.x, board.size.y + bottom)
end

-- Shows the next hint on the board. The hint is also the room's `task`.
function clinic:show_task()
    self.task = self.chart:task()
    self.hint_label.text = self.task
end
-- Shows the patient's illnesses and the next hint on the board. An arrow unfolds the list if it has more than the visible line.
function clinic:show_chart()
    self.chart:show(self.board)
    local is_long = #self.chart.illnesses > 1
    if self.is_unfolded and not is_long then self.arrow:Find("Fold"):GetComponent("engine.Button"):Press() end
    self.arrow:SetActive(is_long)
    self:show_task()
    if self.chart.is_well then self.next:SetActive(true) end
    self:show_earnings()
end

-- Shows a reading of the oximeter and the danger that it reveals, or neither if `value` is nil.
function clinic:show_oxygen(value)
    self.oxygen_label.text = value and value .. "%" or "--%"
    self.board:UpdateDeath(value and self:danger() or 0)
end

-- Shows the player's coins and reputation. They replace the reward for a cure, which the board writes into the same labels.
function clinic:show_earnings()
    if not engine.IsAlive(self.coin_label) then return end
    self.coin_label.text, self.reputation_label.text = tostring(purse.Coin), tostring(purse.Reputation)
end

function clinic:earn(coins, reputation)
    purse:earn(coins, reputation)
    AudioManager.Instance:Play("event:/ui/common/coin", nil, AudioManager.PlayMode.Single)
    print("earned " .. coins .. " coins, now " .. purse.Coin)
end

return clinic
