-- Hearts and plasters that stick to the patient where they touch them.
local stickers = {}

local SMILE = 2 -- seconds

function stickers:enter()
    self.count = 0
    local stuck = function()
        self.count = self.count + 1
        self.room:feel("smile", SMILE, "item_attach")
    end
    engine.Find("sticker_roll"):GetComponent("DecalSticker").OnHitCallBack:add(stuck)
    engine.Find("plaster"):GetComponent("DecalBandaid").OnHitCallBack:add(stuck)
end

return stickers
