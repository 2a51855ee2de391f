-- The way to the other rooms: a panel that the pause menu opens.
local rooms = {}

local in_sight = require("gameplay.in_sight")

local PLACES = {
    { "clinic", "Clinic" }, { "surgery", "Surgery" }, { "patient", "Ward" }, { "fun", "Playroom" },
    { "wardrobe", "Fitting room" }, { "clay", "Clay" }, { "workshop", "Workshop" }, { "range", "Shooting range" },
    { "boards", "Reception" }, { "stage", "Stage" },
}
local ACROSS, DOWN, TOP = 300, 80, 165 -- from one button to the next, and where the first row is

function rooms:open(go_on)
    if engine.IsAlive(self.panel) then return end
    self.panel = engine.Instantiate("ui/rooms", engine.Find("Boot/UIRoot/RootOffset"))
    for i, place in ipairs(PLACES) do
        local scene, name = table.unpack(place)
        local button = engine.Instantiate("ui/room_button", self.panel)
        button.name = scene
        button:GetComponent("engine.Rectangle").anchoredPosition =
            engine.Vector2(((i - 1) % 2 - 0.5) * ACROSS, TOP - (i - 1) // 2 * DOWN)
        button:Find("Text"):GetComponent("engine.Label").text = name
        local press = button:GetComponent("engine.Button")
        press.interactable = "scenes/" .. scene ~= app.address -- the pale one is where he is
        press.onClick:add(function()
            go_on()
            AssetLoadExtension.UseSceenFader = true -- the room is read while it gets dark
            AssetLoadExtension.LoadSceneAsync("scenes/" .. scene, 0, nil, true)
        end)
    end
    self.panel:Find("Back"):GetComponent("engine.Button").onClick:add(function() self:close() end)
    in_sight(self.panel)
end
function rooms:close()
    if engine.IsAlive(self.panel) then GameUtility.Destroy(self.panel) end
end
rooms.resume = rooms.close -- with the pause menu
rooms.dispose = rooms.close

return rooms
