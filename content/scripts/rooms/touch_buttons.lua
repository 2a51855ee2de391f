-- Buttons take a finger for a drag once it is 30 pixels away when the drag begins. Panels begin one after a few pixels, so
-- here they wait a little longer.
local buttons = {}

function buttons:enter()
    self.usual = engine.EventSystem.current.pixelDragThreshold
    engine.EventSystem.current.pixelDragThreshold = 35
end
function buttons:leave()
    local events = engine.EventSystem.current -- none once the game ends
    if events then events.pixelDragThreshold = self.usual end
end

return buttons
