-- The pause menu: a controller's menu button, or Escape at a desk. The game stands still behind it.
local pause = {}

local BEFORE = 0.3   -- metres that it stands before a patient's head
local NEAREST = 0.35 -- metres from the eyes
local HEAD = 0.15    -- metres, half its height
local MENU = 0.34    -- metres, half its size
local ON_SCREEN = 0.45 -- metres from the eyes: before the hands and all that stands around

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

-- Panels stand before the player, at the height of the eyes. A screen shows but a part of the room: there they come to where
-- the player looks, such as down at a tray.
local function bring_panels(is_on_screen)
    local root, eye, part = engine.Find("Boot/UIRoot"), engine.Camera.main.object, 1
    root:GetComponent("UIController"):ForceFrontCenter()
    if is_on_screen then
        part = ON_SCREEN / (root.position - eye.position).length
        root.position, root.rotation = eye.position + eye.forward * ON_SCREEN, eye.rotation
    end
    root.localScale = engine.Vector3(part, part, part)
    return root:Find("RootOffset")
end
local function has_screen()
    return engine.FindComponent(Hestan.HestanPlayerController).ElevateCameraIfNoHMDPresent
end

function pause:update()
    self.key = self.key or engine.Load("input/pause", engine.InputAction)
    local input = Hestan.InputBridge.Instance
    if not (input.StartButtonDown or input.BackButtonDown or self.key:WasPerformed()) then return end
    if engine.IsAlive(self.menu) then self:go_on() else self:stop() end
end

function pause:stop()
    self.menu = engine.Instantiate("ui/pause", bring_panels(has_screen()))
    self.menu:GetComponent("UIPausePanel"):InitCallBack(function() self:go_on() end, nil)
    self.menu:Find("Quit"):GetComponent("engine.Button").onClick:add(function()
        self:go_on()
        bring_panels(has_screen())
        Varnholt.GameLaunch.Instance:OnQuitGameUI()
    end)
    if not has_screen() then bring_forward(self.menu) end
    GameUtility.PauseGame()
    app:tell("pause")
end

function pause:go_on()
    GameUtility.Destroy(self.menu)
    bring_panels(false)
    GameUtility.ResumeGame()
    app:tell("resume")
end

function pause:dispose()
    if engine.IsAlive(self.menu) then self:go_on() end
end

return pause
