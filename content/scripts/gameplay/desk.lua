-- At a desk, with mouse and keyboard: the keys are shown until the player has read them, and whenever H is pressed.
local desk = {}

local READING = 15 -- seconds

local function is_desk()
    return Varnholt.Framework.GraphSetting.Instance:GetDeviceType() == "Desktop"
        and engine.FindComponent(Hestan.HestanPlayerController).ElevateCameraIfNoHMDPresent
end

function desk:enter()
    if self.keys or not is_desk() then return end
    self.keys = engine.Instantiate("ui/keys")
    self.key = engine.Load("input/keys", engine.InputAction)
    self.reading = app.timers:after(READING, function() self.keys:SetActive(false) end)
    -- A controller's stick either walks or teleports. Here each has its own keys, and the emulator walks by itself.
    engine.FindComponent(Hestan.LocomotionManager):ChangeLocomotion(Hestan.LocomotionType.Teleport, false)
end

function desk:update()
    if not self.keys or not self.key:WasPerformed() then return end
    app.timers:cancel(self.reading)
    self.keys:SetActive(not self.keys.active)
end

return desk
