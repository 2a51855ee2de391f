-- Wakes up patients who were knocked out, after some seconds. Patients who were thrown out of the world return to their original
-- position. So do patients with a sitting animation when they get up, otherwise they would sit in mid-air. Unconscious patients keep
-- their eyes closed.
local wake = { patients = {} }

local OUT = 4 -- seconds that a patient stays unconscious

function wake:meet(figure)
    local body = figure.parent and figure.parent:GetComponentInChildren("PatientRagdoll")
    local patient = { body = body, eyes = figure:GetComponent("EyeGazeEyelidController"), out = 0, position = figure.position, rotation = figure.rotation }
    if body then
        local animator = figure:GetComponent("engine.Animator")
        body.onPosture:add(function(posture)
            if posture == engine.RagdollController.Posture.Standing and animator:GetBool("sits") then body:Teleport(patient.position, patient.rotation) end
        end)
    end
    self.patients[figure] = patient
    return patient
end

function wake:watch(figure, seconds)
    local patient = self.patients[figure] or self:meet(figure)
    if not patient.body then return end
    if figure.position.y < app.ABYSS then patient.body:Teleport(patient.position, patient.rotation) end
    local is_out = patient.body.state == engine.RagdollController.State.Dead
    if patient.out > 0 and not is_out and patient.eyes then patient.eyes:onOpenCloseEye(true) end
    patient.out = is_out and patient.out + seconds or 0
    if patient.out > OUT then
        patient.body:Resurrect()
        -- The blow has made all limbs slip out of the player's hands; now they can be held again.
        for _, limb in ipairs(patient.body.object:GetComponentsInChildren("RigidGrab")) do limb.canBePulledOff = false end
    end
end

function wake:late_update()
    for figure, patient in pairs(self.patients) do
        -- In each frame, because hands and blows open and close the eyes, too.
        if patient.out > 0 and patient.eyes and engine.IsAlive(figure) then patient.eyes:onOpenCloseEye(false) end
    end
end

function wake:on_timer_tick(seconds)
    local treated = GameDataController.Instance:GetNpc()
    if treated then self:watch(treated, seconds) end
    for _, bridge in ipairs(engine.FindComponents(ExtensionsBehaviourTree)) do -- a room may have several patients
        if bridge.IsPatient and bridge.object ~= treated then self:watch(bridge.object, seconds) end
    end
    for figure in pairs(self.patients) do
        if not engine.IsAlive(figure) then self.patients[figure] = nil end
    end
end

return wake
