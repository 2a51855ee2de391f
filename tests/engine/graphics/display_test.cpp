/*
 * Renders small scenes through a Display and checks the pixels of the picture: which object covers
 * which, light, shadow, fog, blending, volumes, extra passes and the cost of a frame. A typical
 * test builds a scene with put(), calls render() and compares the colours that colorAt() finds
 * where a world position appears in the picture. A change to the scene shows up with the next
 * render(), so many tests alter one setting, render again and compare with a value stored earlier.
 * Settings of the pipeline are reached through Quality::current() and carry over to the later
 * renders of the same test. Tint and FilteredPass get into a frame through features, which hand
 * their pass to the renderer.
 */
#include "engine/core/files.h"
#include "engine/graphics/decal.h"
#include "engine/graphics/gl/programs.h"
#include "engine/graphics/line.h"
#include "engine/graphics/liquid.h"
#include "engine/graphics/particles.h"
#include "engine/graphics/volume.h"
#include "engine/script/vm.h"
#include "tests/support/allocations.h"
#include "tests/support/studio.h"

using namespace engine;

TEST_F(Studio, NearObjectsCoverFarOnesAndColoursAreExact) {
    put(Mesh::quad(), unlit({0.2f, 0.5f, 0.7f, 1}), {0, 0, 0});
    put(Mesh::box(Vector3(0.3f)), unlit({1, 0, 0, 1}), {0, 0, 0.5f});     // behind
    put(Mesh::box(Vector3(0.2f)), unlit({0, 1, 0, 1}), {0.3f, 0, -0.5f}); // in front
    // The exact colours below are expected from the scene alone, so nothing may adjust the
    // finished picture.
    camera.data.postProcessing = false;
    render();
    EXPECT_NEAR(colorAt({0, 0, 0}).r, 0.2f, 0.01f);
    EXPECT_NEAR(colorAt({0, 0, 0}).g, 0.5f, 0.01f);
    EXPECT_NEAR(colorAt({0, 0, 0}).b, 0.7f, 0.01f);
    // The green box is 0.2 deep and centred at -0.5, so its front face is at -0.6.
    EXPECT_TRUE(isGreen(colorAt({0.3f, 0, -0.6f})));
    EXPECT_LT(brightness(colorAt({0.9f, 0, 0})), 0.01f); // the background
}

TEST_F(Studio, DisplayFailsToOpenWhenNoShaderCompiles) {
    Shader& last = Shader::placeholder(); // replaces all shaders that don't compile
    // The placeholder is shared by reference, so its compiled program and its code are kept here
    // and put back at the end. Otherwise later displays would have no fallback.
    auto compiled = std::exchange(last.gpu, nullptr);
    auto code = std::exchange(last.passes[0].fragment, "no code");
    // EXPECT_THROW doesn't end the test when it fails, so the placeholder is restored in that case
    // too.
    EXPECT_THROW(Display(world, {.width = 16, .height = 16}), Error);
    last.gpu = std::move(compiled), last.passes[0].fragment = code;
}

TEST_F(Studio, ShadersAreCompiledBeforeTheyAreNeeded) {
    files::write(world.dataFolder / "shaders/new.shader",
                 "@pass Forward\n@fragment\nvoid main() { result = vec4(1); }\n");
    content().addFolder(world.dataFolder);
    Vm scripts;
    scripts.run("engine.Prepare({})"); // as before each room
    // No frame has been rendered, so the one program of the first pass can only come from the
    // script's call.
    EXPECT_EQ(gl::sideOf(*Shader::find("new")).passes[0].size(), 1u);
}

// Most headsets need desktop OpenGL instead of OpenGL ES.
struct DesktopStudio : Studio {
    DesktopStudio() : Studio(160, 120, false) {}
};
TEST_F(DesktopStudio, ShowsTheSameColours) {
    sun({50, 90, 0});
    put(Mesh::quad(), unlit({0.2f, 0.5f, 0.7f, 1}), {0, 0, 1});
    put(Mesh::sphere(0.3f), Material::plain({0.8f, 0.8f, 0.8f, 1}), {0.5f, 0, 0});
    put(Mesh::quad(), unlit({1, 0, 0, 0.5f}), {-0.8f, 0, 0});
    camera.data.postProcessing = false;
    render();
    EXPECT_NEAR(colorAt({0, 0, 1}).r, 0.2f, 0.01f);
    EXPECT_NEAR(colorAt({0, 0, 1}).g, 0.5f, 0.01f);
    EXPECT_NEAR(colorAt({0, 0, 1}).b, 0.7f, 0.01f);
    // Half of linear 1 over black is 0.5, which is about 0.735 as an sRGB value. Mixing the sRGB
    // values themselves would give 0.5.
    EXPECT_NEAR(colorAt({-1, 0, 0}).r, 0.735f, 0.02f); // blended as linear light, not as sRGB values
    EXPECT_GT(brightness(colorAt({0.3f, 0.1f, -0.2f})), brightness(colorAt({0.65f, -0.1f, -0.2f})) + 0.1f);
}

TEST_F(Studio, LitSideIsBrighterAndNothingIsBlack) {
    sun({50, 90, 0}); // from the upper left
    put(Mesh::sphere(0.5f), Material::plain({0.8f, 0.8f, 0.8f, 1}), {0, 0, 0});
    render();
    // Both points are about 0.5 from the centre and so on the sphere's surface: the root of 0.09 +
    // 0.04 + 0.1225 is 0.503. They differ only in the sign of x and y, so one faces the sun and
    // the other is turned away.
    Color lit = colorAt({-0.3f, 0.2f, -0.35f}), dark = colorAt({0.3f, -0.2f, -0.35f});
    EXPECT_GT(brightness(lit), brightness(dark) + 0.15f);
    // The dark side gets no sun, so what is left here is the light of the surroundings.
    EXPECT_GT(brightness(dark), 0.15f);
}

TEST_F(Studio, ObjectsCastShadows) {
    sun({90, 0, 0});
    eye.setPosition({0, 2, -3});
    eye.lookAt({0, 0, 0});
    put(Mesh::plane(6), Material::plain({0.8f, 0.8f, 0.8f, 1}), {0, -0.5f, 0});
    // With the sun straight above, the lid shades the floor from -0.5 to 0.5 in x and from 0.5 to
    // 1.5 in z. The point at z = 0.7 is in the shadow, yet the eye sees it below the lid: the line
    // of sight passes the lid's height at about z = -0.8, well before its front edge.
    MeshRenderer& lid = put(Mesh::box({1, 0.05f, 1}), Material::plain({0.8f, 0.8f, 0.8f, 1}), {0, 0.5f, 1});
    render();
    float below = brightness(colorAt({0, -0.5f, 0.7f})), beside = brightness(colorAt({1.2f, -0.5f, 0.7f}));
    EXPECT_LT(below, beside * 0.85f);
    EXPECT_GT(below, 0.2f);
    lid.shadows = ShadowMode::Off;
    render();
    // Without its shadow, the floor under the lid must match the value measured beside it in the
    // first picture.
    EXPECT_NEAR(brightness(colorAt({0, -0.5f, 0.7f})), beside, 0.03f);
}

