-- A patient who eats ice freezes from head to foot. A hammer or a flame frees them.
local ice = {}

local BELOW = engine.Vector3(0, -5, 0) -- position of the next ice shell, which is fractured before it is needed
local RELIEF = 2.5                     -- seconds that the patient smiles once they are free
local MELTS = 1.5                      -- seconds in a flame until the ice melts
local HOLDS = 0.3                      -- seconds until new ice can break; otherwise an item that is already there could break it
local ACHES = 1                        -- seconds of pain after a blow to a patient who isn't frozen
local LATER = 1                        -- seconds from the break until the next shell is fractured, because one frame for both would be slow

function ice:enter()
    self.shattered = 0
    self.animator, self.eyes = self.room.figure:GetComponent("engine.Animator"), self.room.figure:GetComponent("EyeGazeEyelidController")
    engine.Find("reflex_hammer"):GetComponent("HitCollisionReaction").onHitReactionCallback:add(function()
        self.room:feel("pain", ACHES, "wonder")
    end)
    self:prepare()
end
function ice:leave()
    app.timers:cancel(self.next)
    if engine.IsAlive(self.shell) then GameUtility.Destroy(self.shell) end
end

function ice:prepare()
    app.timers:cancel(self.next)
    self.shell = engine.Instantiate("props/ice_shell")
    self.shell.position = BELOW
    self.breakable = self.shell:GetComponent("Breakable")
    self.breakable.OnDemolished:add(function() self:thaw() end)
end

-- Freezes the patient as soon as they stand.
function ice:freeze()
    if self.surrounds_patient then return end
    self.is_due = not self.room.body.isBalanced
    if self.is_due then return end
    self.surrounds_patient, self.frozen_time, self.heat = true, 0, 0
    if not self.shell then self:prepare() end
    self.breakable.damageEnabled = false
    self.room:feel("startled", 0.1, "freeze")
    GameUtility.IgnoreCollision(self.shell, self.room.patient, true)
    self.shell.position, self.shell.rotation = self.room.figure.position, self.room.figure.rotation
    self.animator.speed, self.room.body.mode = 0, engine.RagdollController.Mode.Kinematic
    self.eyes:EnableHead(false) -- only the eyes follow the player
end

function ice:update(seconds)
    if self.is_due then self:freeze() end
    if not self.surrounds_patient then return end
    self.room:feel("startled", 0.1)
    self.frozen_time = self.frozen_time + seconds
    self.breakable.damageEnabled = self.frozen_time > HOLDS
end
function ice:melt(seconds, from)
    self.heat = self.heat + seconds
    if self.heat > MELTS then self.breakable:Demolish(from) end
end

-- Until the player has freed the patient once.
function ice:hint() return self.surrounds_patient and self.shattered == 0 and "Break the ice with the hammer" end

function ice:thaw()
    self.surrounds_patient, self.shattered = false, self.shattered + 1
    self.animator.speed, self.room.body.mode = 1, engine.RagdollController.Mode.Active
    self.eyes:EnableHead(true)
    self.room:play("shatter", self.room.figure)
    self.room:feel("smile", RELIEF)
    engine.Destroy(self.shell) -- at the end of the frame, when the shell has broken
    self.shell = nil
    self.next = app.timers:after(LATER, function() self:prepare() end)
end

return ice
