-- With a headset, shows the room's task in front of the player for a moment whenever it changes, unless the room has a board. On
-- screens, gameplay.screen.cards and gameplay.screen.hint show the task.
local headset = require "gameplay.headset"
local keep_visible = require "gameplay.keep_visible"
local LIMBS = require("gameplay.layers").LIMBS
local pause = require "gameplay.pause"
local prepare = require "gameplay.prepare"
local task = {}

local READING = 8  -- seconds that the card is shown, not counting the time in which the player looks down
local DOWN = -0.26 -- slope of the line of sight (15 degrees) below which players don't notice the card
local AHEAD = 2    -- metres to the card, which is out of the hands' reach
local STRAY, BACK = 0.8, 0.05 -- metres from the place ahead of the player at which the card starts to follow them, and stops
local ABOVE = 0.45 -- metres from the eyes up to the card, so that a standing patient doesn't hide it
local TOP = 1.6    -- metres from the eyes up to the highest place of the card, for players who look into a patient's face
local RISE = 3     -- metres per second at which the card goes up and down
local SPACE = 0.3  -- metres that have to be free below a raised card before it comes down

function task:enter()
    self:close()
    self.told = nil
end
function task:update()
    if prepare:is_leaving() then return self:close() end
    if pause:covers_room() then -- hides a card that the player may not have read yet, so it is shown again afterwards
        if engine.IsAlive(self.card) then self.told = nil end
        return self:close()
    end
    if not headset.is_on() then
        if engine.IsAlive(self.card) then self:close() end -- the headset was taken off
        return
    end
    if engine.IsAlive(self.card) then
        self:follow()
        if not self:rise() then keep_visible(self.card, 2) end
        self:count_down()
    end
    local text = app.room and not app.room.board and app.room.task
    if not text or text == self.told then return end
    self.told = text
    self:show(text)
end

local function ahead_of(eye) return engine.Vector3(eye.forward.x, 0, eye.forward.z).normalized * AHEAD end

function task:show(text)
    self:close()
    local eye = engine.Camera.main.object
    self.place = engine.Create("TaskPlace") -- stays ahead of the player, also where that is behind a wall
    self.movement = self.place:AddComponent("UIMovement")
    self.movement.m_Camera = eye
    self.place.position = eye.position + ahead_of(eye) + engine.Vector3(0, ABOVE, 0)
    self.card = engine.Instantiate("ui/task", self.place)
    self.card:Find("Text"):GetComponent("engine.Label").text = text
    self.time_left = READING
end
-- The card rests while the player reads it. If it followed each turn of the head, eyes could not reach the ends of its lines.
function task:follow()
    local eye = engine.Camera.main.object
    local offset = self.place.position - eye.position - ahead_of(eye)
    local distance = engine.Vector3(offset.x, 0, offset.z).length
    if distance > STRAY then self.movement.enabled = true elseif distance < BACK then self.movement.enabled = false end
end
function task:count_down()
    if engine.Camera.main.object.forward.y < DOWN then return end
    self.time_left = self.time_left - engine.Time.frameTime
    if self.time_left <= 0 then self:close() end
end
-- Whether a panel of the room is between `eye` and `point`.
local function is_behind_panel(eye, point)
    for _, canvas in ipairs(app.scene:GetComponentsInChildren("engine.Canvas")) do
        local from, to = canvas.object:InverseTransformPoint(eye), canvas.object:InverseTransformPoint(point)
        if from.z * to.z < 0 then
            local size, crossing = canvas.object:GetComponent("engine.Rectangle").size, from + (to - from) * (from.z / (from.z - to.z))
            if math.abs(crossing.x) < size.x / 2 and math.abs(crossing.y) < size.y / 2 then return true end
        end
    end
    return false
end
-- Whether a patient or a panel would be in front of the card if it were `lower` metres below its place.
function task:is_hidden(lower)
    local eye = engine.Camera.main.object.position
    for _, x in ipairs { -0.5, 0, 0.5 } do -- along the card's lower edge
        local point = self.place:TransformPoint(engine.Vector3(x, -0.15 - lower, 0))
        local offset = point - eye
        if engine.Space.RayAll(eye, offset, offset.length, LIMBS, engine.Triggers.Ignore)[1] or is_behind_panel(eye, point) then return true end
    end
    return false
end
-- Raises the card while a patient or a panel is in front of it, and returns whether one is. Otherwise the card would cover the face
-- that the player treats, or a panel that they use. Once there is space below the card, it comes down again.
function task:rise()
    local height, step = self.place.position.y - engine.Camera.main.object.position.y, RISE * engine.Time.frameTime
    local is_hidden = height <= TOP and self:is_hidden(0)
    local sinks = not is_hidden and height > ABOVE + step and not self:is_hidden(SPACE)
    if is_hidden or sinks then self.place.position = self.place.position + engine.Vector3(0, is_hidden and step or -step, 0) end
    return is_hidden
end
function task:close()
    if engine.IsAlive(self.place) then GameUtility.Destroy(self.place) end
end
task.dispose = task.close

return task
