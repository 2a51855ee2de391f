-- A patient who looks around, flinches, can be turned and pushed over, and sticks out their tongue.
local aim = require "gameplay.screen.aim"
local dot = require "gameplay.screen.dot"
local face = require "gameplay.face"
local gaze = require "gameplay.gaze"
local follower = require "gameplay.follower"
local people = require "gameplay.people"
local layers = require "gameplay.layers"
local room = { task = "Try everything on the patient, even the red button", is_endless = true }

local HOME, ASIDE = engine.Vector3(0, 0, 1.2), engine.Vector3(-0.9, 0, 1.8)
-- Strength of a blow that knocks the patient over. The hand's speed is averaged over the last 0.2 seconds, so a punch at 8 m/s has
-- only 1.7. Less for the hammer, because the mass of the hand that holds it doesn't count.
local FIST, HAMMER = 1.5, 0.8
local YIELDS = 0.2        -- strength with which trunk and arms keep their pose, as a fraction of the usual one
local FLINCH = 0.5        -- seconds that a blow shows in the face
local NEAR_MOUTH = 0.25   -- metres between a hand and the mouth at which the patient opens it
local TONGUE = 0.022      -- metres that the tongue comes out by itself
local JET, WET = 10, 0.03 -- metres: range of the water jet, and distance from an eye's centre at which it hits the eye
local DEEP = 0.08 -- metres from the skin to an eye's centre, seen from the front
local ON_EYE = 0.05       -- metres from an eye's centre at which a released lens goes onto it
local GLIDE = 0.3         -- seconds until a pulled tongue is back in the mouth
local NEAR = 0.7          -- metres to a hand, within which the patient isn't alone
local PATIENCE, GLANCE = 8, 2 -- seconds until a patient who is alone looks at an item, and duration of this look

function room:enter()
    people.bring(self, "patient/playful", people.next(), nil, HOME)
    self:prepare_body()
    self:prepare_face()
    self:prepare_eyes()
    self.follower = follower.of(self.patient)
    self.robot = engine.FindComponent(FollowController)
    self.path = engine.Find("HomePath"):GetComponent("engine.SplineContainer")
    self.bridge:SetBlackboardVariable("splineContainer", self.path)
    self.bridge:StartBehaviourTree()
    engine.Find("push_button_cap"):GetComponent("Hestan.Button").onButtonDown:add(function() self:freeze() end)
end

function room:leave()
    app.timers:cancel(self.softening)
    app.timers:cancel(self.glancing)
    self.look_away()
    for _, stop in ipairs(self.unsubscribe) do stop() end
    if engine.IsAlive(self.patient) then GameUtility.Destroy(self.patient) end
end

function room:play(sound)
    AudioManager.Instance:Play("event:/gameplay/" .. sound, self.mouth, AudioManager.PlayMode.Single)
end

-- --- blows

