-- Without a headset, a closing hand moves to the lever, drawer or wheel under the aiming dot, because these can't come to the hand. The
-- trigger touches the place under the dot with a pen or a stethoscope.
local aim = require "gameplay.screen.aim"
local contact = require "gameplay.screen.contact"
local dot = require "gameplay.screen.dot"
local hands = require "gameplay.hands"
local kind_of = require "gameplay.screen.handles.kind_of"
local ladder = require "gameplay.screen.handles.ladder"
local release = require "gameplay.screen.release"
local handles = { reaching = {} } -- side -> the handle or the contact that moves this hand

local function reach(side, thing, place) return kind_of(thing):reach(side, thing, place) end
-- Returns what moves a hand from now on, or nil.
local function begin(side)
    local input, hand = Hestan.InputBridge.Instance, hands[side]
    if input[side .. "TriggerDown"] then return contact.begin(side) end
    if aim.on.handle and hands:is_closing(side) then return reach(side, aim.on.handle, aim.on.at) end
    local held = hand.HeldGrabbable
    if not held or not held.object:GetComponent(Hestan.Climbable) then return nil end
    local rung = reach(side, held.object, held.object.position) -- the dot was beside the ladder's rung, but the hand touched and took it
    rung.grip = held
    return rung
end

function handles:let_go(side)
    if self.reaching[side] then self.reaching[side]:let_go() end
    self.reaching[side] = nil
end
function handles:update(seconds)
    if not dot.is_used then ladder.turn_left = nil end
    ladder.turn_player(seconds)
    for _, side in ipairs(hands.sides) do
        local one, held = self.reaching[side], hands[side].HeldGrabbable
        if one and held then release.last_away[held] = engine.Time.time end
        if not dot.is_used or one and one:is_over() then self:let_go(side)
        elseif one then one:update(seconds)
        else self.reaching[side] = begin(side) end
    end
end

return handles
