-- Two text fields and a keyboard. The keyboard appears when a field is selected, accepts only what fits into the field, and
-- disappears with its OK key.
local letter = { looks_down = 0 } -- degrees; the text fields are at the height of the eyes

local NEAR, WIDTH = 0.6, 0.6 -- metres: distance to the keyboard, and width of the view that it needs
local CLOSE = 0.35 -- distance on a phone, where the keyboard is in front of the hands
-- Metres: size of the keyboard including the handle below it; height of its centre above the handle.
local KEYS, ABOVE_HANDLE = { width = 0.53, height = 0.34 }, 0.165
local FULL, DIGITS = "There is no more space here.", "Only digits, please."
local GAP = 0.08 -- fraction of a phone's height between the middle of the selected field and the keyboard

local function is_phone() return Varnholt.Framework.GraphSetting.Instance:GetDeviceType() == "Handheld" end

function letter:enter()
    self.card = engine.Find("Letter(Clone)/Card")
    self.board = engine.Instantiate("ui/keyboard")
    self.keyboard = self.board:GetComponentInChildren("Hestan.RichVRKeyboard")
    self.handle_place, self.tilt = self.board:Find("Handle").localPosition, self.board:Find("Handle").localRotation
    self.board:SetActive(false)
    self:prepare_field("NameField", RichInputFieldType.common, 40)
    self:prepare_field("NumberField", RichInputFieldType.num, 4)
    self.keyboard.OnInputEvent:add(function() self:tip(FULL) end)
    self.keyboard.OnInputEventTip2:add(function() self:tip(DIGITS) end)
end

-- Prepares a text field that accepts at most `max_length` characters of this kind.
function letter:prepare_field(name, kind, max_length)
    local field = self.card:Find(name):GetComponent("engine.InputField")
    field.onValidateInput = function(text, _, letter) -- also called for a physical keyboard
        local is_wrong = kind == RichInputFieldType.num and not utf8.char(letter):match("%d")
        if not is_wrong and utf8.len(text) < max_length then return letter end
        self:tip(is_wrong and DIGITS or FULL)
        return 0
    end
    field.onValueChanged:add(function() self:tip("") end) -- for example, there is space again after a deletion
    field.onSelect:add(function()
        self.keyboard.inputFieldType, self.keyboard.num = kind, max_length
        self.keyboard:AttachToInputField(field)
        self:tip("")
        self.field = field.object
        if not self.board.active or is_phone() then self:place() end -- on a phone the keyboard may be out of sight
    end)
end

function letter:place()
    local handle = self.board:Find("Handle") -- the player may have dragged it away
    handle.localPosition, handle.localRotation = self.handle_place, self.tilt
    local front = self.board:GetComponent("UIController")
    local eyes = engine.Camera.main
    self.aspect = eyes.aspect
    front.followTarget = eyes.object
    -- At a comfortable distance for hands, or farther away if a narrow screen wouldn't show all keys.
    front.defautDistance = math.max(NEAR, WIDTH / 2 / (math.tan(math.rad(eyes.fieldOfView / 2)) * eyes.aspect))
    front:ForceFrontCenter()
    if is_phone() then self:fill_screen(eyes) end
    self.board:SetActive(true)
end

-- On a phone, makes the keyboard as large as possible for thumbs, below or above the field.
function letter:fill_screen(eyes)
    local at = eyes:WorldToViewportPoint(self.field.position).y
    local is_below = at > 0.5
    local space = (is_below and at or 1 - at) - GAP
    local view = 2 * CLOSE * math.tan(math.rad(eyes.fieldOfView / 2)) -- metres: height of the view at this distance
    local size = view * math.min(0.95 * eyes.aspect / KEYS.width, space / KEYS.height)
    local height = (size * KEYS.height - view) / 2
    local eye, handle = eyes.object, self.board:Find("Handle")
    self.board:GetComponent("UIController"):SetFrontCenterFlag(false) -- the keyboard stays there when the player looks around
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
        engine.EventSystem.current:SetSelectedGameObject(nil) -- so that selecting the same field opens the keyboard again
        self.board:SetActive(false)
    end
    local is_resized = self.board.active and engine.Camera.main.aspect ~= self.aspect -- for example, the phone was rotated
    if is_resized then self:place() end
end

function letter:leave() GameUtility.Destroy(self.board) end

return letter
