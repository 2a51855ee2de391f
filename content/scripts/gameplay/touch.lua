-- With a headset, fingers operate the controls of menus and ads. These pause the game, and the controls' own volumes notice no fingers
-- while time stands still.
local touch = {
    tips = {},    -- for each finger whether it was in front of the panel since its last press
    sliders = {}, -- for each finger the slider that it moves
}

local controls = require("gameplay.controls")
local headset = require("gameplay.headset")
local pause = require("gameplay.pause")

local TIP = engine.Vector3(-0.0245, 0, 0) -- the fingertip, relative to the last joint
local NEAR, AWAY = 0.01, 0.03 -- metres in front of a panel at which a fingertip presses, and from which it can press again

-- Whether fingers can press panels while the room rests.
local function is_open() return headset.is_on() and Hestan.VRUISystem.Instance.allowInput and pause:covers_room() end

local function is_within(shape, point)
    local rect, place = shape:GetComponent("engine.Rectangle").rect, shape:InverseTransformPoint(point)
    local x, y = place.x - rect.x, place.y - rect.y
    return x >= 0 and x <= rect.width and y >= 0 and y <= rect.height
end
local function control_at(panel, point)
    for _, control in ipairs(panel:GetComponentsInChildren(engine.Selectable)) do
        local reach = control.object:Find("Reach") -- a larger area around a small button
        if is_within(control.object, point) or reach and is_within(reach, point) then return control end
    end
end
-- Presses a button or switch, which may close the panel. Returns a slider instead, because it follows the finger.
local function press(control)
    if not control:IsInteractable() then return nil end
    local function part(class) return control.object:GetComponent(class) end
    local button, switch, slider = part(engine.Button), part(engine.Toggle), part(engine.Slider)
    if button then button:Press() elseif switch then switch.isOn = not switch.isOn end
    return slider
end
local function drag(slider, point)
    local track = slider.handleRect.object.parent
    local rect = track:GetComponent("engine.Rectangle").rect
    slider.normalizedValue = (track:InverseTransformPoint(point).x - rect.x) / rect.width
end

function touch:late_update()
    local panel = is_open() and controls.page() or nil
    if panel ~= self.panel then self.panel, self.tips, self.sliders = panel, {}, {} end
    if not panel then return end
    for _, finger in ipairs(engine.FindComponents(Hestan.UITrigger)) do
        local tip = finger.object:TransformPoint(TIP)
        local depth = engine.Vector3.Dot(tip - panel.position, panel.forward)
        if depth < -AWAY then self.tips[finger] = true end
        if depth < -NEAR then
            self.sliders[finger] = nil
        elseif self.sliders[finger] then
            drag(self.sliders[finger], tip)
        elseif self.tips[finger] then
            self.tips[finger] = nil
            local control = control_at(panel, tip)
            if control then
                self.sliders[finger] = press(control)
                return
            end
        end
    end
end

return touch
