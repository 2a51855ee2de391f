-- The pause menu and the panels that it opens are below the object "Boot/Menus", which this module moves in front of the player.
-- They are independent of the panels below "RootOffset", because the player may have dragged those aside.
local menus = {}

local clear_fraction = require("gameplay.clear_fraction")
local headset = require("gameplay.headset")
local keep_visible = require("gameplay.keep_visible")

-- With a headset, menus are nearly upright, so players who bend over a patient look up a little to read them.
local MAX_TILT = 20 -- degrees: maximum tilt with a headset
local WIDTH, HEIGHT = 0.77, 0.72 -- metres: size of the largest of these panels
-- Eyes can't fuse text that is very near. If a patient would bring a headset player's menu nearer than `NEAREST`, it is shown beside
-- the patient, or above them if there is no space. It stays in view, so a wall can still bring it nearer.
local NEAREST = 0.5 -- metres
local TURNS = { 0, 10, -10, 20, -20, 30, -30, 40, -40 } -- degrees to the side, in order of preference
local RAISED = -10 -- degrees: tilt of a menu above a patient
-- Maximum fractions of the screen's width and height that a panel covers; more on phones, because fingers are broad.
local WIDE, HIGH = 0.95, { Desktop = 0.75, Handheld = 0.95 }
local function move_before_player(place)
    local controller = place:GetComponent("UIController")
    controller:ForceFrontCenter()
    local head, distance = controller.followTarget, controller.defautDistance
    if not headset.is_on() then
        local eyes, high = engine.Camera.main, HIGH[Varnholt.Framework.GraphSetting.Instance:GetDeviceType()] or WIDE
        distance = math.max(WIDTH / WIDE / eyes.aspect, HEIGHT / high) / 2 / math.tan(math.rad(eyes.fieldOfView / 2))
        place.rotation = head.rotation
        place.position = head.position + place.forward * distance
        return
    end
    local down, ahead = (head.eulerAngles.x + 180) % 360 - 180, place.eulerAngles.y
    local tilt = math.max(-MAX_TILT, math.min(down, MAX_TILT))
    local function move(slope, aside)
        place.rotation = engine.Quaternion.Euler(slope, ahead + aside, 0)
        place.position = head.position + place.forward * distance
    end
    for _, slope in ipairs { tilt, RAISED } do
        for _, aside in ipairs(TURNS) do
            move(slope, aside)
            if clear_fraction(place, engine.Vector2(WIDTH, HEIGHT)) * distance >= NEAREST then return end
        end
    end
    move(tilt, 0)
end

-- Moves all open menus in front of the player.
function menus.place()
    local place = engine.Find("Boot/Menus")
    move_before_player(place)
    for _, menu in ipairs(place:GetChildren()) do keep_visible(menu) end
end

-- A menu that is opened from another one appears in the same place.
function menus.open(template)
    local place = engine.Find("Boot/Menus")
    if place.childCount == 0 then move_before_player(place) end
    local menu = engine.Instantiate(template, place)
    keep_visible(menu)
    return menu
end

return menus
