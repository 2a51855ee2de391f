-- A touch button recognises a drag only if the finger has already moved 30 pixels when the drag begins. Panels normally begin
-- drags after a few pixels, so the threshold is higher here.
local buttons = {}

function buttons:enter()
    self.usual = engine.EventSystem.current.pixelDragThreshold
    engine.EventSystem.current.pixelDragThreshold = 35
end
function buttons:leave()
    local events = engine.EventSystem.current -- nil when the game ends
    if events then events.pixelDragThreshold = self.usual end
end

return buttons
