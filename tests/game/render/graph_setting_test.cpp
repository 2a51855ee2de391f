/*
 * Checks how render settings react to quality levels, the device, the size of the scene and frame
 * times. The GraphSetting tests with a world of their own create a camera tagged MainCamera before
 * they ask for the instance, then read the effect from the settings, the camera or the current
 * pipeline. The scaling tests feed in frame times, through FrameTiming or through the length of
 * the world's steps, and compare the resulting scale. Quality::current() is shared between the
 * test and the code under test, so a changed list of levels counts from the next SetQualityLevel
 * on.
 */
#include "game/render/graph_setting.h"

#include "engine/core/settings.h"
#include "engine/platform/platform.h"
#include "tests/support/studio.h"

using namespace engine;
using namespace Varnholt::Framework;

TEST(GraphSetting, AQualityLevelSelectsItsPipeline) {
    TestWorld world;
    SceneObject& eye = world.create("Camera");
    eye.setTag("MainCamera");
    Camera& camera = eye.add<Camera>();
    // Holds the first pipeline, because Quality::current().pipeline() may return another one once
    // a level is selected.
    Keep<PipelineAsset> old(&Quality::current().pipeline());
    GraphSetting& settings = GraphSetting::Instance();
    settings.Startup();
    EXPECT_FLOAT_EQ(old->renderScale, 0.7f);
    // Startup sets the render scale but selects no level, which GetQualityLevel reports as -1.
    EXPECT_EQ(settings.GetQualityLevel(), -1);
    settings.SetQualityLevel(2);
    // The lower level must not be the slower one.
    EXPECT_LE(Quality::current().pipeline().renderScale, old->renderScale);

    auto smooth = make<PipelineAsset>();
    smooth->msaaSamples = 8;
    Quality::current().levels[2].pipeline = smooth;
    // GetQualityLevel returns the number as it was given, qualityLevel() the index that is really
    // used: 7 is limited to 2, and -1 leads to 1.
    struct {
        int given, index;
    } cases[] = {{-1, 1}, {1, 1}, {7, 2}};
    for (auto& c : cases) {
        settings.SetQualityLevel(c.given);
        EXPECT_EQ(settings.qualityLevel(), c.index) << c.given;
        EXPECT_EQ(settings.GetQualityLevel(), c.given);
    }
    // The last case ended at index 2, whose pipeline has 8 samples, and the quality settings must
    // have taken that number over.
    EXPECT_EQ(Quality::current().antiAliasing, 8);
    Quality::current().levels.resize(2);
    // With two levels left the highest index is 1, so the same 7 now ends there.
    settings.SetQualityLevel(7);
    EXPECT_EQ(settings.qualityLevel(), 1);
    settings.EnableDepthTexture(true);
    EXPECT_EQ(camera.data.depthTexture, CameraOption::On);
}

TEST_F(Studio, EdgesAreSmoothAsSoonAsAScriptTurnsMsaaOn) {
    // Slightly turned edges cut through many pixels. Upright ones could coincide with pixel
    // borders and look the same with and without smoothing.
    put(Mesh::quad(), unlit({1, 1, 1, 1}), {0, 0, 0}).object().setEulerAngles({0, 0, 7});
    GraphSetting& settings = GraphSetting::Instance();
    settings.SetQualityLevel(1);
    // Going back to 1 sample and on to 4 again shows that each change reaches the very next
    // picture.
    for (bool isSmooth : {true, false, true}) {
        settings.SetMsaaSampleCount(isSmooth ? 4 : 1);
        render();
        int between = 0;
        // Counts the pixels that are neither background nor fully covered by the white quad, which
        // only smoothed edges produce in number.
        for (const Color& c : picture->pixels()) between += c.r > 0.1f && c.r < 0.85f;
        EXPECT_EQ(between > 30, isSmooth) << between;
    }
}

TEST(GraphSetting, CameraTexturesDependOnDeviceAndScene) {
    // Each pair of rows lies on both sides of a limit: 200 renderers on a handheld, 400 on a
    // desktop with less than 4096 of memory and 1000 with 4096. The last row shows that the
    // camera's mode and the settings are separate results, as the mode falls from 7 to 1 while
    // both settings stay on.
    struct {
        DeviceKind kind;
        int memory, renderers;
        uint32_t bits;
        bool depth, opaque;
    } cases[] = {{DeviceKind::Handheld, 8192, 199, 1, true, false}, {DeviceKind::Handheld, 8192, 200, 0, false, false},
                 {DeviceKind::Desktop, 4095, 399, 1, true, false},  {DeviceKind::Desktop, 4095, 400, 0, false, false},
                 {DeviceKind::Desktop, 4096, 999, 7, true, true},   {DeviceKind::Desktop, 4096, 1000, 1, true, true}};
    for (auto& c : cases) {
        TestWorld world;
        SceneObject& eye = world.create("Camera");
        eye.setTag("MainCamera");
        Camera& camera = eye.add<Camera>();
        auto& device = world.part<Platform>();
        device.kind = c.kind, device.graphicsMemory = c.memory;
        // The renderers need no mesh, because their number alone makes the difference within a
        // pair.
        for (int i = 0; i < c.renderers; ++i) world.create().add<MeshRenderer>();
        GraphSetting& settings = GraphSetting::Instance();
        settings.SmartAutoConfigureCameraTextures();
        EXPECT_EQ(camera.textureMode, c.bits) << c.memory << " " << c.renderers;
        EXPECT_EQ(settings.EnableDepthTexture(), c.depth) << c.memory << " " << c.renderers;
        EXPECT_EQ(settings.EnableOpaqueTexture(), c.opaque) << c.memory << " " << c.renderers;
    }
}

