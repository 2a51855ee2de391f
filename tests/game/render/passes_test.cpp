/*
 * Renders small scenes into a picture and judges single pixels, so the checks hold for the image
 * rather than for the calls that made it. One test switches the camera to a second renderer that
 * shows overdraw, the other adds an FXAA feature to the usual renderer. Both change the current
 * quality's pipeline before they render.
 */
#include "game/render/custom_fxaa.h"
#include "game/render/over_draw_renderer.h"
#include "tests/support/studio.h"

using namespace engine;

TEST_F(Studio, OverdrawShowsHowOftenAPixelIsDrawn) {
    put(Mesh::quad(), unlit({1, 1, 1, 0.5f}), {0, 0, 0});
    put(Mesh::quad(), unlit({1, 1, 1, 0.5f}), {0.5f, 0, 0.1f});
    put(Mesh::quad(), unlit({1, 1, 1, 1}), {-0.5f, 0, 0.2f});
    auto& pipeline = Quality::current().pipeline();
    pipeline.renderers = {make<CameraRenderer>(), content().load<CameraRenderer>("settings/overdraw")};
    camera.data.rendererIndex = 1;
    camera.clearFlags = ClearFlags::Skybox; // the sky must not count as drawn
    render();
    // The points differ only in what covers them: x = -0.9 has the opaque quad alone, -0.3 that
    // one and a glass one, 0.3 two glass ones.
    Color solid = colorAt({-0.9f, 0, 0.2f}), both = colorAt({-0.3f, 0, 0}), glass = colorAt({0.9f, 0, 0.1f}),
          twice = colorAt({0.3f, 0, 0});
    EXPECT_GT(solid.r, solid.b + 0.1f);
    EXPECT_GT(glass.b, glass.r + 0.1f);
    EXPECT_GT(brightness(both), brightness(solid) + 0.05f);
    EXPECT_GT(brightness(twice), brightness(glass) + 0.05f);
    EXPECT_LT(brightness(colorAt({0, 0.8f, 0})), 0.02f);
}

TEST_F(Studio, TheFxaaPassSmoothsEdges) {
    auto feature = make<CustomFXAA>();
    feature->m_Shader = Shader::find("Smooth");
    Quality::current().pipeline().renderer().features = {feature};
    put(Mesh::quad(), unlit({1, 1, 1, 1}), {0, 0, 0}).object().setEulerAngles({0, 0, 7});
    camera.msaa = false;
    auto between = [&](CustomFXAA::FXAATime times) {
        CustomFXAA::s_FXAATime = times;
        render();
        int count = 0;
        // Counts pixels that are neither background nor full white, which only a blended edge
        // produces here.
        for (const Color& c : picture->pixels()) count += c.r > 0.1f && c.r < 0.85f;
        return count;
    };
    int none = between(CustomFXAA::FXAATime::None), once = between(CustomFXAA::FXAATime::Once),
        twice = between(CustomFXAA::FXAATime::Twice);
    EXPECT_LT(none, 5);
    EXPECT_GT(once, 30);
    EXPECT_GT(twice, once);
}
