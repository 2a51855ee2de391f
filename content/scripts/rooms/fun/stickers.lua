-- Hearts and plasters that stick to the patient where they touch them.
local dot = require "gameplay.screen.dot"
local markers = require "gameplay.screen.markers"
local LIMBS = require("gameplay.layers").LIMBS
local stickers = {}

local SMILE = 2    -- seconds
local CLOSE = 0.05 -- metres from the patient at which a released roll sticks to them

function stickers:enter()
    self.count = 0
    self:watch("sticker_roll", "DecalSticker")
    self:watch("plaster", "DecalBandaid")
end

-- A roll that has marked the patient doesn't mark them again after the hand has let go, when it falls past them.
function stickers:watch(name, type)
    local roll, has_stuck = engine.Find(name), false
    local marker, grabbable = roll:GetComponent(type), roll:GetComponent("Hestan.Grabbable")
    marker.OnHitCallBack:add(function()
        self.count, has_stuck = self.count + 1, true
        marker.enabled = grabbable.BeingHeld or dot.is_used -- without a headset, the roll returns to its place
        self.room:feel("smile", SMILE, "item_attach")
    end)
    grabbable.OnGrabEvent:add(function() marker.enabled, has_stuck = true, false end)
    grabbable.OnReleaseEvent:add(function()
        marker.enabled = not has_stuck
        if not has_stuck and not dot.is_used then self:press(grabbable) end
    end)
end

-- The fingers often touch the patient before the roll does, although it covers the place in the player's view.
function stickers:press(roll)
    local from, gap, nearest = roll.object:FindDeep("Contact").position, CLOSE, nil
    for _, limb in ipairs(engine.Space.OverlapSphere(from, CLOSE, LIMBS)) do
        local point = limb:ClosestPoint(from)
        local distance = (point - from).length
        if distance > 0 and distance < gap then gap, nearest = distance, point end
    end
    if nearest then markers.press(roll, nearest, (from - nearest).normalized) end
end

return stickers
