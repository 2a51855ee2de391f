-- The illnesses of a patient. Each illness is a module in this folder, with its symptoms, diagnosis and cure.
local people = require "gameplay.people"
local chart = {}
chart.__index = chart

-- Each patient has the next illness of this list. Every second time through the list, each patient also has the illness after it.
-- Each name is a full module name, because gameplay.prepare searches the scripts for these.
local ILLNESSES = { "rooms.clinic.breath", "rooms.clinic.fever", "rooms.clinic.graze", "rooms.clinic.splinter" }
local TURN = "clinic.turn"         -- key of the setting with the number of patients who are well again
local ILL = "clinic.unpaid"        -- key of the setting with the person who isn't well yet (an old name, for saved games)
local STATES = { "clinic.first", "clinic.second" } -- keys of the settings with the states of this person's illnesses
local FOUND, CURED = 1, 2          -- values of these settings; an illness that isn't diagnosed yet has none
local FEE, CURE, FAME = 20, 100, 50 -- coins for a diagnosis; coins and reputation for a cure
local RELIEF = 1.5                 -- seconds until a cure shows in the face
local WELL = "Well again! Press \"Next patient\" on the wall"
local RICH = "Well again! The reception sells toys for your coins" -- replaces `WELL` after every fifth patient

-- Returns the person who comes next. A patient who isn't well yet returns when the player does.
function chart.next_person()
    local person = people.next(engine.Settings.Has(ILL) and math.floor(engine.Settings.Get(ILL, 1)) or nil)
    engine.Settings.Set(ILL, person)
    engine.Settings.Save() -- so that they return even after a crash
    return person
end

-- The current patient won't return.
function chart.dismiss()
    engine.Settings.Remove(ILL)
    for _, state in ipairs(STATES) do engine.Settings.Remove(state) end
end

local function are_cured(illnesses)
    for _, illness in ipairs(illnesses) do
        if not illness.is_cured then return false end
    end
    return true
end

-- Creates the chart of a new patient, or of one who returns.
function chart.new(room)
    local self = setmetatable({ room = room, illnesses = {}, in_gown = nil, is_well = false }, chart)
    local turn, count = math.floor(engine.Settings.Get(TURN, 0)), #ILLNESSES
    self:add(turn % count + 1)
    if turn // count % 2 == 1 then self:add((turn + 1) % count + 1) end
    if not are_cured(self.illnesses) then return self end
    chart.dismiss() -- the states belong to illnesses that this version of the game doesn't have
    return chart.new(room)
end
function chart:add(number)
    local key = STATES[#self.illnesses + 1]
    local state = engine.Settings.Get(key, 0)
    local illness = setmetatable({
        number = number, room = self.room, key = key, is_found = state >= FOUND, is_cured = state >= CURED, ill = state < CURED and 1 or 0,
    }, { __index = app.load_module(ILLNESSES[number]) })
    function illness.found() self:find(illness) end
    function illness.cured() self:cure(illness) end
    self.illnesses[#self.illnesses + 1], self.in_gown = illness, self.in_gown or illness.in_gown
end

-- Calls the function `what` of all uncured illnesses that have it. Returns whether there was one.
function chart:tell(what, ...)
    local is_handled = false
    for _, illness in ipairs(self.illnesses) do
        if not illness.is_cured and illness[what] then
            is_handled = true
            app:call(illness, what, ...)
        end
    end
    return is_handled
end

-- Returns the reading `what`: `usual` for a healthy patient, or the worst value among the uncured illnesses.
function chart:worst(what, usual)
    local worst = usual
    for _, illness in ipairs(self.illnesses) do
        local own = not illness.is_cured and illness[what] or usual
        if math.abs(own - usual) > math.abs(worst - usual) then worst = own end
    end
    return worst
end

-- Adds the illnesses' facial expressions to `shapes`. Returns how ill the patient looks, from 0 to 1.
function chart:look(shapes, seconds)
    local worst = 0
    for _, illness in ipairs(self.illnesses) do
        if illness.is_cured then illness.ill = math.max(0, illness.ill - seconds / RELIEF) end
        for shape, weight in pairs(illness.looks or {}) do
            shapes[shape], worst = math.max(shapes[shape] or 0, weight * illness.ill), math.max(worst, illness.ill)
        end
    end
    return worst
end

-- Pays the player for a diagnosis. The state of the illness is saved with the coins; otherwise players who leave and return, or whose
-- game is killed, would be paid again for the same one.
function chart:find(illness)
    if illness.is_found then return end
    illness.is_found = true
    engine.Settings.Set(illness.key, FOUND)
    self.room:earn(FEE, 0)
    self.room:show_chart()
end
function chart:cure(illness)
    if illness.is_cured then return end
    self:find(illness)
    illness.is_cured = true
    self.is_well = are_cured(self.illnesses)
    engine.Settings.Set(illness.key, CURED)
    if self.is_well then
        people.cure(self.room.person)
        local turn = engine.Settings.Get(TURN, 0) + 1
        engine.Settings.Set(TURN, turn)
        self.farewell = turn % 5 == 0 and RICH or WELL
        chart.dismiss()
    end
    self.room:say("sounds/patient_well")
    self.room:earn(CURE, FAME)
    self.room:show_chart()
end

-- Returns the next hint. All illnesses are diagnosed first, then cured. An illness that can't be cured while the patient wears the
-- oxygen mask has another hint for this time.
function chart:task()
    local next_one
    for _, illness in ipairs(self.illnesses) do
        if not illness.is_cured and (not next_one or next_one.is_found and not illness.is_found) then next_one = illness end
    end
    if not next_one then return self.farewell end
    if not next_one.is_found then return next_one.find end
    return self.room.gets_oxygen and next_one.cure_below_mask or next_one.cure
end

-- Tells the board the names of the illnesses. It shows them once they are diagnosed.
function chart.prepare(board)
    for number, module in ipairs(ILLNESSES) do
        local illness = app.load_module(module)
        board:AddIllness(number, illness.name, illness.icon)
        board:AddIllness(-number, "To examine", "ui/waiting.sprite")
    end
end
function chart:show(board)
    for _, illness in ipairs(self.illnesses) do
        if illness.is_found then
            board:RemoveIllness(-illness.number)
            board:UpdateIllness(illness.number, illness.is_cured and IllnessState.Cure or IllnessState.New, CURE, FAME)
        else
            board:UpdateIllness(-illness.number, IllnessState.Init, CURE, FAME)
        end
    end
end

return chart
