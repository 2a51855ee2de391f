#include "game/patient/body_overlays.h"
#include "game/props/pen_and_paper.h"
#include "tests/support/player.h"

using namespace engine;

TEST(Painting, APenWritesWhereOneSignsAndIsHeardThere) {
    PlayWorld world;
    SceneObject& paper = world.create("Paper");
    paper.add<MeshRenderer>().setSharedMesh(Mesh::quad());
    paper.add<BoxCollider>().setSize({1, 1, 0.002f});
    auto& sheet = paper.add<Paintable>();
    paper.setTag("SignArea");
    SceneObject& tip = world.create("Tip");
    tip.setPosition({-0.25f, 0.25f, -0.006f});
    auto& painter = tip.add<TipPainter>();
    painter.color = {0, 0, 0, 1};
    auto& pen = tip.add<PenHelper>();
    pen.TipPainter = painter;
    int whole = sheet.count(0);
    EXPECT_EQ(whole, 512 * 512);
    world.frames(2);
    EXPECT_TRUE(pen.AlreadySigned());
    tip.setPosition({0.25f, 0.25f, -0.006f});
    world.frames(1);
    for (float x : {-0.25f, 0.0f, 0.25f}) EXPECT_LT(sheet.picture()->sample({0.5f + x, 0.75f}).r, 0.2f) << x; // a line, not two dots
    EXPECT_GT(sheet.picture()->sample({0.5f, 0.25f}).r, 0.9f);
    int left = sheet.count(0);
    EXPECT_LT(left, whole - 500);
    tip.setPosition({0, 0, -1});
    world.frames(2);
    EXPECT_EQ(sheet.count(0), left);
}

TEST(Painting, APatchLiesOnTheSkinAsThatBends) {
    PlayWorld world;
    SceneObject &body = world.create("Body"), &bone = world.create("Bone", &body), &patch = world.create("Patch", &body);
    auto& skin = body.add<SkinnedMeshRenderer>();
    auto mesh = Mesh::sphere(0.5f);
    mesh->setFourBones(std::vector<FourBones>(mesh->vertices.size(), FourBones{{0, 0, 0, 0}, {1, 0, 0, 0}}));
    mesh->bindPoses = {Matrix(1)};
    skin.sharedMesh = mesh, skin.bones = {bone};
    auto cut = mesh->copy(); // a part of the skin, and a corner that belongs to nothing
    auto some = mesh->triangles(0);
    cut->setTriangles({some.begin() + 300, some.begin() + 360});
    cut->vertices.write().back() = {5, 5, 5};
    patch.add<MeshRenderer>().setSharedMesh(cut);
    auto& align = patch.add<MeshVertexAlign>();
    auto& baker = body.add<MeshVertexBaker>();
    baker.body = body, baker.aligns = {align}, align.baker = baker;
    align.SetDictionary(Vector3(0), 1e-4f);
    EXPECT_EQ(align.vertexIndexMap.back(), -1);
    world.frames(1);
    EXPECT_FALSE(patch.isActive());
    EXPECT_EQ(baker.CreateIllness(), 0);
    bone.setLocalPose({0, 1, 0}, euler(0, 90, 0));
    world.frames(1);
    ASSERT_TRUE(patch.isActive());
    const Mesh& shown = *align.mesh;
    for (uint32_t vertex : shown.triangles()) EXPECT_NEAR(distance(shown.vertices[vertex], {0, 1, 0}), 0.501f, 1e-4f);
    EXPECT_LT(length(shown.bounds.extents), 1);
    baker.Cure();
    world.frames(2);
    EXPECT_FALSE(patch.isActive());
    EXPECT_LT(distance(MeshVertexAlign::rotated({0, 1, 0}, {90, 0, 0}), {0, 0, 1}), 1e-5f);
}
