-- The hint on a phone's screen: the current task, because the room's board is mostly out of sight, and instructions for new players.
local handles = require "gameplay.screen.handles"
local hands = require "gameplay.hands"
local prepare = require "gameplay.prepare"
local uses = require "gameplay.uses"
local hint = { done = {} } -- the tasks that the player has done

local WIDTH = { tall = 510, wide = 360 } -- in the canvas's units: on a wide screen, the room's board is next to it
local READING, GLANCE = 20, 8 -- seconds that instructions are shown, and a task that the player has done before
local HOW_TO_PUT = "Let go to put it where the dot is"
local HOW_TO_USE = "Use it or let go where the dot is"

function hint:begin(card)
    self.card, self.text = card, card:Find("Text"):GetComponent("engine.Label")
    self:show(self.text.text)
end

-- Shows the task and the instructions `how`. A task that the player has never done stays visible until it is done, if it can be done.
function hint:show(how)
    self.task, self.how = app.room and app.room.task, how
    local lines = { self.task and "<b>" .. self.task .. "</b>" }
    if engine.FindComponent(Hestan.Grabbable) then lines[#lines + 1] = how end -- the stage has no items
    if #lines == 0 then return self:hide() end
    self.text.text = table.concat(lines, "\n")
    self.card:SetActive(true)
    self:fit()
    app.timers:cancel(self.timer)
    if self.task and not self.done[self.task] and not app.room.is_endless then return end
    self.timer = app.timers:after(how and READING or GLANCE, function() self:hide() end)
end
function hint:hide() self.card:SetActive(false) end
function hint:fit()
    local screen, shape = engine.Camera.main.pixelRect, self.card:GetComponent("engine.Rectangle")
    shape.sizeDelta = engine.Vector2(screen.width > screen.height and WIDTH.wide or WIDTH.tall, shape.sizeDelta.y)
    shape.sizeDelta = engine.Vector2(shape.sizeDelta.x, self.text.preferredHeight + 32) -- depends on the width
end

function hint:watch_task()
    local task = app.room and app.room.task
    if task == self.task then return end
    if self.task then self.done[self.task] = true end
    self:show(not self.has_taken and self.how or nil)
end
-- Explains how to use an item and put it down while the player holds the first one. A player who holds a handle already knows how to
-- take items, so the first instructions disappear.
function hint:watch_hands()
    if self.has_put then return end
    local held
    for _, side in ipairs(hands.sides) do
        local item, is_at_handle = hands[side].HeldGrabbable, handles.reaching[side] ~= nil
        if item and is_at_handle and self.how and not self.has_taken then self:show() end
        if item and not is_at_handle and not item.object:GetComponent(LimbGrabbableCondition) then held = item end
    end
    if held and not self.has_taken then
        self.has_taken = true
        self:show(uses.can_use(held) and HOW_TO_USE or HOW_TO_PUT)
    elseif self.has_taken and not held then
        self.has_put = true
        self:show()
    end
end
function hint:update()
    self:watch_task()
    self:watch_hands()
    if self.task and prepare:is_leaving() then self:hide() end
end

return hint
