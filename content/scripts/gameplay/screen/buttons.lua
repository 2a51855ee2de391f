-- Buttons in the room. The hands in front of the camera hardly reach them, so the button under the dot is pressed directly.
local buttons = {}

local PRESSED = 0.3 -- seconds that a finger stays on a button

-- Classes of buttons, and how to press them.
local KINDS = {
    { Hestan.Button, function(button)
        local finger = engine.Create("Finger")
        finger.position = button.object.position
        for _, region in ipairs(button.object:GetComponents(engine.Collider)) do -- a large button's region is above its object
            if region.isTrigger then finger.position = region:ClosestPoint(finger.position) end
        end
        finger:AddComponent("Hestan.UITrigger")
        finger:AddComponent("engine.SphereCollider").radius = 0.015
        app.timers:after(PRESSED, function() GameUtility.Destroy(finger) end)
        return finger
    end },
    { PressableButton, function(button) if button:CanPress() then button:TriggerPressByUI(1) end end },
    { FeedbackFaceClick, function(face) face.feedbackManager:OnSmileFaceClick(face) end },
    { FeedbackClick, function(button)
        if button.confirm then button.feedbackManager:OnConfirmClick() else button.feedbackManager:OnRedirect() end
    end },
    { SleepyBubble, function(bubble) engine.FindComponent(Hestan.InteractionFinger):RunLuaOnHitSleepyBubble(bubble.object) end },
}

-- Returns the function that presses the button that an object belongs to, or nil.
function buttons.push_of(object)
    for _, kind in ipairs(KINDS) do
        local class, push = table.unpack(kind)
        local button = object:GetComponentInParent(class)
        if button then return function() return push(button) end end
    end
end
-- Presses a button, unless a finger is still on one.
function buttons:press(push)
    if not engine.IsAlive(self.finger) then self.finger = push() end
end

return buttons
