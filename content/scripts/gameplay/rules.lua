-- What is played: the usual first scene, and the modules that every scene has. What belongs to one scene alone stands in
-- rooms/, under the scene's name.
return {
    scene = "scenes/clinic",
    parts = {
        "gameplay.phone", "gameplay.desk", "gameplay.aim", "gameplay.handles", "gameplay.archery", "gameplay.sights", "gameplay.pause",
        "gameplay.settings", "gameplay.rooms", "gameplay.ads", "gameplay.wake", "gameplay.height", "gameplay.lost", "gameplay.developer",
        "gameplay.sharpness", "gameplay.task", "gameplay.purse"
    },
}
