-- Without a headset the middle of the screen is what the player points at: a thing there comes to the hand that grips.
local aim = {}

-- The nearest of these hits that is a thing which nobody holds.
local function pick(hits)
    local nearest
    for _, hit in ipairs(hits) do
        local thing = hit.collider and hit.collider.object:GetComponentInParent("Hestan.Grabbable")
        if thing and not thing.BeingHeld and thing.object:GetComponent("PropItem") and (not nearest or hit.distance < nearest.distance) then
            nearest = hit
        end
    end
    return nearest
end

function aim:enter()
    if self.mark or not engine.FindComponent(Hestan.HestanPlayerController).ElevateCameraIfNoHMDPresent then return end
    self.mark = engine.Instantiate("ui/aim")
    local ring = self.mark:Find("Ring")
    local centre = self.mark:GetComponent("Palmvane.Interaction.CenterRaycastInteraction")
    centre.OnCheckRaycast:add(function(hits)
        local hit = pick(hits)
        centre.lastHasHit = hit ~= nil
        if hit then centre.LastHit = hit end
    end)
    centre.OnCenterHit:add(function() ring:SetActive(true) end)
    centre.OnCenterMiss:add(function() ring:SetActive(false) end)
end

return aim