TEST_F(Studio, TransparentObjectsBlendInAnyOrder) {
    // Created from near to far, the reverse of the order blending needs. Drawn correctly, the
    // linear shares are 0.5 green, 0.25 red and 0.25 blue; in the order of creation, red would get
    // more than green.
    put(Mesh::quad(), unlit({0, 1, 0, 0.5f}), {0, 0, -0.2f});
    put(Mesh::quad(), unlit({1, 0, 0, 0.5f}), {0, 0, 0});
    put(Mesh::quad(), unlit({0, 0, 1, 1}), {0, 0, 0.5f});
    render();
    Color mixed = colorAt({0, 0, -0.2f});
    EXPECT_GT(mixed.g, mixed.r); // the nearer quad contributes more
    EXPECT_GT(mixed.r, 0.3f);
    EXPECT_GT(mixed.b, 0.3f);
}

TEST_F(Studio, FogCoversDistantThingsOfEveryKind) {
    auto& around = world.create("Surroundings").add<Surroundings>();
    // Fog grows linearly between 2 and 12 metres: none at 1 m, half at 7 m and, after clamping,
    // all of it at 14 m.
    around.fog = true, around.fogColor = {0, 0, 0.7f, 1}, around.fogStart = 2, around.fogEnd = 12;
    camera.background = {0, 0, 0.7f, 1};
    // The lit material is black and gets its red from emission, so lamps and sun don't influence
    // the comparison with the two unlit kinds.
    auto red = Material::plain({0, 0, 0, 1}, 0, 0), sprite = Material::of("Sprites/Default");
    red->setColor("_EmissionColor", {0.7f, 0, 0, 1});
    sprite->setColor("_Color", {0.7f, 0, 0, 1});
    for (auto& material : {red, unlit({0.7f, 0, 0, 1}), sprite}) {
        MeshRenderer& card = put(Mesh::quad(), material, {0, 0, 0});
        for (float metres : {1.0f, 7.0f, 14.0f}) {
            card.object().setPosition(eye.position() + forward * metres);
            render();
            // Fog mixes linear light, so the pixel is converted before it is compared with the
            // linear formula below.
            Color seen = toLinear(colorAt(card.object().position()));
            // Red and fog blue are both 0.7, about 0.45 in linear light, so one value serves for
            // both channels. At 7 m, each should be about 0.22.
            float fog = clamp01((metres - 2) / 10), full = toLinear({0.7f, 0, 0, 1}).r;
            EXPECT_NEAR(seen.b, full * fog, 0.05f) << material->shader()->name << " at " << metres << " m";
            EXPECT_NEAR(seen.r, full * (1 - fog), 0.05f) << material->shader()->name << " at " << metres << " m";
        }
        // The next card would otherwise share the scene with this one, which stays at 14 m.
        card.object().destroyNow();
    }
}

TEST_F(Studio, ParticlesDontFlashInFrontOfTheEyes) {
    camera.nearClip = 0.02f;
    auto& smoke = world.create("Smoke").add<ParticleEffect>();
    // Equal limits leave nothing to chance: the particle stays where it is put and has a known
    // size.
    smoke.shape = ParticleShape::Point, smoke.speedMin = smoke.speedMax = 0, smoke.sizeMin = smoke.sizeMax = 0.2f;
    // No particles appear by themselves, and the one emitted below outlives all the frames of the
    // test.
    smoke.rate = 0, smoke.lifetimeMin = smoke.lifetimeMax = 100;
    smoke.emit(1);
    float before = 0;
    // The first distance is just short of the near plane at 0.02 and the second just past it, so a
    // particle that appeared at full strength would show up as one large step.
    for (float metres : {0.019f, 0.021f, 0.03f, 0.05f, 0.08f, 0.15f}) { // from behind the near plane
        smoke.object().setPosition(eye.position() + forward * metres);
        render();
        float seen = toLinear(picture->pixel(width / 2, height / 2)).g;
        // Limits how much brighter the middle gets from one distance to the next. The check after
        // the loop makes sure that the particle does reach nearly full strength, so that hiding it
        // altogether doesn't pass.
        EXPECT_LT(seen - before, 0.45f) << "at " << metres << " m";
        before = seen;
    }
    EXPECT_GT(before, 0.8f);
}

TEST_F(Studio, ALiquidInGlassLooksTheSameFromBothSides) {
    put(Mesh::box({0.6f, 0.6f, 1}), unlit({1, 1, 1, 0.5f}), {0, 0, 0});
    // The liquid is inside the glass but off its centre. Seen from the far side, at z = 3, its
    // centre is 2.8 away and that of the glass 3, so sorting by centres would draw the liquid
    // last. The nearest faces are in the right order from both sides: there, 2.5 for the glass and
    // 2.65 for the liquid.
    put(Mesh::box(Vector3(0.3f)), unlit({1, 0, 0, 0.5f}), {0, 0, 0.2f});
    for (float side : {-1.0f, 1.0f}) {
        eye.setPosition({0, 0, side * 3}), eye.setEulerAngles({0, side < 0 ? 0.0f : 180.0f, 0});
        render();
        // Glass drawn last adds half of white, so green is at least 0.5. Liquid drawn last would
        // halve that to about 0.25.
        EXPECT_GT(toLinear(colorAt({0, 0, 0})).g, 0.4f) << "the glass covers the liquid, seen from " << side;
    }
}

TEST_F(Studio, CamerasUseTheirMaskDepthViewportAndTarget) {
    MeshRenderer& red = put(Mesh::quad(), unlit({1, 0, 0, 1}), {0, 0, 0});
    red.object().setLayer(5);
    put(Mesh::quad(), unlit({0, 1, 0, 1}), {0, 0, 0.5f});
    // The main camera sees all layers but the fifth, so it looks through the red quad at the green
    // one.
    camera.cullingMask = ~(1u << 5);
    SceneObject& second = world.create("Second");
    second.setPosition(eye.position());
    auto& corner = second.add<Camera>();
    // The greater depth makes this camera draw after the main one, whose picture would otherwise
    // cover the corner.
    corner.depth = 1;
    // The rectangle runs from 0.75 to 1 in both directions, so its middle is at 7/8 of the width
    // and height, where the pixel is read below.
    corner.viewport = {0.75f, 0.75f, 0.25f, 0.25f};
    corner.clearFlags = ClearFlags::Color;
    auto& mirror = world.create("Mirror").add<Camera>();
    mirror.object().setPosition(eye.position());
    // With a target, this camera draws into the texture, and the window keeps the picture of the
    // others.
    mirror.target = make<RenderTexture>(32, 32);
    render();
    EXPECT_TRUE(isGreen(colorAt({0, 0, 0.5f})));
    EXPECT_TRUE(isRed(picture->pixel(width * 7 / 8, height * 7 / 8)));
    Texture mirrored(32, 32);
    // Stops the test if reading fails, as the pixels checked next would mean nothing.
    ASSERT_TRUE(Drawing::current().read(mirror.target, mirrored));
    EXPECT_TRUE(isRed(mirrored.pixel(16, 16)));
    corner.setEnabled(false);
    mirror.target = nullptr, mirror.setEnabled(false);
    camera.cullingMask = ~0u;
    render();
    EXPECT_TRUE(isRed(colorAt({0, 0, 0})));
}

