-- Without a headset nobody can take aim with the hand: what it fires, sprays or burns with flies to where the dot is.
local aim = require "gameplay.aim"
local sights = { rests = {} }

local NEAREST = 0.6 -- metres from the eyes; the hand itself is nearer

function sights:turn(nozzle, place)
    self.rests[nozzle] = nozzle.localRotation
    nozzle:LookAt(place)
end
-- What a hand has put away points ahead again: the next one may be a headset's.
function sights:rest()
    for nozzle, rotation in pairs(self.rests) do
        if engine.IsAlive(nozzle) then nozzle.localRotation = rotation end
    end
    self.rests = {}
end

function sights:update()
    self:rest()
    if not aim.mark then return end
    for _, hand in pairs(aim.hands) do
        local item = hand.HeldGrabbable
        local thing = item and item.object
        local weapon = thing and thing:GetComponent(Hestan.RaycastWeapon)
        local water, cone = thing and thing:GetComponent(WaterGunV2), thing and thing:GetComponent(ConeTool)
        if weapon and weapon.MaxRange > NEAREST then -- no needle
            self:turn(weapon.MuzzlePointTransform, aim:point(weapon.MaxRange, weapon.ValidLayers, NEAREST))
        elseif water then
            self:turn(water.waterPointTransform, aim.spot)
        elseif cone then
            self:turn(cone.vertex, aim.spot)
            self:turn(thing:Find("effect"), aim.spot) -- the cloud that one sees
        end
    end
end

return sights
