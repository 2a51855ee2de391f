-- With a headset, fingers press the buttons of menus and ads. These pause the game, and the buttons' own volumes notice no fingers while
-- time stands still.
local touch = { tips = {} } -- for each finger whether it was in front of the panel since its last press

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
local function button_at(panel, point)
    for _, button in ipairs(panel:GetComponentsInChildren(engine.Button)) do
        local reach = button.object:Find("Reach") -- a larger area around a small button
        if is_within(button.object, point) or reach and is_within(reach, point) then return button end
    end
end

function touch:late_update()
    local panel = is_open() and controls.page() or nil
    if panel ~= self.panel then self.panel, self.tips = panel, {} end
    if not panel then return end
    for _, finger in ipairs(engine.FindComponents(Hestan.UITrigger)) do
        local tip = finger.object:TransformPoint(TIP)
        local depth = engine.Vector3.Dot(tip - panel.position, panel.forward)
        if depth < -AWAY then
            self.tips[finger] = true
        elseif depth > -NEAR and self.tips[finger] then
            self.tips[finger] = nil
            local button = button_at(panel, tip)
            if button then return button:Press() end
        end
    end
end

return touch
