-- A table with all that hands can take, and a button that puts back what lies about. There is nothing to win here.
local tidy = require "gameplay.tidy"
local props = {}

local TABLE = 0.74 -- metres

function props:enter()
    engine.Find("push_button_cap"):GetComponent("Hestan.Button").onButtonDown:add(tidy("Things"))
end

-- Whether this thing lies still on the table, and in nobody's hand.
function props:lies(name)
    local thing = engine.Find(name)
    local height = thing.position.y - TABLE
    return not thing:GetComponent("Hestan.Grabbable").BeingHeld
        and height > -0.02 and height < 0.1 and thing:GetComponent("engine.Body").velocity.length < 0.02
end

-- Whether a hand has this thing where it belongs, and its fingers lie on it.
function props:fits(name)
    local item = engine.Find(name):GetComponent("Hestan.Grabbable")
    local hand = item:GetPrimaryGrabber()
    local grip = item:GetGrabPoint()
    local is_on_it = hand ~= nil and (hand.HandsGraphics.parent == grip or not item.ParentHandModel) -- tweezers hang in the hand
    return is_on_it and (grip.position - hand.object.position).length < 0.03
end

return props
