-- A splinter in the arm. Looking at it diagnoses it, and tweezers pull it out.
local sight = require "rooms.clinic.sight"
local splinter = setmetatable({
    name = "Splinter", icon = "ui/illness_wound.sprite",
    find = "Something stings! Take a close look at the arms",
    cure = "Splinter: grip it with the tweezers and pull",
    looks = { pain = 80, brows_up = 40 }, in_gown = true,
}, { __index = sight })

local PLACE = engine.Vector3(0.01, 0.04, 0.1) -- on the back of the forearm, near the wrist; a graze is nearer to the elbow
local LIES = 8 -- seconds until the splinter disappears from the floor

function splinter:begin()
    local arm = self.room.patient:FindDeep("bpmonitor_node_l")
    self.sore, self.spot = self.room:mark("props/glow", arm, PLACE), self.room:mark("props/splinter", arm, PLACE)
    self.sore.localEulerAngles = engine.Vector3(90, 0, 0)
    local pullable = self.spot:GetComponent("TweezerPullableController")
    pullable.LuaObject = {}
    pullable.LuaPullOutCallback = function()
        if self.is_cured then return end -- the tweezers have picked it up again
        self.sore:GetComponent("DecalProjectorHelper"):StartFadeout()
        self:cured()
        self:sweep()
    end
end
-- Removes the splinter some time after the tweezers have released it.
function splinter:sweep()
    app.timers:after(LIES, function()
        if not engine.IsAlive(self.spot) then return end
        if self.spot:GetComponent("Hestan.Grabbable").BeingHeld then self:sweep() else GameUtility.Destroy(self.spot) end
    end)
end

return splinter
