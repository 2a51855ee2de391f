-- A ball, a place for it, and a panel that counts how often it was put there.
local shelf = {}

function shelf:enter()
    self.place = engine.Find("Shelf(Clone)/Place"):GetComponent("Hestan.SnapZone")
    self.panel = engine.Find("Shelf(Clone)/Panel")
    self.place.OnSnapEvent:add(function() self:show(self.count + 1) end)
    self.panel:Find("Again"):GetComponent("engine.Button").onClick:add(function() self:show(0) end)
    self:show(0)
end

function shelf:show(count)
    self.count = count
    self.panel:Find("Count"):GetComponent("engine.Label").text = tostring(count)
end

return shelf
