-- Toys for pranks on a patient, whose face reacts at once. Each toy is a module in fun/. The red button puts all items back.
local follower = require "gameplay.follower"
local face = require "gameplay.face"
local gaze = require "gameplay.gaze"
local lost = require "gameplay.lost"
local people = require "gameplay.people"
local TASK = "Feed, paint, wash or freeze the patient"
local room = { task = TASK, is_endless = true }

local HOME, AHEAD = engine.Vector3(0, 0, 1.2), engine.Quaternion.Euler(0, 180, 0)
local QUICK = 0.06 -- seconds until the face shows a mood
local TOYS = { -- complete names, because gameplay.prepare searches the scripts for names of modules
    "rooms.fun.stickers", "rooms.fun.sprays", "rooms.fun.food", "rooms.fun.ice", "rooms.fun.sleep", "rooms.fun.pen", "rooms.fun.rash",
    "rooms.fun.sight", "rooms.fun.lens", "rooms.fun.glass", "rooms.fun.car"
}
local MOODS = { -- the first active one is shown
    {name = "pain", shapes = {pain = 100}},
    {name = "startled", shapes = {brows_up = 100, mouth_o = 80}},
    {name = "squint", shapes = {brows_down = 100, blink_left = 45, blink_right = 45}},
    {name = "smile", shapes = {smile = 100}},
}
local OF_MOUTH = {pain = true, smile = true, mouth_o = true} -- shapes that get weaker as the mouth opens

function room:enter()
    self:call_patient()
    engine.Find("push_button_cap"):GetComponent("Hestan.Button").onButtonDown:add(function() lost.bring_back() end)
    self.remaining, self.toys = {}, {}
    for _, module in ipairs(TOYS) do
        local toy, name = setmetatable({room = self}, {__index = app.load_module(module)}), module:match("[^.]+$")
        self[name], self.toys[#self.toys + 1] = toy, toy -- for example, `self.ice` is the toy of fun/ice.lua
        app:call(toy, "enter")
    end
end

function room:call_patient()
    people.bring(self, "patient/playful", people.next(), true, HOME)
    self.bridge:SetBlackboardVariable("is_treatment", true)
    self.look_away = gaze:follow_player(self.patient)
    self.face = face.of(self.figure)
    self.follower = follower.of(self.patient)
    self.body = self.patient:GetComponentInChildren("PatientRagdoll")
    self.body.onPosture:add(function(posture)
        -- Patients get up where they have fallen, which may be far from the toys.
        if posture == engine.RagdollController.Posture.Standing then self.follower:go_to(HOME, AHEAD) end
    end)
    self.mouth = self.figure:FindDeep("kouqiang_virtual")
end

function room:leave()
    for _, toy in ipairs(self.toys) do app:call(toy, "leave") end
    self.look_away()
    if engine.IsAlive(self.patient) then GameUtility.Destroy(self.patient) end
end

-- --- the patient's reactions

-- Shows a mood in the patient's face for some seconds, and plays a sound. `self.remaining` has the seconds for each mood.
function room:feel(mood, seconds, sound)
    if self:is_frozen() and mood ~= "startled" then return end
    self.remaining[mood] = math.max(self.remaining[mood] or 0, seconds)
    self.sleep:wake()
    if sound then self:play(sound) end
end
function room:play(sound, where)
    AudioManager.Instance:Play("event:/gameplay/" .. sound, where or self.mouth, AudioManager.PlayMode.Single)
end

function room:update(seconds)
    if not engine.IsAlive(self.figure) then return end
    for _, toy in ipairs(self.toys) do app:call(toy, "update", seconds) end
    self.task = self:next_task()
    if not self:is_frozen() then self.follower:update(seconds) end
    local shown
    for _, mood in ipairs(MOODS) do
        local remaining = self.remaining[mood.name] or 0
        if remaining > 0 and not shown then shown = mood end
        self.remaining[mood.name] = math.max(0, remaining - seconds)
    end
    for _, mood in ipairs(MOODS) do
        for shape, weight in pairs(mood.shapes) do
            if OF_MOUTH[shape] then weight = weight * (1 - self.face.open) end
            self.face:glide(shape, mood == shown and weight or 0, 100 * seconds / QUICK)
        end
    end
end

-- Returns the hint of the first toy that has one, or the room's task.
function room:next_task()
    for _, toy in ipairs(self.toys) do
        local hint = toy.hint and toy:hint()
        if hint then return hint end
    end
    return TASK
end

-- --- callbacks of props

function room:is_frozen() return self.ice.surrounds_patient end
function room:on_pull_down() self.sleep:tear_off() end
function room:set_tongue_out(is_out) self:feel(is_out and "startled" or "smile", 1, "pull") end

return room
