-- A graze on the arm. Looking at it diagnoses it, and a bandage cures it.
local sight = require "rooms.clinic.sight"
local graze = setmetatable({
    name = "Graze", icon = "ui/illness_wound.sprite",
    find = "That hurts! Take a close look at the arms",
    cure = "Graze: put the tray's bandage on it and let go",
    looks = { pain = 60, brows_up = 60 }, in_gown = true,
}, { __index = sight })

local PLACE = engine.Vector3(0, 0.05, 0) -- on the back of the forearm
local WRAPS = 0.4 -- seconds until the bandage is wrapped around the arm

function graze:begin()
    self.spot = self.room:mark("props/graze", self.room.patient:FindDeep("bpmonitor_node_l"), PLACE)
    self.zone = self.spot:GetComponent("Hestan.SnapZone")
    self.zone.OnSnapEvent:add(function() app.timers:after(WRAPS, function() self:wrap() end) end)
end
function graze:wrap()
    if not engine.IsAlive(self.zone) or not self.zone.HeldItem then return end
    self.spot:Find("bandage"):SetActive(true)
    local roll = self.zone:ReleaseAll()
    GameUtility.Destroy(self.zone) -- the arm needs no second bandage
    self.room:put_back(roll)
    self:cured()
end

return graze
