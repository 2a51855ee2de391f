-- The patient looks surprised when the player looks at them through a magnifying glass.
local lens = {}

local NEAR = 0.35 -- metres between lens and mouth

function lens:enter()
    local thing = engine.Find("magnifier")
    self.glass, self.grabbable = thing:FindDeep("magnifier_lens"), thing:GetComponent("Hestan.Grabbable")
end

function lens:update()
    local is_near = self.grabbable.BeingHeld and (self.glass.position - self.room.mouth.position).length < NEAR
    if is_near then self.room:feel("startled", 0.2, not self.was_near and "wonder" or nil) end
    self.was_near = is_near
end

return lens
