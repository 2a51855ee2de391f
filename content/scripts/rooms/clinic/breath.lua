-- Low oxygen: the patient's lips are parted and their brows raised. The oximeter diagnoses it. Holding their hand cures it, and
-- so does oxygen.
local breath = {
    name = "Low oxygen", icon = "ui/illness_breath.sprite",
    find = "Put the oximeter from the tray on a finger",
    cure = "Short of breath: hold the patient's hand",
    oxygen = 88, warmth = 37.9,
}

function breath:oxygen_read(is_fine)
    self:found()
    if is_fine then self:cured() end
end

return breath
