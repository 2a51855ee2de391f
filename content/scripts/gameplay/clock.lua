-- Wall clocks show the current time, also in mirrors.
local clock = {}

local function set_hands()
    local now = os.date("*t")
    for _, root in ipairs({ app.scene, engine.Find("Mirror") }) do
        local hour, minute = root:FindDeep("clock_hour"), root:FindDeep("clock_minute")
        if hour and minute then
            hour.localEulerAngles = engine.Vector3(0, 0, 30 * (now.hour + now.min / 60))
            minute.localEulerAngles = engine.Vector3(0, 0, 6 * now.min)
        end
    end
end

function clock:enter()
    set_hands()
    self.timer = self.timer or app.timers:every(1, set_hands)
end

return clock
