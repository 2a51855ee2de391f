-- In debug mode, a corner of the view shows the frames per second and a button that opens the developer console.
local pause = require "gameplay.pause"

local developer = {}

function developer:enter()
    if not IsDebug or engine.IsAlive(self.board) then return end
    self.board = engine.Instantiate("ui/developer", engine.Camera.main.object)
    self.board:Find("Console"):GetComponent("engine.Button").onClick:add(function() self:open() end)
end
function developer:open()
    if engine.IsAlive(pause.menu) then pause:close() end -- the menu would cover the console
    engine.Find("Boot/UIRoot"):GetComponent("UIController"):ForceFrontCenter()
    self.board:GetComponent("ShowFPS"):showDebugConsole()
end
function developer:dispose()
    if engine.IsAlive(self.board) then GameUtility.Destroy(self.board) end
end

return developer
