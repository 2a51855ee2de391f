-- Thumbs are broad, and buttons on a wall are small from afar: a tap presses the nearest one that the thumb covers.
local aim = require "gameplay.aim"
local thumb = {}

local HALF = 0.07    -- of the screen's shorter side: from a thumb's middle to its edge
local WOBBLE = 0.02  -- the same for what it moves while it taps
local LONGEST = 0.45 -- seconds: a tap
local EYES = engine.Vector3(0, 1.6, 0) -- of who stands where a room begins
local RINGS, TURN = 3, 30 -- where it feels about: so many rings, and a point every so many degrees

function thumb.shorter_side()
    local screen = engine.Camera.main.pixelRect
    return math.min(screen.width, screen.height)
end

function thumb.tune(fingers)
    local manager = fingers:GetComponent("Palmvane.MobileInputManager")
    manager:SetDragThreshold(WOBBLE * thumb.shorter_side()) -- which is more pixels on a finer screen
    manager:SetTapTimeout(LONGEST)
end

local function panel_at(place) return Palmvane.MobileInputManager.GetUIElementsUnderPointer(place)[1] end
local function press_at(place)
    local panel = panel_at(place)
    local button = panel and panel:GetComponentInParent(engine.Button)
    local is_in_room = button and panel:GetComponentInParent(engine.Canvas).renderMode == engine.CanvasMode.World
    if not is_in_room or not button:IsInteractable() then return false end
    button:Press()
    return true
end

-- What is on a panel has had the tap itself, and what a hand would push is pushed.
function thumb.press_beside(place)
    if panel_at(place) or aim:push_at(place) then return end
    local reach = HALF * thumb.shorter_side()
    for ring = 1, RINGS do
        for turn = 0, 359, TURN do
            local way = engine.Vector2(math.cos(math.rad(turn)), math.sin(math.rad(turn)))
            if press_at(place + way * (reach * ring / RINGS)) then return end
        end
    end
end

-- In the middle of the view, where the dot is.
function thumb.press_ahead()
    local screen = engine.Camera.main.pixelRect
    press_at(engine.Vector2(screen.width / 2, screen.height / 2))
end

-- A list that a hand's ray picks from is too narrow for a thumb: on a phone it is larger, and faces who comes in.
function thumb.enlarge(panel, times, place)
    if Varnholt.Framework.GraphSetting.Instance:GetDeviceType() ~= "Handheld" then return end
    panel.localScale, panel.position = panel.localScale * times, place
    panel.rotation = engine.Quaternion.LookRotation(place - EYES)
end

return thumb
