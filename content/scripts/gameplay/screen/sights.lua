-- Without a headset, the hand can't aim, so shots, hooks, water, sprays, flames, light and teleports go to the place under the aiming dot.
local aim = require "gameplay.screen.aim"
local dot = require "gameplay.screen.dot"
local hands = require "gameplay.hands"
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
    local hit = engine.Space.Ray(dot.eye, dot.ahead, aim.FAR, layers.LIMBS, engine.Triggers.Ignore)
    return hit and hit.collider and hit.collider.object.position
end

function sights:turn(nozzle, place)
    self.rotations[nozzle] = nozzle.localRotation
    nozzle:LookAt(place)
end
-- Returns the place under the dot where a teleport should end. If the dot is on a wall, this is in front of it, at the height `floor`.
-- A ladder is a destination itself: it leads to the floor above.
local function landing_place(floor)
    for _, hit in ipairs(engine.Space.RayAll(dot.eye, dot.ahead, SIGHT, layers.SOLID)) do
        if hit.collider.object:GetComponent(Hestan.TeleportDestination) then return hit.point end
        if not hit.collider.isTrigger and hit.distance > NEAREST then
            if hit.normal.y > 0.5 then return hit.point end
            local place = hit.point + hit.normal * AWAY
            return engine.Vector3(place.x, floor, place.z)
        end
    end
    return dot.eye + dot.ahead * SIGHT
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
    local hit = engine.Space.SphereCast(dot.eye, WIDE, dot.ahead, aim.REACH, layers.LIMBS, engine.Triggers.Ignore)
    if not hit or not hit.collider then return 1 end
    local eye = engine.Camera.main.object
    local length = eye:InverseTransformPoint(nozzle.position).z - eye:InverseTransformPoint(hands[side].object.position).z
    return math.min(math.max(eye:InverseTransformPoint(hit.point).z - GAP - length, CLOSEST) / usual.z, 1)
end
-- The hand is an arm's length in front of the eyes. When a patient stands nearer, the nozzle would be inside or behind them, so the
-- hand moves towards the eyes. It stays at the same place on the screen.
function sights:keep_before_patient(side, nozzle, seconds)
    if not self.near[side] and (not nozzle or hands.usual[side]) then return end -- another module may be moving this hand
    local place = engine.FindComponent(Hestan.VREmulator)[side .. "ControllerPosition"]
    local usual = hands.usual[side] or place
    place = nozzle and engine.Vector3.MoveTowards(place, usual * room_for(side, nozzle, usual), PACE * seconds) or usual
    self.near[side] = (place - usual).length > 0
    hands:move(side, self.near[side] and place or nil)
end
-- Turns all nozzles straight ahead again, because the next player may use a headset.
function sights:turn_back()
    for nozzle, rotation in pairs(self.rotations) do
        if engine.IsAlive(nozzle) then nozzle.localRotation = rotation end
    end
    self.rotations = {}
end

-- For each kind of tool, a function that turns its nozzle to the place under the dot. It returns the nozzle if it has to stay in front of
-- patients.
local TOOLS = {
    { Hestan.RaycastWeapon, function(weapon)
        if weapon.MaxRange <= NEAREST then return nil end -- a needle
        sights:turn(weapon.MuzzlePointTransform, aim:point(weapon.MaxRange, weapon.ValidLayers, NEAREST))
        return weapon.MuzzlePointTransform
    end },
    { Hestan.GrappleShot, function(hook) sights:turn(hook.MuzzleTransform, aim:point(hook.MaxRange, hook.GrappleLayers, NEAREST)) end },
    { WaterGunV2, function(water)
        sights:turn(water.waterPointTransform, aim.spot)
        return water.waterPointTransform
    end },
    { RagdollSculptingRaycaster, function(healer) sights:turn(healer.vertex, aim.spot) end },
    { Hestan.Flashlight, function(torch) sights:turn(torch.SpotLight.object, aim:point(torch.SpotLight.range, layers.SOLID, NEAREST)) end },
    { WaterGun, function(drops) -- higher than the dot, because the drops fall on their way
        local place = aim:point(drops.fireForce * drops.maxDropLifeTime, layers.SOLID, NEAREST)
        local seconds = (place - drops.firePoint.position).length / drops.fireForce
        sights:turn(drops.firePoint, place - engine.Space.gravity * (seconds ^ 2 / 2))
        return drops.firePoint
    end },
    { ConeTool, function(cone)
        sights:turn(cone.vertex, limb_under_dot() or aim.spot)
        local marks = cone.object:GetComponentInChildren(PropDecal)
        if marks then sights:turn(marks.object, marks.object.position * 2 - aim.spot) end -- its back faces the target
        sights:turn(cone.object:Find("effect"), aim.spot) -- the visible cloud
        return cone.vertex
    end },
}
local function turn_nozzle(item)
    for _, kind in ipairs(item and TOOLS or {}) do
        local class, turn = table.unpack(kind)
        local tool = item.object:GetComponent(class)
        if tool then return turn(tool) end
    end
end

function sights:update(seconds)
    self:turn_back()
    if not dot.is_used or not dot.ahead then return end
    self:turn_arc()
    for _, side in ipairs(hands.sides) do self:keep_before_patient(side, turn_nozzle(hands[side].HeldGrabbable), seconds) end
end

return sights
