-- A ladder to a loft, a stool, and a mirror that shows the player's whole body.
local mirror = require "gameplay.mirror"
local loft = {}

-- Nodes of the clinic's model that the mirror doesn't show: those that this room lacks, and those on the mirror's own wall.
local ABSENT = {
    "wall_far", "eye_chart", "clock", "poster_heart", "poster_tooth", "treatment_couch", "curtain_rail", "trolley", "wall_panel",
    "ceiling", "ceiling_light_1", "ceiling_light_2", "ceiling_light_3", "ceiling_light_4",
}

function loft:enter()
    self.mirror = mirror.hang(engine.Vector3(0, 1.05, 3))
    self.mirror:show_room("models/clinic.glb", ABSENT):Find("stool").localPosition = engine.Find("stool").position
    self.mirror:show_room("models/loft.glb", { "wall_far", "mirror_frame" })
    self.player = self.mirror.player
end

function loft:late_update() self.mirror:late_update() end
function loft:leave() self.mirror:take_down() end

return loft