function room:prepare_body()
    self.body = self.patient:GetComponentInChildren("PatientRagdoll")
    self.animator = self.figure:GetComponent("engine.Animator")
    self.blow_detector = self.figure:GetComponent("ColliderController")
    self.hammer = engine.Find("reflex_hammer"):GetComponent("Hestan.Grabbable")
    self.figure:GetComponent("FallDetector"):StartTreat(HOME)
    self.body.onPosture:add(function() if self.body.isBalanced then self.bridge:SetBlackboardVariable("fall", false) end end)
    self.softening = app.timers:after(0.2, function() self:soften() end) -- once the ragdoll has its muscles
    self.flinch, self.blow_count, self.unsubscribe = 0, 0, {}
    local on_hit = function(_, _, _, _, is_hit) if is_hit then self:feel_blow() end end
    for _, name in ipairs({"leftphysichand", "rightphysichand"}) do
        local reaction = engine.Find(name):GetComponent("HitCollisionReaction")
        reaction.onHitReactionCallback:add(on_hit)
        self.unsubscribe[#self.unsubscribe + 1] = function()
            if engine.IsAlive(reaction) then reaction.onHitReactionCallback:remove(on_hit) end -- destroyed when the game ends
        end
    end
end

-- Makes trunk and arms yield to a push. The legs stay firm.
function room:soften()
    local kept = self.figure:GetComponent("RagdollMuscleHelper").originMuscleProps
    for i, muscle in ipairs(self.body.muscles) do
        if muscle.name:find("Spine") or muscle.name:find("Head") or muscle.name:find("Arm") or muscle.name:find("arm") then
            muscle.maxPinWeight, kept[i].muscleWeight = YIELDS, YIELDS
        end
    end
end

function room:feel_blow()
    if self.flinch <= 0 then self:play("wonder") end
    self.flinch, self.blow_count = FLINCH, self.blow_count + 1
    self.gaze:onOpenCloseEye(false)
end

-- Called by the behaviour tree when the patient is back on their feet. Enabling `ColliderController` again resets it.
function room:on_stands()
    self.blow_detector.enabled = false
    self.blow_detector.enabled = true
end

-- --- the face

function room:prepare_face()
    self.look_away = gaze:follow_player(self.patient)
    self.gaze = self.figure:GetComponent("EyeGazeEyelidController")
    self.face = face.of(self.figure)
    self.hands = {engine.Find("leftphysichand"), engine.Find("rightphysichand")}
    self.mouth, self.tongue = self.figure:FindDeep("kouqiang_virtual"), self.figure:FindDeep("shetou")
    self.tongue_place, self.tongue_grabbable = self.tongue.localPosition, self.tongue:GetComponent("Hestan.Grabbable")
    self.glide_time, self.time_alone = 0, 0
end

function room:set_tongue_out(is_out)
    self.is_tongue_out = is_out
    self:play("pull")
    if not is_out then self.glide_time = GLIDE end
end

function room:update(seconds)
    if not engine.IsAlive(self.figure) then return end
    if self.flinch > 0 then
        self.flinch = self.flinch - seconds
        if self.flinch <= 0 then self.gaze:onOpenCloseEye(true) end
    end
    if self.robot.isKinematic_ then -- a hand has released it; otherwise it would stay where it is, for example on the red button
        self.robot.following, self.robot.isKinematic_ = true, false
    end
    self.blow_detector.KnockdownThread = self.hammer.BeingHeld and HAMMER or FIST
    self.blow_detector.velocityThread = self.blow_detector.KnockdownThread
    self:wet_eyes()
    if self.is_ice_due then self:freeze() end
    if not self.ice and self.follower:update(seconds) then
        self.figure:GetComponent("FallDetector"):StartTreat(self.figure.position) -- otherwise the patient would count as carried away
    end
    self:pass_time(seconds)
    self.glide_time = self.glide_time - seconds
    local wants_open = self.tongue_grabbable.BeingHeld or self.glide_time > 0
    for _, hand in ipairs(self.hands) do
        wants_open = wants_open or (hand.position - self.mouth.position).length < NEAR_MOUTH
    end
    self.face:open_mouth(wants_open and 1 or 0, seconds / 0.4)
    self.face:shape("pain", 100 * math.max(0, self.flinch) / FLINCH)
    self.face:shape("smile", 60 * (1 - self.face.open))
    if not self.tongue_grabbable.BeingHeld and self.glide_time <= 0 then
        self.tongue.localPosition = self.tongue_place - engine.Vector3(TONGUE * self.face.open, 0, 0)
    end
end

-- A patient who is left alone shifts their weight now and then, and looks at the items in the room.
function room:pass_time(seconds)
    local is_standing = not self.ice and self.body.isBalanced
    self.time_alone = is_standing and self.time_alone + seconds or 0
    for _, hand in ipairs(self.hands) do
        if (hand.position - self.body:Find("Bip001 Spine1").transform.position).length < NEAR then self.time_alone = 0 end
    end
    if self.time_alone < PATIENCE or self.gaze.CurrentEyeStatue ~= EyeGazeEyelidController.EYEStatue.Normal then return end
    self.time_alone = math.random() * PATIENCE / 2
    self.animator:SetTrigger("shifts")
    local things = engine.Find("Things"):GetChildren()
    self.gaze:ForceSetTarget(things[math.random(#things)])
    app.timers:cancel(self.glancing)
    self.glancing = app.timers:after(GLANCE, function() self:look_back() end)
end
function room:look_back()
    self.gaze:SetStatue(EyeGazeEyelidController.EYEStatue.Normal)
    for _, hand in ipairs(self.hands) do
        local grabber = hand:GetComponentInChildren("Hestan.Grabber")
        if grabber.HoldingItem then self.gaze:grabItem(grabber.HandSide) end
    end
end

-- --- the eyes

function room:prepare_eyes()
    self.eye_colours = self.figure:GetComponent("EyeGazeController")
    self.eyes = {left = self.figure:FindDeep("yanqiu_l_root"), right = self.figure:FindDeep("yanqiu_r_root")}
    local gun = engine.Find("water_gun")
    self.nozzle, self.jet = gun:FindDeep("water_gun_nozzle"), gun:FindDeep("Jet")
    local lens = engine.Find("pupil_green")
    lens:GetComponent("Hestan.GrabbableRelayEvents").onRelease:add(function() self:put_on(lens) end)
end

-- Reddens an eye for a while when water hits it from the front.
function room:wet_eyes()
    if not engine.IsAlive(self.jet) or not self.jet.activeInTree then return end
    local skin = engine.Space.Ray(self.nozzle.position, self.nozzle.forward, JET, layers.LIMBS, engine.Triggers.Ignore)
    if not (skin and skin.collider) then return end
    for side, eye in pairs(self.eyes) do
        local offset = self.nozzle:InverseTransformPoint(eye.position)
        local is_hit = offset.z < skin.distance + DEEP and offset.x ^ 2 + offset.y ^ 2 < WET ^ 2
        if is_hit then self.eye_colours:RedEye(side == "left") end
    end
end

-- Puts a coloured lens onto the eye at which it is released. Without a headset, this is the eye under the dot.
function room:put_on(lens)
    local place = dot.is_used and aim.spot or lens.position
    local nearest, least_distance = nil, ON_EYE
    for side, eye in pairs(self.eyes) do
        local distance = engine.IsAlive(eye) and (eye.position - place).length or ON_EYE
        if distance < least_distance then nearest, least_distance = side, distance end
    end
    if not nearest then return end
    local picture = engine.Load("pictures/eye_green", engine.Texture)
    if nearest == "left" then self.eye_colours:SetLeftEyeTexture(picture) else self.eye_colours:SetRightEyeTexture(picture) end
    lens:SetActive(false)
    self.lens_on = nearest
end

-- --- the ice

-- Called when the button is pressed. Freezes the patient as soon as they stand, and makes them hop to `HOME` or `ASIDE`, whichever
-- is farther away.
function room:freeze()
    if self.ice then return end
    self.is_ice_due = not self.body.isBalanced
    if self.is_ice_due then return end
    local here = self.figure.position
    local goal = (here - HOME).length > (here - ASIDE).length and HOME or ASIDE
    GameUtility.ModifyKnotPosition(self.path, 0, here)
    GameUtility.ModifyKnotPosition(self.path, 1, goal)
    self.ice = engine.Instantiate("models/ice_shell.glb", self.figure)
    self:play("freeze")
    self.bridge:SetBlackboardVariable("is_stone", true)
end

function room:on_frozen()
    self.ice:SetParent(self.figure:FindDeep("Bip001 Pelvis")) -- not to the figure, because in slow frames the drawn body lags behind the figure
    self.animator.speed = 0
    self.gaze:EnableHead(false) -- only the eyes follow the player
    self.body.mode = engine.RagdollController.Mode.Kinematic
end

function room:on_thawed()
    self.animator.speed = 1
    self.gaze:EnableHead(true)
    self.body.mode = engine.RagdollController.Mode.Active
    GameUtility.Destroy(self.ice)
    self.ice = nil
    self:play("shatter")
    self.figure:GetComponent("FallDetector"):StartTreat(self.figure.position)
end

return room
