-- The player's hands, with and without a headset: `hands.Right` and `hands.Left` are their grabbers.
local hands = { sides = { "Right", "Left" }, usual = {} }

local SIDES = { [Hestan.ControllerHand.Left] = "Left", [Hestan.ControllerHand.Right] = "Right" }

function hands:enter()
    for _, hand in ipairs(engine.FindComponents(Hestan.Grabber)) do
        local side = not hand.IsProp and SIDES[hand.HandSide]
        if side then self[side] = hand end
    end
end

function hands:are_empty() return not self.Right.HoldingItem and not self.Left.HoldingItem end

-- Whether an empty hand has just closed. Pressing the grip can also release an item, if its `Grabtype` is Toggle.
function hands:is_closing(side)
    local hand = self[side]
    local is_empty = not hand.HoldingItem and not hand.RemoteGrabbingItem and hand.LastDropTime < engine.Time.time
    return Hestan.InputBridge.Instance[side .. "GripDown"] and is_empty
end
-- Returns the side of an empty hand that has just closed, or nil.
function hands:closing() return self:is_closing("Right") and "Right" or self:is_closing("Left") and "Left" or nil end

-- Whether a collider belongs to one of the hands.
function hands:own(collider)
    local body = collider.body and collider.body.object
    return body ~= nil and (body == self.Right.handPhysics.object or body == self.Left.handPhysics.object)
end

-- Without a headset: moves a hand to a place in the view's coordinates, or back to its usual one, which `usual` contains meanwhile.
function hands:move(side, place)
    local emulator, control = engine.FindComponent(Hestan.VREmulator), side .. "ControllerPosition"
    self.usual[side] = self.usual[side] or emulator[control]
    emulator[control] = place or self.usual[side]
    if not place then self.usual[side] = nil end
end

-- Detaches an item from the patient, so that it follows the hand. The hand's model, which may be shown at the item, returns to the hand.
function hands.pull_off(item, hand)
    item:DetachFromGrabbable(true)
    hand:OnRestPositon()
    hand:PullDownGrabbable()
end

return hands
