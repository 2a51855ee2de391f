-- Repairs that reach players as content. In `start`, a script function takes the place of an operation:
--     hotfix(Varnholt.GameLaunch, "RecordStartupLog", function(launcher, step) print("step", step) end)
HotfixMain = {}

function HotfixMain.start() end
function HotfixMain.stop() end
