/*
 * Compares the brightness of single points between renders of a scene in which the light, a scale,
 * the eye or the visible object has changed. Most expectations rest on such differences, not on
 * exact colours. Objects are placed once and then altered between calls of render(), so each
 * brightness must be read before the next render.
 */
#include "tests/support/studio.h"

using namespace engine;

// Lighting of bump maps and of mirrored objects.

TEST_F(Studio, BumpsAreLitFromTheSideThatTheyFace) {
    // A component c of a normal is stored as (c + 1) / 2. Red 1 and green 0.5 thus mean x = 1 and
    // y = 0, a slope to the right.
    struct {
        Color normal;
        Vector3 sun;
    } slopes[] = {{{1, 0.5f, 0.75f, 1}, {0, -60, 0}},
                  {{0, 0.5f, 0.75f, 1}, {0, 60, 0}}, // these two face right and left
                  {{0.5f, 1, 0.75f, 1}, {60, 0, 0}},
                  {{0.5f, 0, 0.75f, 1}, {-60, 0, 0}}}; // these two face up and down
    Light& light = sun({0, 0, 0});
    auto grey = Material::plain({0.6f, 0.6f, 0.6f, 1})->copy();
    // Without culling, the quad is still drawn when it turns its back to the camera.
    grey->setFloat("_Cull", 0);
    MeshRenderer& wall = put(Mesh::quad(), grey, {0, 0, 0});
    auto target = make<Texture>(64, 64);
    for (auto& slope : slopes) {
        auto bump = Texture::plain(slope.normal);
        // The texels are directions, not colours. Decoded as sRGB, 0.5 would become about 0.21 and
        // tilt an axis that should be level.
        bump->setLinear(true);
        grey->setTexture("_BumpMap", bump);
        enum { Unchanged, Mirrored, FromBehind };
        for (int how : {Unchanged, Mirrored, FromBehind}) {
            wall.object().setLocalScale({how == Mirrored ? -1.0f : 1.0f, 1, 1});
            wall.object().setEulerAngles({0, how == FromBehind ? 180.0f : 0.0f, 0});
            // Mirroring reverses the bumps horizontally. From behind, bumps are hollows, reversed vertically.
            bool isReversed = (how == Mirrored && slope.sun.y != 0) || (how == FromBehind && slope.sun.x != 0);
            light.object().setEulerAngles(slope.sun);
            render();
            float lit = brightness(colorAt({0, 0, 0}));
            light.object().setEulerAngles(-slope.sun);
            render();
            float unlit = brightness(colorAt({0, 0, 0}));
            EXPECT_GT(isReversed ? unlit - lit : lit - unlit, 0.05f)
                << slope.normal.r << " " << slope.normal.g << " " << how;
        }
    }
}

TEST_F(Studio, MirroredBonesKeepFacesOutwards) {
    sun({0, 0, 0}); // shines in the viewing direction
    auto mesh = Mesh::box(Vector3(0.8f));
    mesh->setFourBones(std::vector<FourBones>(size_t(mesh->vertexCount()), {{0, 0, 0, 0}, {1, 0, 0, 0}}));
    mesh->bindPoses = {Matrix(1)};
    SceneObject &body = world.create("Body"), &bone = world.create("Bone", &body);
    auto& skin = body.add<SkinnedMeshRenderer>();
    skin.bones = {bone};
    skin.sharedMesh = mesh;
    skin.setSharedMaterial(Material::plain({0.6f, 0.6f, 0.6f, 1}));
    bone.setEulerAngles({0, 30, 0});
    render();
    float usual = brightness(colorAt({0, 0, -0.4f}));
    // A box mirrored about its middle keeps its shape, but the winding of its triangles is
    // reversed. Unless that is compensated, culling removes the wrong faces.
    bone.setLocalScale({-1, 1, 1});
    render();
    EXPECT_NEAR(brightness(colorAt({0, 0, -0.4f})), usual, 0.03f);
    EXPECT_GT(usual, 0.2f);
}

TEST_F(Studio, ReflectionsAreLitLikeTheirOriginals) {
    sun({40, 30, 0});
    auto& lamp = world.create("Lamp").add<Light>();
    lamp.object().setPosition({0, 0, 1.2f});
    // The lamp is 1.34 away from the centre of the original, but 1.9 from that of the copy, which
    // is out of range. The copy can match only if it is lit as if it stood in the original's
    // place.
    lamp.range = 1.5f;
    constexpr float glass = 1.5f; // the mirror is the plane z = 1.5
    auto grey = Material::plain({0.6f, 0.6f, 0.6f, 1}, 0, 0.5f);
    MeshRenderer& original = put(Mesh::sphere(0.4f), grey, {0.6f, 0, 0});
    put(Mesh::box({0.1f, 0.1f, 0.1f}), grey, {0.3f, 0.5f, -0.4f}); // casts a shadow on the ball
    MeshRenderer& copy = put(Mesh::sphere(0.4f), grey, {0.6f, 0, 2 * glass});
    original.shadows = ShadowMode::ShadowsOnly;
    const Vector2 points[] = {{0.35f, 0}, {0.6f, 0}, {0.85f, 0}, {0.6f, 0.25f}, {0.6f, -0.25f}};
    Shader::globals().setVector("_MirrorPlane", {0, 0, -1, glass});
    render();
    std::vector<float> reflected;
    for (Vector2 at : points) reflected.push_back(brightness(colorAt({at.x, at.y, 2 * glass - 0.35f})));
    eye.setPosition({0, 0, 2 * glass + 3}), eye.setEulerAngles({0, 180, 0}); // the mirrored position of the eye
    // Seen from z = 6, the copy at z = 3 would hide the original.
    copy.setEnabled(false), original.shadows = ShadowMode::On;
    render();
    for (size_t i = 0; i < reflected.size(); ++i)
        EXPECT_NEAR(reflected[i], brightness(colorAt({points[i].x, points[i].y, 0.35f})), 0.02f) << i;
}
