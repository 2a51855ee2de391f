-- A player who takes the stethoscope's chest piece wears the rest around the neck, until a hand takes that off. The patient's heart
-- and lungs are audible while the chest piece is held. A stethoscope on the floor returns to its place.
-- `whole` is the stethoscope's controller. A player can wear only one.
local headset = require "gameplay.headset"
local stethoscope = {}

local AT_HEAD = 0.25 -- metres between the eyes and a released stethoscope that the player puts on
local TUBE = 0.88    -- metres between a stethoscope's ends at which it comes off the neck
local SLACKEN = 2    -- seconds: a taken chest piece may fly to the hand or hang at the tube's full length for this long
local PICK_UP = 3    -- seconds until a stethoscope on the floor returns to its place

-- Connects the stethoscope with a room that provides the `patient` and their ragdoll `body`.
function stethoscope:enter(room)
    local whole = engine.FindComponent(StethoscopeController)
    self.room, self.whole, self.were_ears_held = room, whole, false
    if not whole then return end
    local ears, chest_piece = whole.ropeStartGrabbable, whole.ropeEndGrabbable
    ears.OnGrabBeforeEvent:add(function() self:wear(false) end)
    chest_piece.OnGrabEvent:add(function()
        self:wear(true)
        self.taut = 0
    end)
    for _, item in ipairs(engine.FindComponents(PropItem)) do -- otherwise the tube would sweep items off the tray
        for _, part in ipairs({ whole.rope, ears.object, chest_piece.object }) do GameUtility.IgnoreCollision(part, item.object, true) end
    end
    local callbacks = {}
    function callbacks.add_reset_timer()
        self.pick_up = app.timers:after(PICK_UP, function()
            self.pick_up = nil
            if engine.IsAlive(whole) then whole:ResetChildTransforms() end
        end)
    end
    function callbacks.remove_reset_timer()
        if self.pick_up then app.timers:cancel(self.pick_up) end
        self.pick_up = nil
    end
    whole.enc:SetLuaObject(callbacks)
    self:join_teleports()
    self:meet_patient()
end
function stethoscope:leave()
    if self.pick_up then app.timers:cancel(self.pick_up) end
    self:wear(false)
    if self.before_teleport then
        Hestan.PlayerTeleport.OnBeforeTeleport:remove(self.before_teleport)
        Hestan.PlayerTeleport.OnAfterTeleport:remove(self.after_teleport)
    end
    self.room, self.whole, self.pick_up, self.before_teleport, self.after_teleport = nil, nil, nil, nil, nil
end

-- Whether the item is one of the stethoscope's ends.
function stethoscope:has(item)
    return engine.IsAlive(self.whole) and (item == self.whole.ropeStartGrabbable or item == self.whole.ropeEndGrabbable)
end
-- Returns the stethoscope to its place, unless a hand holds its other end. A single released end would pull the rest down.
function stethoscope:put_back()
    if self.whole.ropeStartGrabbable.BeingHeld or self.whole.ropeEndGrabbable.BeingHeld then return end
    self:wear(false)
    self.whole:ResetChildTransforms()
end

-- Lets the stethoscope teleport with a player who holds or wears it. The joints of its tube keep it from following a hand there: it
-- would fly after the player, and knock over a patient on its way.
function stethoscope:join_teleports()
    local whole, is_joining, parent = self.whole, false, nil
    self.before_teleport = function()
        is_joining = engine.IsAlive(whole) and (self.worn or whole.ropeStartGrabbable.BeingHeld or whole.ropeEndGrabbable.BeingHeld)
        if not is_joining then return end
        parent = whole.object.parent
        whole.object:SetParent(engine.Camera.main.object)
    end
    self.after_teleport = function()
        if is_joining and engine.IsAlive(whole) then whole.object:SetParent(parent) end
        is_joining = false
    end
    Hestan.PlayerTeleport.OnBeforeTeleport:add(self.before_teleport)
    Hestan.PlayerTeleport.OnAfterTeleport:add(self.after_teleport)
end

-- With a headset: puts the stethoscope around the neck when a hand releases the ear pieces at the head, even before the chest piece is
-- taken. A hand that takes the ear pieces from the other one also releases them, but holds them in the same frame.
function stethoscope:watch_ears()
    local ears, were_held = self.whole.ropeStartGrabbable, self.were_ears_held
    self.were_ears_held = ears.BeingHeld
    if not headset.is_on() or not were_held or ears.BeingHeld then return end
    if (ears.object.position - engine.Camera.main.object.position).length < AT_HEAD then self:wear(true) end
end

-- Takes the stethoscope off the neck when a hand pulls its tube taut. A released chest piece swings on the taut tube.
function stethoscope:watch_tube()
    if not self.worn then return end
    self:hang()
    local limit = self.whole.ropeEndGrabbable.BeingHeld and TUBE or self.whole.ropeLength
    local is_taut = (self.whole.ropeStart.position - self.whole.ropeEnd.position).length > limit
    self.taut = is_taut and self.taut + engine.Time.frameTime or SLACKEN
    if is_taut and self.taut > SLACKEN then self:wear(false) end
end

function stethoscope:update()
    if not engine.IsAlive(self.whole) then return end
    self:watch_ears()
    self:watch_tube()
end

-- Lets the stethoscope's tube pass through the patient. Otherwise it would catch on an arm when the player pulls it away, and then jump.
-- Rooms call this for each new patient.
function stethoscope:meet_patient()
    if not engine.IsAlive(self.whole) or not self.room or not engine.IsAlive(self.room.patient) then return end
    GameUtility.IgnoreCollision(self.whole.rope, self.room.body.object, true)
end

-- Whether the object is part of the stethoscope around the player's neck.
function stethoscope:is_worn(thing)
    return self.worn and engine.IsAlive(self.whole) and (thing == self.whole.ropeStart or thing == self.whole.ropeEnd)
end
function stethoscope:wear(on)
    local ears = engine.IsAlive(self.whole) and self.whole.ropeStart
    if not ears or self.worn == on or (on and self.whole.ropeStartGrabbable.BeingHeld) then return end
    self.worn, self.taut = on, 0
    ears:GetComponent("engine.Body").isKinematic = on
    -- On the whole length of the tube, a released chest piece would hang at the knees. A soft joint keeps it in front of the waist.
    ears:Find("chest_piece_rest").active = on
    local player = engine.FindComponent(Hestan.HestanPlayerController).object
    for _, part in ipairs({ ears, self.whole.rope, self.whole.ropeEnd }) do GameUtility.IgnoreCollision(part, player, on) end
    ears:SetParent(on and engine.Camera.main.object or self.whole.object)
    if on then self:hang() end
end
-- Keeps the worn ear pieces below the head. With a headset they stay upright, otherwise a look down at the chest piece would pull the tube
-- taut. Without one they turn with the view, so that they never hide what the player points at.
function stethoscope:hang()
    local eye, ears = engine.Camera.main.object, self.whole.ropeStart
    local turn = headset.is_on() and engine.Quaternion.Euler(0, eye.eulerAngles.y, 0) or eye.rotation
    ears.position = eye.position + turn * engine.Vector3(0, -0.36, 0.02)
    ears.rotation = turn * engine.Quaternion.Euler(-10, 0, 0)
end

return stethoscope
