-- With a headset: an item around which both hands have closed stays in the first hand when the second one, which had taken it over, lets
-- go. `held` maps each closed hand to its item, and `lent` to the item that the other hand has taken out of it. `span` is the distance
-- in metres between the hands at that moment.
local hands = require "gameplay.hands"
local headset = require "gameplay.headset"
local both_hands = { held = {}, lent = {} }

local CLOSED = 0.7 -- grip values, 0 to 1: hands that pass an item on are open by the time the other one puts it down
local APART = 0.15 -- metres by which the hands move apart when they pass an item on

local function is_in_place(item)
    if item.attachToGrabbable then return true end
    for _, zone in ipairs(engine.FindComponents(Hestan.SnapZone)) do
        if zone.HeldItem == item then return true end
    end
    return false
end

function both_hands:watch(side)
    local hand, held, lent = hands[side], self.held[side], self.lent[side]
    self.held[side], self.lent[side] = nil, nil
    if Hestan.InputBridge.Instance[side .. "Grip"] <= CLOSED then return end
    if hand.HeldGrabbable then
        self.held[side] = hand.HeldGrabbable
        return
    end
    local item = lent or held
    local is_there = engine.IsAlive(item) and item.object.activeInTree
    if not is_there or item.SecondaryGrabBehavior ~= Hestan.OtherGrabBehavior.SwapHands then return end
    local span = (hands.Right.object.position - hands.Left.object.position).length
    if not lent then self.span = span end
    if span > self.span + APART then return end
    if item.BeingHeld and not item.BeingHeldByProp then self.lent[side] = item
    elseif lent and not is_in_place(item) then hand:GrabGrabbable(item) end
end

function both_hands:update()
    if not headset.is_on() then return end
    for _, side in ipairs(hands.sides) do self:watch(side) end
end

return both_hands
