-- The view of players without a headset: where they start in a room, where they look, and how high their eyes are.
local hands = require "gameplay.hands"
local view = {}

local DOWN = 25  -- degrees that the player looks down at first, because in most rooms everything important is below eye level
local STEP = 0.3 -- metres: a player who has moved less hasn't walked yet

-- Returns the degrees that the player looks down at first. A room can have its own in `looks_down`.
function view.tilt() return app.room and app.room.looks_down or DOWN end
function view.look_down() engine.FindComponent(Hestan.VREmulator).mouseRotationY = view.tilt() end

-- Returns the height of a standing player's view. The first call must be before the player can crouch.
function view.full_height(player)
    view.height = view.height or player.ElevateCameraHeight
    return view.height
end

-- A screen has a narrower field of view than a headset. The player therefore starts at the scene's object `PhoneStart`, from where
-- the patient and the instruments are visible, or on a screen in portrait format at `PortraitStart`. Without these objects, they
-- start at `PlayerStart` and face the patient.
function view.place_player()
    local screen, patient = engine.Camera.main.pixelRect, GameDataController.Instance:GetNpc()
    local start = screen.height > screen.width and engine.Find("PortraitStart") or engine.Find("PhoneStart")
    local turn = start and start.rotation
    if not start and patient then
        start = engine.Find("PlayerStart")
        local offset = start and patient.position - start.position
        turn = offset and engine.Quaternion.LookRotation(engine.Vector3(offset.x, 0, offset.z))
    end
    local player = engine.FindComponent(Hestan.HestanPlayerController)
    player.ElevateCameraHeight = view.full_height(player) -- the player may have crouched in the previous room
    view.look_down()
    if not start then return end
    app:put_player(start.position, turn)
    view.first_place = start.position
end
-- Moves a player who puts on a headset and hasn't walked yet to `PlayerStart`, because a headset shows everything from there.
function view.leave_first_place()
    if not hands:are_empty() then return end
    local offset = view.first_place and engine.FindComponent(Hestan.HestanPlayerController).object.position - view.first_place
    if offset and engine.Vector3(offset.x, 0, offset.z).length < STEP then app:place_player() end
end

return view
