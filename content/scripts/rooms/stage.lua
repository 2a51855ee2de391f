-- The stage: a patient who was cured dances for a minute. Light, cameras and audience follow the music's cues.
local stage = {}

local DANCE = 60 -- seconds

local function piece(name, parent, size, position, color, glow)
    local made = engine.Create(name, parent)
    made.position = position
    local material = engine.Material.Of(glow and "Unlit" or "Lit")
    material.color = color
    local renderer = made:AddComponent("engine.MeshRenderer")
    renderer.sharedMesh = engine.Mesh.Box(size)
    renderer:SetSharedMaterial(material)
    return made, material
end

function stage:enter()
    local room, V, C = engine.Find("Stage(Clone)"), engine.Vector3, engine.Color
    piece("Ground", room, V(14, 0.1, 14), V(0, -0.05, 0), C(0.16, 0.14, 0.2, 1))
    piece("Boards", room, V(5, 0.4, 2.6), V(0, 0.2, 3.6), C(0.45, 0.3, 0.2, 1))
    piece("Edge", room, V(5, 0.05, 0.04), V(0, 0.38, 2.29), C(1, 0.8, 0.4, 1), true)
    piece("Back", room, V(9, 5, 0.1), V(0, 2.5, 5.2), C(0.22, 0.16, 0.3, 1))
    self:hang_screen(room)
    self.lights = {}
    for _, name in ipairs({ "Spot1", "Spot2", "Wash" }) do
        self.lights[#self.lights + 1] = engine.Find(name):GetComponent("engine.Light")
    end
    self.told, self.ended = {}, 0
    self.listener = app.observer:add_listener(1006, function()
        self.ended = self.ended + 1
        engine.Find("b0001_1"):GetComponent("DanceEvent").isreturnscene = true
    end)
    self.leaver = app.observer:add_listener(3002, function() app:enter("scenes/clinic") end)
    self.dancer = engine.Find("b0001_1"):GetComponent("engine.Animator")
    self.music = engine.FindComponent(engine.MusicPlayer)
    self.music.OnEvent:add(function(event) self:cue(event) end)
    AudioManager.Instance:LoadBank("bank:/stage", function()
        if not engine.IsAlive(self.music) then return end -- the player has left meanwhile
        self.music:Play()
        self.dancer:Play("Dance")
    end)
end

-- A long frame costs the dance more time than the music: the dancer catches up.
function stage:update()
    if not self.music:IsPlaying() then return end
    local late = self.music.time - self.dancer:GetCurrentState().normalizedTime * DANCE
    self.dancer.speed = 1 + math.max(-0.5, math.min(1, late))
end

-- Above the stage hangs what the cameras see; the score takes turns with it.
function stage:hang_screen(room)
    local screen, picture = piece("Screen", room, engine.Vector3(2.6, 1.46, 0.05), engine.Vector3(0, 3.1, 5), engine.Color(1, 1, 1, 1), true)
    local seen = engine.RenderTexture(640, 360)
    engine.Find("ScreenCamera"):GetComponent("engine.Camera").targetTexture = seen
    picture.mainTexture = seen
    local change = screen:AddComponent("MapChange")
    local score = engine.Material.Of("Unlit")
    score.color = engine.Color(0.95, 0.5, 0.2, 1)
    change.screen_sec, change.pingmu = picture, score
    self.panel = engine.Instantiate("ui/UIMainStage", room)
    self.panel.position = engine.Vector3(0, 3.1, 4.96)
    self.panel:SetActive(false)
end

function stage:cue(event)
    self.told[#self.told + 1] = event.at
    if EmotePayloadEventExtensions.HasEmotePayload(event) then
        AudienceBehaviorController.Instance:StartBehavior(EmotePayloadEventExtensions.GetEmoteSwitchValue(event))
    elseif CameraPayloadEventExtensions.HasCameraSwitchPayload(event) then
        ScreenCameraController.Instance:StartCamera(CameraPayloadEventExtensions.GetCameraSwitchValue(event).camera, 0)
    elseif LightPayloadEventExtensions.HasLightColorPayload(event) then
        local color = LightPayloadEventExtensions.GetLightColorValue(event).color
        for _, light in ipairs(self.lights) do light.color = color end
        MapChange.ischange = event.at >= 38 -- the dance's end clears it
    end
end

function stage:leave()
    app.observer:remove_listener(self.listener)
    app.observer:remove_listener(self.leaver)
end

return stage
