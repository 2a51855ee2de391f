-- Controls with mouse and keyboard, or a game controller.
local cards = require "gameplay.screen.cards"
local headset = require "gameplay.headset"
local height = require "gameplay.height"
local pause = require "gameplay.pause"
local view = require "gameplay.screen.view"
local desktop = { is_active = false }

local RISE = 2     -- metres per second that a crouching player rises after a jump
local ABOVE = 0.15 -- metres above the eyes that must be free for this
local TURN = 90    -- degrees per second that the player turns at most

local device
local function is_desktop()
    if headset.is_on() then return false end
    device = device or Varnholt.Framework.GraphSetting.Instance:GetDeviceType() -- cached, because it never changes
    return device == "Desktop"
end

function desktop:begin()
    self.is_active = true
    cards:open()
    self.jump, self.crouch = engine.Load("input/jump", engine.InputAction), engine.Load("input/crouch", engine.InputAction)
    Hestan.VRUISystem.Instance.allowInput = false -- only the mouse operates panels; a hand in the view would press any that it is over
    -- A controller's stick either walks or teleports. A keyboard has keys for both: the emulator handles those for walking, so the
    -- locomotion only has to teleport.
    local movement = engine.FindComponent(Hestan.LocomotionManager)
    self.locomotion = movement.SelectedLocomotion
    movement:ChangeLocomotion(Hestan.LocomotionType.Teleport, false)
    engine.Load("input/locomotion", engine.InputAction):Disable() -- this action would switch between walking and teleporting
    self.fader = engine.FindComponent(Hestan.SpeechFader)
    self.fader.enabled = false -- a screen doesn't cause motion sickness
    local turning = engine.FindComponent(Hestan.PlayerRotation) -- on a screen, smooth turning is comfortable, and needed to aim
    self.turning = { RotationType = turning.RotationType, SmoothTurnSpeed = turning.SmoothTurnSpeed, SmoothTurnMinInput = turning.SmoothTurnMinInput }
    turning.RotationType = Hestan.RotationMechanic.Smooth
    turning.SmoothTurnMinInput = 0 -- the slowest turn would jump over small targets; the stick's drift is already removed
end

-- Restores the controls for a headset when the player puts one on, or when the scripts end.
function desktop:finish()
    self.is_active = false
    cards:close()
    Hestan.VRUISystem.Instance.allowInput = true
    engine.FindComponent(Hestan.LocomotionManager):ChangeLocomotion(self.locomotion, false)
    engine.Load("input/locomotion", engine.InputAction):Enable()
    self.fader.enabled = true
    local turning = engine.FindComponent(Hestan.PlayerRotation)
    for name, value in pairs(self.turning) do turning[name] = value end
end

-- Lets a crouching player stand up with a jump. Players who took over a game controller may not know the button that raises the view.
function desktop:stand_up()
    if self.jump:WasPerformed() and not pause:covers_room() then self.rises = true end
    if self.crouch:IsPressed() then self.rises = false end
    if not self.rises then return end
    local player, eye = engine.FindComponent(Hestan.HestanPlayerController), engine.Camera.main.object.position
    local ceiling = engine.Space.Ray(eye, engine.Vector3(0, 1, 0), ABOVE, player.GroundedLayers, engine.Triggers.Ignore)
    if ceiling and ceiling.collider then return end
    player.ElevateCameraHeight = math.min(player.ElevateCameraHeight + RISE * engine.Time.frameTime, view.full_height(player))
    self.rises = player.ElevateCameraHeight < view.full_height(player)
end

function desktop:enter()
    view.full_height(engine.FindComponent(Hestan.HestanPlayerController))
    self.is_placed, view.first_place = false, nil
    cards:enter()
end
function desktop:resume() cards:resume() end
function desktop:update()
    local is_active = is_desktop()
    if is_active ~= self.is_active then -- the headset can be put on or taken off at any time
        if is_active then
            self:begin()
            self.is_placed = self.is_placed and not height.is_lying -- a headset on a table faces in any direction
            if self.is_placed then view.look_down() end -- the headset was taken off, which leaves a level view without any instruments
        else
            self:finish()
            view.leave_first_place()
        end
    end
    if is_active and not self.is_placed then view.place_player() end
    self.is_placed = true
    if not is_active then return end
    self:stand_up()
    if engine.Time.scale > 0 then -- slow motion doesn't slow the view
        engine.FindComponent(Hestan.PlayerRotation).SmoothTurnSpeed = TURN / engine.Time.scale
    end
    cards:update()
end
function desktop:dispose()
    if engine.IsAlive(cards.keys) then self:finish() end
end

return desktop
