-- Low oxygen: the patient's lips are parted and their brows raised. The oximeter diagnoses it. Holding their hand cures it, and
-- so does oxygen.
local breath = {
    name = "Low oxygen", icon = "ui/illness_breath.sprite",
    find = "Put the oximeter from the tray on a finger",
    cure = "Low oxygen: hold the patient's hand",
    oxygen = 88, warmth = 37.9,
}

-- Percent of oxygen at which the patient is well even if the player has taken the oximeter off. An oximeter on the finger reads a
-- good value before.
local RECOVERED = 97.5

-- Shows the patient's oxygen again when the player returns after the diagnosis.
function breath:board_ready()
    if self.is_found then self.room:show_oxygen(self.oxygen) end
end
function breath:oxygen_read(is_fine)
    self:found()
    if is_fine then self:cured() end
end
function breath:update()
    if not self.is_found or self.room.oxygen < RECOVERED then return end
    self.room:show_oxygen(nil) -- the board still shows the last reading
    self:cured()
end

return breath
