-- `headset.is_on()` returns whether the player wears a headset, which can be put on or taken off at any time.
local headset = {}

function headset.is_on()
    local player = engine.FindComponent(Hestan.HestanPlayerController)
    return player ~= nil and not player.ElevateCameraIfNoHMDPresent
end

-- Moving the player would move what the hands hold, for example a patient's arm.
function headset.has_empty_hands()
    for _, hand in ipairs(engine.FindComponents(Hestan.Grabber)) do
        if hand.HoldingItem and not hand.IsProp then return false end
    end
    return true
end

return headset
