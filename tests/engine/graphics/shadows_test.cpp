#include "tests/support/studio.h"

using namespace engine;

// Shadows of static objects are cached. After each change, the picture must match that of a camera with a target of its
// own, which draws all shadows from scratch.
TEST_F(Studio, CachedShadowsFollowChanges) {
    Light& light = sun({50, 30, 0});
    eye.setPosition({0, 2, -3});
    eye.setEulerAngles({25, 0, 0});
    auto white = Material::plain({0.9f, 0.9f, 0.9f, 1}), glass = Material::plain({0.9f, 0.9f, 0.9f, 1});
    put(Mesh::plane(40), white, {0, 0, 0});
    put(Mesh::box({0.8f, 0.1f, 0.8f}), glass, {0, 0.8f, 0});
    MeshRenderer& cup = put(Mesh::box({0.2f, 0.3f, 0.2f}), white, {0.2f, 1, 0});
    MeshRenderer& lamp = put(Mesh::sphere(0.2f), white, {-1, 1, 0.5f});
    Camera& reference = eye.add<Camera>();
    reference.setEnabled(false); // renders only on request
    reference.clearFlags = camera.clearFlags, reference.background = camera.background;
    reference.target = make<RenderTexture>(width, height, 24);
    Texture expected(width, height);

    auto expectSame = [&](const char* after) {
        render();
        reference.render();
        Drawing::current().read(reference.target, expected);
        float difference = 0;
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                difference =
                    std::max(difference, std::abs(brightness(picture->pixel(x, y)) - brightness(expected.pixel(x, y))));
        EXPECT_LT(difference, 0.12f) << after; // edges may differ by a texel
    };
    auto waitForCache = [&] { // an object that has moved often must rest longer before its shadow is cached
        for (int i = 0; i < 400 && (i < 2 || display.counts().shadowCalls); ++i) world.frames(1);
    };
    struct Change {
        const char* what;
        std::function<void()> make;
    };
    const Change changes[] = {
        {"nothing", [] {}},
        {"a cup is moved",
         [&] {
             cup.object().setPosition({0.6f, 0.6f, -0.3f});
         }},
        {"a lamp is switched off", [&] { lamp.object().setActive(false); }},
        {"a lamp is switched on", [&] { lamp.object().setActive(true); }},
        {"a cup grows",
         [&] {
             cup.object().setLocalScale({3, 1, 1});
         }},
        {"the table becomes glass", [&] { glass->setFloat("_Surface", 1); }},
        {"the table is solid again", [&] { glass->setFloat("_Surface", 0); }},
        {"a lamp gets another mesh", [&] { lamp.setSharedMesh(Mesh::box(Vector3(0.5f))); }},
        {"a lamp casts no shadow", [&] { lamp.shadows = ShadowMode::Off; }},
        {"the sun moves",
         [&] {
             light.object().setEulerAngles({40, -30, 0});
         }},
        {"the player turns",
         [&] {
             eye.setPosition({0, 2, 3}), eye.setEulerAngles({25, 180, 0});
         }},
        {"the player steps back",
         [&] {
             eye.setPosition({0, 4, 9});
         }},
        {"a cup is gone", [&] { cup.object().destroyNow(); }},
    };
    for (auto& [what, make] : changes) {
        waitForCache();
        EXPECT_EQ(display.counts().shadowCalls, 0) << "cached shadows are drawn again before: " << what;
        make();
        expectSame(what);
    }
}

// Even a plank that is only 4 cm high has its whole shadow, and a lit wall doesn't shade itself.
TEST_F(Studio, ShadowsAreCompleteAtEveryAngleOfTheLight) {
    auto& around = world.create("Surroundings").add<Surroundings>();
    around.sky = around.horizon = around.ground = {0, 0, 0, 1}, around.reflectionIntensity = 0;
    camera.data.postProcessing = false;
    eye.setPosition({0.7f, 0.6f, 0.9f}), eye.lookAt({-0.2f, 0.1f, 0.05f});
    auto grey = Material::plain({0.5f, 0.5f, 0.5f, 1}, 0, 0);
    put(Mesh::plane(40), grey, {0, 0, 0});
    put(Mesh::box({0.8f, 0.04f, 0.04f}), grey, {0, 0.02f, 0});
    put(Mesh::box({0.05f, 0.6f, 0.4f}), grey, {-0.6f, 0.3f, 0.4f});
    Light& light = sun({0, 0, 0});
    // The fraction of the light that reaches a point.
    auto litPart = [&](const Vector3& point, LightShadows kind) {
        float brightness[2];
        for (bool isShaded : {false, true}) {
            light.shadows = isShaded ? kind : LightShadows::None;
            render();
            brightness[isShaded] = toLinear(colorAt(point)).g;
        }
        return brightness[1] / brightness[0];
    };
    for (LightShadows kind : {LightShadows::Hard, LightShadows::Soft})
        for (float height : {12.0f, 20.0f, 30.0f, 52.0f, 75.0f}) {
            light.object().setEulerAngles({height, 0, 0}); // across the plank
            float length = 0.04f / std::tan(height * toRadians);
            if (length > 0.06f) {
                EXPECT_LT(litPart({0, 0, 0.02f + length / 2}, kind), 0.5f) << height;
            }
            light.object().setEulerAngles({height, -80, 0}); // towards the wall
            for (float y : {0.1f, 0.3f, 0.5f}) {
                EXPECT_GT(litPart({-0.575f, y, 0.4f}, kind), 0.95f) << height << " at " << y;
            }
        }
}

// A pencil in front of the player has a dark shadow. Farther away, where the shadow is only a pixel wide, it may be
// faint.
TEST_F(Studio, SmallItemsWithinReachCastDarkShadows) {
    auto& around = world.create("Surroundings").add<Surroundings>();
    around.sky = around.horizon = around.ground = {0, 0, 0, 1}, around.reflectionIntensity = 0;
    camera.data.postProcessing = false;
    auto grey = Material::plain({0.5f, 0.5f, 0.5f, 1}, 0, 0);
    put(Mesh::plane(40), grey, {0, 0, 0});
    put(Mesh::box({0.15f, 0.01f, 0.01f}), grey, {0, 0.005f, 0});
    Light& light = sun({35, 0, 0}); // the shadow is 14 mm long
    eye.setPosition({0, 0.4f, 0.4f}), eye.lookAt({0, 0, 0});
    for (LightShadows kind : {LightShadows::Hard, LightShadows::Soft}) {
        float brightness[2];
        for (bool isShaded : {false, true}) {
            light.shadows = isShaded ? kind : LightShadows::None;
            render();
            brightness[isShaded] = toLinear(colorAt({0, 0, 0.01f})).g;
        }
        EXPECT_LT(brightness[1], 0.5f * brightness[0]);
    }
}
