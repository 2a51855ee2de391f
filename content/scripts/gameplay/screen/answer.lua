-- Without a headset, answers a press that does nothing with a short text below the aiming dot, which says what to do instead.
local aim = require "gameplay.screen.aim"
local handles = require "gameplay.screen.handles"
local answer = { held = {} }

local READING = 1.5 -- seconds that the text is shown
local AWAY = 36     -- units from the dot to the text
local EDGE = 0.1    -- height of the screen's lower edge, where the text is above the dot, as a fraction of the screen's height
local BESIDE = 0.08 -- distance between a tap and the dot that are on the same item, as a fraction of the screen's height

-- Replaces the text. Nil hides it.
function answer:show(text)
    if not aim.mark then return end -- the player wears a headset
    app.timers:cancel(self.timer)
    local card = aim.mark:Find("Dot/Answer")
    card:SetActive(text ~= nil)
    self.is_new = text ~= nil -- this frame's press may have pushed a button that answers itself
    if not text then return end
    card:Find("Text"):GetComponent("engine.Label").text = text
    local is_low = aim:dot().y < EDGE * engine.Camera.main.pixelRect.height
    card:GetComponent("engine.Rectangle").anchoredPosition = engine.Vector2(0, is_low and AWAY or -AWAY)
    self.timer = app.timers:after(READING, function()
        if engine.IsAlive(card) then card:SetActive(false) end -- the player may have put on a headset
    end)
end

-- Explains the controls to a phone player who taps an item or a patient, because hands only take what is under the dot.
function answer:tap(place)
    if not aim.mark then return end
    local text = aim:refusal(place)
    if not text and aim:is_on_target(place) then
        local is_at_dot = next(aim.on) and (place - aim:dot()).length < BESIDE * engine.Camera.main.pixelRect.height
        text = is_at_dot and 'Press "take"' or "Drag the dot onto it"
    end
    if text then self:show(text) end
end

-- Whether the dot is on a patient who is too far away to put an item on.
local function is_patient_too_far()
    local skin = aim:seen_skin()
    return skin and (skin - aim.eye).length > aim.FAR
end

-- Whether there is nothing at the dot that an instrument could touch. Injections reach only as far as a hand, but also a limb slightly
-- beside the dot. A needle that is already in the skin works wherever the dot is.
local function reaches_nothing(item)
    if item.attachToGrabbable then return false end
    if item.object:GetComponent(SyringeControll) and (aim.on.limb or aim.skin) then return not aim.on.limb end
    return not aim.face
end
-- Returns what to do instead when the trigger does nothing with the held item, or nil. A bow has a use, but not while the other hand
-- is full.
local function reply_to_use(item)
    if not item then return end
    if aim.is_loose(item) and not item.object:GetComponent(Hestan.Bow) and not handles.can_use(item) then
        return is_patient_too_far() and "Step nearer" or "Release to put it there"
    end
    if item.object:FindDeep("Contact") and reaches_nothing(item) then return aim.on.limb and "Aim at the patient" or "Step nearer" end
end

-- Returns why a hand that closes takes nothing, or nil.
local function refusal()
    if not aim:closing() or next(aim.on) then return nil end
    return aim:refusal(aim:dot()) or aim:is_on_target(aim:dot(), true) and "Step nearer" or nil
end

-- Whether a hand has just released an item towards a patient who is too far away to put it on.
function answer:is_released_too_far(side, item)
    local former = self.held[side]
    self.held[side] = item
    if not former or item or not engine.IsAlive(former) or former.BeingHeld or not aim.is_loose(former) then return false end
    return is_patient_too_far()
end

function answer:update()
    if not aim.mark or aim.is_paused then return end
    local input = Hestan.InputBridge.Instance
    if input.LeftGripDown or input.RightGripDown then
        local text = refusal()
        if text or not self.is_new then self:show(text) end
    end
    for side, hand in pairs(aim.hands) do
        local reply = input[side .. "TriggerDown"] and reply_to_use(hand.HeldGrabbable)
        if reply then self:show(reply) end
        if self:is_released_too_far(side, hand.HeldGrabbable) then self:show("Step nearer") end
    end
    self.is_new = false
end

return answer
