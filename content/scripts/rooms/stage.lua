-- The stage: a patient who was cured dances for a minute. Light, cameras and audience follow the music's cues.
local people = require "gameplay.people"
local stage = {
    task = "Watch your patient dance", is_endless = true,
    looks_down = 0, -- degrees: the dancer and the screen are higher than the instruments of other rooms
}

local DANCE = 60 -- seconds that the dance takes
local DANCE_ENDED, PLAYER_LEAVES = 1006, 3002 -- events of `DanceEvent`

function stage:enter()
    local room = engine.Find("Stage(Clone)")
    self:hang_screen(room)
    self.lights = {}
    for _, name in ipairs({ "Spot1", "Spot2", "Wash" }) do
        self.lights[#self.lights + 1] = engine.Find(name):GetComponent("engine.Light")
    end
    self.told, self.ended = {}, 0
    self.end_listener = app.observer:add_listener(DANCE_ENDED, function()
        self.ended = self.ended + 1
        engine.Find("b0001_1"):GetComponent("DanceEvent").isreturnscene = true
        app:prepare("scenes/clinic") -- the player returns to the clinic in a moment
    end)
    self.leave_listener = app.observer:add_listener(PLAYER_LEAVES, function() app:enter("scenes/clinic") end)
    self.dancer = engine.Find("b0001_1"):GetComponent("engine.Animator")
    people.dress(self.dancer.object, people.cured())
    self.refusals = { [self.dancer.object] = "Enjoy the show", [engine.Find("Audience")] = "Enjoy the show" }
    people.arrive(engine.Find("Audience"):GetChildren(), people.cured())
    self.music = engine.FindComponent(engine.MusicPlayer)
    self.music.OnEvent:add(function(event) self:cue(event) end)
    AudioManager.Instance:LoadBank("bank:/stage", function()
        if not engine.IsAlive(self.music) then return end -- the player left the stage while the bank was loading
        -- Reading the length loads the sound. Otherwise the first clap would delay a frame.
        for _, sound in ipairs({ "clapping", "applause" }) do AudioManager.Instance:GetMusicLength("event:/stage/" .. sound) end
        self.music:Play()
        self.dancer:Play("Dance")
    end)
end

-- In long frames the dance falls behind the music, so the dancer's speed is adjusted.
function stage:update()
    if not self.music:IsPlaying() then return end
    local delay = self.music.time - self.dancer:GetCurrentState().normalizedTime * DANCE
    self.dancer.speed = 1 + math.max(-0.5, math.min(1, delay))
end

-- Creates the screen above the stage, which shows the cameras' view and the score in turn.
function stage:hang_screen(room)
    local screen, picture = engine.Create("Screen", room), engine.Material.Of("Unlit")
    screen.position = engine.Vector3(0, 3.1, 5)
    local renderer = screen:AddComponent("engine.MeshRenderer")
    renderer.sharedMesh = engine.Mesh.Box(engine.Vector3(2.6, 1.46, 0.05))
    renderer:SetSharedMaterial(picture)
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
        MapChange.ischange = event.at >= 38 -- true: the screen also shows the score, until the dance ends
    end
end

function stage:leave()
    app.observer:remove_listener(self.end_listener)
    app.observer:remove_listener(self.leave_listener)
end

return stage
