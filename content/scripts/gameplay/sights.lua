-- Without a headset, the hand can't aim, so shots, hooks, water, sprays, flames, light and teleports go to the place under the aiming dot.
local aim = require "gameplay.aim"
local layers = require "gameplay.layers"
local sights = { rotations = {} }

local NEAREST = 0.6 -- metres from the eyes; nearer objects aren't targets, because the hand is there

-- Returns the origin of the patient's limb under the dot, also if ice surrounds the patient, or nil. Flames and sprays only affect limbs
-- whose origin is within their narrow cone.
local function limb_under_dot()
    local hit = engine.Space.Ray(aim.eye, aim.ahead, aim.FAR, layers.LIMBS, engine.Triggers.Ignore)
    return hit and hit.collider and hit.collider.object.position
end

function sights:turn(nozzle, place)
    self.rotations[nozzle] = nozzle.localRotation
    nozzle:LookAt(place)
end
-- Turns the arc of a teleport by the angle between the dot and the middle of the view.
function sights:turn_arc()
    self.arc = self.arc or engine.FindComponent(Hestan.PlayerTeleport).TeleportBeginTransform
    self.rotations[self.arc] = self.arc.localRotation
    self.arc.rotation = engine.Quaternion.FromToRotation(engine.Camera.main.object.forward, aim.ahead) * self.arc.rotation
end
-- Turns all nozzles straight ahead again, because the next player may use a headset.
function sights:turn_back()
    for nozzle, rotation in pairs(self.rotations) do
        if engine.IsAlive(nozzle) then nozzle.localRotation = rotation end
    end
    self.rotations = {}
end

function sights:update()
    self:turn_back()
    if not aim.mark or not aim.ahead then return end
    self:turn_arc()
    for _, hand in pairs(aim.hands) do
        local item = hand.HeldGrabbable
        local thing = item and item.object
        local weapon = thing and thing:GetComponent(Hestan.RaycastWeapon)
        local hook = thing and thing:GetComponent(Hestan.GrappleShot)
        local water, cone = thing and thing:GetComponent(WaterGunV2), thing and thing:GetComponent(ConeTool)
        local drops, torch = thing and thing:GetComponent(WaterGun), thing and thing:GetComponent(Hestan.Flashlight)
        local healer = thing and thing:GetComponent(RagdollSculptingRaycaster)
        if weapon and weapon.MaxRange > NEAREST then -- excludes needles, whose range is shorter
            self:turn(weapon.MuzzlePointTransform, aim:point(weapon.MaxRange, weapon.ValidLayers, NEAREST))
        elseif hook then
            self:turn(hook.MuzzleTransform, aim:point(hook.MaxRange, hook.GrappleLayers, NEAREST))
        elseif water then
            self:turn(water.waterPointTransform, aim.spot)
        elseif healer then
            self:turn(healer.vertex, aim.spot)
        elseif torch then
            self:turn(torch.SpotLight.object, aim:point(torch.SpotLight.range, layers.SOLID, NEAREST))
        elseif drops then -- higher than the dot, because the drops fall on their way
            local place = aim:point(drops.fireForce * drops.maxDropLifeTime, layers.SOLID, NEAREST)
            local seconds = (place - drops.firePoint.position).length / drops.fireForce
            self:turn(drops.firePoint, place - engine.Space.gravity * (seconds ^ 2 / 2))
        elseif cone then
            self:turn(cone.vertex, limb_under_dot() or aim.spot)
            local marks = thing:GetComponentInChildren(PropDecal)
            if marks then self:turn(marks.object, marks.object.position * 2 - aim.spot) end -- its back faces the target
            self:turn(thing:Find("effect"), aim.spot) -- the visible cloud
        end
    end
end

return sights
