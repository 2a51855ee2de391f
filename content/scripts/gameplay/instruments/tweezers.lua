-- The trigger closes the tweezers. An item that is stuck between their tips has to be pulled out, and a swelling is squeezed
-- until it bursts.
local aim = require "gameplay.screen.aim"
local dot = require "gameplay.screen.dot"
local release = require "gameplay.screen.release"

local CLOSED, OPEN = 0.4, 0.25 -- trigger values, 0 to 1
local AT_TIPS = 0.025            -- metres between the tips and a swelling that they squeeze
local NEAR_TIPS = 0.03           -- metres between the tips and an item that they grip: a lip keeps them away from a tooth

local function swelling_at(place)
    for _, shape in ipairs(engine.FindComponents(ShapeChangeController)) do
        if not shape.alreadyDestroyed and (shape.object.position - place).length < AT_TIPS then
            return shape.object:GetComponent("Hestan.Grabbable")
        end
    end
end
-- Returns the item nearest to the tips that has to be pulled out.
local function stuck_at(place)
    local nearest, distance = nil, NEAR_TIPS
    for _, item in ipairs(engine.FindComponents(TweezerPullableController)) do
        for _, part in ipairs(item.IsPulledOut and {} or item.object:GetComponentsInChildren(engine.Collider)) do
            local gap = (part:ClosestPoint(place) - place).length
            if gap < distance then nearest, distance = item, gap end
        end
    end
    return nearest and nearest.object:GetComponent("Hestan.Grabbable")
end
-- Chooses the item that the tweezers grip. Their thin ray alone would miss items right beside the tips. Without a headset, the
-- tweezers and the stuck item under the dot are brought together.
local function reach(tweezers)
    local ray = tweezers.clampRaycaster
    if not dot.is_used then
        ray.HoveredGrabbable = stuck_at(tweezers.clampPoint.position)
        return
    end
    local thing = aim:nearest(PropItem, aim.is_stuck)
    if not thing or ray.HoveredGrabbable then return end
    if thing:GetComponent("TweezerPullableController") then
        ray.HoveredGrabbable = thing:GetComponent("Hestan.Grabbable")
    else
        tweezers.object.position = tweezers.object.position + thing.position - tweezers.clampPoint.position
    end
end
local function close(tweezers)
    reach(tweezers)
    local swelling = swelling_at(tweezers.clampPoint.position)
    if not swelling then
        tweezers.clampRaycaster:TryPullOut()
        if not tweezers.clampRaycaster.IsGrabbing then
            AudioManager.Instance:Play("event:/gameplay/tweezers_empty", tweezers.object, AudioManager.PlayMode.Single)
        end
        -- Without a headset, the player's hand is shown at the tweezers until they open.
        if dot.is_used and tweezers.clampRaycaster.IsGrabbing then tweezers.selfGrabbable.ParentHandModel = true end
        return
    end
    tweezers.clampGrabber:GrabGrabbable(swelling)
    tweezers.selfGrabbable:AttachToGrabbable(swelling, Hestan.ControllerHand.None, 0, true, nil, PunctureType.Npc)
    tweezers:SwitchGrabMode(true) -- the tweezers stay on the swelling
end
local function is_squeezing(tweezers)
    local held = tweezers.clampGrabber.HeldGrabbable
    local shape = held and held.object:GetComponent("ShapeChangeController")
    return shape and not shape.alreadyDestroyed
end
-- Without a headset, moving the dot away or opening the tweezers pulls out what they hold, because the hand doesn't follow the dot,
-- and returns when they open.
local function pull_out(tweezers, is_opening)
    if not dot.is_used or tweezers.IsMouthOpen then return end
    for _, item in ipairs(engine.FindComponents(TweezerPullableController)) do
        if item.IsPulling and (is_opening or release.has_dot_left(item.object)) then item:ForcePullOut(tweezers) end
    end
end

return function(tweezers)
    tweezers.object:GetComponent("Hestan.GrabbableRelayEvents").onTrigger:add(function(pull)
        -- Without a headset, a short press is enough, as for items that are pulled out.
        if dot.is_used and is_squeezing(tweezers) then pull = 1 end
        tweezers:UpdateClampingValue(pull)
        if pull > CLOSED and tweezers.IsMouthOpen then
            close(tweezers)
            tweezers.IsMouthOpen = false
        elseif pull < OPEN and not tweezers.IsMouthOpen then
            pull_out(tweezers, true)
            tweezers:TryReleaseByGrabber()
            tweezers.IsMouthOpen = true
        end
    end)
    return function() pull_out(tweezers) end
end
