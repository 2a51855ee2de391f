-- At a desk, with mouse and keyboard: the keys are shown until the player has read them, and whenever H is pressed.
local desk = {}

local READING = 15 -- seconds
local DOWN = 22    -- degrees of the first look: patient and board are seen whole, and the ceiling is not

local device
local function is_desk()
    if not engine.FindComponent(Hestan.HestanPlayerController).ElevateCameraIfNoHMDPresent then return false end
    device = device or Varnholt.Framework.GraphSetting.Instance:GetDeviceType() -- which stays what it is
    return device == "Desktop"
end

-- A screen shows less to the sides than a headset: the first look is at who needs help, if anybody does.
function desk.face_patient()
    local patient, start = GameDataController.Instance:GetNpc(), engine.Find("PlayerStart")
    if not patient or not start then return end
    local way = patient.position - start.position
    local player = engine.FindComponent(Hestan.PlayerTeleport)
    player:TeleportPlayerNoAuto(start.position, engine.Quaternion.LookRotation(engine.Vector3(way.x, 0, way.z)))
    return true
end

-- The mouse points: a hand that hangs on the view would press whatever panel it happens to be over.
local function let_mouse_point(alone)
    Hestan.VRUISystem.Instance.allowInput = not alone
end

function desk:begin()
    let_mouse_point(true)
    if not self.walks and desk.face_patient() then engine.FindComponent(Hestan.VREmulator).mouseRotationY = DOWN end
    self.keys = engine.Instantiate("ui/keys")
    self.key = engine.Load("input/keys", engine.InputAction)
    self.reading = app.timers:after(READING, function() self.keys:SetActive(false) end)
    -- A controller's stick either walks or teleports. Here each has its own keys, and the emulator walks by itself.
    local movement = engine.FindComponent(Hestan.LocomotionManager)
    self.walks = movement.SelectedLocomotion
    movement:ChangeLocomotion(Hestan.LocomotionType.Teleport, false)
    engine.Load("input/locomotion", engine.InputAction):Disable() -- so there is nothing to choose
    self.fader = engine.FindComponent(Hestan.SpeechFader)
    self.fader.enabled = false -- a screen makes nobody dizzy
    local turning = engine.FindComponent(Hestan.PlayerRotation) -- nor does turning without steps, by which one aims
    self.turns, self.pace = turning.RotationType, turning.SmoothTurnSpeed
    turning.RotationType, turning.SmoothTurnSpeed = Hestan.RotationMechanic.Smooth, 90
end

-- Somebody has put the headset on: all is as if there had been no desk.
function desk:finish()
    let_mouse_point(false)
    app.timers:cancel(self.reading)
    GameUtility.Destroy(self.keys)
    self.keys = nil
    engine.FindComponent(Hestan.LocomotionManager):ChangeLocomotion(self.walks, false)
    engine.Load("input/locomotion", engine.InputAction):Enable()
    self.fader.enabled = true
    local turning = engine.FindComponent(Hestan.PlayerRotation)
    turning.RotationType, turning.SmoothTurnSpeed = self.turns, self.pace
end

function desk:update()
    if is_desk() ~= (self.keys ~= nil) then -- a headset comes and goes at any time
        if self.keys then self:finish() else self:begin() end
    end
    if self.keys and self.key:WasPerformed() then self:show(not self.keys.active) end
end
function desk:show(is_shown)
    app.timers:cancel(self.reading)
    self.keys:SetActive(is_shown)
end
function desk:pause()
    if self.keys then self:show(false) end -- they would hide the menu
end

function desk:dispose()
    if engine.IsAlive(self.keys) then GameUtility.Destroy(self.keys) end
end

return desk
