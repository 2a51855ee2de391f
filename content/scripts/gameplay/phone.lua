-- On a phone, fingers do what controllers do elsewhere: a joystick walks, two buttons open and close the hands, what a closed
-- hand holds is used by a third one above it, and a finger anywhere else looks about.
local desk = require "gameplay.desk"
local phone = {}

local ASIDE = 0.55 -- metres to each side that are seen a metre ahead, at least
local TURN = 110   -- degrees for a finger's way across the screen's shorter side

local function is_phone()
    return Varnholt.Framework.GraphSetting.Instance:GetDeviceType() == "Handheld"
end

function phone:enter()
    if self.controls or not is_phone() then return end
    self.controls = engine.Instantiate("player/phone")
    self.fingers = self.controls:Find("Controls")
    engine.FindComponent(Hestan.SpeechFader).enabled = false -- a screen makes nobody dizzy
    local held, before, calls_menu = {}, {}, false
    for _, side in ipairs({ "Left", "Right" }) do
        local grip, trigger, use = side .. "Grip", side .. "Trigger", self.controls:Find("Controls/" .. side .. "Use")
        held[grip], held[trigger], before[grip], before[trigger] = false, false, false, false
        self.controls:Find("Controls/" .. side .. "Hand"):GetComponent("engine.Toggle").onValueChanged:add(function(closed)
            held[grip], held[trigger] = closed, false
            use:SetActive(closed)
        end)
        local finger = use:GetComponent("Hestan.PointerEvents")
        finger.OnPointerDownEvent:add(function() held[trigger] = true end)
        finger.OnPointerUpEvent:add(function() held[trigger] = false end)
    end
    self.controls:Find("Controls/Menu"):GetComponent("engine.Button").onClick:add(function() calls_menu = true end)
    Hestan.InputBridge.OnInputsUpdated:add(function()
        local input = Hestan.InputBridge.Instance
        for control, is_held in pairs(held) do
            input[control] = is_held and 1 or 0
            input[control .. "Down"] = is_held and not before[control]
            input[control .. "Up"] = before[control] and not is_held
            before[control] = is_held
        end
        input.BackButtonDown, calls_menu = calls_menu, false
    end)
end

function phone:begin(camera)
    desk.face_patient()
    self.height = math.tan(math.rad(camera.fieldOfView / 2))
    -- By pixels alone, a fine screen turns too fast to aim at anything.
    local emulator, screen = engine.FindComponent(Hestan.VREmulator), camera.pixelRect
    emulator.MobileCameraSensitivityX = TURN / math.min(screen.width, screen.height)
    emulator.MobileCameraSensitivityY = emulator.MobileCameraSensitivityX
end

-- Held upright, a phone would show neither the hands nor who sits beside the middle.
function phone:update()
    if not self.controls then return end
    local camera = engine.Camera.main
    if not self.height then self:begin(camera) end
    camera.fieldOfView = 2 * math.deg(math.atan(math.max(self.height, ASIDE / camera.aspect)))
    local chosen = engine.EventSystem.current.currentSelectedGameObject -- who writes has a keyboard there
    local field = chosen and chosen:GetComponent("engine.InputField")
    self.fingers:SetActive(not (field and field.isFocused))
end

function phone:dispose()
    if engine.IsAlive(self.controls) then GameUtility.Destroy(self.controls) end
end

return phone