TEST_F(Studio, ShadersAnimateSmoothlyAfterDays) {
    auto shader = Shader::parse("@pass Forward\n@fragment\n"
                                "void main() { result = vec4(vec3(fract(_Time.x * 4.0)), 1.0); }\n",
                                "Ramp");
    put(Mesh::box(), make<Material>(shader.get()), {});
    // 100 hours are 360000 seconds, where neighbouring 32-bit floats are 1/32 s apart. That is
    // longer than a frame at 60 Hz, so seconds handed to a shader as they are would make an
    // animation stand still and jump.
    world.clock.time = 100 * 3600;
    render();
    for (int i = 0; i < 10; ++i) {
        float before = brightness(colorAt({}));
        render();
        // The ramp must rise with each of the ten frames. A frame that repeats the former time is
        // as much a failure as one that goes back.
        EXPECT_GT(brightness(colorAt({})), before) << "frame " << i;
    }
}

TEST_F(Studio, LaterCamerasDrawOverEarlierOnes) {
    put(Mesh::quad(), unlit({1, 0, 0, 1}), {-0.4f, 0, 0});
    put(Mesh::box(Vector3(0.5f)), unlit({0, 1, 0, 1}), {-0.4f, 0, 3}).object().setLayer(7); // further away
    camera.cullingMask = ~(1u << 7);
    SceneObject& second = world.create("Second");
    second.setPosition(eye.position());
    auto& over = second.add<Camera>();
    over.depth = 1, over.cullingMask = 1u << 7;
    // Clears the depth but keeps the colours. With the old depths, the red quad at z = 0 would
    // hide the box at z = 3; with cleared colours, the second check in the loop would find no red.
    over.clearFlags = ClearFlags::Depth;
    for (CameraKind kind : {CameraKind::Overlay, CameraKind::Base}) {
        over.data.kind = kind;
        render();
        EXPECT_TRUE(isGreen(colorAt({-0.4f, 0, 3}))) << int(kind);
        EXPECT_TRUE(isRed(colorAt({-0.8f, 0, 0}))) << int(kind);
    }
}

TEST_F(Studio, LampsHaveTheirRangeAndALimitPerPixel) {
    Surroundings& dark = world.create("Night").add<Surroundings>();
    dark.ambientIntensity = 0;
    // The plane is turned upright so that it faces the camera and the lamps in front of it.
    put(Mesh::plane(6), Material::plain({0.8f, 0.8f, 0.8f, 1}, 0, 0), {0, 0, 0}).object().setEulerAngles({-90, 0, 0});
    auto lamp = [&](const Vector3& at, const Color& color) -> Light& {
        Light& light = world.create("Lamp").add<Light>();
        light.object().setPosition(at);
        light.range = 1, light.color = color, light.intensity = 0.1f;
        return light;
    };
    Light& red = lamp({0, 0, -0.4f}, {1, 0, 0, 1});
    Light& blue = lamp({0, 0, -0.4f}, {0, 0, 1, 1});
    // Makes blue the weaker of two lamps at the same place, so that it is clear which one has to
    // go when the limit is one.
    blue.intensity = 0.08f;
    render();
    EXPECT_GT(colorAt({0, 0, 0}).b, 0.3f);
    EXPECT_GT(colorAt({0, 0, 0}).r, colorAt({0.7f, 0, 0}).r + 0.1f);
    // The lamp is 0.4 in front of the plane, so this point is about 1.17 away from it and beyond
    // the range of 1.
    EXPECT_LT(brightness(colorAt({1.1f, 0, 0})), 0.02f);
    Quality::current().pipeline().lightsPerPixel = 1;
    render();
    EXPECT_GT(colorAt({0, 0, 0}).r, 0.3f);
    EXPECT_LT(colorAt({0, 0, 0}).b, 0.2f); // the weaker lamp is left out
    Quality::current().pipeline().lightsPerPixel = 4;
    red.setEnabled(false);
    // The angle is that of the whole cone, 20 degrees to each side. At a distance of 0.4, its
    // light reaches 0.4 * tan 20 = 0.146 from the middle, so 0.3 is outside.
    blue.type = LightType::Spot, blue.spotAngle = 40;
    render();
    EXPECT_GT(colorAt({0, 0, 0}).b, 0.3f);
    EXPECT_LT(colorAt({0.3f, 0, 0}).b, 0.05f); // outside the lamp's cone
}

TEST_F(Studio, SmallLampsAreSeenInBrightRooms) {
    world.create("Night").add<Surroundings>().ambientIntensity = 0;
    put(Mesh::plane(6), Material::plain({0.8f, 0.8f, 0.8f, 1}, 0, 0), {0, 0, 0}).object().setEulerAngles({-90, 0, 0});
    auto lamp = [&](const Vector3& at, float range, float intensity, const Color& color) {
        Light& light = world.create("Lamp").add<Light>();
        light.object().setPosition(at);
        light.range = range, light.intensity = intensity, light.color = color;
    };
    // The white lamps are stronger than the red one but about 2.6 away from the middle of the
    // plane. By the inverse square, each gives 0.5 / 6.75 = 0.07 there and the red one 0.3 / 0.09
    // = 3.3. Ranked by intensity alone, the red lamp would come last of the five.
    for (float x : {-1.5f, 1.5f})
        for (float y : {-1.5f, 1.5f}) lamp({x, y, -1.5f}, 4.5f, 0.5f, {1, 1, 1, 1});
    lamp({0, 0, -0.3f}, 1, 0.3f, {1, 0, 0, 1}); // held by the player
    render();
    Color color = colorAt({0, 0, 0});
    EXPECT_GT(color.r, color.g + 0.2f);
}

TEST_F(Studio, ShadersCanReadTheOpaquePictureAtAllQualities) {
    // The lens swaps red and green, so what is seen through it can't be mistaken for the quad
    // itself. It finds its place in the picture with the reciprocal size in _ScreenSize.zw, so the
    // swap appears in the wrong place or not at all if that size differs from that of the target.
    auto lens = make<Material>(
        Shader::parse(
            "@property _CameraOpaqueTexture texture black\n@queue 3000\n@pass Forward\n@fragment\n"
            "void main() { result = texture(_CameraOpaqueTexture, gl_FragCoord.xy * _ScreenSize.zw).grba; }\n",
            "Lens")
            .get());
    put(Mesh::quad(), unlit({1, 0, 0, 1}), {0, 0, 1});
    put(Mesh::quad(), lens, {0.5f, 0, 0});
    PipelineAsset& pipeline = Quality::current().pipeline();
    pipeline.opaqueTexture = true;
    // The settings add up from one check to the next: "eight bits" still runs at half the scale,
    // and the last check still has the shrunk buffers.
    auto check = [&](const char* with) {
        render();
        EXPECT_TRUE(isRed(colorAt({-0.2f, 0, 1}))) << with;
        EXPECT_TRUE(isGreen(colorAt({0.2f, 0, 0}))) << with; // through the lens
    };
    check("all");
    pipeline.renderScale = 0.5f;
    check("half the pixels");
    pipeline.hdr = false;
    check("eight bits");
    camera.dynamicResolution = true;
    ScalableBuffers::resize(0.6f, 0.6f);
    check("buffers that shrink");
    pipeline.hdr = true, pipeline.msaaSamples = 1;
    check("one sample per pixel");
}

