-- A patient who is taken by the hand comes along. One who is pulled down, or by a leg, loses his balance.
local company = {}
company.__index = company

local ARM, NEAR = 0.6, 0.45      -- metres to the hand that leads it: from there it walks, and stops
local PACE, TURN = 0.95, 150     -- metres and degrees a second
local STUCK = 0.2                -- metres that its body is behind: something is in the way
local BENT, STUMBLES = 0.75, 0.4 -- metres that its head is above the ground at least; seconds that it stands lower
local STRIDE = 0.6               -- metres that a leg can be pulled from its place

function company.of(patient)
    local figure = patient:Find("b_00001_1")
    return setmetatable({
        figure = figure, moves = figure:GetComponent("engine.Animator"), limbs = figure:GetComponent("RagdollMuscleHelper"),
        body = patient:GetComponentInChildren("PatientRagdoll"), walks = false, bent = 0,
    }, company)
end

local function level(way) return engine.Vector3(way.x, 0, way.z) end

-- Where the player's hand is that holds one of these parts, and the part's name.
function company:held(...)
    for _, limb in ipairs(self.limbs.rigidGrabs) do
        for _, part in ipairs({...}) do
            if limb.onGrab and limb.heldGrabber and limb.object.name:find(part) then return limb.heldGrabber.object.position, limb.object.name end
        end
    end
end

-- Says whether it has gone on.
function company:update(passed)
    self:keep_balance(passed)
    local stands = self.body.balance == engine.RagdollController.Balance.Standing
    local hand = self:held("Hand")
    local way = hand and level(hand - self.figure.position) or engine.Vector3(0, 0, 0)
    local walks = stands and way.length > (self.walks and NEAR or ARM)
    if walks ~= self.walks then self.moves:SetBool("walks", walks) end
    self.walks = walks
    if not walks then return false end
    self.figure.rotation = engine.Quaternion.RotateTowards(self.figure.rotation, engine.Quaternion.LookRotation(way), TURN * passed)
    local hips = self.body:Find("Bip001 Pelvis")
    local ahead = level(hips.animatedPosition - hips.transform.position)
    if ahead.length > STUCK and ahead.x * way.x + ahead.z * way.z > 0 then return false end
    self.figure.position = self.figure.position + way.normalized * PACE * passed
    return true
end

function company:keep_balance(passed)
    local hand, leg = self:held("Foot", "Calf", "Thigh")
    self.body.risesByItself = not leg
    local balance, Balance = self.body.balance, engine.RagdollController.Balance
    local lies = balance == Balance.Fallen
    if lies and not self.lies then self.moves:Play("Fall") end -- it braces itself
    self.lies = lies
    if lies then return end
    local height = self.body:Find("Bip001 Head").transform.position.y - self.figure.position.y
    self.bent = balance == Balance.Standing and height < BENT and self.bent + passed or 0
    local is_tripped = leg and (hand - self.body:Find(leg).animatedPosition).length > STRIDE
    if is_tripped or self.bent > STUMBLES then self.body:Fall() end
end

return company
