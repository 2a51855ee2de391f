-- A patient with a rash on the arm, a swab that wipes it off, and stickers for the arm.
local follower = require "gameplay.follower"
local people = require "gameplay.people"
local rash = require "gameplay.rash"
local room = {}

local FOREARM = engine.Vector3(-0.424, 1.104, 0.03) -- the forearm's outer side, on the skin in the rest pose
local RADIUS, TIP = 0.05, 0.025 -- metres: size of the rash, and reach of the swab's tip

function room:enter()
    local stool = engine.Find("stool")
    people.bring(self, "patient/patient", people.next(), true, stool.position)
    self.follower = follower.of(self.patient, stool)
    self.rash = rash.on(self.figure, FOREARM, RADIUS)
    self.forearm = self.figure:FindDeep("Bip001 L Forearm")
    self.swab = engine.Find("swab")
    self.tip, self.grabbable = self.swab:Find("swab_tip"), self.swab:GetComponent("Hestan.Grabbable")
end
function room:leave()
    if engine.IsAlive(self.patient) then GameUtility.Destroy(self.patient) end
end

function room:update(seconds)
    if engine.IsAlive(self.patient) then self.follower:update(seconds) end
    if not self.itch and self.rash:middle() then
        self.itch = engine.Create("Itch", self.forearm) -- the target of the hand that holds the swab in recorded visits
        self.itch.position = self.rash:middle()
    end
    if self.grabbable.BeingHeld then self.rash:wipe(self.tip.position, TIP) end
end

return room
