-- The menu of rooms, which the pause menu opens.
local rooms = {}

local menus = require("gameplay.menus")

local PLACES = {
    { "clinic", "Clinic" }, { "surgery", "Surgery" }, { "patient", "Ward" }, { "fun", "Playroom" },
    { "wardrobe", "Fitting room" }, { "clay", "Clay" }, { "workshop", "Workshop" }, { "range", "Shooting range" },
    { "boards", "Reception" }, { "stage", "Stage" },
}
local ROWS, DOWN, TOP = 5, 80, 165 -- buttons per column, distance between them, and position of the first one
local WIDTH, GAP = 600, 20

-- `close_menu` closes the pause menu.
function rooms:open(close_menu)
    if engine.IsAlive(self.panel) then return end
    self.panel = menus.open("ui/rooms")
    local columns = math.max(2, math.ceil(#PLACES / ROWS))
    local across = WIDTH / columns
    for i, place in ipairs(PLACES) do
        local scene, name = table.unpack(place)
        local button = engine.Instantiate("ui/room_button", self.panel)
        button.name = scene
        local shape = button:GetComponent("engine.Rectangle")
        shape.anchoredPosition = engine.Vector2(((i - 1) % columns - (columns - 1) / 2) * across, TOP - (i - 1) // columns * DOWN)
        shape.sizeDelta = engine.Vector2(across - GAP, shape.sizeDelta.y)
        button:Find("Text"):GetComponent("engine.Label").text = name
        local press = button:GetComponent("engine.Button")
        press.interactable = "scenes/" .. scene ~= app.address -- the current room's button is disabled
        press.onClick:add(function()
            close_menu()
            AssetLoadExtension.UseSceenFader = true -- the room is loaded while the view fades out
            AssetLoadExtension.LoadSceneAsync("scenes/" .. scene, 0, nil, true)
        end)
    end
    local back = self.panel:Find("Back")
    back:SetSiblingIndex(self.panel.childCount - 1) -- the first control is where a game controller begins
    back:GetComponent("engine.Button").onClick:add(function() self:close() end)
end
function rooms:close()
    if engine.IsAlive(self.panel) then GameUtility.Destroy(self.panel) end
end
rooms.resume = rooms.close -- closes together with the pause menu
rooms.dispose = rooms.close

return rooms
