-- Fever: the patient's cheeks glow and their eyes droop. The thermometer diagnoses it, and an ice lolly cures it.
local fever = {
    name = "Fever", icon = "ui/illness_fever.sprite",
    find = "So hot! Aim the thermometer and use it",
    cure = "Fever: let the patient eat the ice lolly",
    cure_below_mask = "Fever: take the mask off, then give the ice lolly",
    looks = { blink_left = 45, blink_right = 45, brows_up = 70, pain = 25 }, warmth = 39.4,
}

local CHEEKS = { engine.Vector3(-0.045, 0.035, 0), engine.Vector3(0.045, 0.035, 0) } -- metres from the mouth

function fever:begin()
    self.glow = {}
    for i, cheek in ipairs(CHEEKS) do
        self.glow[i] = self.room:mark("props/glow", self.room.mouth, cheek)
    end
end
function fever:fever_read() self:found() end
function fever:eats_ice()
    for _, cheek in ipairs(self.glow) do cheek:GetComponent("DecalProjectorHelper"):StartFadeout() end
    self:cured()
end

return fever
