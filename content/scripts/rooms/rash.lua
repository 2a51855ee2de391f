-- Somebody with a rash on its arm: a swab wipes it away, and a sticker makes up for it.
local company = require "gameplay.company"
local people = require "gameplay.people"
local rash = require "gameplay.rash"
local room = {}

local FOREARM = engine.Vector3(-0.424, 1.104, 0.03) -- its outer side, on the skin at rest
local PEOPLE = 8 -- their layer
local RADIUS, TIP = 0.05, 0.025 -- metres

function room:enter()
    local stool = engine.Find("stool")
    self.patient = engine.Instantiate("patient/patient")
    people.dress(self.patient, people.next(), true)
    self.patient.position, self.patient.eulerAngles = stool.position, engine.Vector3(0, 180, 0)
    local figure = self.patient:Find("b_00001_1")
    figure:SetLayerOfTree(PEOPLE)
    GameDataController.Instance:SetNpc(figure)
    self.company = company.of(self.patient, stool)
    self.rash = rash.on(figure, FOREARM, RADIUS)
    self.forearm = figure:FindDeep("Bip001 L Forearm")
    self.swab = engine.Find("swab")
    self.tip, self.hand = self.swab:Find("swab_tip"), self.swab:GetComponent("Hestan.Grabbable")
end
function room:leave()
    if engine.IsAlive(self.patient) then GameUtility.Destroy(self.patient) end
end

function room:update(passed)
    if engine.IsAlive(self.patient) then self.company:update(passed) end
    if not self.itch and self.rash:middle() then
        self.itch = engine.Create("Itch", self.forearm) -- where hands find it
        self.itch.position = self.rash:middle()
    end
    if self.hand.BeingHeld then self.rash:wipe(self.tip.position, TIP) end
end

return room
