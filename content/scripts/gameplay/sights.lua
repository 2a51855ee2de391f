-- Without a headset nobody can take aim with the hand: what it fires flies to where the dot is.
local aim = require "gameplay.aim"
local sights = {}

local NEAREST = 0.6 -- metres from the eyes; the hand itself is nearer

local function under_dot(range, layers)
    local eye = engine.Camera.main.object
    local hit = engine.Space.Ray(eye.position + eye.forward * NEAREST, eye.forward, range, layers, engine.Triggers.Ignore)
    return hit and hit.collider and hit.point or eye.position + eye.forward * range
end

function sights:update()
    if not aim.mark then return end
    for _, hand in ipairs(engine.FindComponents(Hestan.Grabber)) do
        local weapon = hand.HeldGrabbable and hand.HeldGrabbable.object:GetComponent("Hestan.RaycastWeapon")
        if weapon and weapon.MaxRange > NEAREST then -- no needle
            weapon.MuzzlePointTransform:LookAt(under_dot(weapon.MaxRange, weapon.ValidLayers))
        end
    end
end

return sights
