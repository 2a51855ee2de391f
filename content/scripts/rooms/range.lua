-- A toy pistol, tins to push off a table, and a board that keeps the marks of the last shots. The red button puts the tins back.
local headset = require "gameplay.headset"
local tidy = require "gameplay.tidy"

-- Without a headset, players can't insert a magazine, so an empty pistol loads itself.
local function loads_itself() return not headset.is_on() end
local function tins_task(is_loaded) return is_loaded and "Hit the tins with the pistol" or "Load the pistol and hit the tins" end
local range = { task = tins_task(loads_itself()) }

local MOVED = 0.2   -- metres that a tin was pushed when it counts as hit
local MAGAZINES = 4 -- maximum number of magazines in the room
local RELOADING = 1 -- seconds to reload without a headset

-- Creates a magazine at an object, but not below it. Otherwise it would move along with this object after a hand dropped it.
local function new_magazine(place)
    local magazine = engine.Instantiate("props/toy_magazine")
    magazine.position, magazine.rotation = place.position, place.rotation
    return magazine:GetComponent("Hestan.Grabbable")
end

function range:enter()
    self.pistol = engine.Find("ToyPistol"):GetComponent("Hestan.RaycastWeapon")
    self.socket = engine.Find("toy_pistol_well"):GetComponent("Hestan.MagazineSlide")
    self.shots, self.magazines = 0, {}
    self.pistol.onShootEvent:add(function() self.shots = self.shots + 1 end)
    local box = engine.Find("AmmoBox")
    self.supply = box:GetComponent("Hestan.AmmoDispenser")
    box:Find("Box"):GetComponent("Hestan.GrabAction").OnGrabEvent:add(function(hand) self:give_magazine(hand) end)
    self.pistol.onAttachedAmmoEvent:add(function() self:clear_away(self.socket.HeldMagazine) end)
    local put_back, tins = tidy("Tins")
    self.tins = tins
    engine.Find("push_button_cap"):GetComponent("Hestan.Button").onButtonDown:add(put_back)
end
-- The box itself serves only players who hold the pistol, but some take the magazine first.
function range:give_magazine(hand)
    if hand.HeldGrabbable then self.supply:AddAmmo("Pistol") -- replaces the magazine from the box, so that it never gets empty
    else hand:GrabGrabbable(new_magazine(hand.object)) end
    self:clear_away(hand.HeldGrabbable)
end
-- When there are too many magazines, the oldest one that isn't in use disappears. `latest` was taken or inserted just now.
function range:clear_away(latest)
    local kept = {}
    for _, magazine in ipairs(self.magazines) do
        if engine.IsAlive(magazine) and magazine ~= latest then kept[#kept + 1] = magazine end
    end
    kept[#kept + 1] = latest
    for i, magazine in ipairs(kept) do
        if #kept > MAGAZINES and not magazine.BeingHeld and magazine ~= self.socket.HeldMagazine then
            GameUtility.Destroy(table.remove(kept, i).object)
            break
        end
    end
    self.magazines = kept
end
function range:next_task()
    if self.pistol:GetBulletCount() > 0 and not self.pistol.BulletInChamber and not loads_itself() then
        return "Pull back the top of the pistol" -- a loaded magazine is not enough for the next shot
    end
    for _, tin in ipairs(self.tins) do
        if (tin.item.object.position - tin.position).length < MOVED then
            return tins_task(self.pistol.BulletInChamber or loads_itself())
        end
    end
    return "The red button puts the tins back"
end

-- One hand holds the pistol; the other one steadies it or draws its slide. When the first hand lets go, the other one takes the
-- pistol over.
function range:change_hands()
    local pistol, was_held = self.pistol.object:GetComponent("Hestan.Grabbable"), self.was_held
    self.was_held = pistol.BeingHeld
    if pistol.BeingHeld or not was_held then return end
    local input = engine.FindComponent(Hestan.InputBridge)
    for _, hand in ipairs(engine.FindComponents(Hestan.Grabber)) do
        local grip = hand.HandSide == Hestan.ControllerHand.Left and input.LeftGrip or input.RightGrip
        local is_free = not hand.HeldGrabbable or hand.HeldGrabbable.OtherGrabbableMustBeGrabbed == pistol -- the other hand may hold the slide
        local is_closed = grip > hand.ReleaseGripAmount -- hands that hold something squeeze less than to pick it up
        if is_free and is_closed and (hand.object.position - pistol.object.position).length < 0.15 then return hand:GrabGrabbable(pistol) end
    end
end

function range:update()
    if not engine.IsAlive(self.pistol) then return end
    self.task = self:next_task()
    self.supply.object:SetActive(not loads_itself())
    self:change_hands()
    self:reload()
end

function range:reload()
    if self.reloading or not loads_itself() then return end
    if self.pistol.BulletInChamber or self.pistol:GetBulletCount() > 0 then return end
    local socket = self.socket
    socket:EjectMagazine()
    self.reloading = app.timers:after(RELOADING, function()
        socket:AttachGrabbableMagazine(new_magazine(socket.object))
        engine.Find("toy_pistol_slide"):GetComponent("Hestan.WeaponSlide"):LockBack()
        self.reloading = app.timers:after(0.2, function()
            self.pistol:UnlockSlide()
            self.reloading = nil
        end)
    end)
end
function range:leave()
    if self.reloading then app.timers:cancel(self.reloading) end
end

return range
