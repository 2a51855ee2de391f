-- Strawberries give the patient a rash, which can be rubbed off with cream.
local patch = require "gameplay.rash"
local rash = {}

-- Points on the skin in the rest pose: right cheek, left cheek, forehead.
local PLACES = {engine.Vector3(0.049, 1.571, 0.081), engine.Vector3(-0.049, 1.571, 0.081), engine.Vector3(0, 1.656, 0.081)}
local RADIUS, REACH = 0.036, 0.04 -- metres
local RUB = 0.45                   -- fraction of the rash's width that is rubbed off in each frame
local FACE = 0.13                  -- metres around the mouth within which the patient likes cream even without a rash
local ITCHES, RELIEF = 1.2, 2.5    -- seconds that the patient looks startled by the rash, and smiles without it

function rash:enter()
    self.count, self.cured, self.patches = 0, 0, {}
    self.nozzle = engine.Find("cream"):FindDeep("cream_tip")
    self.room.figure:GetComponentInChildren("engine.Animator"):StartRoutine(coroutine.create(function()
        for i, place in ipairs(PLACES) do
            local made = patch.on(self.room.figure, place, RADIUS)
            made:cure()
            self.patches[i] = made
            if self.is_due then self:break_out() end
        end
    end))
end

function rash:break_out()
    self.is_due = #self.patches == 0 -- the patches are created over several frames
    if self.is_due then return end
    if self.patch then self.patch:cure() end
    self.patch, self.count = self.patches[math.random(#self.patches)], self.count + 1
    self.patch:break_out()
    self.room:feel("startled", ITCHES)
end

-- Until the player has cured a rash once.
function rash:hint() return self.patch and self.cured == 0 and "Rub the rash off with the cream" end

function rash:update()
    if not self.patch then
        if (self.nozzle.position - self.room.mouth.position).length < FACE then self.room:feel("smile", 0.3) end
        return
    end
    local left = self.patch.baker:GetDirty()
    local is_gone = self.patch:wipe(self.nozzle.position, REACH, RUB)
    if self.patch.baker:GetDirty() < left then self.room:feel("smile", 0.3) end
    if not is_gone then return end
    self.patch, self.cured = nil, self.cured + 1
    self.room:feel("smile", RELIEF, "tip")
end

return rash
