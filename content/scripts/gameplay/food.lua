-- A patient opens their mouth for food, and snaps at food that comes close to it or is released in front of it. Eaten food is soon
-- replaced. The room provides the patient's `mouth` and `face`, and optionally a function `is_frozen()` and `gets_oxygen`, which is true
-- while the patient wears the oxygen mask. Patients who wear it or are unconscious don't eat.
local dot = require "gameplay.screen.dot"
local food = {}

local CHEWING = 1.5 -- seconds of chewing, after which the food is replaced
local BITES = 3     -- bites per second
local CLOSE = 0.16  -- metres between the mouth and held food at which the patient snaps at it
local SNAPS = 0.8   -- metres between the mouth and released food at which the patient snaps at it
local POINTED = 2   -- metres at which the patient snaps without a headset, when the aiming dot is on the mouth
local AIMED = 12    -- degrees: maximum angle between the mouth and the middle of the view, or the dot

function food:enter()
    self.bites, self.chewing, self.refills, self.wanted = 0, 0, {}, {}
end
function food:leave()
    for _, refill in pairs(self.refills) do app.timers:cancel(refill) end
end

-- Makes the object `name` edible. `colour` is the colour of the crumbs; `eaten` is called once the object is eaten.
function food:serve(name, colour, eaten)
    local thing = engine.Find(name)
    local meal, original, grabbable = thing:GetComponent("FeedController"), thing:GetComponent("RecordGrabbablepos"), thing:GetComponent("Hestan.Grabbable")
    meal:InitCallBack(function() self.wanted[name] = meal end, function() self.wanted[name] = nil end, function()
        self.wanted[name] = nil
        local holder = grabbable:GetPrimaryGrabber()
        if holder then grabbable:DropItem(holder) end
        thing:SetActive(false)
        self.refills[name] = app.timers:after(CHEWING, function()
            thing:SetActive(true)
            meal:Recover()
            original:OnReset()
        end)
        if not engine.IsAlive(self.crumbs) then return end -- the patient was replaced while the food flew to their mouth
        self.chewing, self.bites = CHEWING, self.bites + 1
        AudioManager.Instance:Play("event:/gameplay/bite", self.room.mouth, AudioManager.PlayMode.Single)
        self.crumbs:GetComponent("engine.ParticleEffect").startColor = colour
        self.crumbs:SetActive(true)
        eaten()
    end)
    grabbable.OnReleaseEvent:add(function()
        if self:is_offered(thing) then meal:FlyToMouthAndEat() end
    end)
end
function food:can_eat() return not self.room.gets_oxygen and not self.room.face:is_unconscious() end
function food:is_offered(thing)
    if not engine.IsAlive(self.room.mouth) or not self:can_eat() then return false end -- the player may have left the scene with the food
    local eye, mouth = engine.Camera.main.object, self.room.mouth.position
    local ahead, max_distance = eye.forward, SNAPS
    if dot.is_used then ahead, max_distance = dot.ahead, POINTED end
    return (thing.position - mouth).length < max_distance and engine.Vector3.Angle(mouth - eye.position, ahead) < AIMED
end

function food:snap()
    for _, meal in pairs(self.wanted) do
        if (meal.object.position - self.room.mouth.position).length < CLOSE then meal:FlyToMouthAndEat() end
    end
end

function food:update(seconds)
    self.chewing = math.max(0, self.chewing - seconds)
    if not engine.IsAlive(self.crumbs) then self.crumbs = engine.Instantiate("props/crumbs", self.room.mouth) end -- they were destroyed with the previous patient
    if self.chewing == 0 then self.crumbs:SetActive(false) end
    local can_eat = self:can_eat()
    self.room.mouth:GetComponentInParent(ExtensionsBehaviourTree).mouthCenter = can_eat and self.room.mouth or nil -- the food's goal
    if self.room.is_frozen and self.room:is_frozen() then return end
    local chews = self.chewing > 0 and 0.25 + 0.25 * math.sin(self.chewing * BITES * 2 * math.pi) or 0
    local is_waiting = can_eat and next(self.wanted) ~= nil
    self.room.follower.is_waiting = is_waiting
    if is_waiting then self:snap() end
    self.room.face:open_mouth(is_waiting and 1 or chews, seconds / 0.15)
end

return food
