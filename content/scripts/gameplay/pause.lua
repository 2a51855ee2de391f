-- The pause menu: a controller's menu button, or Escape at a desk. The game stands still behind it.
local pause = {}

local in_sight = require("gameplay.in_sight")

function pause:update()
    self.key = self.key or engine.Load("input/pause", engine.InputAction)
    local input = Hestan.InputBridge.Instance
    if not (input.StartButtonDown or input.BackButtonDown or self.key:WasPerformed()) then return end
    if engine.IsAlive(self.menu) then self:go_on() else self:stop() end
end

function pause:stop()
    local place = engine.Find("Boot/UIRoot/RootOffset")
    place.parent:GetComponent("UIController"):ForceFrontCenter()
    self.menu = engine.Instantiate("ui/pause", place)
    self.menu:GetComponent("UIPausePanel"):InitCallBack(function() self:go_on() end, nil)
    self.menu:Find("Quit"):GetComponent("engine.Button").onClick:add(function()
        self:go_on()
        Varnholt.GameLaunch.Instance:OnQuitGameUI()
        local question = place:Find("Quit(Clone)")
        if question then in_sight(question) end
    end)
    in_sight(self.menu)
    GameUtility.PauseGame()
end

function pause:go_on()
    GameUtility.Destroy(self.menu)
    GameUtility.ResumeGame()
    app:tell("resume")
end

function pause:dispose()
    if engine.IsAlive(self.menu) then self:go_on() end
end

return pause
