-- At a desk, with mouse and keyboard: the keys are shown until the player has read them, and whenever H is pressed.
local desk = {}

local pause = require("gameplay.pause")

local READING = 15 -- seconds

local function is_desk()
    return engine.FindComponent(Hestan.HestanPlayerController).ElevateCameraIfNoHMDPresent
        and Varnholt.Framework.GraphSetting.Instance:GetDeviceType() == "Desktop"
end

function desk:begin()
    self.keys = engine.Instantiate("ui/keys")
    self.card = self.keys:Find("Card")
    self.key = engine.Load("input/keys", engine.InputAction)
    self.reading = app.timers:after(READING, function() self.keys:SetActive(false) end)
    -- A controller's stick either walks or teleports. Here each has its own keys, and the emulator walks by itself.
    engine.FindComponent(Hestan.LocomotionManager):ChangeLocomotion(Hestan.LocomotionType.Teleport, false)
    engine.Load("input/locomotion", engine.InputAction):Disable() -- so there is nothing to choose
    engine.FindComponent(Hestan.SpeechFader).enabled = false -- a screen makes nobody dizzy
end

-- The mouse points: a hand that hangs on the view would press whatever panel it happens to be over.
function desk:let_mouse_point(alone)
    if alone == self.is_mouse_alone then return end
    self.is_mouse_alone = alone
    Hestan.VRUISystem.Instance.allowInput = not alone
end

function desk:update()
    if not self.keys then -- a headset may be taken off at any time, and put on again
        if is_desk() then self:begin() end
        return
    end
    self:let_mouse_point(is_desk())
    self.card:SetActive(not engine.IsAlive(pause.menu)) -- it would lie over the menu
    if not self.key:WasPerformed() then return end
    app.timers:cancel(self.reading)
    self.keys:SetActive(not self.keys.active)
end

function desk:dispose()
    if engine.IsAlive(self.keys) then GameUtility.Destroy(self.keys) end
end

return desk
