-- An eye chart and a pointer: the patient reads the letters that they can see.
local sight = {}

local READS = {["E"] = true, ["F P"] = true, ["T O Z"] = true}
local LASTS = 1.5                           -- seconds that an answer is shown
local ABOVE = engine.Vector3(0, 0.36, 0)    -- offset of the answer from the mouth

function sight:enter()
    local pointer = engine.Find("pointer")
    local stick = pointer:GetComponent("VisionStickController")
    pointer:GetComponent("Hestan.Grabbable").OnReleaseEvent:add(function() self.asked = nil end)
    stick.BoxBounds = engine.Find("letter_board"):GetComponentsInChildren("Plastrel_MonoBoxBound")
    stick:RegisterCheckSuccessEvent(function(row) self:ask(row) end)
    self.panel = engine.Instantiate("ui/answer")
    self.text = self.panel:GetComponentInChildren("engine.Label")
    self.panel:SetActive(false)
    self.remaining_time = 0
    self.board, self.eyes = engine.Find("letter_board"), self.room.figure:GetComponent("EyeGazeEyelidController")
end
function sight:leave() GameUtility.Destroy(self.panel) end

function sight:ask(row)
    if row == self.asked then return end
    self.asked = row
    if row == "empty" or self.room:is_frozen() then return end
    self.answer, self.remaining_time = READS[row] and row or "?", LASTS
    self.text.text = self.answer
    self.panel:SetActive(true)
    self.eyes:ForceSetTarget(self.board:FindDeep(row))
    if READS[row] then self.room:feel("smile", LASTS, "tip") else self.room:feel("squint", LASTS, "shut_down") end
end

function sight:update(seconds)
    if self.remaining_time <= 0 then return end
    self.remaining_time = self.remaining_time - seconds
    if self.remaining_time <= 0 then
        self.panel:SetActive(false)
        self.eyes:SetStatue(EyeGazeEyelidController.EYEStatue.Normal)
    end
    self.panel.position = self.room.mouth.position + ABOVE
    self.panel.rotation = engine.Quaternion.LookRotation(self.panel.position - engine.Camera.main.object.position)
end

return sight
