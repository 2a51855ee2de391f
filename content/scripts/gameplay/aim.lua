-- Without a headset the middle of the screen is what the player points at. A thing there comes to the hand that grips,
-- and an oximeter that is let go over a finger of the patient goes onto it.
local aim = {}

local NEAR = 5 -- degrees beside a finger that still mean it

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
    if not self.mark and engine.FindComponent(Hestan.HestanPlayerController).ElevateCameraIfNoHMDPresent then self:begin() end
end

function aim:begin()
    self.mark = engine.Instantiate("ui/aim")
    self.ring = self.mark:Find("Ring")
    self.centre = self.mark:GetComponent("Palmvane.Interaction.CenterRaycastInteraction")
    self.centre.OnCheckRaycast:add(function(hits)
        local hit = pick(hits)
        self.centre.lastHasHit = hit ~= nil
        if hit then self.centre.LastHit = hit end
    end)
end

-- The patient's finger that the player looks at, if any.
function aim:finger()
    local eye, nearest, least = engine.Camera.main.object.position, nil, NEAR
    for _, point in ipairs(engine.FindComponents(OximeterDetectPoint)) do
        local way = point.object.position - eye
        local off = engine.Vector3.Angle(way, self.centre.lastRayDirection)
        if off < least and way.length < self.centre.maxDistance then nearest, least = point.object, off end
    end
    return nearest and nearest:GetComponent("Hestan.SnapZone")
end

function aim:update()
    if not self.mark then return end
    local oximeter = engine.FindComponent(OximeterController)
    local thing = oximeter and oximeter.object:GetComponent("Hestan.Grabbable")
    local held = thing ~= nil and thing.BeingHeld and not oximeter.IsAttachFinger
    local finger = (held or self.held) and self:finger()
    if self.held and not held and finger and not oximeter.IsAttachFinger then oximeter:OnPutOnPhone(finger) end
    self.held = held
    self.ring:SetActive(self.centre.LastHitObject ~= nil or (held and finger ~= nil))
end

return aim
