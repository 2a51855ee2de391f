-- A toy pistol, tins to push off a table, and a board that keeps the marks of the last shots. The red button puts the tins back.
local range = {}

function range:enter()
    self.pistol = engine.Find("ToyPistol"):GetComponent("Hestan.RaycastWeapon")
    self.shots = 0
    self.pistol.onShootEvent:add(function() self.shots = self.shots + 1 end)
    self.tins = {}
    for _, tin in ipairs(engine.Find("Tins"):GetComponentsInChildren("Hestan.Grabbable")) do
        self.tins[tin] = {position = tin.object.position, rotation = tin.object.rotation}
    end
    engine.Find("push_button_cap"):GetComponent("Hestan.Button").onButtonDown:add(function() self:stand() end)
end

function range:stand()
    for tin, place in pairs(self.tins) do
        if not tin.BeingHeld then
            local body = tin.object:GetComponent("engine.Body")
            tin.object.position, tin.object.rotation = place.position, place.rotation
            body.velocity, body.angularVelocity = engine.Vector3(0, 0, 0), engine.Vector3(0, 0, 0)
        end
    end
end

return range
