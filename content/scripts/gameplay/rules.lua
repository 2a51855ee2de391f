-- The first scene, and the modules that all scenes share. The rules of a single scene are in rooms/, in the module with the
-- scene's name.
return {
    scene = "scenes/clinic",
    parts = {
        "gameplay.phone", "gameplay.desktop", "gameplay.aim", "gameplay.handles", "gameplay.answer", "gameplay.archery", "gameplay.sights",
        "gameplay.pause", "gameplay.gamepad", "gameplay.settings", "gameplay.rooms", "gameplay.ads", "gameplay.wake", "gameplay.height",
        "gameplay.lost", "gameplay.developer", "gameplay.sharpness", "gameplay.task", "gameplay.grip", "gameplay.purse", "gameplay.clock",
        "gameplay.loading", "gameplay.touch", "gameplay.both_hands"
    },
}
