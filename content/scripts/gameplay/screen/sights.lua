-- Without a headset, the hand can't aim, so shots, hooks, water, sprays, flames, light and teleports go to the place under the aiming dot.
local aim = require "gameplay.screen.aim"
local layers = require "gameplay.layers"
local sights = { rotations = {}, near = {} }

local NEAREST = 0.6  -- metres from the eyes; nearer objects aren't targets, because the hand is there
local WIDE = 0.15    -- metres: radius of the space around the line of sight in which a patient moves the hand
local GAP = 0.15     -- metres between the nozzle and the patient
local CLOSEST = 0.2  -- metres: minimum distance from the eyes to the hand
local PACE = 1.5     -- metres per second at which the hand moves
local SIGHT = 20     -- metres from the eyes within which a teleport finds the place under the dot
local AWAY = 0.4     -- metres between a wall and the landing place of a teleport that is aimed at the wall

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
-- Returns the place under the dot where a teleport should end. If the dot is on a wall, this is in front of it, at the height `floor`.
-- A ladder is a destination itself: it leads to the floor above.
local function landing_place(floor)
    for _, hit in ipairs(engine.Space.RayAll(aim.eye, aim.ahead, SIGHT, layers.SOLID)) do
        if hit.collider.object:GetComponent(Hestan.TeleportDestination) then return hit.point end
        if not hit.collider.isTrigger and hit.distance > NEAREST then
            if hit.normal.y > 0.5 then return hit.point end
            local place = hit.point + hit.normal * AWAY
            return engine.Vector3(place.x, floor, place.z)
        end
    end
    return aim.eye + aim.ahead * SIGHT
end
-- Turns the arc of a teleport so that it ends there, or as near to it as the arc reaches.
function sights:turn_arc()
    if engine.Time.scale == 0 then return end -- paused
    self.teleport = self.teleport or engine.FindComponent(Hestan.PlayerTeleport)
    local arc, gravity = self.teleport.TeleportBeginTransform, -engine.Space.gravity.y
    local offset = landing_place(self.teleport.object.position.y) - arc.position
    local level = engine.Vector3(offset.x, 0, offset.z)
    -- In slow motion the physics step is shorter, but the arc keeps its speed.
    local squared = (self.teleport.SimulationVelocity * engine.Time.step / math.min(engine.Time.scale, 1)) ^ 2
    local root = squared ^ 2 - gravity * (gravity * level.length ^ 2 + 2 * offset.y * squared)
    local height = root > 0 and (squared - math.sqrt(root)) / gravity or -- of the lower one of two arcs that end there
        level.length * math.sqrt(squared / (squared - 2 * gravity * math.min(offset.y, 0))) -- of the farthest arc
    self:turn(arc, arc.position + level + engine.Vector3(0, height, 0))
end
-- Returns the distance from the eyes at which the hand's nozzle is in front of the patient under the dot, as a fraction of the usual one.
local function room_for(side, nozzle, usual)
    local hit = engine.Space.SphereCast(aim.eye, WIDE, aim.ahead, aim.REACH, layers.LIMBS, engine.Triggers.Ignore)
    if not hit or not hit.collider then return 1 end
    local eye = engine.Camera.main.object
    local length = eye:InverseTransformPoint(nozzle.position).z - eye:InverseTransformPoint(aim.hands[side].object.position).z
    return math.min(math.max(eye:InverseTransformPoint(hit.point).z - GAP - length, CLOSEST) / usual.z, 1)
end
-- The hand is an arm's length in front of the eyes. When a patient stands nearer, the nozzle would be inside or behind them, so the
-- hand moves towards the eyes. It stays at the same place on the screen.
function sights:keep_before_patient(side, nozzle, seconds)
    if not self.near[side] and (not nozzle or aim.usual[side]) then return end -- another module may be moving this hand
    local place = engine.FindComponent(Hestan.VREmulator)[side .. "ControllerPosition"]
    local usual = aim.usual[side] or place
    place = nozzle and engine.Vector3.MoveTowards(place, usual * room_for(side, nozzle, usual), PACE * seconds) or usual
    self.near[side] = (place - usual).length > 0
    aim:move_hand(side, self.near[side] and place or nil)
end
-- Turns all nozzles straight ahead again, because the next player may use a headset.
function sights:turn_back()
    for nozzle, rotation in pairs(self.rotations) do
        if engine.IsAlive(nozzle) then nozzle.localRotation = rotation end
    end
    self.rotations = {}
end

function sights:update(seconds)
    self:turn_back()
    if not aim.mark or not aim.ahead then return end
    self:turn_arc()
    for side, hand in pairs(aim.hands) do
        local item, nozzle = hand.HeldGrabbable, nil
        local thing = item and item.object
        local weapon = thing and thing:GetComponent(Hestan.RaycastWeapon)
        local hook = thing and thing:GetComponent(Hestan.GrappleShot)
        local water, cone = thing and thing:GetComponent(WaterGunV2), thing and thing:GetComponent(ConeTool)
        local drops, torch = thing and thing:GetComponent(WaterGun), thing and thing:GetComponent(Hestan.Flashlight)
        local healer = thing and thing:GetComponent(RagdollSculptingRaycaster)
        if weapon and weapon.MaxRange > NEAREST then -- excludes needles, whose range is shorter
            nozzle = weapon.MuzzlePointTransform
            self:turn(nozzle, aim:point(weapon.MaxRange, weapon.ValidLayers, NEAREST))
        elseif hook then
            self:turn(hook.MuzzleTransform, aim:point(hook.MaxRange, hook.GrappleLayers, NEAREST))
        elseif water then
            nozzle = water.waterPointTransform
            self:turn(nozzle, aim.spot)
        elseif healer then
            self:turn(healer.vertex, aim.spot)
        elseif torch then
            self:turn(torch.SpotLight.object, aim:point(torch.SpotLight.range, layers.SOLID, NEAREST))
        elseif drops then -- higher than the dot, because the drops fall on their way
            local place = aim:point(drops.fireForce * drops.maxDropLifeTime, layers.SOLID, NEAREST)
            nozzle = drops.firePoint
            local flight = (place - nozzle.position).length / drops.fireForce -- seconds
            self:turn(nozzle, place - engine.Space.gravity * (flight ^ 2 / 2))
        elseif cone then
            nozzle = cone.vertex
            self:turn(nozzle, limb_under_dot() or aim.spot)
            local marks = thing:GetComponentInChildren(PropDecal)
            if marks then self:turn(marks.object, marks.object.position * 2 - aim.spot) end -- its back faces the target
            self:turn(thing:Find("effect"), aim.spot) -- the visible cloud
        end
        self:keep_before_patient(side, nozzle, seconds)
    end
end

return sights
