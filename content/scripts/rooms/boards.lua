-- The reception: patients pay by card, a cabinet sells toys, and boards show what the player has achieved.
local boards = { task = "Put the card on the machine, and buy toys", is_endless = true, looks_down = 20 }

local aim = require("gameplay.screen.aim")
local answer = require("gameplay.screen.answer")
local dot = require("gameplay.screen.dot")
local lost = require("gameplay.lost")
local purse = require("gameplay.purse")
local thumb = require("gameplay.screen.thumb")
local tidy = require("gameplay.tidy")

local BILL, FAME = 60, 5 -- coins and reputation for a patient who pays
local NEXT_PATIENT = 6 -- seconds from one bill to the next, unless the player chooses a rate earlier
local SETTLED = 0.2    -- seconds after a payment in which the released card may touch a rate
local ON_MACHINE = 0.16 -- metres between the middles of the machine and of a card that lies on it
-- On phones, the machine is larger and steeper, because its rates would be too close for thumbs. The notice makes room for it.
local ON_PHONES = {
    PosMachine = { position = engine.Vector3(0.52, 0.97, 0.59), slope = -50, scale = engine.Vector3(2.8, 2.8, 2.8) },
    machine_stand = { position = engine.Vector3(0.52, 0.862, 0.67), slope = 0, scale = engine.Vector3(0.1, 0.24, 0.04) },
}
local NOTICE_ON_PHONES = engine.Vector3(0.68, 1.42, 0.56)
local CELLS = { -- the items behind the glass, their prices, and their positions (metres from the cell's middle) and rotations there
    { thing = "props/rubber_ball", price = 20 },
    { thing = "props/pen", price = 30, position = engine.Vector3(0, -0.04, 0), rotation = engine.Vector3(0, 0, 90) },
    { thing = "props/plush_toy", price = 100, position = engine.Vector3(0, -0.05, 0), rotation = engine.Vector3(0, 180, 0) },
}
local BOUGHT = "bought." -- prefix of the settings that contain how many items of each kind the player has bought
local MAX_KEPT = 3 -- maximum number of bought items of each kind when the player returns: one in the cell, two on the desk in front of it
local FRONT = engine.Vector3(0, 0.07, -0.2) -- offset from the cabinet to the desk in front of it, in metres
local ASIDE = 0.065 -- metres from the middle of a cell to the items on the desk, which stand to the left and right in turn
local LEVELS = { 0, 500, 2000 } -- reputation that each of the cabinet's levels requires
local THANKS = 20 -- coins for rating the game
local RATED = "rated" -- name of the setting that is 1 once the player has rated the game
local SIGN = "sign." -- prefix of the settings that contain the red, green and blue of the sign's colour
local ACHIEVEMENTS = { { "First bill <size=14>{1}", "patient paid" }, { "First toy <size=14>{1}", "from the cabinet" } }

function boards:enter()
    self.room = engine.Find("Boards(Clone)")
    self.things, self.asides = {}, {}
    self.name = self.room:Find("Nameplate"):GetComponent("NameplateController")
    self.achievements = self.room:Find("Achievements"):GetComponent("AchievementController")
    for id in ipairs(ACHIEVEMENTS) do self:show_achievement(id) end -- the board forgets them when the game ends
    self:prepare_cabinet()
    self:prepare_machine()
    self:prepare_feedback()
    purse:open(function() self:show_earnings() end) -- earnings from other rooms count, too
    self:prepare_sign()
end
function boards:leave()
    app.timers:cancel(self.next_patient)
    app.timers:cancel(self.release)
end

-- The sign has the colour that the player picked last, also in later games.
function boards:prepare_sign()
    local board = self.room:Find("ColorPicker/Board"):GetComponent("ColorBoard")
    board.OnColorChanged:add(function(color) -- pale, so that the text on it stays readable
        self.name.object:GetComponent("engine.Image").color = engine.Color(0.6 + color.r * 0.4, 0.6 + color.g * 0.4, 0.6 + color.b * 0.4)
    end)
    if engine.Settings.Has(SIGN .. "r") then
        local function last(channel) return engine.Settings.Get(SIGN .. channel, 0) end
        board:SetPanelHSV(engine.Color(last("r"), last("g"), last("b")))
    end
    board.OnColorChanged:add(function(color) -- added last, because the board rounds the restored colour
        for _, channel in ipairs({ "r", "g", "b" }) do engine.Settings.Set(SIGN .. channel, color[channel]) end
    end)
end

local function set_text(object, text) object:GetComponent("engine.Label").text = text end
-- Sets the table whose functions the object's components call.
local function set_callbacks(object, table) object:GetComponent("ExtensionsBehaviourTree"):SetLuaObject(table) end

function boards:show_earnings()
    if not engine.IsAlive(self.room) then return end
    self.name.GoldCoin, self.name.Reputation = purse.Coin, purse.Reputation
    self.cabinet.Reputation = purse.Reputation
end

-- Returns the position of an achievement in the order in which the player reached them, starting with 1; 0 if it isn't reached.
local function order_of(id) return math.floor(engine.Settings.Get("achieved." .. id, 0)) end
function boards:show_achievement(id, day)
    local title, text = table.unpack(ACHIEVEMENTS[id])
    if order_of(id) > 0 then self.achievements:UpdateIllness(id, text, 1, order_of(id), title, true, 1000 + id, day or "") end
end
function boards:achieve(id)
    if order_of(id) > 0 then return end
    local last = 0
    for other in ipairs(ACHIEVEMENTS) do last = math.max(last, order_of(other)) end
    engine.Settings.Set("achieved." .. id, last + 1)
    self:show_achievement(id, "new")
    self.achievements:SetNewtag()
    engine.Settings.Save() -- the earned coins are saved too, so a killed game must not lose the achievement
end

-- --- the cabinet: a button under each cell, and buttons for levels that require a reputation

function boards:prepare_cabinet()
    self.cabinet = self.room:Find("Cabinet"):GetComponent("Cabinet")
    self.refusals = { [self.cabinet.object] = "Buy it with the button below" }
    for i, cell in ipairs(CELLS) do
        self.cabinet:SetGridTips(i - 1, tostring(cell.price), 26)
        self:fill(i)
        for _ = 1, math.min(engine.Settings.Get(BOUGHT .. cell.thing, 0), MAX_KEPT) do
            if not self.cabinet:IsGridShow(i - 1) then self:fill(i) end
            self:hand_over(i, false)
        end
    end
    for level, reputation in ipairs(LEVELS) do set_text(self.cabinet.object:Find("Levels/Level" .. level - 1), "Refill\n≥ " .. reputation) end
    self.cabinet.AfterGridButtonPressed:add(function(number) self:buy(number) end)
    set_callbacks(self.cabinet.object, { create_item_in_grid = function(_, level) self:refill(level) end })
end
function boards:place_before(number, aside)
    local cell, front = self.cabinet.cabinetGrids[number].snapZone.position, self.cabinet.object.position + FRONT
    return engine.Vector3(cell.x + aside, front.y, front.z)
end
function boards:fill(number)
    local former = self.things[number] -- a bought item that is still in the cell moves to the desk
    local is_inside = engine.IsAlive(former) and (former.position - self.cabinet.cabinetGrids[number].object.position).length < 0.25
    if is_inside and not former:GetComponent("Hestan.Grabbable").BeingHeld then
        self.asides[number] = -(self.asides[number] or ASIDE)
        former.position = self:place_before(number, self.asides[number])
    end
    local thing = engine.Instantiate(CELLS[number].thing)
    thing:GetComponent("engine.Body").isKinematic = true -- until the player buys it
    thing:GetComponent("Hestan.Grabbable").enabled = false -- otherwise a hand at the glass could take it without paying
    self.cabinet:GridSnapItems(number - 1, thing)
    thing.localPosition = CELLS[number].position or thing.localPosition
    thing.localEulerAngles = CELLS[number].rotation or thing.localEulerAngles
    self.things[number] = thing
end
function boards:buy(number)
    local price = CELLS[number].price
    AudioManager.Instance:Play("event:/gameplay/cabinet_button", self.cabinet.object, AudioManager.PlayMode.Single)
    if not self.cabinet:IsGridShow(number - 1) then return end
    if purse.Coin < price then
        answer:show("You need more coins")
        return AudioManager.Instance:Play("event:/gameplay/cabinet_locked", self.cabinet.object, AudioManager.PlayMode.Single)
    end
    purse:earn(-price, 0)
    local name = BOUGHT .. CELLS[number].thing
    engine.Settings.Set(name, engine.Settings.Get(name, 0) + 1)
    AudioManager.Instance:Play("event:/items/water_bottel/break", self.cabinet.object, AudioManager.PlayMode.Single)
    self:hand_over(number, true)
    self:achieve(2)
    engine.Settings.Save() -- the spent coins are saved too, so a killed game must not lose the bought item
end
-- Opens the cell of a bought item. In later visits to this room, the newest item of each kind is in its cell, and older ones are
-- on the desk.
function boards:hand_over(number, breaks)
    self.cabinet:HideGrid(number - 1, breaks)
    local thing = self.things[number]
    thing:SetParent(nil)
    thing:GetComponent("engine.Body").isKinematic = false
    thing:GetComponent("Hestan.Grabbable").enabled = true
    lost:keep(thing, self:place_before(number, 0)) -- a lost item returns to the desk, because the cell may contain the next item
end

-- Whether a hand is in the cell, which must not be closed then.
function boards:has_hand(number)
    local place = self.cabinet.cabinetGrids[number].snapZone.position
    for _, hand in ipairs(engine.FindComponents("Hestan.HandPhysics")) do
        if (hand.object.position - place).length < 0.2 then return true end
    end
end

-- Fills the first empty cell if the player has the reputation for this level. The level's button stays down for a moment.
function boards:refill(level)
    app.timers:cancel(self.release)
    self.release = app.timers:after(1, function() self.cabinet.propLevelButtons[level + 1]:SetButtonState(PressableButtonState.Normal) end)
    if purse.Reputation < LEVELS[level + 1] then return answer:show("You need more reputation") end
    for number in ipairs(CELLS) do
        if not self.cabinet:IsGridShow(number - 1) and not self:has_hand(number) then
            self.cabinet:ShowGrid(number - 1)
            self.cabinet:ShowGridTips(number - 1)
            return self:fill(number)
        end
    end
end

-- --- the card machine

function boards:enlarge_machine()
    for name, place in pairs(ON_PHONES) do
        local object = self.room:Find(name)
        object.position, object.localScale, object.localEulerAngles = place.position, place.scale, engine.Vector3(place.slope, 0, 0)
    end
    self.achievements.object.position = NOTICE_ON_PHONES
end
function boards:prepare_machine()
    if thumb.has_phone() then self:enlarge_machine() end
    self.machine = self.room:Find("PosMachine"):GetComponent("PosMachine")
    self.machine.Coin = BILL
    set_callbacks(self.machine.object, {
        update_charge_probability = function(_, rate) print("a rate of " .. rate .. " %") end,
        try_charge = function() self:charge() end,
    })
    self.machine.State = PosMachineState.Charging
    for _, button in ipairs(self.machine.object:GetComponentsInChildren("PressableButton")) do
        button.AfterPress:add(function() self:skip_receipt() end) -- before the machine's own listener
    end
    self.card = self.room:FindDeep("bank_card"):GetComponent("Hestan.Grabbable")
    self.put_card_back = tidy({ self.card })
end
function boards:charge()
    local rate = self.machine.CurrentRate
    self.machine.State = PosMachineState.Success
    purse:earn(BILL * (100 + rate) // 100, FAME)
    self:achieve(1)
    self.paid = engine.Time.time
    self.next_patient = app.timers:after(NEXT_PATIENT, function() self.machine.State = PosMachineState.Charging end)
end
-- Begins the next bill when a rate is pressed, because the machine ignores rates while it shows that the last patient has paid.
function boards:skip_receipt()
    if self.machine.State ~= PosMachineState.Success or engine.Time.time - self.paid < SETTLED then return end
    app.timers:cancel(self.next_patient)
    self.machine.State = PosMachineState.Charging
end

-- Without a headset, the hand hardly reaches the machine, so the patient also pays when the card is released while the player
-- aims at the machine. A card on the machine returns to its place, because it would cover the buttons for the rates.
function boards:update()
    local had, has = self.has_card, self.card.BeingHeld
    self.has_card = has
    if has then return end
    local is_aimed = had and dot.is_used and aim:measure(self.machine.object) == 0
    local is_on_machine = (self.card.object.position - self.machine.object.position).length < ON_MACHINE
    if is_aimed or is_on_machine then self.put_card_back() end
    if is_aimed and self.machine.State == PosMachineState.Charging then self:charge() end
end

-- --- the player's rating

function boards:prepare_feedback()
    self.feedback = self.room:Find("Feedback"):GetComponent("FeedbackManager")
    if engine.Settings.Has(RATED) then -- players are asked until they have answered, and paid once
        self.feedback.feedbackOk = true
        self.room:Find("Feedback/Award/Gift"):SetActive(false)
        self.room:Find("Feedback/Award/Title"):GetComponent("engine.Rectangle").anchoredPosition = engine.Vector2(0, 0)
        return self.feedback:ShowAward()
    end
    set_text(self.room:Find("Feedback/Award/Gift"), "<b>" .. THANKS .. "</b> coins for you")
    set_callbacks(self.feedback.object, {
        redirect_to_feedback = function(_, platform)
            self.platform = platform
            self.feedback.feedbackOk = true
            self.feedback:ShowAward()
            engine.Settings.Set(RATED, 1) -- saved with the coins, so a killed game doesn't ask and pay again
            purse:earn(THANKS, 0)
            AudioManager.Instance:Play("event:/ui/common/coin", nil, AudioManager.PlayMode.Single)
        end,
    })
    self.feedback:SetActive()
end

return boards
