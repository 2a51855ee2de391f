-- `headset.is_on()` returns whether the player wears a headset, which can be put on or taken off at any time.
local headset = {}

function headset.is_on()
    local player = engine.FindComponent(Hestan.HestanPlayerController)
    return player ~= nil and not player.ElevateCameraIfNoHMDPresent
end

return headset
