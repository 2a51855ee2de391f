-- Hearts and plasters that stick to the patient where they touch them.
local stickers = {}

local SMILE = 2 -- seconds

function stickers:enter()
    self.count = 0
    self:watch("sticker_roll", "DecalSticker")
    self:watch("plaster", "DecalBandaid")
end

-- A roll that has marked the patient doesn't mark them again when the hand lets go and it falls past them.
function stickers:watch(name, type)
    local roll, has_stuck = engine.Find(name), false
    local marker, grabbable = roll:GetComponent(type), roll:GetComponent("Hestan.Grabbable")
    marker.OnHitCallBack:add(function()
        self.count, has_stuck = self.count + 1, true
        self.room:feel("smile", SMILE, "item_attach")
    end)
    grabbable.OnGrabEvent:add(function() marker.enabled, has_stuck = true, false end)
    grabbable.OnReleaseEvent:add(function() marker.enabled = not has_stuck end)
end

return stickers