TEST_F(Studio, DecalsOnlyMarkTheirAreaAndLayers) {
    sun({0, 0, 0});
    MeshRenderer& marked = put(Mesh::box(Vector3(0.8f)), Material::plain({0.8f, 0.8f, 0.8f, 1}), {-0.5f, 0, 0});
    put(Mesh::box(Vector3(0.8f)), Material::plain({0.8f, 0.8f, 0.8f, 1}), {0.5f, 0, 0});
    // Layers are compared as bits: 3 & 2 is 2, so this box takes the decal, while the other keeps
    // its default layers and must not.
    marked.renderingLayers = 3;
    auto& decal = world.create("Bruise").add<DecalProjector>();
    decal.object().setPosition({0, 0, -1});
    // The height of 0.4 reaches 0.2 up and down from the middle, so the point at y = 0.3 on the
    // same box stays grey.
    decal.size = {3, 0.4f, 2};
    decal.pivot = {0, 0, 0.5f};
    decal.renderingLayers = 2;
    decal.material = Material::of("Decal");
    decal.material->setColor("_BaseColor", {1, 0, 0, 1});
    render();
    Color on = colorAt({-0.5f, 0, -0.4f}), above = colorAt({-0.5f, 0.3f, -0.4f}), other = colorAt({0.5f, 0, -0.4f});
    EXPECT_GT(on.r, on.g + 0.3f);
    EXPECT_NEAR(above.r, above.g, 0.05f);
    EXPECT_NEAR(other.r, other.g, 0.05f);
    for (float drawDistance : {1.9f, 2.1f}) { // the camera is two metres away
        decal.drawDistance = drawDistance;
        render();
        on = colorAt({-0.5f, 0, -0.4f});
        // One check for both cases: at 1.9 the decal must be gone, at 2.1 it must be red.
        EXPECT_EQ(on.r > on.g + 0.3f, drawDistance > 2) << drawDistance;
    }
}

// Otherwise, bruises on dark skin have a pale border.
TEST_F(Studio, FaintPartsOfDecalsDontReflect) {
    sun({0, 0, 0});
    put(Mesh::box(Vector3(0.8f)), Material::plain({0.2f, 0.1f, 0.08f, 1}), {0, 0, 0});
    render();
    Color before = colorAt({0, 0, -0.4f});
    auto& decal = world.create("Bruise").add<DecalProjector>();
    decal.object().setPosition({0, 0, -1});
    decal.size = {3, 3, 2};
    decal.pivot = {0, 0, 0.5f};
    decal.material = Material::of("Decal");
    // The decal has the colour of the surface, so blending the two changes nothing at any opacity.
    // A difference in brightness must come from the way the decal changes reflection, which has to
    // be as faint as its alpha of 0.02.
    decal.material->setColor("_BaseColor", {0.2f, 0.1f, 0.08f, 0.02f});
    render();
    EXPECT_NEAR(brightness(colorAt({0, 0, -0.4f})), brightness(before), 0.01f);
}

TEST_F(Studio, DamagedMeshesAndShadersAreReplacedAndLogged) {
    auto torn = Mesh::quad();
    torn->name = "torn";
    // A quad has the vertices 0 to 3, so index 9 points beyond the vertex data.
    torn->setTriangles({0, 1, 9});
    put(torn, unlit({0, 1, 0, 1}), {0, 0, 0});
    auto bad = Shader::parse("@pass Forward\n@fragment\nvoid main() { result = wobble; }\n", "Bad");
    put(Mesh::quad(), make<Material>(bad.get()), {1, 0, 0});
    render();
    EXPECT_TRUE(isGreen(colorAt({0, 0, -0.1f}))); // the placeholder box
    EXPECT_TRUE(isPlaceholder(picture->pixel(int(camera.worldToScreenPoint({1, 0, 0}).x), height / 2)));
    // The damaged things are drawn a second time, so the counts of 1 below show that a message
    // isn't repeated with every frame.
    render();
    EXPECT_EQ(world.logged("The mesh torn is damaged: a triangle uses vertex 9 of 4"), 1u);
    // The error is in the third line of the whole shader text, so the line number the driver
    // reports must count from there and not from the start of the fragment code.
    EXPECT_EQ(world.logged("the fragment code of the shader Bad (Forward) does not compile:\n0:3("), 1u);
}

TEST_F(Studio, TheExampleInTheReadmeOfShadersCompiles) {
    std::string page = files::readText(SOURCE_FOLDER "/content/shaders/README.md");
    // Looks for backticks directly followed by a line break and skips these four characters, so
    // the example starts with its first line of code. The next backticks end it.
    size_t begin = page.find("```\n") + 4, end = page.find("```", begin);
    auto example = Shader::parse(page.substr(begin, end - begin), "Example");
    put(Mesh::quad(), make<Material>(example.get()), {0, 0, 0});
    render();
    EXPECT_GT(colorAt({0, 0, 0}).g, 0.9f); // by default white; a placeholder is magenta
    EXPECT_EQ(world.logged("Example"), 0u);
}

TEST_F(Studio, BlocksOverrideMaterialsForOneRendererAndSlot) {
    auto white = unlit({1, 1, 1, 1});
    auto two = make<Mesh>();
    auto quad = Mesh::quad();
    // The last argument keeps the quads as separate parts of the mesh, so that each has its own
    // material slot.
    two->combine({{quad, -1, placement({-0.5f, 0, 0}, noRotation, Vector3(0.8f))},
                  {quad, -1, placement({0.5f, 0, 0}, noRotation, Vector3(0.8f))}},
                 false);
    MeshRenderer& renderer = put(two, white, {0, 0, 0});
    // Both slots share one white material, so different colours on the two halves can only come
    // from the blocks. It must still be white when they are cleared.
    renderer.setSharedMaterials({white, white});
    renderer.writeBlock().setColor("_BaseColor", {1, 0, 0, 1});
    renderer.writeBlock(1).setColor("_BaseColor", {0, 1, 0, 1});
    render();
    EXPECT_TRUE(isRed(colorAt({-0.5f, 0, 0})));
    EXPECT_TRUE(isGreen(colorAt({0.5f, 0, 0})));
    renderer.clearBlock(), renderer.clearBlock(1);
    render();
    EXPECT_GT(colorAt({0.5f, 0, 0}).r, 0.85f);
}

