-- Nine balls of clay and a panel of brushes. The hand whose trigger was pressed last points and sculpts. Without a headset,
-- the player points with the mark on the screen instead, and the grip also sculpts.
local dot = require "gameplay.screen.dot"
local hands = require "gameplay.hands"
local thumb = require "gameplay.screen.thumb"
local clay = {
    ready = 0, task = "Choose a brush and use it on a ball", is_endless = true, grip = "use",
    looks_down = 18, -- at the middle balls
}

local BRUSHES = { "Raise", "Lower", "Revert", "Grab", "Noise", "Smooth", "Stylize", "SetHeight", "Heightmap" }
local STRENGTH = { Noise = 0.35, Smooth = 0.85, Stylize = 0.05, SetHeight = 0.02, Heightmap = 0.0003, Revert = 0.1, Grab = 0.8 }
-- Strengths of the other brushes, which raise or lower the clay. A picture shows its depth less clearly than a headset.
local IN_HEADSET, ON_SCREEN = 0.25, 0.4
local RADIUS = 0.12 -- radius of a ball, metres
local LAYER = 9     -- the balls have their own layer, so that the brush's ray doesn't hit the hand's fingers
-- Colours of the brushes' buttons
local CHOSEN, OTHER = engine.Color(0.03, 0.13, 0.22, 1), engine.Color(0.07, 0.45, 0.48, 1)

-- Scale and position of the panel on a phone
local WIDE = { scale = 1.38, position = engine.Vector3(0.82, 1.57, 1.17) }
local TALL = { scale = 0.98, position = engine.Vector3(0.71, 1.57, 1.17) }
local COLUMN, ROW, GAP = 152, 98, 12 -- size of a button on a phone and the distance to the next one, in the panel's units

function clay:enter()
    self.ready, self.balls = 0, {}
    local room = engine.Find("Clay(Clone)")
    for i = 1, #BRUSHES do
        self.balls[i] = self:ball(room, i, engine.Vector3((i - 1) % 3 * 0.36 - 0.42, 1.6 - (i - 1) // 3 * 0.33, 1.1))
    end
    local player = engine.FindComponent(Hestan.HestanPlayerController).object
    self.hands = { Left = player:FindDeep("LeftControllerAnchor"), Right = player:FindDeep("RightControllerAnchor") }
    self.hand, self.aim_pose = self.hands.Right, engine.Create("Sight", room)
    local ring = room:Find("Ring")
    local tool = room:Find("Tool")
    tool:SetActive(false)
    self.tool = tool:AddComponent("Plastrel_Realtime")
    self.tool.targetPlatform = Plastrel_Realtime.TargetPlatform.VR
    self.tool.allowedLayers = 1 << LAYER
    self.tool.mainController, self.tool.targetBrush = self.hand, ring
    self.input = tool:AddComponent("Plastrel_InputVR_CorvaneR")
    tool:SetActive(true)
    self.panel = room:Find("Brushes")
    if thumb.enlarge(self.panel, WIDE, TALL) then self:use_two_columns() end
    for i, name in ipairs(BRUSHES) do
        self.panel:Find(name):GetComponent("engine.Button").onClick:add(function() self:choose(i) end)
    end
    self.panel:Find("Undo"):GetComponent("engine.Button").onClick:add(function() self.tool:Kdt_OnUndo() end)
    self.tool:Kdt_ChangeRadius(0.07)
    self.tool:Kdt_ChangeSmoothingType(1) -- the HC filter, because the Laplacian one folds a ball where its texture has a seam
    self.tool:Kdt_ChangeHeightmapBrush(engine.Load("pictures/heart_stamp", Plastrel_HeightmapBrushSrc))
    self:choose(1)
end

-- On phones, two columns leave space for buttons as high as a thumb.
function clay:use_two_columns()
    local board, buttons = self.panel:GetComponent("engine.Rectangle"), self.panel:GetComponentsInChildren(engine.Button)
    board.sizeDelta = engine.Vector2(2 * COLUMN + 3 * GAP, board.sizeDelta.y)
    local wall = self.panel:GetComponent("engine.BoxCollider")
    wall.size = engine.Vector3(board.sizeDelta.x, wall.size.y, wall.size.z)
    for i, button in ipairs(buttons) do
        local shape, column, row = button.object:GetComponent("engine.Rectangle"), (i - 1) % 2, (i - 1) // 2
        shape.sizeDelta = engine.Vector2(COLUMN, ROW)
        shape.anchoredPosition = engine.Vector2((column - 0.5) * (COLUMN + GAP), (2 - row) * (ROW + GAP))
    end
end

function clay:update()
    self.tool:Kdt_ChangeIntensity(STRENGTH[self.brush] or dot.is_used and ON_SCREEN or IN_HEADSET)
    if dot.is_used then self.aim_pose.position, self.aim_pose.rotation = dot.eye, engine.Quaternion.LookRotation(dot.ahead) end
    local input = Hestan.InputBridge.Instance
    if self.input.inputState then return end -- the other hand is sculpting
    for _, side in ipairs(hands.sides) do
        for _, control in ipairs({ "Trigger", dot.is_used and "Grip" or nil }) do
            if input[side .. control .. "Down"] then
                self.hand, self.input.inputButton = self.hands[side], Hestan.ControllerBinding[side .. control]
            end
        end
    end
    self.tool.mainController = dot.is_used and self.aim_pose or self.hand
end

function clay:ball(room, number, position)
    local ball = engine.Create("Clay" .. number, room)
    ball.position, ball.layer = position, LAYER
    ball:AddComponent("engine.MeshFilter")
    local material = engine.Material.Of("Lit")
    material.color = engine.Color(0.78, 0.5, 0.36, 1)
    ball:AddComponent("engine.MeshRenderer"):SetSharedMaterial(material)
    local shape = ball:AddComponent("Plastrel_ProceduralPrimitives")
    shape.priv_sphereRadius, shape.priv_sphereSegments, shape.priv_sphereStack = RADIUS, 64, 64
    shape:ProceduralPrimitives_Generate(Plastrel_ProceduralPrimitives.PrimitiveType.Sphere)
    local model = ball:AddComponent("Plastrel_Model")
    model.OnModelInitialized:add(function()
        model.createCollider = true -- initialising the model has reset it, but the ray needs a collider
        model:RegisterModel(true)
        self.ready = self.ready + 1
    end)
    return model
end

function clay:choose(number)
    local name = BRUSHES[number]
    self.brush = name
    for i, brush in ipairs(BRUSHES) do
        self.panel:Find(brush):GetComponent("engine.Image").color = i == number and CHOSEN or OTHER
    end
    self.tool:Kdt_ChangeBrushState(number)
    self.tool:Kdt_ChangeRadius(name == "Heightmap" and 0.2 or 0.07)
    self.tool:Kdt_ChangeSetHeightYValue(RADIUS)
end

-- Returns the largest displacement of a ball's clay, in metres.
function clay:change(number)
    local model, largest = self.balls[number], 0
    local now, rest = model.workingModelData.m_vertices, model.initialModelData.m_vertices
    for i = 1, #now, 7 do largest = math.max(largest, (now[i] - rest[i]).length) end
    return largest
end

return clay
