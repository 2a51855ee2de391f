-- Two fields and a keyboard. It comes when a field is chosen, knows what that field takes, and goes with its OK key.
local letter = {}

local NEAR, WIDTH = 0.6, 0.6 -- metres to the keyboard, and that it wants of the view
local CLOSE = 0.35 -- the same on a phone: before the hands
local KEYS, ABOVE_HANDLE = { width = 0.53, height = 0.34 }, 0.165 -- metres: with the handle below them
local GAP = 0.08 -- of a phone's height, from the middle of the field that is written in

function letter:enter()
    self.card = engine.Find("Letter(Clone)/Card")
    self.board = engine.Instantiate("ui/keyboard")
    self.keyboard = self.board:GetComponentInChildren("Hestan.RichVRKeyboard")
    self.place, self.tilt = self.board:Find("Handle").localPosition, self.board:Find("Handle").localRotation
    self.board:SetActive(false)
    self:ask("NameField", RichInputFieldType.common, 40)
    self:ask("NumberField", RichInputFieldType.num, 4)
    self.keyboard.OnInputEvent:add(function() self:tip("That is all that fits here.") end)
    self.keyboard.OnInputEventTip2:add(function() self:tip("Only digits, please.") end)
end

-- A field of this kind, for so many characters.
function letter:ask(name, kind, most)
    local field = self.card:Find(name):GetComponent("engine.InputField")
    field.onSelect:add(function()
        self.keyboard.inputFieldType, self.keyboard.num = kind, most
        self.keyboard:AttachToInputField(field)
        self:tip("")
        local is_phone = Varnholt.Framework.GraphSetting.Instance:GetDeviceType() == "Handheld"
        if self.board.active and not is_phone then return end -- there it is out of sight once the player has looked elsewhere
        local handle = self.board:Find("Handle") -- it may have been dragged away
        handle.localPosition, handle.localRotation = self.place, self.tilt
        local front = self.board:GetComponent("UIController")
        local eyes = engine.Camera.main
        front.followTarget = eyes.object
        -- As near as a hand likes it, but a narrow screen wants all the keys in view.
        front.defautDistance = math.max(NEAR, WIDTH / 2 / (math.tan(math.rad(eyes.fieldOfView / 2)) * eyes.aspect))
        front:ForceFrontCenter()
        if is_phone then self:fill_screen(eyes, field.object) end
        self.board:SetActive(true)
    end)
end

-- Thumbs want the keys as large as they can be beside the field, below it or above.
function letter:fill_screen(eyes, field)
    local at = eyes:WorldToViewportPoint(field.position).y
    local is_below = at > 0.5
    local room = (is_below and at or 1 - at) - GAP
    local view = 2 * CLOSE * math.tan(math.rad(eyes.fieldOfView / 2)) -- metres that are seen there, upwards
    local size = view * math.min(0.95 * eyes.aspect / KEYS.width, room / KEYS.height)
    local height = (size * KEYS.height - view) / 2
    local eye, handle = eyes.object, self.board:Find("Handle")
    self.board:GetComponent("UIController"):SetFrontCenterFlag(false) -- it stays there when the player looks about
    self.board.localScale = engine.Vector3(size, size, size)
    self.board.position = eye.position + eye.forward * CLOSE + eye.up * (is_below and height or -height)
    self.board.rotation = eye.rotation
    handle.localPosition, handle.localEulerAngles = engine.Vector3(0, -ABOVE_HANDLE, 0), engine.Vector3(0, 0, 0)
end

function letter:tip(text) self.card:Find("Tip"):GetComponent("engine.Label").text = text end

function letter:update()
    local pressed = self.keyboard.pressedKey
    if pressed and pressed.Keycode == "enter" then
        self.keyboard:OnExitKeyBorder()
        engine.EventSystem.current:SetSelectedGameObject(nil) -- who chooses the same field again gets it again
        self.board:SetActive(false)
    end
end

function letter:leave() GameUtility.Destroy(self.board) end

return letter
