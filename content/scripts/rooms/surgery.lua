-- A patient with a splinter, a tick and a bad tooth: there is a syringe against the pain, and tweezers for the rest.
local instruments = require "gameplay.instruments"
local surgery = {}

-- What is stuck where: the place on the body, and metres out of it.
local TROUBLES = {
    splinter = { node = "heart_node", at = { 0.05, 0.004, 0 } },
    tick = { node = "belly_node", at = { 0, 0.003, 0 } },
    tooth = { node = "tooth_node", at = { 0, 0, 0 } },
}

function surgery:enter()
    self.out, self.injected, self.swabbed = {}, 0, 0
    self:call_patient()
    for name, trouble in pairs(TROUBLES) do self:plant(name, trouble) end
    instruments:enter(self)
end
function surgery:update() instruments:update() end
function surgery:leave()
    instruments:leave()
    if engine.IsAlive(self.patient) then GameUtility.Destroy(self.patient) end
end

function surgery:call_patient()
    local stool = engine.Find("stool")
    self.patient = engine.Instantiate("patient/patient")
    self.patient.position = stool.position
    self.patient.eulerAngles = engine.Vector3(0, 180, 0)
    GameUtility.IgnoreCollision(self.patient, stool, true)
    local figure = self.patient:Find("b_00001_1")
    GameDataController.Instance:SetNpc(figure)
    local bridge = figure:GetComponent("ExtensionsBehaviourTree")
    bridge.IsPatient = true
    bridge:SetLuaObject(self)
    local moves = self.patient:GetComponentInChildren("engine.Animator")
    moves:SetBool("sits", true)
    moves:Play("Sit")
end

function surgery:plant(name, trouble)
    local thing = engine.Instantiate("props/" .. name, GameUtility.RecursiveSearchChildren(self.patient, trouble.node))
    thing.name = name
    thing.localPosition = engine.Vector3(table.unpack(trouble.at))
    local pullable = thing:GetComponent("TweezerPullableController")
    pullable.LuaObject = {}
    pullable.LuaPullOutCallback = function() self.out[name] = true end
end

-- --- what the instruments tell

function surgery:inject(bottle, hit) self.injected = self.injected + 1 end
function surgery:swab() self.swabbed = self.swabbed + 1 end
function surgery:on_prick(into) self.pricked = into end

return surgery
