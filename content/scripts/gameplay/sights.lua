-- Without a headset nobody can take aim with the hand: what it fires flies to where the dot is.
local aim = require "gameplay.aim"
local sights = {}

local NEAREST = 0.6 -- metres from the eyes; the hand itself is nearer

function sights:update()
    if not aim.mark then return end
    for _, hand in pairs(aim.hands) do
        local item = hand.HeldGrabbable
        local weapon = item and item.object:GetComponent(Hestan.RaycastWeapon)
        if weapon and weapon.MaxRange > NEAREST then -- no needle
            weapon.MuzzlePointTransform:LookAt(aim:point(weapon.MaxRange, weapon.ValidLayers, NEAREST))
        end
    end
end

return sights
