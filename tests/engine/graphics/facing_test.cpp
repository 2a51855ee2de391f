#include "tests/support/studio.h"

using namespace engine;

// Which way things face, for the light and for who looks.

TEST_F(Studio, BumpsAreLitFromWhereTheyFace) {
    struct {
        Color normal;
        Vector3 sun;
    } leans[] = {{{1, 0.5f, 0.75f, 1}, {0, -60, 0}},
                 {{0, 0.5f, 0.75f, 1}, {0, 60, 0}}, // to the right, to the left
                 {{0.5f, 1, 0.75f, 1}, {60, 0, 0}},
                 {{0.5f, 0, 0.75f, 1}, {-60, 0, 0}}}; // up, down
    Light& light = sun({0, 0, 0});
    auto grey = Material::plain({0.6f, 0.6f, 0.6f, 1})->copy();
    grey->setFloat("_Cull", 0);
    MeshRenderer& wall = put(Mesh::quad(), grey, {0, 0, 0});
    auto target = make<Texture>(64, 64);
    for (auto& lean : leans) {
        auto bump = Texture::plain(lean.normal);
        bump->setLinear(true);
        grey->setTexture("_BumpMap", bump);
        enum { AsItIs, Mirrored, FromBehind };
        for (int how : {AsItIs, Mirrored, FromBehind}) {
            wall.object().setLocalScale({how == Mirrored ? -1.0f : 1.0f, 1, 1});
            wall.object().setEulerAngles({0, how == FromBehind ? 180.0f : 0.0f, 0});
            // Mirrored, its picture and its bumps lie the other way round; from behind, hills are hollows as well.
            bool turns = (how == Mirrored && lean.sun.y != 0) || (how == FromBehind && lean.sun.x != 0);
            light.object().setEulerAngles(lean.sun);
            look();
            float lit = bright(seen({0, 0, 0}));
            light.object().setEulerAngles(-lean.sun);
            look();
            float unlit = bright(seen({0, 0, 0}));
            EXPECT_GT(turns ? unlit - lit : lit - unlit, 0.05f) << lean.normal.r << " " << lean.normal.g << " " << how;
        }
    }
}

TEST_F(Studio, MirroredBonesTurnNothingInsideOut) {
    sun({0, 0, 0}); // along the view
    auto mesh = Mesh::box(Vector3(0.8f));
    mesh->setFourBones(std::vector<FourBones>(size_t(mesh->vertexCount()), {{0, 0, 0, 0}, {1, 0, 0, 0}}));
    mesh->bindPoses = {Matrix(1)};
    SceneObject &body = world.create("Body"), &bone = world.create("Bone", &body);
    auto& skin = body.add<SkinnedMeshRenderer>();
    skin.bones = {bone};
    skin.sharedMesh = mesh;
    skin.setSharedMaterial(Material::plain({0.6f, 0.6f, 0.6f, 1}));
    bone.setEulerAngles({0, 30, 0});
    look();
    float usual = bright(seen({0, 0, -0.4f}));
    bone.setLocalScale({-1, 1, 1});
    look();
    EXPECT_NEAR(bright(seen({0, 0, -0.4f})), usual, 0.03f);
    EXPECT_GT(usual, 0.2f);
}
