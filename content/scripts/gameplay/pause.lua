-- The pause menu. A controller's menu button, Escape, or a button on a phone's screen opens it and pauses the game. Its title is the
-- room's task, for players who have missed the card that showed it.
local pause = { has_focus = true, is_resting = false, closing_frame = 0 }

local headset = require("gameplay.headset")
local keep_visible = require("gameplay.keep_visible")
local menus = require("gameplay.menus")
local rooms = require("gameplay.rooms")
local settings = require("gameplay.settings")

local FOCUS = 45002 -- event: the game has lost or regained the player's input

-- While the view is faded out, such as on the way to another room, the menu would be hidden. It opens once the view is visible.
local PATIENCE = 3 -- maximum seconds to wait, because a room can also keep the view faded out on purpose
local LONGEST = 0.1 -- seconds that a frame counts at most; the view doesn't fade in further during a longer one
local DELAY = 2 -- frames until a fade that a button of the menu has started covers the view, because time stood still until then
function pause.is_covered()
    local cover = engine.Camera.main.object:Find("ScreenFader")
    return cover and cover.active or engine.Time.frame - pause.closing_frame < DELAY
end

function pause.has_ad() return engine.FindComponent(engine.AdPanel) ~= nil end
-- Whether the menu, the quit dialog or an ad is open.
function pause:covers_room()
    return engine.IsAlive(self.menu) or engine.IsAlive(self.quit_dialog) or pause.has_ad()
end

function pause:update()
    if self.quit_dialog and not engine.IsAlive(self.quit_dialog) then -- the player stays
        self.quit_dialog = nil
        app:tell("resume")
    end
    if not self.quit_dialog and engine.Time.scale == 0 then
        self.quit_dialog = engine.Find("Boot/Menus/Quit(Clone)") -- opened by another script, such as a room's own quit button
        if self.quit_dialog then
            if engine.IsAlive(self.menu) then self:close() end
            self:place()
            app:tell("pause")
        end
    end
    self:rest(not self.has_focus and headset.is_on())
    self.key = self.key or engine.Load("input/pause", engine.InputAction)
    self.escape = self.escape or engine.Load("input/escape", engine.InputAction)
    local is_open = engine.IsAlive(self.menu) or engine.IsAlive(self.quit_dialog)
    if is_open and self:is_misplaced() then self:place() end
    if self.escape:WasPerformed() and self:covers_room() then return self:go_back() end
    local input = Hestan.InputBridge.Instance
    local is_asked = input.StartButtonDown or input.BackButtonDown or self.key:WasPerformed()
    if is_asked and (is_open or not self:covers_room()) then self.wait_left = self.wait_left or PATIENCE end -- not on top of an ad
    if not self.wait_left then return end
    if self.wait_left > 0 and pause.is_covered() and not engine.IsAlive(self.menu) then
        self.wait_left = self.wait_left - math.min(engine.Time.unscaledFrameTime, LONGEST)
    else
        self.wait_left = nil
        self:toggle()
    end
end
-- Whether the phone was rotated, the headset was put on or taken off, the view on a screen still turned or fell when the menu opened, or
-- the player has recentred the headset's view, which moves it farther than a head moves in a frame.
local JUMP, JUMP_TURN = 0.5, 40 -- metres and degrees
local FALL = 0.01 -- metres
function pause:is_misplaced()
    local eyes = engine.Camera.main
    if eyes.aspect ~= self.aspect or headset.is_on() ~= self.has_headset then return true end
    local turn, distance = engine.Quaternion.Angle(eyes.object.rotation, self.view), (eyes.object.position - self.eye).length
    if not self.has_headset then return turn > 1 or distance > FALL end
    self.view, self.eye = eyes.object.rotation, eyes.object.position
    return turn > JUMP_TURN or distance > JUMP
end
-- A menu that is open when the player enters a room would keep the view faded out. It is closed, and opened again afterwards.
function pause:enter()
    self.listener = self.listener or app.observer:add_listener(FOCUS, function(has_focus) self.has_focus = has_focus end)
    if not engine.IsAlive(self.menu) then return end
    self:close()
    self.wait_left = PATIENCE
end
function pause:toggle()
    if engine.IsAlive(self.quit_dialog) then GameUtility.Destroy(self.quit_dialog) -- the player has cancelled quitting
    elseif engine.IsAlive(self.menu) then self:close() else self:open() end
end
-- Returns from a panel that the menu has opened, or closes the menu, the quit dialog or an ad that has ended.
function pause:go_back()
    local panels = engine.Find("Boot/Menus"):GetChildren()
    if #panels == 0 then
        local ad = engine.FindComponent(engine.AdPanel)
        if ad and ad:HasEnded() then ad:Close() end
        return
    end
    local back = panels[#panels]:Find("Back")
    if back then back:GetComponent("engine.Button"):Press() else self:toggle() end
end

function pause:place()
    local eyes = engine.Camera.main
    self.aspect, self.has_headset, self.view, self.eye = eyes.aspect, headset.is_on(), eyes.object.rotation, eyes.object.position
    menus.place()
end

function pause:open()
    local place = engine.Find("Boot/Menus")
    self.menu = engine.Instantiate("ui/pause", place)
    if app.room and app.room.task then self.menu:Find("Title"):GetComponent("engine.Label").text = app.room.task end
    self.menu:GetComponent("UIPausePanel"):InitCallBack(function() self:close() end, nil)
    self.menu:Find("Rooms"):GetComponent("engine.Button").onClick:add(function() rooms:open(function() self:close() end) end)
    self.menu:Find("Quit"):GetComponent("engine.Button").onClick:add(function()
        self:close()
        Varnholt.GameLaunch.Instance:OnQuitGameUI()
        self.quit_dialog = place:Find("Quit(Clone)")
        if not self.quit_dialog then return end
        keep_visible(self.quit_dialog)
        app:tell("pause") -- the game is still paused
    end)
    self:place()
    self:stop_time()
    app:tell("pause")
end

function pause:close()
    engine.Destroy(self.menu) -- at the end of the frame, so that the pressed button still clicks
    self.menu = nil
    self.closing_frame = engine.Time.frame
    self:continue_time()
    app:tell("resume")
end

function pause:stop_time()
    self.time_scale = engine.Time.scale
    GameUtility.PauseGame()
end
function pause:continue_time()
    GameUtility.ResumeGame()
    if self.time_scale > 0 then engine.Time.scale = self.time_scale end -- the game may have been in slow motion
end

-- While a menu of the headset's system covers the game, time stops, and the hands and their rays are hidden, because the system shows
-- the controllers itself.
function pause:rest(is_covered)
    if is_covered == self.is_resting then return end
    self.is_resting = is_covered
    for _, hand in ipairs(engine.FindComponents(Hestan.HandPhysics)) do
        for _, part in ipairs(hand.HandModelOffset:GetComponentsInChildren(engine.Renderer)) do part.enabled = not is_covered end
    end
    if headset.is_on() then Hestan.VRUISystem.Instance.allowInput = not is_covered end -- otherwise only the mouse operates panels
    if engine.IsAlive(self.menu) then return end -- it has stopped time
    if is_covered then self:stop_time() else self:continue_time() end
end

function pause:dispose()
    if engine.IsAlive(self.menu) then self:close() end
end

return pause
