-- The pause menu: a controller's menu button, or Escape at a desk. The game stands still behind it.
local pause = {}

local BEFORE = 0.3   -- metres that it stands before a patient's head
local NEAREST = 0.35 -- metres from the eyes
local HEAD = 0.15    -- metres, half its height
local MENU = 0.34    -- metres, half its size

-- Whoever stands before it would hide it: then it is nearer, and smaller by as much.
local function bring_forward(menu)
    local patient = GameDataController.Instance:GetNpc()
    if not patient then return end
    local eye = engine.Camera.main.object.position
    local way, head = menu.position - eye, patient:FindDeep("Bip001 Head").position - eye
    local ahead = engine.Vector3.Dot(head, way.normalized)
    if ahead < 0 or (head - way.normalized * ahead).length > HEAD + MENU * ahead / way.length then return end
    local part = math.max(ahead - BEFORE, NEAREST) / way.length
    if part > 1 then return end
    menu.position, menu.localScale = eye + way * part, menu.localScale * part
end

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
    end)
    bring_forward(self.menu)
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
