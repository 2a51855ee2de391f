-- The buttons of a hand on a phone's screen: one takes and releases items, and the one above it uses the held item.
local aim = require "gameplay.screen.aim"
local handles = require "gameplay.screen.handles"
local hands = require "gameplay.hands"
local swipe = require "gameplay.screen.swipe"
local thumb = require "gameplay.screen.thumb"
local uses = require "gameplay.uses"
local hand_buttons = {}
hand_buttons.__index = hand_buttons

local EMPTY = 0.7  -- seconds until an empty hand opens: an item may still be flying to it, and a tap has to leave a visible mark in clay
local LOST = 0.1   -- seconds until a hand opens after it has lost its item
local HOLD = 0.25  -- seconds after which a finger on the hand's button uses the hand, in rooms where hands shape something
local REST = 2.5   -- seconds after which a finger on the hand's button is no longer a tap, even a slow one, but a resting thumb or palm
local TAKE, LET_GO = "take", "let go"

-- `fingers` is the object with all touch controls. `resting` is the finger on the hand's button, and `user` the one that pulls the trigger.
function hand_buttons.new(side, fingers)
    local self = setmetatable({ side = side, is_closed = false, empty_for = 0, before = { Grip = false, Trigger = false } }, hand_buttons)
    local button, use = fingers:Find(side .. "Hand"), fingers:Find(side .. "Use")
    self.button, self.use = button, use
    self.toggle, self.label = button:GetComponent("engine.Toggle"), button:Find("Text"):GetComponent("engine.Label")
    self.toggle.onValueChanged:add(function(is_closed)
        self.is_closed, self.user = is_closed, nil
        if is_closed and not next(aim.on) then thumb.press_ahead() end -- the dot may be on a panel
    end)
    local events = button:GetComponent("Hestan.PointerEvents")
    events.OnPointerDownEvent:add(function(pointer) self.resting = { pointer = pointer, seconds = 0 } end)
    events.OnPointerUpEvent:add(function(pointer)
        local finger = self.resting or { seconds = 0 }
        local is_tap = not finger.uses and not finger.turns and finger.seconds <= REST
        if not is_tap then pointer.eligibleForClick = false end -- otherwise the hand would now close or open
        if finger.uses then self.user = nil end
        self.resting = nil
    end)
    events = use:GetComponent("Hestan.PointerEvents")
    events.OnPointerDownEvent:add(function(pointer) self.user, self.sweeps = pointer, false end)
    events.OnPointerUpEvent:add(function() self.user = nil end)
    return self
end

-- Writes the buttons' state to the hand's grip and trigger.
function hand_buttons:write(input)
    for control, is_held in pairs({ Grip = self.is_closed, Trigger = self.user ~= nil }) do
        local name, was_held = self.side .. control, self.before[control]
        input[name], input[name .. "Down"], input[name .. "Up"] = is_held and 1 or 0, is_held and not was_held, was_held and not is_held
        self.before[control] = is_held
    end
end

-- A finger that has left its use button also turns the view, to pull with tweezers or to sweep with a jet. So does one that has left the
-- hand's button, because thumbs often begin to look around there. It no longer taps the button.
function hand_buttons:turn_view(has_menu)
    local finger = self.resting
    if self.user and not has_menu then
        self.sweeps = self.sweeps or thumb.drags(self.user)
        if self.sweeps then swipe.turn(self.user) end
    end
    if not finger then return end
    finger.turns = finger.turns or thumb.drags(finger.pointer) and finger.pointer.pointerCurrentRaycast.gameObject ~= self.button
    local is_down = finger.pointer.pointerClick == self.button -- a hidden button isn't notified when the finger is lifted
    if is_down and finger.turns and not finger.uses and not has_menu then swipe.turn(finger.pointer) end
end
-- In rooms where hands shape something, a finger that rests on the hand's button uses the hand until it is lifted.
function hand_buttons:use_hand(seconds, has_menu)
    local finger = self.resting
    if not finger then return end
    finger.seconds = finger.seconds + seconds
    local can_use = app.room and app.room.grip and not has_menu and not self.toggle.isOn
    if can_use and not finger.uses and finger.seconds > HOLD then
        finger.uses, self.user, self.sweeps = true, finger.pointer, false
    elseif finger.uses and not can_use then
        self.resting, self.user = nil, nil
    end
end
-- Opens a closed hand that holds nothing, so that the next tap takes an item.
function hand_buttons:open_if_empty(seconds)
    local hand, is_closed = hands[self.side], self.toggle.isOn
    local flying = hand.RemoteGrabbingGrabbable -- possibly to the other hand, if both were closed together
    local is_on_its_way = flying and flying.FlyingToGrabber == hand or handles.reaching[self.side]
    local is_empty = is_closed and not hand.HoldingItem and not is_on_its_way
    self.empty_for = is_empty and self.empty_for + seconds or 0
    local text = is_closed and not is_empty and LET_GO or app.room and app.room.grip or TAKE
    if self.label.text ~= text then self.label.text = text end
    self.had = is_closed and (self.had or hand.HoldingItem)
    if self.empty_for > (self.had and LOST or EMPTY) then self.toggle.isOn = false end
end
-- Shows the use button while the held item has a use, and those of both hands to drive and reverse. A hidden button isn't notified when
-- the finger is lifted, so the trigger is released here.
function hand_buttons:offer_use(has_menu)
    local drives = uses.steers(hands.Left.HeldGrabbable) or uses.steers(hands.Right.HeldGrabbable)
    local is_wanted = not has_menu and (drives or self.toggle.isOn and uses.can_use(hands[self.side].HeldGrabbable)) or false
    if self.use.active == is_wanted then return end
    self.use:SetActive(is_wanted)
    self.user = nil
end

function hand_buttons:update(seconds, has_menu)
    local hand = hands[self.side]
    local lets_go = Hestan.InputBridge.Instance[self.side .. "GripUp"] and hand.CanDropRelease and not hand.isAutoAttach
    if lets_go then hand:TryRelease() end -- an item whose `Grabtype` is Toggle would stay in the hand until the next press
    self:use_hand(seconds, has_menu)
    self:turn_view(has_menu)
    self:open_if_empty(seconds)
    self:offer_use(has_menu)
end

return hand_buttons
