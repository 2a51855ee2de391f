-- A patient who is left alone watches the toy car, then falls asleep with a bubble at their nose. Bursting the bubble wakes them,
-- and leaves snivel that can be pulled off.
local sleep = {}

local BORED = 6      -- seconds without an item in the player's hands until the patient sleeps
local WATCHES = 2    -- seconds until the patient watches the car
local BREATH = 3     -- seconds per breath
local BUBBLE = 0.1   -- maximum diameter in metres
local STARTLED = 1.5 -- seconds that the patient looks startled when the bubble bursts
local RELIEF = 2     -- seconds that the patient smiles without the snivel

function sleep:enter()
    self.bored_time, self.popped, self.torn = 0, 0, 0
    self.lids, self.car = self.room.figure:GetComponent("EyeGazeEyelidController"), engine.Find("toy_car")
    self.hands = {engine.Find("leftphysichand"):GetComponentInChildren("Hestan.Grabber"), engine.Find("rightphysichand"):GetComponentInChildren("Hestan.Grabber")}
    self.bubble = engine.Instantiate("props/sleepy_bubble", self.room.figure:FindDeep("nostril_l"))
    self.bubble:SetActive(false)
    self.snivel = engine.Instantiate("props/snivel", self.room.figure:FindDeep("nostril_r"))
    self.snivel:GetComponent("SnivelControll").enc = self.room.bridge
    self.strand, self.drop = self.snivel:Find("strand"), self.snivel:Find("snivel_drop")
    self.drop_place, self.drop_grabbable = self.drop.localPosition, self.drop:GetComponent("Hestan.Grabbable")
    self.snivel:SetActive(false)
    self.fingers = engine.FindComponents(Hestan.InteractionFinger)
    for _, finger in ipairs(self.fingers) do finger.luaOnHitSleepyBubble = function() self:pop() end end
    for _, item in ipairs(engine.Find("Things"):GetComponentsInChildren("PropItem")) do self:let_pop(item) end
end
-- Lets an item burst the bubble, as the player's fingers do.
function sleep:let_pop(item) item.BrokenAble, item.luaOnHitSleepyBubble = true, function() self:pop() end end
function sleep:leave()
    if engine.IsAlive(self.lids) then self:wake() end
    for _, finger in ipairs(self.fingers) do
        if engine.IsAlive(finger) then finger.luaOnHitSleepyBubble = nil end
    end
end

function sleep:update(seconds)
    if self.snivel.active then self:stretch() end
    self.bored_time = self.bored_time + seconds
    local is_busy = self.room:is_frozen() or not self.room.body.isBalanced
    if is_busy or self.hands[1].HeldGrabbable or self.hands[2].HeldGrabbable then self:wake() end
    if self.bored_time > WATCHES and not self.watches then
        self.watches = true
        self.lids:ForceSetTarget(self.car)
    end
    if not self.sleep_time and self.bored_time > BORED then self:doze_off() end
    if not self.sleep_time then return end
    self.sleep_time = self.sleep_time + seconds
    self.lids:onOpenCloseEye(false) -- in each frame, because the eyes open when a hand moves away from them
    local size = BUBBLE * math.min(1, 2 * self.sleep_time / BREATH) * (0.75 - 0.25 * math.cos(self.sleep_time / BREATH * 2 * math.pi))
    self.bubble.localScale = engine.Vector3(size, size, size)
end
function sleep:stretch()
    if not self.drop_grabbable.BeingHeld then self.drop.localPosition = self.drop_place end
    local offset = self.drop.position - self.strand.position
    self.strand.rotation = engine.Quaternion.LookRotation(offset)
    self.strand.localScale = engine.Vector3(1, 1, offset.length)
end

function sleep:doze_off()
    self.sleep_time = 0
    self.bubble:SetActive(true)
    AudioManager.Instance:Play("event:/gameplay/snore", self.room.mouth)
end

function sleep:wake()
    self.bored_time = 0
    if self.watches then
        self.watches = false
        self.lids:SetStatue(EyeGazeEyelidController.EYEStatue.Normal)
    end
    if not self.sleep_time then return end
    self.sleep_time = nil
    self.bubble:SetActive(false)
    self.lids:onOpenCloseEye(true)
    AudioManager.Instance:Stop("event:/gameplay/snore")
end

function sleep:pop()
    if not self.sleep_time then return end
    self.popped = self.popped + 1
    self:burst()
    self.snivel:GetComponent("SnivelControll").IsAttach = true
    self.snivel:SetActive(true)
    self.room:play("pull")
    self.room:feel("startled", STARTLED)
end

-- Creates the bubble's drops, and a push against the head.
function sleep:burst()
    local burst, body = engine.Instantiate("props/bubble_burst"), self.room.body
    burst.position = self.bubble:TransformPoint(engine.Vector3(0, 0, 0.5))
    local push = burst:GetComponent("SleepyBubbleBroken")
    push.pos, push.dir = burst.position, self.bubble.forward * -1
    push.headRigid = body:Find("Bip001 Head").body
end

function sleep:tear_off()
    self.torn = self.torn + 1
    self.drop_grabbable:DropItem(self.drop_grabbable:GetPrimaryGrabber())
    self.snivel:SetActive(false)
    self.room:play("pull")
    self.room:feel("smile", RELIEF)
end

return sleep
