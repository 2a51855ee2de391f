-- Examples of panels: lists with ten thousand rows, groups that unfold, a ring that can be turned, and settings.
local panels = {}

local WORDS = { "cat", "dog", "owl", "bee", "fox", "ant" }

function panels:enter()
    self.room = engine.Find("Panels(Clone)")
    self.ring = self.room:Find("Ring"):GetComponent("Varnholt.RotaryList")
    self.ring.OnSetItem:add(function(item) item.go:Find("Text"):GetComponent("engine.Label").text = WORDS[item.index + 1] end)
    self.sample = engine.Instantiate("boards/ring_item")
    self.ring:SetData(self.sample, #WORDS)
    self.ring:SetList()
    self.sample:SetActive(false)
    local table = self.room:Find("Turntable"):GetComponent("TurntableController")
    self.ring.OnDragEnd:add(function() table:RotateTurntable(360, 1.5) end)
    table.OnRotateFinishedEvent:add(function() self.turned = true end)
    self:prepare_settings()
end
function panels:leave() GameUtility.Destroy(self.sample) end

function panels:prepare_settings()
    local settings = self.room:Find("Settings")
    self.timer = settings:Find("Timer"):GetComponent("CountdownTimer")
    settings:Find("Flags"):GetComponent("CountryFlagsPanel"):Init(function(key)
        settings:Find("Chosen"):GetComponent("engine.Label").text = key
        self.timer:SetTotalSecond(4, true) -- seconds to choose another flag
    end)
    self.timer.LuaFunctionOnCmp = function() self.country = settings:Find("Chosen"):GetComponent("engine.Label").text end
    local switch = settings:Find("Switch")
    switch:GetComponent("engine.Button").onClick:add(function()
        switch:GetComponent("Switch"):SetSwitch(not switch:GetComponent("Switch").isOn)
    end)
end

return panels
