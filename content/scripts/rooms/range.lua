-- A toy pistol, tins to push off a table, and a board that keeps the marks of the last shots. The red button puts the tins back.
local headset = require "gameplay.headset"
local tidy = require "gameplay.tidy"

-- Without a headset, players can't insert a magazine, so an empty pistol in the hand loads itself.
local function loads_itself() return not headset.is_on() end
local function first_task() return loads_itself() and "Hit the tins with the pistol" or "Load the pistol and hit the tins" end
local range = { task = first_task() }

local MOVED = 0.2   -- metres that a tin was pushed when it counts as hit
local MAGAZINES = 4 -- maximum number of inserted magazines in the room
local RELOADING = 1 -- seconds to reload without a headset

function range:enter()
    self.pistol = engine.Find("ToyPistol"):GetComponent("Hestan.RaycastWeapon")
    self.socket = engine.Find("toy_pistol_well"):GetComponent("Hestan.MagazineSlide")
    self.shots, self.magazines = 0, {}
    self.pistol.onShootEvent:add(function() self.shots = self.shots + 1 end)
    local box = engine.Find("AmmoBox")
    self.supply = box:GetComponent("Hestan.AmmoDispenser")
    box:Find("Box"):GetComponent("Hestan.GrabAction").OnGrabEvent:add(function(hand) self:give_magazine(hand) end)
    -- Each inserted magazine is replaced, so that the box never gets empty.
    self.pistol.onAttachedAmmoEvent:add(function()
        self.supply:AddAmmo("Pistol")
        self:clear_away(self.socket.HeldMagazine)
    end)
    local put_back, tins = tidy("Tins")
    self.tins = tins
    engine.Find("push_button_cap"):GetComponent("Hestan.Button").onButtonDown:add(put_back)
end
-- The box itself serves only players who hold the pistol, but some take the magazine first.
function range:give_magazine(hand)
    if self.pistol.object:GetComponent("Hestan.Grabbable").BeingHeld or self.supply.CurrentPistolClips == 0 then return end
    self.supply.CurrentPistolClips = self.supply.CurrentPistolClips - 1
    hand:GrabGrabbable(engine.Instantiate("props/toy_magazine", hand.object):GetComponent("Hestan.Grabbable"))
end
-- Removes the magazine that was inserted first when there are too many.
function range:clear_away(latest)
    local kept = {}
    for _, magazine in ipairs(self.magazines) do
        if engine.IsAlive(magazine) and magazine ~= latest then kept[#kept + 1] = magazine end
    end
    kept[#kept + 1] = latest
    if #kept > MAGAZINES and not kept[1].BeingHeld then GameUtility.Destroy(table.remove(kept, 1).object) end
    self.magazines = kept
end
function range:next_task()
    if self.shots == 0 and self.pistol:GetBulletCount() > 0 and not self.pistol.BulletInChamber and not loads_itself() then
        return "Pull back the top of the pistol" -- a loaded magazine is not enough for the first shot
    end
    for _, tin in ipairs(self.tins) do
        if (tin.item.object.position - tin.position).length < MOVED then return first_task() end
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
        if is_free and grip > 0.9 and (hand.object.position - pistol.object.position).length < 0.15 then return hand:GrabGrabbable(pistol) end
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
    local is_held = self.pistol.object:GetComponent("Hestan.Grabbable").BeingHeld
    if not is_held or self.pistol.BulletInChamber or self.pistol:GetBulletCount() > 0 then return end
    local socket = self.socket
    socket:EjectMagazine()
    self.reloading = app.timers:after(RELOADING, function()
        socket:AttachGrabbableMagazine(engine.Instantiate("props/toy_magazine", socket.object):GetComponent("Hestan.Grabbable"))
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
