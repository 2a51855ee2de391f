-- The first scene, and the modules that all scenes share. The rules of a single scene are in rooms/, in the module with the
-- scene's name. Many of these modules use `gameplay.hands` and `gameplay.height`, so a game with fewer modules still needs those two.
return {
    scene = "scenes/clinic",
    parts = { -- in the order of their updates: `take` finds what the dot is on, which later ones use
        "gameplay.hands", "gameplay.pause", "gameplay.screen.phone", "gameplay.screen.desktop", "gameplay.screen.take",
        "gameplay.screen.handles", "gameplay.screen.answer", "gameplay.screen.archery", "gameplay.screen.sights", "gameplay.screen.gamepad",
        "gameplay.settings", "gameplay.rooms", "gameplay.ads", "gameplay.wake", "gameplay.height", "gameplay.lost", "gameplay.developer",
        "gameplay.sharpness", "gameplay.task", "gameplay.grip", "gameplay.purse", "gameplay.clock", "gameplay.loading", "gameplay.touch",
        "gameplay.both_hands",
    },
}
