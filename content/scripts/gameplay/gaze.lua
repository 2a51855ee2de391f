-- What a patient does with its eyes while the player is there.
local gaze = {}

-- It looks at the player, and now and then at a hand that holds something. It shuts its eyes before a hand that comes near
-- them. Returns what ends it.
function gaze:follow_player(patient)
    local left, right = engine.Find("leftphysichand"), engine.Find("rightphysichand")
    local eyes = patient:GetComponentInChildren("EyeGazeEyelidController")
    local lids = patient:GetComponentInChildren("EyelidController")
    eyes:SetTargetPlayer(engine.Camera.main.object, left, right)
    eyes:SetStatue(EyeGazeEyelidController.EYEStatue.Normal)
    local watched = {}
    for _, hand in ipairs({left, right}) do
        lids:SetTargetTransform(hand)
        local grabber = hand:GetComponentInChildren("Hestan.Grabber")
        local taken = function() if engine.IsAlive(eyes) then eyes:grabItem(grabber.HandSide) end end
        local put_down = function() if engine.IsAlive(eyes) then eyes:releaseItem(grabber.HandSide) end end
        grabber.onGrabEvent:add(taken)
        grabber.onReleaseEvent:add(put_down)
        watched[#watched + 1] = function()
            if not engine.IsAlive(grabber) then return end -- the game ends
            grabber.onGrabEvent:remove(taken)
            grabber.onReleaseEvent:remove(put_down)
        end
    end
    return function()
        for _, stop in ipairs(watched) do stop() end
    end
end

return gaze
