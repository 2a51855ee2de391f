-- Shows how scripts receive taps, drags and pinches. A pinch scales the ball.
local gestures = {}
local Fingers = Palmvane.MobileInputManager

function gestures:enter()
    self.label = engine.Find("TouchGestures(Clone)/Screen/Feedback"):GetComponent("engine.Label")
    self.ball = engine.Find("TouchGestures(Clone)/Ball")
    self.usual = self.ball.localScale
    self.listeners = {
        OnSingleTap = function() self:say("tapped") end,
        OnLongPressStart = function() self:say("held") end,
        OnDragStart = function() self:say("dragging") end,
        OnDragEnd = function() self:say("dragged") end,
        OnPinch = function(scale)
            self.ball.localScale = self.usual * scale
            self:say(string.format("<b>%.1f</b> times as far apart", scale))
        end,
    }
    for event, listener in pairs(self.listeners) do Fingers[event]:add(listener) end
end
function gestures:leave()
    for event, listener in pairs(self.listeners) do Fingers[event]:remove(listener) end
end
function gestures:say(text) self.label.text = text end

return gestures