TEST_F(Studio, ImmediateDrawingFillsTargets) {
    Drawing& drawing = Drawing::current();
    auto target = make<RenderTexture>(64, 32, 0, PixelFormat::RGBAFloat, true);
    drawing.setTarget(target);
    drawing.clear(true, true, {0.25f, 0, -3, 1}); // values outside 0 to 1 need floats
    drawing.setPixelView(100, 100);
    auto halves = make<Texture>(2, 2, PixelFormat::RGBA8, false, true);
    // Without smoothing between the red and green rows, the pixels can be compared exactly.
    halves->filter = FilterMode::Point;
    halves->setPixels({{1, 0, 0, 1}, {1, 0, 0, 1}, {0, 1, 0, 1}, {0, 1, 0, 1}}); // red below, green above
    drawing.drawRect({50, 0, 50, 50}, halves); // the upper right quarter, whatever the target's size
    // The size and content are replaced by those of the target, as the reads beyond 1 x 1 below
    // show. The float format keeps the -3.
    Texture read(1, 1, PixelFormat::RGBAFloat);
    ASSERT_TRUE(drawing.read(target, read));
    // The view of 100 x 100 is stretched over 64 x 32 pixels, so the rectangle covers x from 32 to
    // 64 and, counted from below, y from 16 to 32. Its red half ends at 24: row 30 is green, row
    // 18 red, and row 10 still has the cleared colour.
    EXPECT_EQ(read.pixel(10, 28), (Color{0.25f, 0, -3, 1}));
    EXPECT_EQ(read.pixel(40, 30), (Color{0, 1, 0, 1}));
    EXPECT_EQ(read.pixel(40, 18), (Color{1, 0, 0, 1}));
    EXPECT_EQ(read.pixel(40, 10), (Color{0.25f, 0, -3, 1}));

    auto copy = make<RenderTexture>(64, 32, 0, PixelFormat::RGBA8, true);
    auto inverted =
        make<Material>(Shader::parse("@property _MainTex texture white\n@pass Forward\n@state _ZTest 8\n@fragment\n"
                                     "void main() { result = vec4(1.0 - texture(_MainTex, uv).rgb, 1.0); }\n",
                                     "Inverted")
                           .get());
    drawing.blit(target, copy, inverted);
    ASSERT_TRUE(drawing.read(copy, read));
    // Green is (0, 1, 0), so its inverse is (1, 0, 1). Both values fit into eight bits without
    // rounding.
    EXPECT_EQ(read.pixel(40, 30), (Color{1, 0, 1, 1}));
}

namespace {
struct Tint : RenderPass { // copies the picture and draws it back with other colours
    void draw(PassContext& context) override {
        ++calls;
        RenderTexture& copy = context.temporary();
        // A shader must not read the texture it is drawing to, so the picture is copied first and
        // the copy is the source of the blit.
        context.copyColorTo(copy);
        context.drawing->blit(&copy, context.colorTarget, swapped);
        latestCopy = &copy;
    }
    // Doesn't keep the texture alive and becomes empty when it is freed, which the test of the new
    // size relies on.
    Ref<RenderTexture> latestCopy;
    Keep<Material> swapped = make<Material>(
        Shader::parse("@property _MainTex texture white\n@pass Forward\n@state _ZTest 8\n@state _ZWrite 0\n@fragment\n"
                      "void main() { result = texture(_MainTex, uv).grba; }\n",
                      "Swapped")
            .get());
    int calls = 0;
};
struct TintFeature : RenderFeature {
    Keep<Tint> pass;
    // The pass doesn't exist until the renderer has called this, so tests read feature->pass after
    // their first render().
    void create() override { pass = make<Tint>(); }
    void addPasses(PassList& passes, Camera&) override { passes.add(*pass); }
};
}
DESCRIBE(TintFeature, engine::RenderFeature) {}

TEST_F(Studio, RenderFeaturesRunBetweenOpaqueAndTransparentObjects) {
    auto feature = make<TintFeature>();
    Quality::current().pipeline().renderer().features.push_back(feature);
    put(Mesh::quad(), unlit({1, 0, 0, 1}), {-0.6f, 0, 0});
    // An alpha just below 1 makes the quad transparent while it still looks red.
    put(Mesh::quad(), unlit({1, 0, 0, 0.99f}), {0.6f, 0, 0});
    render();
    // The pass swaps red and green in everything drawn before it.
    EXPECT_TRUE(isGreen(colorAt({-0.6f, 0, 0})));
    EXPECT_TRUE(isRed(colorAt({0.6f, 0, 0}))); // transparent objects are drawn after the tint
    EXPECT_EQ(feature->pass->calls, 1);
    feature->isActive = false;
    render();
    EXPECT_TRUE(isRed(colorAt({-0.6f, 0, 0})));
    feature->destroy(); // by a script
}

// Otherwise a player who drags the window's border would fill the GPU's memory.
TEST_F(Studio, ANewSizeFreesTheTemporaryTargetsOfTheFormerOne) {
    auto feature = make<TintFeature>();
    Quality::current().pipeline().renderer().features.push_back(feature);
    render();
    Ref<RenderTexture> copy = feature->pass->latestCopy;
    // At an unchanged size, the temporary target is kept for the next frame and not made anew.
    render();
    EXPECT_TRUE(copy);
    // After this, the pass gets a target of the new size in the next frame, and nothing may hold
    // on to the old one.
    display.resize(120, 160);
    render();
    EXPECT_FALSE(copy);
}

namespace {
struct FilteredPass : RenderPass { // draws the objects that match `filter`
    FilteredPass() { point = PassPoint::AfterTransparent; }
    void draw(PassContext& context) override { context.drawRenderers(filter); }
    PassContext::Filter filter;
};
struct FilteredPassFeature : RenderFeature {
    // Made together with the feature, unlike the pass of TintFeature, so that a test can set the
    // filter before the first frame that uses it.
    Keep<FilteredPass> pass = make<FilteredPass>();
    void addPasses(PassList& passes, Camera&) override { passes.add(*pass); }
};
}

TEST_F(Studio, CustomPassesDrawInOrderAndByDistance) {
    auto shader = Shader::parse(
        "@property _BaseColor color 1 1 1 1\n@pass First\n@state _ZTest 8\n@fragment\nvoid main() { result = vec4(1.0); }\n"
        "@pass Second\n@state _ZTest 8\n@fragment\nvoid main() { result = _BaseColor; }\n",
        "Own");
    auto own = [&](const Color& color) {
        auto material = make<Material>(shader.get());
        material->setColor("_BaseColor", color);
        return material;
    };
    put(Mesh::quad(), own({0, 1, 0, 1}), {0, 0, 0}); // nearer to the camera, but created first
    // The order of creation would draw this red quad last and leave it on top, so green in front
    // proves that the objects were sorted from back to front.
    put(Mesh::quad(), own({1, 0, 0, 1}), {0, 0, 1});
    render();
    EXPECT_LT(brightness(colorAt({0, 0, 0})), 0.01f); // cameras don't draw these passes by themselves
    auto feature = make<FilteredPassFeature>();
    Quality::current().pipeline().renderer().features.push_back(feature);
    // "First" paints white and "Second" the material's colour over it. The shader has no pass
    // "Third", which must simply draw nothing.
    feature->pass->filter.passes = {"First", "Second", "Third"};
    feature->pass->filter.backToFront = true;
    render();
    EXPECT_TRUE(isGreen(colorAt({0, 0, 0})));
    feature->pass->filter.passes = {"Second", "First"};
    render();
    // With the names the other way round, white is painted last and hides both colours.
    EXPECT_GT(brightness(colorAt({0, 0, 0})), 0.8f);
}

