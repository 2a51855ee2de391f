-- A patient whom blows have knocked out comes to after some seconds. One who was thrown out of the world is put back.
local wake = {}

local OUT = 4    -- seconds
local ABYSS = -3 -- metres, below all floors

function wake:meet(figure)
    self.figure, self.out = figure, 0
    self.position, self.rotation = figure.position, figure.rotation
    self.body = figure.parent and figure.parent:GetComponentInChildren("PatientRagdoll")
end

function wake:on_timer_tick(passed)
    local figure = GameDataController.Instance:GetNpc()
    if not figure then return end
    if figure ~= self.figure then self:meet(figure) end
    if not self.body then return end
    if figure.position.y < ABYSS then self.body:Teleport(self.position, self.rotation) end
    self.out = self.body.state == engine.RagdollController.State.Dead and self.out + passed or 0
    if self.out > OUT then self.body:Resurrect() end
end

return wake
