-- Tells what the trigger does with an item, with and without a headset.
local hands = require "gameplay.hands"
local uses = {}

-- Classes that react to the trigger without `GrabbableRelayEvents`.
local USED = {
    Hestan.RaycastWeapon, Hestan.GrappleShot, Hestan.HandJet, Hestan.Flashlight, Hestan.LaserSword, Hestan.Zipline,
    Hestan.SteeringWheel, WaterGun,
}
-- Whether no hand holds anything but the bow and its arrow. The other hand has to draw the string.
local function can_draw()
    for _, side in ipairs(hands.sides) do
        local item = hands[side].HeldGrabbable
        if item and not item.object:GetComponent(Hestan.Bow) and not item.object:GetComponent(Hestan.Arrow) then return false end
    end
    return true
end
-- Whether the trigger does something with the item.
function uses.can_use(item)
    if not item then return false end
    if item.object:GetComponent(Hestan.Bow) then return can_draw() end
    local cuff = item.object:GetComponent(BpMonitorController)
    if cuff then return cuff.State ~= BpMonitorController.BpMonitorState.Idle end -- it can only be pumped on an arm
    local wired = item.object:GetComponent(Hestan.GrabbableRelayEvents)
    if wired and wired:HearsTrigger() or item.object:FindDeep("Contact") then return true end
    for _, kind in ipairs(USED) do
        if item.object:GetComponentInChildren(kind) then return true end
    end
    return false
end

-- Whether the item is a steering wheel. The triggers of both hands then drive the car, also if only one hand holds the wheel.
function uses.steers(item) return item ~= nil and item.object:GetComponent(Hestan.SteeringWheel) ~= nil end

return uses