TEST_F(Studio, LiquidStaysLevelWhenItsBottleIsTilted) {
    auto liquid = Material::of("Liquid");
    liquid->setColor("_BaseColor", {0.9f, 0.1f, 0.1f, 1}), liquid->setColor("_TopColor", {0.9f, 0.1f, 0.1f, 1});
    MeshRenderer& body = put(Mesh::box({0.4f, 1, 0.4f}), liquid, {0, 0, 0});
    auto& filling = body.object().add<Liquid>();
    // The box reaches from -0.5 to 0.5, so a half full bottle has its surface at y = 0.
    filling.level = 0.5f;
    auto isWet = [&](float x, float y) { return colorAt({x, y, -0.2f}).r > 0.4f; };
    render();
    EXPECT_TRUE(isWet(0, -0.1f) && !isWet(0, 0.15f));
    body.object().setEulerAngles({0, 0, 90}); // the bottle lies on its side and is still half full
    world.run(8);                             // until the liquid is still
    render();
    // Lying down, the bottle is 1 wide and 0.4 high, with the surface still at y = 0. Points at
    // both ends are checked because a surface that turned with the bottle would be wet at one end
    // only.
    EXPECT_TRUE(isWet(-0.3f, -0.05f) && isWet(0.3f, -0.05f));
    EXPECT_FALSE(isWet(-0.3f, 0.12f) || isWet(0.3f, 0.12f));
    body.object().setEulerAngles({90, 0, 0}); // tipped forwards: 0.4 m high, so that the level is at 0.1 m
    filling.level = 0.75f;
    world.run(8);
    render();
    EXPECT_TRUE(isWet(0, 0.06f) && !isWet(0, 0.15f));
    // An empty bottle must not show a remaining film at its bottom.
    filling.level = 0;
    render();
    EXPECT_FALSE(isWet(0, -0.15f));
    body.object().setPosition({0.05f, 0, 0});
    // Moving the bottle has to start the liquid swaying, which is measured by the amplitude.
    world.frames(2);
    EXPECT_GT(glm::length(filling.slosh.amplitude), 0.01f);
    // A frame of no length follows while the liquid moves. A speed computed as distance by time
    // would divide by zero here and leave a value that never becomes finite again.
    world.frame(0);
    EXPECT_TRUE(isFinite(filling.slosh.lean.x));
}

// Seen from above, the surface covers what is below it, and the walls of the bottle don't shade it.
TEST_F(Studio, LiquidHasAnEvenSurface) {
    auto liquid = Material::of("Liquid");
    liquid->setColor("_BaseColor", {0.2f, 0.4f, 0.6f, 1}), liquid->setColor("_TopColor", {0.2f, 0.4f, 0.6f, 1});
    // The cylinder reaches from -0.5 to 0.5, so at 0.6 the surface is at y = 0.1, the height of
    // the samples below. The red box is submerged: its top is at -0.1.
    put(Mesh::cylinder(0.4f, 1), liquid, {0, 0, 0}).object().add<Liquid>().level = 0.6f;
    put(Mesh::box(Vector3(0.2f)), unlit({1, 0, 0, 1}), {0.1f, -0.2f, 0});
    Quality::current().pipeline().ambientOcclusion = 1;
    sun({60, 0, 0});
    eye.setPosition({0, 2.5f, -1}), eye.lookAt({0, 0.1f, 0});
    render();
    float least = 1, most = 0;
    // Takes samples in twelve directions, 30 degrees apart, at the centre and at two distances
    // from it, all inside the radius of 0.4.
    for (int i = 0; i < 12; ++i)
        for (float away : {0.0f, 0.15f, 0.3f}) {
            float turn = float(i) * 30 * toRadians;
            Color seen = colorAt({away * std::cos(turn), 0.1f, away * std::sin(turn)});
            EXPECT_GT(seen.b, seen.r + 0.1f) << "the box is visible through the surface";
            least = std::min(least, brightness(seen)), most = std::max(most, brightness(seen));
        }
    EXPECT_LT(most - least, 0.03f);
}

TEST_F(Studio, LinesHaveTheirWidthAndVignettesDarkenCorners) {
    auto& line = world.create("Line").add<LineRenderer>();
    line.positions = {{-1, 0, 0}, {1, 0, 0}};
    // Half of the width lies on each side of the line, so red ends at 0.1: 0.08 is inside and 0.14
    // outside.
    line.setWidth(0.2f);
    line.setColor({1, 0, 0, 1});
    line.setSharedMaterial(Material::of("Sprites/Default"));
    render();
    EXPECT_TRUE(isRed(colorAt({0, 0.08f, 0})));
    EXPECT_LT(colorAt({0, 0.14f, 0}).r, 0.1f);
    // The second stroke runs back almost on top of the first. At such a sharp turn, the line must
    // neither become thinner nor lose one of its edges.
    line.positions = {{-1, 0, 0}, {1, 0, 0}, {-1, 0.02f, 0}}; // goes back, as in handwriting
    render();
    for (float x : {-0.8f, 0.0f, 0.8f})
        for (float y : {-0.07f, 0.08f}) EXPECT_TRUE(isRed(colorAt({x, y, 0}))) << x << " " << y;
    line.positions = {{-0.5f, -0.5f, 0}, {0.5f, -0.5f, 0}, {0.5f, 0.5f, 0}, {-0.5f, 0.5f, 0}};
    line.loop = true;
    render();
    // The point is 0.07 beyond the corner in both directions, which is 0.099 along the diagonal. A
    // pointed corner and a round one with the radius 0.1 both reach it, but a corner cut off
    // straight doesn't. The loop has to join the last position to the first for the two corners at
    // its ends.
    for (const Vector3& corner : line.positions) EXPECT_TRUE(isRed(colorAt(corner * 1.14f))) << corner.x << corner.y;
    line.setSharedMaterial(unlit({1, 1, 1, 1})); // draws only front faces
    render();
    EXPECT_TRUE(isRed(colorAt({0, -0.5f, 0})));
    line.object().setActive(false);
    // An even, bright background makes the darkening of the vignette measurable without any
    // object.
    camera.background = {0.7f, 0.7f, 0.7f, 1};
    render();
    float before = brightness(picture->pixel(2, 2));
    auto& volume = world.create("Volume").add<Volume>();
    volume.profile = make<VolumeProfile>();
    auto vignette = make<Vignette>();
    vignette->intensity = 0.5f;
    volume.profile->effects.push_back(vignette);
    render();
    EXPECT_LT(brightness(picture->pixel(2, 2)), before * 0.7f);
    // Halfway between the middle and the lower edge, the picture must stay nearly as bright as
    // before.
    EXPECT_NEAR(brightness(picture->pixel(width / 2, height / 4)), before, 0.08f);
}

