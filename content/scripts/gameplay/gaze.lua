-- Controls a patient's eyes.
local gaze = {}

-- The patient looks at the player, and sometimes at a hand that holds something. They close their eyes when a hand comes near
-- them. Returns a function that removes the listeners from the player's hands.
function gaze:follow_player(patient)
    local left, right = engine.Find("leftphysichand"), engine.Find("rightphysichand")
    local eyes = patient:GetComponentInChildren("EyeGazeEyelidController")
    local lids = patient:GetComponentInChildren("EyelidController")
    eyes:SetTargetPlayer(engine.Camera.main.object, left, right)
    eyes:SetStatue(EyeGazeEyelidController.EYEStatue.Normal)
    local subscriptions = {}
    for _, hand in ipairs({left, right}) do
        lids:SetTargetTransform(hand)
        local grabber = hand:GetComponentInChildren("Hestan.Grabber")
        local taken = function() if engine.IsAlive(eyes) then eyes:grabItem(grabber.HandSide) end end
        local put_down = function() if engine.IsAlive(eyes) then eyes:releaseItem(grabber.HandSide) end end
        grabber.onGrabEvent:add(taken)
        grabber.onReleaseEvent:add(put_down)
        subscriptions[#subscriptions + 1] = function()
            if not engine.IsAlive(grabber) then return end -- destroyed when the game ends
            grabber.onGrabEvent:remove(taken)
            grabber.onReleaseEvent:remove(put_down)
        end
    end
    return function()
        for _, stop in ipairs(subscriptions) do stop() end
    end
end

return gaze
