-- A table with all that hands can take. There is nothing to win here.
local props = {}

local TABLE = 0.74 -- metres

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
    return hand ~= nil and hand.HandsGraphics.parent == grip and (grip.position - hand.object.position).length < 0.03
end

return props
