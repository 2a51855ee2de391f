-- A water gun, a spray that burns in the eyes, and a flamethrower. The flame leaves black marks and melts ice. Water washes off
-- the marks, and everything else that the player has put on the patient.
local dot = require "gameplay.screen.dot"
local LIMBS = require("gameplay.layers").LIMBS
local sprays = {}

local SQUINT = 0.3  -- seconds that the patient squints after the last drop
local SOAKED = 0.8  -- seconds of water that wash off the ink
local JET = 10 -- metres: range of the water gun
local REACH = 0.9  -- metres: range of the spray; the flame is shorter
local FLAME = 1.5  -- metres per second: speed of the flame
local BROAD = 0.35 -- metres: radius of the cloud in which the eyes burn

function sprays:enter()
    self.drops, self.burns, self.wet_time, self.soaked_time, self.flame_time = 0, 0, 0, 0, 0
    local gun = engine.Find("water_gun"):GetComponent("PropItem")
    local nozzle = gun.object:FindDeep("water_gun_nozzle")
    gun.luaObject, gun.luaOnWaterGunHitNpc = self, function() -- also called when the water hits an item
        local hit = engine.Space.Ray(nozzle.position, nozzle.forward, JET, LIMBS, engine.Triggers.Ignore)
        if not (hit and hit.collider) then return end
        self.drops, self.wet_time = self.drops + 1, SQUINT
        self:hurt()
    end
    self:prepare_flame(engine.Find("flamethrower"))
    self.cloud = engine.Find("spray_can"):Find("effect")
    self.flame = engine.Find("flamethrower"):Find("effect")
    local flame_reach = self.flame.parent:GetComponent("FlamethrowerDetector").fovRange
    self.clouds, self.is_far = { { self.cloud, REACH }, { self.flame, flame_reach } }, false
end

-- The patient cries out once, until the pain has passed.
function sprays:hurt()
    local is_new = (self.room.remaining.pain or 0) <= 0 and not self.room:is_frozen()
    self.room:feel("pain", SQUINT, is_new and "wonder" or nil)
end

function sprays:prepare_flame(thrower)
    local marks, nothing, nozzle = thrower:Find("Scorch"):GetComponent("PropDecal"), function() end, thrower:FindDeep("flamethrower_nozzle")
    marks:InitCallBack(function(mark) -- removes marks behind the nozzle, because `PropDecal` searches in both directions
        if engine.Vector3.Dot(mark.position - nozzle.position, nozzle.forward) < 0 then GameUtility.Destroy(mark) end
    end, nothing)
    thrower:GetComponent("FlamethrowerDetector"):InitCallBack(function()
        local hit = engine.Space.Ray(nozzle.position, nozzle.forward, REACH, LIMBS, engine.Triggers.Ignore)
        if hit and hit.collider and self.flame_time < hit.distance / FLAME then return end -- the flame is still on its way
        if self.room:is_frozen() then return self.room.ice:melt(engine.Time.frameTime, nozzle.position) end
        self.burns = self.burns + 1
        self:hurt()
        marks:CalculateCrossSection()
    end, nothing, nothing)
end

function sprays:update(seconds)
    self.flame_time = self.flame.activeInTree and self.flame_time + seconds or 0
    if self.wet_time > 0 then self:soak(seconds) end
    self:watch_distance()
    if not self.cloud.activeInTree then return end
    local mouth = self.cloud:InverseTransformPoint(self.room.mouth.position)
    local is_in_cloud = mouth.z > 0 and mouth.z < REACH and mouth.x ^ 2 + mouth.y ^ 2 < BROAD ^ 2
    if is_in_cloud then self:hurt() end
end

-- Without a headset, the hands stay in front of the camera. A player who sprays towards the patient from too far away is asked to
-- step nearer, until the spray reaches the patient or the hand lets go.
function sprays:watch_distance()
    local is_far, is_held = self.is_far, false
    for _, one in ipairs(self.clouds) do
        local cloud, reach = table.unpack(one)
        is_held = is_held or cloud.parent:GetComponent(Hestan.Grabbable).BeingHeld
        if cloud.activeInTree then
            local mouth = cloud:InverseTransformPoint(self.room.mouth.position)
            is_far = mouth.z > reach and mouth.x ^ 2 + mouth.y ^ 2 < mouth.z ^ 2
        end
    end
    self.is_far = is_far and is_held and dot.is_used
end
function sprays:hint() return self.is_far and "Step nearer to the patient" end

function sprays:soak(seconds)
    self.wet_time, self.soaked_time = self.wet_time - seconds, self.soaked_time + seconds
    if self.soaked_time < SOAKED then return end
    self.soaked_time = 0
    if self.room.pen.scribbled > 0 then self.room.pen:wash() end
end

return sprays
