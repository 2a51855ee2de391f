-- The pause menu. A controller's menu button, Escape, or a button on a phone's screen opens it and pauses the game.
local pause = {}

local in_sight = require("gameplay.in_sight")
local rooms = require("gameplay.rooms")
local settings = require("gameplay.settings")

-- On the way to another room, the menu would be hidden in the dark, so it waits until the player can see it.
local PATIENCE = 3 -- maximum seconds to wait, because a view may also stay dark on purpose
local function is_covered()
    local cover = engine.Camera.main.object:Find("ScreenFader")
    return cover and cover.active
end

function pause:update()
    self.key = self.key or engine.Load("input/pause", engine.InputAction)
    if engine.IsAlive(self.menu) and engine.Camera.main.aspect ~= self.shape then self:place() end -- the phone was rotated
    local input = Hestan.InputBridge.Instance
    if input.StartButtonDown or input.BackButtonDown or self.key:WasPerformed() then self.waits = self.waits or PATIENCE end
    if not self.waits then return end
    if self.waits > 0 and is_covered() and not engine.IsAlive(self.menu) then
        self.waits = self.waits - engine.Time.unscaledFrameTime
    else
        self.waits = nil
        self:toggle()
    end
end
-- A menu that was opened in the dark would keep the view from opening on the next room. It is closed, and opened again later.
function pause:enter()
    if not engine.IsAlive(self.menu) then return end
    self:go_on()
    self.waits = PATIENCE
end
function pause:toggle()
    if engine.IsAlive(self.question) then GameUtility.Destroy(self.question) -- the player doesn't quit
    elseif engine.IsAlive(self.menu) then self:go_on() else self:stop() end
end

-- Places a menu in front of the player's eyes. With a headset it is nearly upright, so players who bend over a patient look up a
-- little to read it.
local LOWEST = 20 -- degrees: maximum tilt with a headset
local WIDTH, HEIGHT = 0.77, 0.72 -- metres: size of the largest of these panels
-- Maximum fractions of the screen's width and height that it covers; more on phones, because fingers are broad.
local WIDE, HIGH = 0.95, { Desktop = 0.75, Handheld = 0.95 }
local function place_before(front)
    front:ForceFrontCenter()
    local head, menu, distance = front.followTarget, front.object, front.defautDistance
    if engine.FindComponent(Hestan.HestanPlayerController).ElevateCameraIfNoHMDPresent then
        local eyes, high = engine.Camera.main, HIGH[Varnholt.Framework.GraphSetting.Instance:GetDeviceType()] or WIDE
        distance = math.max(WIDTH / WIDE / eyes.aspect, HEIGHT / high) / 2 / math.tan(math.rad(eyes.fieldOfView / 2))
        menu.rotation = head.rotation
    else
        local down = (head.eulerAngles.x + 180) % 360 - 180
        menu.rotation = engine.Quaternion.Euler(math.max(-LOWEST, math.min(down, LOWEST)), menu.eulerAngles.y, 0)
    end
    menu.position = head.position + menu.forward * distance
end

function pause:place()
    self.shape = engine.Camera.main.aspect
    place_before(self.menu:GetComponentInParent("UIController"))
    for _, panel in pairs({ self.menu, settings.panel, rooms.panel }) do
        if engine.IsAlive(panel) then in_sight(panel) end
    end
end

function pause:stop()
    local place = engine.Find("Boot/UIRoot/RootOffset")
    self.menu = engine.Instantiate("ui/pause", place)
    self.menu:GetComponent("UIPausePanel"):InitCallBack(function() self:go_on() end, nil)
    self.menu:Find("Rooms"):GetComponent("engine.Button").onClick:add(function() rooms:open(function() self:go_on() end) end)
    self.menu:Find("Quit"):GetComponent("engine.Button").onClick:add(function()
        self:go_on()
        Varnholt.GameLaunch.Instance:OnQuitGameUI()
        self.question = place:Find("Quit(Clone)")
        if self.question then in_sight(self.question) end
    end)
    self:place()
    self.pace = engine.Time.scale
    GameUtility.PauseGame()
    app:tell("pause")
end

function pause:go_on()
    GameUtility.Destroy(self.menu)
    GameUtility.ResumeGame()
    if self.pace > 0 then engine.Time.scale = self.pace end -- the game may have been in slow motion
    app:tell("resume")
end

function pause:dispose()
    if engine.IsAlive(self.menu) then self:go_on() end
end

return pause
