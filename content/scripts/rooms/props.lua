-- A table with all props, and a button that puts them back. There is no task.
local tidy = require "gameplay.tidy"
local props = {}

local TABLE = 0.74 -- metres: height of the table

function props:enter()
    engine.Find("push_button_cap"):GetComponent("Hestan.Button").onButtonDown:add(tidy("Things"))
end

-- Whether an item lies still on the table, and nobody holds it.
function props:lies(name)
    local thing = engine.Find(name)
    local height = thing.position.y - TABLE
    return not thing:GetComponent("Hestan.Grabbable").BeingHeld
        and height > -0.02 and height < 0.1 and thing:GetComponent("engine.Body").velocity.length < 0.02
end

-- Whether a hand holds an item at the right place, with its fingers on it.
function props:fits(name)
    local item = engine.Find(name):GetComponent("Hestan.Grabbable")
    local hand = item:GetPrimaryGrabber()
    local grip = item:GetGrabPoint()
    -- With `ParentHandModel`, the hand's model is attached to the grip. Other items, such as tweezers, follow the hand.
    local is_on_it = hand ~= nil and (hand.HandsGraphics.parent == grip or not item.ParentHandModel)
    return is_on_it and (grip.position - hand.object.position).length < 0.03
end

return props
