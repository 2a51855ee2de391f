-- The aiming dot of players without a headset. It is at the mouse pointer or in the middle of the screen, and a game controller moves it
-- in menus. `eye` and `ahead` are the beginning and the direction of the line of sight through the dot.
local dot = {
    NEAR = 5,               -- degrees between the dot and an object within which the dot selects it
    is_used = false,        -- false while the player wears a headset
    follows_pointer = true, -- false on a phone, where the pointer is a finger on its way to a button
    place = nil,            -- in pixels; nil while the dot is in the middle
}

function dot:show()
    self.is_used, self.mark = true, engine.Instantiate("ui/aim")
    self.ring = self.mark:Find("Ring")
    self.parts = { self.ring:GetComponent("engine.Rectangle"), self.mark:Find("Dot"):GetComponent("engine.Rectangle") }
end
function dot:hide()
    if engine.IsAlive(self.mark) then GameUtility.Destroy(self.mark) end
    self.is_used, self.mark = false, nil
end

-- Returns the dot's position on the screen in pixels.
function dot:position()
    local screen = engine.Camera.main.pixelRect
    return self.place or engine.Vector2(screen.width / 2, screen.height / 2)
end
function dot:draw()
    local screen, position = engine.Camera.main.pixelRect, self:position()
    local anchor = engine.Vector2(position.x / screen.width, position.y / screen.height)
    for _, part in ipairs(self.parts) do part.anchorMin, part.anchorMax = anchor, anchor end
end
-- Moves the dot by an offset in pixels, until the view turns again.
function dot:move(offset)
    local screen, place = engine.Camera.main.pixelRect, self:position() + offset
    self.place = engine.Vector2(math.max(0, math.min(place.x, screen.width)), math.max(0, math.min(place.y, screen.height)))
    self:draw()
end

-- Returns the direction from the eyes to a point on the screen.
function dot.direction_to(place) return engine.Camera.main:ScreenPointToRay(engine.Vector3(place.x, place.y, 0)).direction end

-- The dot starts in the middle of the screen, and returns there when the view turns, until the pointer moves again.
local TURNED = 2 -- degrees per second, above which the view counts as turning
-- Seconds after a turn. The pointer then jumps to the middle of the screen or back to its old position, so the dot only moves after
-- that time.
local RESTING = 0.15
local SLIP = 20 -- pixels from these positions: the player has already moved the mouse during that time
function dot:follow_pointer()
    self.pointer = self.pointer or engine.Load("input/pointer", engine.InputAction)
    self.looking = self.looking or engine.Load("input/look", engine.InputAction)
    local place, view, rest = self.pointer:ReadValue2D(), engine.Camera.main.object, self.rest or 0
    if self.looking:IsPressed() then
        if rest < RESTING then self.turned_from = self.pointed or place end
        self.place, self.turned_to, rest = nil, place, RESTING
    elseif rest > 0 then
        rest = rest - engine.Time.unscaledFrameTime
        local has_moved = true
        for _, jump in ipairs({ self.turned_from, self.turned_to, self:position() }) do
            has_moved = has_moved and (place - jump).length > SLIP
        end
        if rest <= 0 and self.follows_pointer and has_moved then self.place = place end
    elseif self.follows_pointer and self.pointed and (place - self.pointed).length > 0 then
        self.place = place
    elseif self.before and math.deg((view.forward - self.before).length) > TURNED * engine.Time.unscaledFrameTime then
        self.place = nil
    end
    self.pointed, self.before, self.rest = place, view.forward, rest
    self:draw()
    self.eye, self.ahead = view.position, dot.direction_to(self:position())
end

return dot
