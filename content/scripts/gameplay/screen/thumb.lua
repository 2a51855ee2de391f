-- A tap next to a button in the room presses it, because thumbs are broad and distant buttons small.
local aim = require "gameplay.screen.aim"
local buttons = require "gameplay.screen.buttons"
local dot = require "gameplay.screen.dot"
local view = require "gameplay.screen.view"
local thumb = {}

local HALF = 0.07    -- half the width of a thumb, as a fraction of the screen's shorter side
local WOBBLE = 0.02  -- movement of a thumb at rest, as a fraction of the screen's shorter side
local SLIP = 0.05    -- movement of a thumb during a hasty tap on a button, as a fraction of the screen's shorter side
local LONGEST = 0.45 -- seconds: maximum duration of a tap
local TABLET = 1.7   -- length by width below which a screen is that of a tablet
local EYES = engine.Vector3(0, 1.6, 0) -- eyes of a player at the start of a room
local RINGS, TURN = 8, 30 -- rings of points around a tap where buttons are searched for, and degrees between these points

function thumb.shorter_side()
    local screen = engine.Camera.main.pixelRect
    return math.min(screen.width, screen.height)
end

-- Returns whether a finger has moved too far to tap what it came down on.
function thumb.drags(finger) return (finger.position - finger.pressPosition).length > SLIP * thumb.shorter_side() end

local function panel_at(place) return Palmvane.MobileInputManager.GetUIElementsUnderPointer(place)[1] end
local function button_at(place)
    local panel = panel_at(place)
    local button = panel and panel:GetComponentInParent(engine.Button)
    local is_in_room = button and panel:GetComponentInParent(engine.Canvas).renderMode == engine.CanvasMode.World
    return is_in_room and button:IsInteractable() and button or nil
end

-- Returns what pushes the mechanical button under a thumb, or nil.
local function push_at(place)
    local owners, hit = aim:under_dot(dot.direction_to(place))
    return owners and hit.distance <= aim.REACH and owners.push or nil
end
-- Returns what pushes the nearest mechanical button within `reach` pixels that no panel covers, or nil.
local function push_beside(place, reach)
    local camera, ahead, push = engine.Camera.main, dot.direction_to(place), nil
    for _, collider in ipairs(aim.colliders_near(aim.REACH, ahead)) do
        local owners = aim:owners_of(collider)
        local point = owners.push and aim.nearest_point(collider, ahead)
        local seen = point and camera:WorldToScreenPoint(point)
        local shown = seen and engine.Vector2(seen.x, seen.y)
        local distance = shown and (shown - place).length or reach
        if distance < reach and not panel_at(shown) and not aim:hides(point) then push, reach = owners.push, distance end
    end
    return push
end

-- Returns what presses the button in the room that is nearest to a thumb, on a panel or else a mechanical one. Returns nil if the thumb
-- hits something on a panel, which receives the tap itself, or a patient. A panel's own background, between its buttons, doesn't count.
local function find_press(place)
    local hit = panel_at(place)
    if hit and not hit:GetComponent(engine.Canvas) then return nil end
    local push = not hit and push_at(place)
    if push then return function() buttons:press(push) end end
    if not hit and aim:seen_skin(dot.direction_to(place)) then return nil end
    local reach = HALF * thumb.shorter_side()
    for ring = 1, RINGS do
        local points, nearest = {}, nil -- the ring has the most points on the nearest button
        for turn = 0, 359, TURN do
            local direction = engine.Vector2(math.cos(math.rad(turn)), math.sin(math.rad(turn)))
            local button = button_at(place + direction * (reach * ring / RINGS))
            if button then
                points[button] = (points[button] or 0) + 1
                if not nearest or points[button] > points[nearest] then nearest = button end
            end
        end
        if nearest then return function() nearest:Press() end end
    end
    push = push_beside(place, reach)
    return push and function() buttons:press(push) end
end

-- A thumb that comes down at a button may slip before the view turns. Elsewhere the view follows small movements, to aim exactly. All
-- fingers have the same threshold, so a palm that touches the screen meanwhile doesn't lower it.
function thumb.come_down(fingers, place)
    local manager = fingers:GetComponent("Palmvane.MobileInputManager")
    local presses = button_at(place) or find_press(place)
    for _, touch in ipairs(manager:GetAllTouchInfo()) do
        presses = presses or button_at(touch.startPosition) or find_press(touch.startPosition)
    end
    manager:SetDragThreshold((presses and SLIP or WOBBLE) * thumb.shorter_side()) -- in pixels
    manager:SetTapTimeout(LONGEST)
end

-- Presses the button that a thumb came down beside, and returns whether there is one. While the thumb was lifted at `place`, it may have
-- rolled onto another one.
function thumb.press_beside(place)
    for _, touch in ipairs(Palmvane.MobileInputManager.Instance:GetAllTouchInfo()) do
        local press = (touch.position - place).length == 0 and find_press(touch.startPosition)
        if press then
            press()
            return true
        end
    end
    return false
end

-- Presses the panel's button under the dot.
function thumb.press_ahead()
    local button = button_at(dot:position())
    if button then button:Press() end
end

-- Whether the game runs on a phone. On tablets, the buttons of a room are broad enough for thumbs.
function thumb.has_phone()
    local screen = engine.Camera.main.pixelRect
    local is_long = math.max(screen.width, screen.height) >= TABLET * thumb.shorter_side()
    return is_long and Varnholt.Framework.GraphSetting.Instance:GetDeviceType() == "Handheld"
end

-- On phones, enlarges a panel whose lines would be too narrow for thumbs, and returns true. `wide` contains its scale and position in
-- landscape format, and `tall` those in portrait format, if they are different.
function thumb.enlarge(panel, wide, tall)
    if not thumb.has_phone() then return false end
    thumb.enlarged = { panel = panel, scale = panel.localScale, wide = wide, tall = tall or wide }
    thumb.place_panel()
    return true
end

-- In landscape format, the enlarged panel is parallel to the screen of a player at the room's entrance, so that all lines are equally
-- broad. In portrait format, it faces the entrance, because the player may have to turn towards it.
function thumb.place_panel()
    local enlarged, screen = thumb.enlarged, engine.Camera.main.pixelRect
    if not enlarged or not engine.IsAlive(enlarged.panel) then return end
    local panel, is_wide = enlarged.panel, screen.width > screen.height
    local place = is_wide and enlarged.wide or enlarged.tall
    panel.localScale, panel.position = enlarged.scale * place.scale, place.position
    panel.rotation = is_wide and engine.Quaternion.Euler(view.tilt(), 0, 0) or engine.Quaternion.LookRotation(panel.position - EYES)
end

return thumb