TEST(GraphSetting, TheMonitorReducesAndRestoresTheCameraTextures) {
    TestWorld world;
    SceneObject& eye = world.create("Camera");
    eye.setTag("MainCamera");
    Camera& camera = eye.add<Camera>();
    GraphSetting& settings = GraphSetting::Instance();
    settings.SetCameraQualityMode();
    settings.SetCameraDepthTexture(false);
    EXPECT_TRUE(settings.EnableDepthTexture()); // the setting itself doesn't change
    // Undoes the change to the camera's depth texture, so that the monitor starts from the full
    // mode.
    settings.SetCameraQualityMode();
    settings.StartPerformanceMonitoring();
    // Each run of 5.1 seconds gives the monitor time to judge one frame rate: 50 per second leads
    // to mode 3, 25 to mode 0, and 90 brings back mode 1 but not 3 at once.
    world.run(5.1, 1 / 50.0f);
    EXPECT_EQ(camera.textureMode, 3u);
    world.run(5.1, 1 / 25.0f);
    EXPECT_EQ(camera.textureMode, 0u);
    EXPECT_FALSE(settings.GetCameraTextureStatus().opaque);
    world.run(5.1, 1 / 90.0f);
    EXPECT_EQ(camera.textureMode, 1u);
}

TEST_F(Studio, DynamicResolutionKnowsWhetherTheGpuIsMeasured) {
    world.create("Scaler").add<DynamicResolution>();
    render();
    // The right answer depends on the machine that runs the test, so it is compared with the
    // measured frequency instead of a fixed value.
    EXPECT_EQ(DynamicResolution::IsSupportedOnPlatform(), world.part<FrameTiming>().gpuFrequency != 0);
}

TEST(DynamicResolution, FollowsTheFrameTimes) {
    TestWorld world;
    FrameTiming& timing = world.part<FrameTiming>();
    // A GPU frequency other than 0 counts as a measured GPU, so the fixed gpuTime below can drive
    // the scale.
    timing.cpuFrequency = timing.gpuFrequency = 1;
    timing.gpuTime = 10;
    auto& scaler = world.create("Scaler").add<DynamicResolution>();
    world.frames(1);
    EXPECT_FLOAT_EQ(ScalableBuffers::factor().x, 0.9f);
    // A scale s gives a buffer factor of 0.5 + 0.5 * s, so 0.4 becomes 0.7, and the 0.9 above
    // belongs to a scale of 0.8.
    scaler.SetNewScale(0.4f);
    EXPECT_FLOAT_EQ(ScalableBuffers::factor().y, 0.7f);

    DynamicResolution::Enable();
    world.frames(1);   // the first frame takes no sample
    // That makes 118 samples and no change yet; the two frames further down complete the 120.
    world.frames(118); // the average needs 120 samples
    EXPECT_FLOAT_EQ(DynamicResolution::shared->CurrentScaleFactor, 0.8f);
    world.frames(2);
    float raised = DynamicResolution::shared->CurrentScaleFactor;
    // One step up is 0.035 * 0.8125, about 0.0284, so the scale is now near 0.8284.
    EXPECT_NEAR(raised, 0.8f + 0.035f * (0.25f + 0.75f * 0.75f), 1e-5f);
    EXPECT_FLOAT_EQ(ScalableBuffers::factor().x, 0.5f + 0.5f * raised);
    timing.gpuTime = 20;
    // A single slow frame is enough to go down, and by 0.2, about seven times the step up.
    world.frames(1);
    EXPECT_NEAR(DynamicResolution::shared->CurrentScaleFactor, raised - 0.2f, 1e-4f);
}

TEST(AdaptiveFFRManager, StepsTheRenderScaleWithTheFrameRate) {
    // Starting from 0.9 with steps of 0.05, a rate of 60 lowers the scale and 80 raises it, while
    // 64 and 71 are close enough to the target of 72 to leave it alone.
    for (auto [rate, expected] : {std::pair(60.0f, 0.85f), {64.0f, 0.9f}, {71.0f, 0.9f}, {80.0f, 0.95f}}) {
        TestWorld world;
        auto& manager = world.create("Manager").add<AdaptiveFFRManager>();
        manager.frameRateSamples = 32;
        manager.resolutionAdjustAmount = 0.05f;
        manager.EnableAdaptiveFoveation(true); // called before its start, must not double the steps
        // Only one manager may exist: the second one's object has to be gone after a frame, and
        // the first stays the instance.
        world.create("Second").add<AdaptiveFFRManager>();
        world.frames(1, 1 / rate);
        EXPECT_EQ(AdaptiveFFRManager::Instance(), &manager);
        EXPECT_FALSE(world.find("Second"));
        manager.SetResolutionScale(0.9f);
        manager.frameRateSamples = 1000; // has no effect any more
        // Just long enough for one step. If the steps were doubled, 60 would end at 0.8 and 80 at
        // 1.
        world.run(1.02, 1 / rate);
        EXPECT_FLOAT_EQ(Quality::current().pipeline().renderScale, expected) << rate;
        EXPECT_EQ(Quality::current().targetFrameRate, 72);
    }
}
