-- The mouth opens for what it gets. Soon there is a new one in its place.
local food = {}

local CHEWING = 1.5 -- seconds
local BITES = 3     -- a second
local SMILE = 2     -- seconds after a sweet

function food:enter()
    self.bites, self.chewing, self.refills = 0, 0, {}
    self:serve("sweet", function() self.room:feel("smile", CHEWING + SMILE) end)
    self:serve("strawberry", function() self.room.rash:break_out() end)
    self:serve("ice_lolly", function() self.room.ice:freeze() end)
end
function food:leave()
    for _, refill in pairs(self.refills) do app.timers:cancel(refill) end
end

function food:serve(name, eaten)
    local thing = engine.Find(name)
    local meal, place, hand = thing:GetComponent("FeedController"), thing:GetComponent("RecordGrabbablepos"), thing:GetComponent("Hestan.Grabbable")
    meal:InitCallBack(function() self.wanted = meal end, function() self.wanted = nil end, function()
        self.wanted, self.chewing, self.bites = nil, CHEWING, self.bites + 1
        self.room:play("bite")
        local holder = hand:GetPrimaryGrabber()
        if holder then hand:DropItem(holder) end
        thing:SetActive(false)
        self.refills[name] = app.timers:after(CHEWING, function()
            thing:SetActive(true)
            meal:Recover()
            place:OnReset()
        end)
        eaten()
    end)
end

function food:update(passed)
    self.chewing = math.max(0, self.chewing - passed)
    if self.room:is_frozen() then return end
    local chews = self.chewing > 0 and 0.25 + 0.25 * math.sin(self.chewing * BITES * 2 * math.pi) or 0
    self.room.face:open_mouth(self.wanted and 1 or chews, passed / 0.15)
end

return food
