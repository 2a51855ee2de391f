-- Without a headset, answers a press that does nothing with a short text below the aiming dot, which says what to do instead.
local aim = require "gameplay.screen.aim"
local dot = require "gameplay.screen.dot"
local hands = require "gameplay.hands"
local take = require "gameplay.screen.take"
local uses = require "gameplay.uses"
local answer = { held = {} }

local READING = 1.5 -- seconds that the text is shown
local AWAY = 36     -- units from the dot to the text
local EDGE = 0.1    -- height of the screen's lower edge, where the text is above the dot, as a fraction of the screen's height
local BESIDE = 0.08 -- distance between a tap and the dot that are on the same item, as a fraction of the screen's height

-- Replaces the text. Nil hides it.
function answer:show(text)
    if not dot.is_used then return end -- the player wears a headset
    app.timers:cancel(self.timer)
    local card = dot.mark:Find("Dot/Answer")
    card:SetActive(text ~= nil)
    self.is_new = text ~= nil -- this frame's press may have pushed a button that answers itself
    if not text then return end
    card:Find("Text"):GetComponent("engine.Label").text = text
    local is_low = dot:position().y < EDGE * engine.Camera.main.pixelRect.height
    card:GetComponent("engine.Rectangle").anchoredPosition = engine.Vector2(0, is_low and AWAY or -AWAY)
    self.timer = app.timers:after(READING, function()
        if engine.IsAlive(card) then card:SetActive(false) end -- the player may have put on a headset
    end)
end

-- Whether the mouse, a game controller or a point on a phone's screen is on a panel.
local CONTROLLER = 10 -- `pointerId` of a game controller
local function is_on_panel(place)
    local events = engine.EventSystem.current
    return events:IsPointerOverGameObject() or events:IsPointerOverGameObject(CONTROLLER) or
        Palmvane.MobileInputManager.GetUIElementsUnderPointer(place)[1] ~= nil
end
-- Returns the text that answers players who try to take the object at a point on the screen, if the room's table `refusals` has one.
local function refusal(place)
    local texts = app.room and app.room.refusals
    if not texts then return nil end
    local _, hit = aim:under_dot(dot.direction_to(place), aim.SIGHT)
    for object, text in pairs(texts) do
        if hit and engine.IsAlive(object) and hit.collider.object:IsBelow(object) then return text end
    end
end

-- Explains the controls to a phone player who taps an item or a patient, because hands only take what is under the dot.
function answer:tap(place)
    if not dot.is_used or is_on_panel(place) then return end
    local text = refusal(place)
    if not text and aim:has_target(dot.direction_to(place)) then
        local is_at_dot = next(aim.on) and (place - dot:position()).length < BESIDE * engine.Camera.main.pixelRect.height
        text = is_at_dot and 'Press "take"' or "Drag the dot onto it"
    end
    if text then self:show(text) end
end

-- Whether the dot is on a patient who is too far away to put an item on.
local function is_patient_too_far()
    local skin = aim:seen_skin()
    return skin and (skin - dot.eye).length > aim.FAR
end

-- Whether there is nothing at the dot that an instrument could touch. Injections reach only as far as a hand, but also a limb slightly
-- beside the dot. A needle that is already in the skin works wherever the dot is.
local function reaches_nothing(item)
    if item.attachToGrabbable then return false end
    if item.object:GetComponent(SyringeControll) and (aim.on.limb or aim.skin) then return not aim.on.limb end
    return not aim.normal
end
-- Returns what to do instead when the trigger does nothing with the held item, or nil. A bow has a use, but not while the other hand
-- is full.
local function reply_to_use(item)
    if not item then return end
    if aim.is_loose(item) and not item.object:GetComponent(Hestan.Bow) and not uses.can_use(item) then
        return is_patient_too_far() and "Step nearer" or "Release to put it there"
    end
    if item.object:FindDeep("Contact") and reaches_nothing(item) then return aim.on.limb and "Aim at the patient" or "Step nearer" end
end

-- Returns why a hand that closes takes nothing, or nil.
local function reply_to_grip()
    if not hands:closing() or next(aim.on) or is_on_panel(dot:position()) then return nil end
    return refusal(dot:position()) or aim:has_target(dot.ahead, true) and "Step nearer" or nil
end

-- Whether a hand has just released an item towards a patient who is too far away to put it on.
function answer:is_released_too_far(side, item)
    local former = self.held[side]
    self.held[side] = item
    if not former or item or not engine.IsAlive(former) or former.BeingHeld or not aim.is_loose(former) then return false end
    return is_patient_too_far()
end

function answer:update()
    if not dot.is_used or take.is_paused then return end
    local input = Hestan.InputBridge.Instance
    if input.LeftGripDown or input.RightGripDown then
        local text = reply_to_grip()
        if text or not self.is_new then self:show(text) end
    end
    for _, side in ipairs(hands.sides) do
        local item = hands[side].HeldGrabbable
        local reply = input[side .. "TriggerDown"] and reply_to_use(item)
        if reply then self:show(reply) end
        if self:is_released_too_far(side, item) then self:show("Step nearer") end
    end
    self.is_new = false
end

return answer
