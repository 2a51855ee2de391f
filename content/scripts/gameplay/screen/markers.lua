-- Rolls of stickers and plasters mark what their `Contact` touches. One that is released over a patient sticks there, and then returns to
-- where it was taken; on the floor it would be out of sight.
local put = require "gameplay.put"
local markers = {}

local STICKS = 0.1 -- seconds that a marker touches the patient
local PRESSED = 0.003 -- metres that its contact is pressed in
local has_marked = setmetatable({}, { __mode = "k" }) -- marker's item -> whether it has marked something since it was taken

function markers.has(item)
    local marker = item.object:GetComponent(DecalBase)
    return marker and marker.TriggerOnCollision and item.object:FindDeep("Contact")
end
-- Notes that an item is about to be taken.
function markers.watch(item)
    local marker = item.object:GetComponent(DecalBase)
    if not marker then return end
    if has_marked[item] == nil then marker.OnHitCallBack:add(function() has_marked[item] = true end) end
    has_marked[item] = false
end

-- Presses a marker's contact onto a surface.
function markers.press(item, point, normal)
    local thing, contact, rotation = item.object, item.object:FindDeep("Contact"), item.object.rotation
    local turn = engine.Quaternion.LookRotation(normal * -1) * engine.Quaternion.Inverse(contact.rotation) * rotation
    local offset = engine.Quaternion.Inverse(rotation) * (contact.position - thing.position)
    put(item, point - normal * PRESSED - turn * offset, turn)
end
-- Presses a marker onto the patient under the dot, unless it has already marked something, and returns it to its place `before`.
function markers.release(item, hit, before)
    if has_marked[item] then return put(item, before.position, before.rotation) end
    markers.press(item, hit.point, hit.normal)
    app.timers:after(STICKS, function()
        if engine.IsAlive(item) and not item.BeingHeld then put(item, before.position, before.rotation) end
    end)
end

return markers