TEST_F(Studio, VolumesFadeInOverThoseOfLowerPriority) {
    put(Mesh::quad(), unlit({0.8f, 0.4f, 0.2f, 1}), {0, 0, 0});
    auto addVolume = [&](float priority, float weight, float saturation) -> Volume& {
        auto& volume = world.create("Volume").add<Volume>();
        volume.priority = priority, volume.weight = weight;
        auto colors = make<ColorAdjustments>();
        colors->saturation = saturation;
        volume.profile = make<VolumeProfile>();
        volume.profile->effects.push_back(colors);
        return volume;
    };
    addVolume(0, 1, -100);
    // A weight of 0.01 moves the saturation only from -100 to -99, so the picture is still grey.
    // If the higher priority replaced the value outright, the colours would be back.
    Volume& next = addVolume(1, 0.01f, 0);
    render();
    EXPECT_NEAR(colorAt({0, 0, 0}).r, colorAt({0, 0, 0}).b, 0.05f);
    next.weight = 1;
    render();
    EXPECT_GT(colorAt({0, 0, 0}).r, colorAt({0, 0, 0}).b + 0.3f);
    next.object().setLayer(5);
    // The upper volume is still at full weight but on a layer this camera ignores, so the grey of
    // the lower one returns.
    camera.data.volumeMask = ~(1u << 5);
    render();
    EXPECT_NEAR(colorAt({0, 0, 0}).r, colorAt({0, 0, 0}).b, 0.05f);
}

TEST_F(Studio, AntiAliasingSmoothsEdges) {
    MeshRenderer& leaning = put(Mesh::quad(), unlit({1, 1, 1, 1}), {0, 0, 0});
    // A slight tilt makes the edges cross rows and columns of pixels. Edges parallel to them could
    // look smooth by chance.
    leaning.object().setEulerAngles({0, 0, 7});
    auto countBlendedPixels = [&] {
        render();
        int count = 0;
        // Counts what is neither background nor white, that is, pixels which an edge covers in
        // part.
        for (const Color& c : picture->pixels()) count += c.r > 0.1f && c.r < 0.85f;
        return count;
    };
    int smooth = countBlendedPixels();
    camera.msaa = false;
    int stairs = countBlendedPixels();
    EXPECT_GT(smooth, 60);
    EXPECT_LT(stairs, 5);
    // Multisampling stays off, so the smooth pixels of the last count come from this setting
    // alone.
    camera.data.antiAliasing = AntiAliasing::Fast;
    EXPECT_GT(countBlendedPixels(), 30);
}

// Otherwise the steel rims of distant furniture are rows of white dots.
TEST_F(Studio, EdgesNarrowerThanAPixelDontSparkle) {
    sun({0, 0, 0});
    auto& around = world.create("Surroundings").add<Surroundings>();
    // Leaves the sun as the one thing that the metal can reflect.
    around.sky = around.horizon = around.ground = {0, 0, 0, 1}, around.reflectionIntensity = 0;
    auto mesh = Mesh::quad();
    MeshRenderer& strip = put(mesh, Material::plain({0.8f, 0.8f, 0.8f, 1}, 1, 0.75f), {0, 0, 0});
    strip.object().setEulerAngles({0, 0, 3});
    // The brightest pixel of a steel strip that is `high` pixels high. Its normals lean up by these angles at its
    // edges.
    auto brightest = [&](float high, float below, float above) {
        auto& normals = mesh->normals.write();
        for (size_t i = 0; i < normals.size(); ++i) {
            float lean = (mesh->vertices[i].y < 0 ? below : above) * toRadians;
            // Zero degrees faces the camera. With 20 and 60 degrees on a strip half a pixel high,
            // the lean changes by about 80 degrees per pixel, so a sample a quarter of a pixel
            // below the lower edge would be continued to 0 and catch the sun.
            normals[i] = {0, std::sin(lean), -std::cos(lean)};
        }
        // The picture is 6 * tan 30 high at the strip's distance of 3, with a view of 60 degrees.
        // Divided by its height in pixels, that is the size of one pixel, so `high` is converted
        // to metres.
        strip.object().setLocalScale({2, high * 6 * std::tan(30 * toRadians) / float(height), 1});
        render();
        float most = 0;
        for (const Color& color : picture->pixels()) most = std::max(most, toLinear(color).g);
        return most;
    };
    // The sun shines along the camera's view, so flat normals send it straight back. This is the
    // reference for the thin strip.
    float wide = brightest(8, 0, 0);
    EXPECT_GT(wide, 0.8f);
    EXPECT_LT(brightest(0.25f, 0, 0), 0.6f * wide);
    // These normals don't reflect the sun to the camera. Continued beyond the lower edge, they would.
    EXPECT_LT(brightest(0.5f, 20, 60), 0.02f);
}

// A room with 100 objects, a skinned patient, and 20 lights of which only a few reach each object.
namespace {
// Sets up a scene with a realistic load: shapes and materials repeat, so that draws can be
// combined, and the patient needs skinning.
struct Clinic : Studio {
    SkinnedMeshRenderer* patient = nullptr;
    Clinic() {
        sun({60, 30, 0});
        eye.setPosition({0, 1.6f, -4});
        std::vector<Keep<Mesh>> shapes{Mesh::box(Vector3(0.3f)), Mesh::sphere(0.2f), Mesh::capsule(0.1f, 0.5f),
                                       Mesh::cylinder(0.1f, 0.4f)};
        std::vector<Keep<Material>> materials;
        for (int i = 0; i < 30; ++i) materials.push_back(Material::plain({float(i) / 30, 0.5f, 0.5f, 1}));
        for (int i = 0; i < 100; ++i)
            put(shapes[size_t(i % 4)], materials[size_t(i % 30)],
                {float(i % 10) * 0.5f - 2.3f, 0.4f, float(i / 10) * 0.5f});
        for (int i = 0; i < 20; ++i) {
            auto& lamp = world.create("Lamp").add<Light>();
            lamp.object().setPosition({float(i % 5) * 2 - 4, 2, float(i / 5) * 2});
            // The lamps hang 1.6 above the objects, so a range of 1.8 leaves a circle of about 0.8
            // around each: the root of 3.24 - 2.56.
            lamp.range = 1.8f;
        }
        auto mesh = Mesh::sphere(0.5f, 140);
        mesh->bindPoses = {Matrix(1)};
        // Every vertex follows bone 0 with the full weight, and the bind pose is the identity, so
        // the patient moves exactly as the bone does.
        mesh->setFourBones(std::vector<FourBones>(mesh->vertices.size(), {{0}, {1}}));
        patient = &world.create("Patient").add<SkinnedMeshRenderer>();
        patient->sharedMesh = mesh;
        patient->bones = {world.create("Bone")};
        patient->bones[0]->setPosition({0, 1.5f, 0});
        patient->setSharedMaterial(Material::plain({0.9f, 0.7f, 0.6f, 1}));
    }
};
}

