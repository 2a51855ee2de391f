-- What a scene needs is read and decoded ahead, while the player still looks at something else: entering it takes no time then.
local rules = require "gameplay.rules"

return function(scene)
    local needed = { scene, "rooms/" .. scene:match("[^/]+$") }
    table.move(rules.parts, 1, #rules.parts, #needed + 1, needed)
    for _, bank in ipairs(AudioManager.Instance.bankAddressablePaths) do needed[#needed + 1] = bank end
    engine.Prepare(needed)
end
