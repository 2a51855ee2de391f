-- Short of breath: the lips part, the brows rise. The oximeter finds it; a hand to hold helps, or oxygen.
local breath = {
    name = "Low oxygen 血氧过低", icon = "ui/illness_breath.sprite",
    find = "Put the oximeter from the tray onto a finger\n把托盘里的血氧仪夹到病人手指上",
    cure = "Short of breath: hold the patient's hand\n呼吸困难：握住病人的手",
    oxygen = 88, warmth = 37.9,
}

function breath:oxygen_read(is_fine)
    self:found()
    if is_fine then self:cured() end
end

return breath
