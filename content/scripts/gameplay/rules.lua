-- What is played: the first scene, and the modules that hold its rules. A module returns a table; of its functions
-- enter(scene), update(seconds), late_update(seconds), on_timer_tick(0.1) and dispose() those are called that it has.
return {
    scene = "scenes/clinic",
    parts = { "gameplay.phone", "gameplay.desk", "gameplay.aim", "gameplay.clinic" },
}
