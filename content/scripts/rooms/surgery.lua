-- A patient with a splinter, a tick, a swelling and a bad tooth, a syringe against the pain, and tweezers to treat them.
local faces = require "gameplay.face"
local follower = require "gameplay.follower"
local gaze = require "gameplay.gaze"
local instruments = require "gameplay.instruments"
local people = require "gameplay.people"
local FIRST_TASK = "Put the bottle on the syringe and let go"
local surgery = { task = FIRST_TASK }

-- The position of each trouble: a node of the patient's body, and the offset from it in metres.
local TROUBLES = {
    splinter = { "bpmonitor_node_l", 0.012, 0.052, 0 },
    swelling = { "Bip001 L Hand", -0.05, -0.018, 0 },
    tick = { "bpmonitor_node_r", -0.028, 0.032, 0 },
    tooth = { "tooth_node", 0, 0, 0 },
}
-- The hint for each trouble, in the order in which they are shown. Removed troubles are skipped.
local TASKS = {
    { "splinter", "Pull the splinter out of the arm with the tweezers" }, { "tick", "Pull out the tick on the other arm" },
    { "tooth", "Pull out the bad tooth" }, { "swelling", "Squeeze the swelling on the hand with the tweezers" },
}
local AFRAID = 0.3 -- metres between a needle and a limb's centre at which the patient is afraid
local AJAR = 0.7   -- opening of the mouth that shows the bad tooth; 1 is wide open

function surgery:enter()
    self.out, self.injected, self.swabbed, self.pain = {}, 0, 0, 0
    self:call_patient()
    for _, task in ipairs(TASKS) do self:plant(task[1], table.unpack(TROUBLES[task[1]])) end
    instruments:enter(self)
    self.needle, self.syringe = engine.FindComponent(PunctureController), engine.FindComponent(SyringeControll)
end
function surgery:next_task()
    for _, task in ipairs(TASKS) do
        if not self.out[task[1]] then
            if self.injected > 0 or next(self.out) or not engine.IsAlive(self.syringe) then return task[2] end
            if not self.syringe.PotionSnapZone.HeldItem then return FIRST_TASK end
            local is_blocked = self.needle.IsPunctured and self.needle.punctureType ~= PunctureType.Npc
            return is_blocked and "Pull the apple off the needle" or "Give the patient an injection for the pain"
        end
    end
    self.is_endless = true -- nothing follows
    return "Everything is out, and the patient is well again!"
end
function surgery:update(seconds)
    instruments:update()
    if engine.IsAlive(self.patient) then
        self.follower:update(seconds)
        self.face:open_mouth(self.out.tooth and 0 or AJAR, seconds / 0.4)
        self:wince(seconds)
    end
    self.task = self:next_task()
end
function surgery:leave()
    instruments:leave()
    self.look_away()
    if engine.IsAlive(self.patient) then GameUtility.Destroy(self.patient) end
end

function surgery:call_patient()
    local stool = engine.Find("stool")
    people.bring(self, "patient/patient", people.next(), true, stool.position)
    self.follower = follower.of(self.patient, stool)
    self.face = faces.of(self.patient)
    self.limbs = self.patient:GetComponentsInChildren("LimbGrabbableCondition")
    self.look_away = gaze:follow_player(self.patient)
end

function surgery:plant(name, node, x, y, z)
    local thing = engine.Instantiate("props/" .. name, GameUtility.RecursiveSearchChildren(self.patient, node))
    thing.name = name
    thing.localPosition = engine.Vector3(x, y, z)
    local sore = name == "splinter" and self:redden(thing)
    local pullable = thing:GetComponent("TweezerPullableController")
    if pullable then
        pullable.LuaObject = {}
        pullable.LuaPullOutCallback = function()
            self.out[name] = true
            if sore and engine.IsAlive(sore) then sore:GetComponent("DecalProjectorHelper"):StartFadeout() end
            AudioManager.Instance:Play("event:/gameplay/pull", thing, AudioManager.PlayMode.Single)
        end
    else
        thing:GetComponent("ShapeChangeController"):SetExtensionsBehaviourTree(self.bridge)
    end
end

-- Reddens the skin around a splinter, because the splinter alone is hard to see on dark skin.
function surgery:redden(splinter)
    local sore = engine.Instantiate("props/glow", splinter.parent)
    sore.localPosition, sore.localEulerAngles = splinter.localPosition, engine.Vector3(90, 0, 0)
    return sore
end

-- Makes the patient pull a face before a needle touches them.
function surgery:wince(seconds)
    if not engine.IsAlive(self.needle) then return end
    local fear = 0
    if self.needle.IsPunctured and self.needle.punctureType == PunctureType.Npc then
        fear = 1
    elseif self.needle.object:GetComponent("Hestan.Grabbable").BeingHeld then
        local tip = self.needle:GetPointer().position
        for _, limb in ipairs(self.limbs) do
            fear = math.max(fear, 1 - (limb.object.position - tip).length / AFRAID)
        end
    end
    self.pain = self.pain + (fear - self.pain) * math.min(1, 6 * seconds)
    for shape, weight in pairs({ pain = 80, brows_up = 50 }) do
        self.face:shape(shape, weight * self.pain)
    end
end

-- --- callbacks of the instruments, and of the swelling when it bursts

function surgery:inject(bottle, hit)
    if hit.collider.object:IsBelow(self.patient) then self.injected = self.injected + 1 end
end
function surgery:swab() self.swabbed = self.swabbed + 1 end
function surgery:play_grabbed_effect(where)
    self.out[where.name] = true
    AudioManager.Instance:Play("event:/gameplay/swelling", where, AudioManager.PlayMode.Single)
end

return surgery
