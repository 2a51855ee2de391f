-- At a desk, with mouse and keyboard: the keys are shown until the player has read them, and whenever H is pressed.
local desk = {}

local READING = 15 -- seconds

local function is_desk()
    return engine.FindComponent(Hestan.HestanPlayerController).ElevateCameraIfNoHMDPresent
        and Varnholt.Framework.GraphSetting.Instance:GetDeviceType() == "Desktop"
end

function desk:begin()
    self.keys = engine.Instantiate("ui/keys")
    self.key = engine.Load("input/keys", engine.InputAction)
    self.reading = app.timers:after(READING, function() self.keys:SetActive(false) end)
    -- A controller's stick either walks or teleports. Here each has its own keys, and the emulator walks by itself.
    local ways = engine.FindComponent(Hestan.LocomotionManager)
    self.way = ways.SelectedLocomotion
    ways:ChangeLocomotion(Hestan.LocomotionType.Teleport, false)
    engine.Load("input/locomotion", engine.InputAction):Disable() -- so there is nothing to choose
    self.fader = engine.FindComponent(Hestan.SpeechFader)
    self.fader.enabled = false -- a screen makes nobody dizzy
end
function desk:finish()
    app.timers:cancel(self.reading)
    self:dispose()
    self.keys = nil
    engine.FindComponent(Hestan.LocomotionManager):ChangeLocomotion(self.way, false)
    engine.Load("input/locomotion", engine.InputAction):Enable()
    self.fader.enabled = true
end

function desk:update()
    if is_desk() ~= (self.keys ~= nil) then -- a headset may be taken off and put on at any time
        if self.keys then self:finish() else self:begin() end
    end
    if not self.keys then return end
    if not self.key:WasPerformed() then return end
    app.timers:cancel(self.reading)
    self.keys:SetActive(not self.keys.active)
end

function desk:dispose()
    if engine.IsAlive(self.keys) then GameUtility.Destroy(self.keys) end
end

return desk
