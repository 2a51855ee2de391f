-- Shows "Loading" while a room takes long to appear, because a view that stays covered looks like a crash.
local loading = {}

local prepare = require("gameplay.prepare")

local PATIENCE = 0.7 -- seconds until the text appears; most machines need less time

-- Whether the view is covered completely.
function loading.is_covered()
    local cover = engine.Camera.main.object:Find("ScreenFader")
    return cover ~= nil and cover.active and cover:GetComponent(engine.CanvasGroup).alpha == 1
end

function loading:enter() self.is_arriving, self.since = true, nil end
function loading:update()
    if not (self.is_arriving or prepare:is_leaving()) then return end
    if not loading.is_covered() then
        self.is_arriving = false
        return self:close()
    end
    if engine.IsAlive(self.card) then return end
    self.since = self.since or engine.Time.realTime
    if engine.Time.realTime - self.since > PATIENCE then self.card = engine.Instantiate("ui/loading") end
end
function loading:close()
    self.since = nil
    if engine.IsAlive(self.card) then GameUtility.Destroy(self.card) end
end
loading.dispose = loading.close

return loading