TEST_F(Clinic, FramesNeedFewDrawCallsAndNoAllocations) {
    // Buffers and caches are filled in the first frames, which may allocate. Counting starts after
    // them.
    world.frames(3);
    size_t before = allocations();
    for (int i = 0; i < 3; ++i) {
        // The bone moves before each frame, so skinning can't be skipped as unchanged.
        patient->bones[0]->setPosition({0, 1.5f + float(i) * 0.01f, 0});
        display.draw();
    }
    EXPECT_EQ(allocations() - before, 0u);
    // More than 100 objects with fewer than 150 calls, shadows included, is not possible if each
    // object is drawn by itself in every pass.
    EXPECT_LT(display.counts().calls, 150);
    EXPECT_GT(display.counts().objects, 100);
}

TEST(Display, RendersEachEyeFromItsOwnPosition) {
    content().addFolder(SOURCE_FOLDER "/content");
    TestWorld world;
    Display display(world, {.width = 200, .height = 100, .twoEyes = true});
    auto& camera = world.create("Head").add<Camera>();
    camera.clearFlags = ClearFlags::Color;
    auto& ball = world.create("Ball").add<MeshRenderer>();
    ball.object().setPosition({0, 0, 0.5f});
    ball.setSharedMesh(Mesh::box(Vector3(0.05f)));
    ball.setSharedMaterial(Material::of("Unlit"));
    world.frames(1);
    auto picture = display.picture();
    // The eyes are side by side, 200 pixels each. The columns read below would not belong to the
    // right eye if the width differed.
    ASSERT_EQ(picture->width(), 400);
    // Gives the mean column of the bright pixels in the middle row, counted from the left border
    // of that eye's half. If the box isn't seen, 0 / 0 is not a number and both comparisons below
    // fail.
    auto middle = [&](int from) {
        float sum = 0, count = 0;
        for (int x = from; x < from + 200; ++x)
            if (picture->pixel(x, 50).r > 0.7f) sum += float(x - from), ++count;
        return sum / count;
    };
    EXPECT_GT(middle(0), middle(200) + 8); // a near object appears further right to the left eye
    // The box is straight ahead, so it is shifted equally in both eyes. With 110 in the left one,
    // the right one should have 90.
    EXPECT_NEAR(middle(0) + middle(200), 200, 4);
}

TEST_F(Studio, UnsupportedSampleCountsAreCorrected) {
    put(Mesh::quad(), unlit({1, 0, 0, 1}), {0, 0, 0});
    // Too many samples, a count that is no power of two, and a negative one must all still give a
    // picture.
    for (int samples : {64, 3, -1}) {
        Quality::current().pipeline().msaaSamples = samples;
        render();
        EXPECT_TRUE(isRed(colorAt({0, 0, 0}))) << samples;
    }
}

TEST_F(Studio, IrritatedEyesHaveARedWhiteAndKeepTheColourOfTheIris) {
    auto& lamp = world.create("Lamp").add<Light>();
    lamp.object().setPosition({0, 0, -1.5f});
    lamp.type = LightType::Point, lamp.range = 10, lamp.intensity = 2;
    auto eye = [](const Color& color) {
        auto material = Material::of("Lit");
        material->setTexture("_BaseMap", Texture::plain(color));
        // Plain multiplication would turn the iris red as well: 0.15 * 0.78 = 0.12 of red against
        // 0.6 * 0.09 = 0.05 of blue. With _Eye set, the tint has to affect the white and spare the
        // coloured part.
        material->setColor("_BaseColor", {0.78f, 0.09f, 0.09f, 1});
        material->setFloat("_Eye", 1);
        return material;
    };
    put(Mesh::quad(), eye({0.95f, 0.95f, 0.95f, 1}), {-0.6f, 0, 0});
    put(Mesh::quad(), eye({0.15f, 0.45f, 0.6f, 1}), {0.6f, 0, 0});
    render();
    Color white = colorAt({-0.6f, 0, 0}), iris = colorAt({0.6f, 0, 0});
    EXPECT_GT(white.r, 2 * white.g);
    EXPECT_GT(iris.b, 1.5f * iris.r);
    EXPECT_GT(iris.b, 0.3f);
}

TEST_F(Studio, LampsAndObjectsKeepToTheirLayersAndOrder) {
    auto& lamp = world.create("Lamp").add<Light>();
    lamp.object().setPosition({0, 0, -1.5f});
    lamp.type = LightType::Point, lamp.range = 10, lamp.intensity = 2;
    auto material = Material::of("Lit");
    auto &left = put(Mesh::quad(), material, {-0.6f, 0, 0}), &other = put(Mesh::quad(), material, {0.6f, 0, 0});
    auto look = [&](const MeshRenderer& at) { return brightness(colorAt(at.object().position())); };
    render();
    float lit = look(left);
    // The lamp is midway between the quads, so they start equally bright, and later differences
    // come from the layers.
    EXPECT_NEAR(look(other), lit, 0.02f);
    other.object().setLayer(5);
    lamp.cullingMask = ~(1u << 5);
    render();
    EXPECT_NEAR(look(left), lit, 0.02f);
    EXPECT_LT(look(other), lit - 0.2f);
    // The lamp reaches all object layers again, so that the next difference is due to the
    // rendering layers alone: 1 & 2 is 0.
    lamp.cullingMask = ~0u;
    lamp.renderingLayers = 1, other.renderingLayers = 2;
    render();
    EXPECT_NEAR(look(left), lit, 0.02f);
    EXPECT_LT(look(other), lit - 0.2f);
    left.shadows = ShadowMode::ShadowsOnly;
    render();
    EXPECT_EQ(look(left), 0) << "only its shadow is visible";

    // Both are slightly transparent, so the order of drawing decides which one is seen.
    auto &near = put(Mesh::quad(), unlit({1, 0, 0, 0.99f}), {0, 0, -0.5f}),
         &far = put(Mesh::quad(), unlit({0, 1, 0, 0.99f}), {0, 0, -0.3f});
    render();
    EXPECT_TRUE(isRed(colorAt({0, 0, -0.5f})));
    far.sortingOrder = 1; // is drawn later in spite of its distance
    render();
    EXPECT_TRUE(isGreen(colorAt({0, 0, -0.5f})));
    // With 2 against 1, the near quad is drawn last again, so the greater number wins whichever
    // quad has it.
    near.sortingOrder = 2;
    render();
    EXPECT_TRUE(isRed(colorAt({0, 0, -0.5f})));
}
