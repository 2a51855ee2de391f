-- Finds the controls of the menu in front by their position on the screen, so that a game controller can go from one to the next.
local controls = {}

local ROW = 4 -- factor for vertical distances: a step to the side prefers its row, and a step up or down the next row

-- Returns the lower left and the upper right corner of an object on a panel, in pixels.
function controls.corners(object)
    local eyes, rect = engine.Camera.main, object:GetComponent("engine.Rectangle").rect
    local function on_screen(x, y) return eyes:WorldToScreenPoint(object:TransformPoint(engine.Vector3(x, y, 0))) end
    return on_screen(rect.x, rect.y), on_screen(rect.x + rect.width, rect.y + rect.height)
end
-- Returns the point for the dot on a control: a press there must not change a slider. Wide buttons keep the dot in its `column`, a
-- coordinate in pixels.
function controls.place_of(control, column)
    local slider = control.object:GetComponent(engine.Slider)
    local low, high = controls.corners((slider and slider.handleRect or control).object)
    local keeps_column = column and not slider and column > low.x and column < high.x
    return engine.Vector2(keeps_column and column or (low.x + high.x) / 2, (low.y + high.y) / 2)
end

-- Returns the panel in front: the page of the menu that is open, an ad, or nil.
function controls.page()
    local pages, ad = engine.Find("Boot/Menus"):GetChildren(), engine.FindComponent(engine.AdPanel)
    return pages[#pages] or ad and ad.object
end
local function of(page) return page and page:GetComponentsInChildren(engine.Selectable) or {} end
-- Returns the page's first control that can be used, in the order of its template.
function controls.first(page)
    for _, control in ipairs(of(page)) do
        if control:IsInteractable() then return control end
    end
end

-- Returns the signed distance from a coordinate to the range between two others, and 0 inside it.
local function offset(at, low, high) return math.max(low - at, 0) + math.min(high - at, 0) end

-- Returns the control nearest to a point on the screen, and whether the point is on it. With a direction, only controls that are
-- completely on that side of the point count. Disabled controls only count if `with_disabled` is true.
function controls.nearest(dot, direction, with_disabled)
    local nearest, least = nil, math.huge
    for _, control in ipairs(of(controls.page())) do
        local low, high = controls.corners(control.object)
        local right, up = offset(dot.x, low.x, high.x), offset(dot.y, low.y, high.y)
        local distance = math.abs(right) + ROW * math.abs(up)
        local is_there = not direction or right * direction.x + up * direction.y > 0
        if is_there and distance < least and (with_disabled or control:IsInteractable()) then nearest, least = control, distance end
    end
    return nearest, least == 0
end
-- Returns the next control in a direction. Beyond a disabled control, the step goes on in the same row or column if it can.
local function next_after(dot, direction)
    local place, control = dot, nil
    repeat
        control = controls.nearest(place, direction, true)
        place = control and controls.place_of(control, direction.x == 0 and dot.x)
    until not control or control:IsInteractable()
    return control or controls.nearest(dot, direction)
end

-- Returns the dot's position after a step in a direction. On a slider, a step to the side moves the handle.
function controls.step(dot, direction)
    local control, is_on_it = controls.nearest(dot)
    if not control then return dot end
    local slider = is_on_it and direction.x ~= 0 and control.object:GetComponent(engine.Slider)
    if slider then
        slider.value = slider.value + direction.x * (slider.wholeNumbers and 1 or (slider.maxValue - slider.minValue) / 10)
        return controls.place_of(slider)
    end
    local following = next_after(dot, direction)
    if not following and is_on_it then return dot end
    return controls.place_of(following or control, direction.x == 0 and dot.x) -- so that the opposite step leads back
end

-- Returns the dot's position on the nearest control, or the dot itself if it is already on one.
function controls.settle(dot)
    local control, is_on_it = controls.nearest(dot)
    return control and not is_on_it and controls.place_of(control) or dot
end

return controls
