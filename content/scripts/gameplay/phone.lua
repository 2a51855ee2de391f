-- On a phone, fingers do what controllers do elsewhere: a joystick walks, two buttons open and close the hands, one
-- pauses, and a finger anywhere else looks about.
local phone = {}

local pause = require("gameplay.pause")

local function is_phone()
    return Varnholt.Framework.GraphSetting.Instance:GetDeviceType() == "Handheld"
end

function phone:enter()
    if self.controls or not is_phone() then return end
    self.controls = engine.Instantiate("player/phone")
    engine.FindComponent(Hestan.SpeechFader).enabled = false -- a screen makes nobody dizzy
    self.controls:Find("Controls/Menu"):GetComponent("engine.Button").onClick:add(function() pause:toggle() end)
    local held = { Left = false, Right = false }
    for side in pairs(held) do
        local button = self.controls:Find("Controls/" .. side .. "Hand"):GetComponent("engine.Toggle")
        button.onValueChanged:add(function(closed) held[side] = closed end)
    end
    local before = { Left = false, Right = false }
    Hestan.InputBridge.OnInputsUpdated:add(function()
        local input = Hestan.InputBridge.Instance
        for side, closed in pairs(held) do
            input[side .. "Grip"] = closed and 1 or 0
            input[side .. "GripDown"] = closed and not before[side]
            input[side .. "GripUp"] = before[side] and not closed
            before[side] = closed
        end
    end)
end

-- Who writes has a keyboard there.
function phone:update()
    if not self.controls then return end
    local chosen = engine.EventSystem.current.currentSelectedGameObject
    local field = chosen and chosen:GetComponent("engine.InputField")
    self.controls:Find("Controls"):SetActive(not (field and field.isFocused))
end

function phone:dispose()
    if engine.IsAlive(self.controls) then GameUtility.Destroy(self.controls) end
end

return phone
