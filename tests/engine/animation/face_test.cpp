/*
 * Samples a clip straight onto a figure and checks which blend shape weights of its child's mesh
 * change.
 */
#include "engine/animation/clip.h"
#include "engine/graphics/renderer.h"
#include "tests/support/test_world.h"

using namespace engine;

TEST(Clip, AnimatesBlendShapes) {
    TestWorld world;
    SceneObject& body = world.create("Body");
    auto& face = world.create("Face", &body).add<SkinnedMeshRenderer>();
    face.sharedMesh = make<Mesh>();
    face.sharedMesh->blendShapes = {{"smile", {}}, {"blink", {}}};
    Clip clip;
    clip.length = 1;
    // The mesh has no wink, so that channel must change nothing.
    clip.channels = {
        {.path = "Face", .kind = Channel::Kind::BlendShape, .field = "blink", .times = {0, 1}, .values = {0, 1}},
        {.path = "Face", .kind = Channel::Kind::BlendShape, .field = "wink", .times = {0}, .values = {1}}};
    clip.sample(body, 0.25f);
    // Key values go up to 1 but weights up to 100: 0.25 becomes 25.
    EXPECT_NEAR(face.blendShapeWeight(1), 25, 1e-3);
    EXPECT_EQ(face.blendShapeWeight(0), 0);
}
