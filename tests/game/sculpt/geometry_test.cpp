/*
 * Checks the geometry behind sculpting: bounds, smoothing, subdivision, normals, primitives,
 * combining, stamping, merging and sampling. The tests build small meshes, run a function on them
 * and compare the result with numbers that can be worked out by hand. Primitives repeat vertices
 * along seams and hard edges, so positionIds gives copies at one place a common id, by which the
 * helpers dent them alike and later check that they still coincide. Tests that need scene objects,
 * frames, physics or logged messages create a TestWorld first; the others work on plain meshes and
 * data.
 */
#include "engine/graphics/renderer.h"
#include "engine/script/vm.h"
#include "game/sculpt/plastrel_model.h"
#include "game/sculpt/procedural_primitives.h"
#include "game/sculpt/shape_bounds.h"
#include "tests/support/test_world.h"

using namespace engine;

namespace {
// A ball with a texture seam and random dents.
Keep<Mesh> noisyBall(int segments = 24) {
    auto ball = PlastrelGeometry_Sphere::GetPrimitive(segments, segments, 1, 360, 180, "ball");
    Vertices& v = ball->vertices.write();
    // The ids are taken before the loop moves anything. Copies of a point share an id, and
    // try_emplace keeps the first dent drawn for it, so the seam stays closed although each vertex
    // draws a number.
    auto places = positionIds(v);
    std::map<int, float> dents;
    for (size_t i = 0; i < v.size(); ++i)
        v[i] *= 1 + dents.try_emplace(places[i], chance().range(-0.05f, 0.05f)).first->second;
    return ball;
}
float roughness(const Vertices& v) {
    float sum = 0;
    for (const Vector3& p : v) sum += std::abs(length(p) - 0.97f);
    return sum / float(v.size());
}
// True when vertices of the same original position still coincide.
bool isClosed(const Vertices& v, const std::vector<int>& places) {
    // The first vertex of each id becomes the reference, and later copies may differ from it by
    // 1e-5 at most.
    std::map<int, Vector3> at;
    for (size_t i = 0; i < v.size(); ++i)
        if (auto [found, isNew] = at.try_emplace(places[i], v[i]); !isNew && distance(found->second, v[i]) > 1e-5f)
            return false;
    return true;
}
}

TEST(Sculpting, BoundsDetectPointsInside) {
    // The box takes full sizes, so {2, 4, 6} ends at 1, 2 and 3 from the centre. Its corner and
    // the ball's surface point {3, 0, 0} count as inside, and a point inside the box or ball is
    // its own closest point.
    BoxBound box(Vector3(0), {2, 4, 6});
    SphereBound ball({1, 0, 0}, 2);
    // Both capsule rows expect a closest point 0.5 from the centre. The answer changes between
    // 0.99 and 1.01 from that point.
    CapsuleBound capsule(Vector3(0), 0.5f, 2);
    struct {
        const ShapeBoundBase& bound;
        Vector3 point;
        bool isInside;
        Vector3 closest;
    } cases[] = {{box, {1, 2, 3}, true, {1, 2, 3}},
                 {box, {2, 0, 0}, false, {1, 0, 0}},
                 {ball, {3, 0, 0}, true, {3, 0, 0}},
                 {ball, {1, 0, 0}, true, {1, 0, 0}},
                 {ball, {1, 5, 0}, false, {1, 2, 0}},
                 {capsule, {1.49f, 0, 0}, true, {0.5f, 0, 0}},
                 {capsule, {0, 1.51f, 0}, false, {0, 0.5f, 0}}};
    for (auto& c : cases) {
        EXPECT_EQ(c.bound.IsInside(c.point), c.isInside);
        EXPECT_LT(distance(c.bound.GetClosesPoint(c.point), c.closest), 1e-5f);
    }
    EXPECT_EQ(box.GetClosestPointOnPlane(Vector3(0), BoxBound::BoxBoundPlane::Top), Vector3(0, 2, 0));
}

TEST(Sculpting, SmoothingReducesRoughnessAndKeepsSeamsClosed) {
    auto ball = noisyBall();
    Vertices rough = ball->vertices;
    Indices triangles = trianglesOf(*ball);
    auto places = positionIds(rough);
    // The last argument is the only difference between the two runs. Smoothing moves vertices but
    // keeps their order, so the triangles and ids of the rough ball serve for all five rounds.
    Vertices hc = rough, plain = rough;
    for (int i = 0; i < 5; ++i)
        hc = HCFilterSmoothing::HCFilter(hc, triangles, 1), plain = HCFilterSmoothing::HCFilter(plain, triangles, 0);
    auto size = [](const Vertices& v) {
        float sum = 0;
        for (const Vector3& p : v) sum += length(p);
        return sum / float(v.size());
    };
    EXPECT_TRUE(isClosed(hc, places));
    EXPECT_GT(size(hc), size(plain)); // the HC filter shrinks the ball less
    Vertices laplace = LaplacianFilterSmoothing::LaplacianFilter(rough, triangles, 1);
    EXPECT_LT(roughness(laplace), roughness(rough));
    EXPECT_EQ(LaplacianFilterSmoothing::LaplacianFilter(rough, triangles, 0), rough);

    // The transform is the identity, so world and model coordinates agree and the brush sits at
    // the top of the ball. Vertices beyond its radius must come back exactly equal, not just
    // close.
    SculptingAttributes brush{
        .worldPoint = {0, 1, 0}, .radius = 0.5f, .transformModelData = {Vector3(0), noRotation, Vector3(1)}};
    Vertices touched = LaplacianFilterSmoothing::LaplacianFilter(rough, triangles, 1, brush);
    for (size_t i = 0; i < rough.size(); ++i)
        ASSERT_TRUE(distance(rough[i], {0, 1, 0}) <= 0.5f || touched[i] == rough[i]);
    // Without triangles a vertex has no neighbours to average, and both filters must return it
    // unchanged.
    Vertices lonely{{5, 5, 5}}; // no triangle uses it
    EXPECT_EQ(HCFilterSmoothing::HCFilter(lonely, {}, 1), lonely);
    EXPECT_EQ(LaplacianFilterSmoothing::LaplacianFilter(lonely, {}, 1), lonely);
}

TEST(Sculpting, SubdividingKeepsBonesBlendShapesAndSubmeshes) {
    auto mesh = make<Mesh>();
    // Four corners and five edges give 4 + 5 = 9 vertices when the common edge is split once. Each
    // triangle becomes four, hence 12 indices per submesh.
    mesh->vertices = {{0, 0, 0}, {0, 2, 0}, {2, 0, 0}, {2, 2, 0}};
    mesh->uv[0] = {{0, 0}, {0, 1}, {1, 0}, {1, 1}};
    mesh->setSubmeshCount(2);
    mesh->setTriangles({0, 1, 2}, 0);
    mesh->setTriangles({2, 1, 3}, 1);
    mesh->bonesPerVertex = {1, 2, 1, 1};
    // The weights lie one after another, as many per vertex as bonesPerVertex says: 1 + 2 + 1 + 1
    // = 5. Vertex 4 is the midpoint of 0 and 1, so its weights start at index 5: bone 1 gets (1 +
    // 0.5) / 2 = 0.75 and bone 2 gets (0 + 0.5) / 2 = 0.25.
    mesh->boneWeights = {{1, 1}, {1, 0.5f}, {2, 0.5f}, {3, 1}, {3, 1}};
    mesh->addBlendShapeFrame("smile", 100, {{0, 0, 1}, {0, 0, 0}, {0, 0, 0}, {0, 0, 0}});
    VertexSubdivision::Subdivide(*mesh, true);
    EXPECT_EQ(mesh->vertexCount(), 9); // both triangles share the midpoint of their common edge
    EXPECT_EQ(mesh->triangles(0).size(), 12u);
    EXPECT_EQ(mesh->triangles(1).size(), 12u);
    EXPECT_EQ(mesh->vertices[4], Vector3(0, 1, 0));
    EXPECT_EQ(mesh->bonesPerVertex[4], 2);
    EXPECT_EQ(mesh->boneWeights[5], (BoneWeight{1, 0.75f}));
    EXPECT_EQ(mesh->boneWeights[6], (BoneWeight{2, 0.25f}));
    EXPECT_EQ(mesh->blendShapes[0].frames[0].positions[4], Vector3(0, 0, 0.5f));
    EXPECT_EQ(mesh->validationError(), "");
    auto large = PlastrelGeometry_Cube::GetPrimitive(70, 1, 1, 1, "large"); // 29,400 vertices
    // Splitting would turn the 70 x 70 points of a side into 139 x 139, or 115,926 in all, more
    // than 16-bit indices can address. The mesh must keep its vertices instead.
    VertexSubdivision::Subdivide(*large, false);
    EXPECT_EQ(large->vertexCount(), 29400);
}

TEST(Sculpting, NormalsAreSmoothedUpToTheGivenAngle) {
    auto cube = PlastrelGeometry_Cube::GetPrimitive(2, 1, 1, 1, "cube");
    // Neighbouring sides of a cube meet at exactly 90 degrees, so the limit is inclusive: 89 keeps
    // them apart and 90 joins them.
    Vertices hard = AlternativeNormals::RecalculateNormals({cube->vertices, trianglesOf(*cube)}, 89);
    Vertices soft = AlternativeNormals::RecalculateNormals({cube->vertices, trianglesOf(*cube)}, 90);
    for (size_t i = 0; i < hard.size(); ++i) {
        EXPECT_NEAR(std::max({std::abs(hard[i].x), std::abs(hard[i].y), std::abs(hard[i].z)}), 1, 1e-5f);
        // The bound is below 0.577, the value for three equal shares, because a side may
        // contribute two triangles at a corner. Even (2, 2, 1) / 3 has a smallest part of 0.33.
        EXPECT_GT(std::min({std::abs(soft[i].x), std::abs(soft[i].y), std::abs(soft[i].z)}), 0.3f);
    }
}

TEST(Sculpting, PrimitivesFaceOutwards) {
    // Grids repeat their first row and column at the end: a sphere with 3 segments has 4 x 4 = 16
    // vertices and 3 x 3 x 2 = 18 triangles. A cone has 4 x (n + 1) vertices and 4 x n triangles,
    // so the last case shows that 2 segments are raised to 3.
    struct {
        Keep<Mesh> mesh;
        int vertices;
        size_t triangles;
        float tube; // radius of a torus, 0 for shapes around the origin
    } cases[] = {{PlastrelGeometry_Cube::GetPrimitive(2, 1, 2, 3, ""), 24, 12, 0},
                 {PlastrelGeometry_Sphere::GetPrimitive(3, 3, 1, 360, 180, ""), 16, 18, 0},
                 {PlastrelGeometry_Sphere::GetPrimitive(32, 32, 1, 360, 180, ""), 1089, 2048, 0},
                 {PlastrelGeometry_Torus::GetPrimitive(24, 24, 1, 0.3f, ""), 625, 1200, 1},
                 {PlastrelGeometry_Cone::GetPrimitive(18, 1, 0.1f, 0.7f, ""), 76, 72, 0},
                 {PlastrelGeometry_Cone::GetPrimitive(2, 1, 0.1f, 0.7f, ""), 16, 12, 0}};
    for (auto& c : cases) {
        EXPECT_EQ(c.mesh->vertexCount(), c.vertices);
        auto t = c.mesh->triangles(0);
        EXPECT_EQ(t.size() / 3, c.triangles);
        for (size_t i = 0; i < t.size(); i += 3) {
            Vector3 a = c.mesh->vertices[t[i]], b = c.mesh->vertices[t[i + 1]], d = c.mesh->vertices[t[i + 2]];
            Vector3 normal = cross(b - a, d - a), middle = (a + b + d) / 3.0f;
            // Triangles at the poles of a sphere collapse to a line and have no direction to
            // check.
            if (length(normal) < 1e-6f) continue;
            // The middle of a torus lies outside its surface, so outwards is measured from the
            // nearest point of the circle inside the tube.
            Vector3 inside = c.tube > 0 ? normalized(Vector3(middle.x, 0, middle.z)) * c.tube : Vector3(0);
            EXPECT_GT(dot(normal, middle - inside), 0) << c.mesh->name << " " << i;
        }
    }
    EXPECT_EQ(PlastrelGeometry_Plane::GetPrimitive(1, 1, 1, "")->vertexCount(), 4);
    // The side is limited to 200 points, and 200 x 200 = 40,000; above, 1 is raised to 2.
    EXPECT_EQ(PlastrelGeometry_Plane::GetPrimitive(500, 1, 1, "")->vertexCount(), 40000);
}

// The static function creates a plane, and the method of the same name turns this into a cone.
TEST(Sculpting, ScriptsCreateAPrimitiveAndChangeItsType) {
    TestWorld world;
    Vm vm;
    vm.run("plane = Plastrel_ProceduralPrimitives.ProceduralPrimitives_Generate()");
    SceneObject& made = *TypeOf<SceneObject*>::from(vm.global("plane"));
    EXPECT_EQ(made.get<MeshFilter>()->sharedMesh->name, "Plane");
    vm.run(
        R"(plane:GetComponent("Plastrel_ProceduralPrimitives"):ProceduralPrimitives_Generate(Plastrel_ProceduralPrimitives.PrimitiveType.Cone))");
    EXPECT_EQ(made.get<MeshFilter>()->sharedMesh->name, "Cone");
    // pcall catches the error, so the script goes on and its message can be read from the global.
    vm.run(
        "_, why = pcall(Plastrel_ProceduralPrimitives.ProceduralPrimitives_Generate, Plastrel_ProceduralPrimitives.PrimitiveType.Cone)");
    EXPECT_NE(vm.global("why").text().find("wants a Plastrel_ProceduralPrimitives before the colon"), std::string::npos)
        << "called with a dot instead of a colon";
}

TEST(Sculpting, AShapeFromASceneCollides) {
    TestWorld world;
    SceneObject& cone =
        Template::parse(R"({"components": [{"type": "engine.MeshFilter"}, {"type": "engine.MeshCollider"},
            {"type": "Plastrel_ProceduralPrimitives", "primitiveType": "Cone"}]})",
                        "cone")
            ->instantiate(world);
    auto& shape = *cone.get<Plastrel_ProceduralPrimitives>();
    shape.updateEveryFrame = false; // as set in a scene: only the first shape appears by itself
    // Height 1 is set before the first frame and puts the tip at 0.5. Height 3 changes nothing,
    // since updates are still off; they are switched on after that check, so height 2 moves the
    // tip to 1. The order of the heights matters.
    for (float height : {1.0f, 3.0f, 2.0f}) {
        shape.priv_coneHeight = height;
        world.frames(2);
        Hit hit = physics().ray({0, 5, 0}, {0, -1, 0}, 9);
        ASSERT_TRUE(hit) << height;
        EXPECT_NEAR(hit.point.y, shape.updateEveryFrame ? height / 2 : 0.5f, 1e-4f);
        shape.updateEveryFrame = height == 3;
    }
}

TEST(Sculpting, SeamsAreClosedMeshesFlippedAndChildrenCombined) {
    EXPECT_EQ(GeometryModification::FlipMesh({0, 1, 2, 3, 4, 5}), (Indices{5, 4, 3, 2, 1, 0}));
    // The first two points are closer than 0.1 and end at the position of the later one; the third
    // is 0.49 away and stays.
    Vertices apart{{0, 0, 0}, {0.01f, 0, 0}, {0.5f, 0, 0}};
    EXPECT_EQ(GeometryModification::TryCloseSeams(apart, 0.1f), (Vertices{{0.01f, 0, 0}, {0.01f, 0, 0}, {0.5f, 0, 0}}));
    TestWorld world;
    // The hand is a grandchild, so combining has to go deeper than the direct children. Three
    // boxes with 24 vertices each make 72.
    SceneObject &body = world.create("Body"), &arm = world.create("Arm", &body), &hand = world.create("Hand", &arm);
    body.setPosition({5, 0, 0});
    body.setLocalScale(Vector3(2));
    arm.setLocalPosition({1, 0, 0});
    for (SceneObject* part : {&body, &arm, &hand}) part->add<MeshFilter>().setMesh(Mesh::box());
    auto& filter = *body.get<MeshFilter>();
    hand.get<MeshFilter>()->sharedMesh = nullptr;
    EXPECT_FALSE(GeometryModification::CombineChildren(&filter, nullptr)); // one mesh is missing, so nothing changes
    EXPECT_EQ(body.childCount(), 1);
    hand.get<MeshFilter>()->setMesh(Mesh::box());
    EXPECT_TRUE(GeometryModification::CombineChildren(&filter, nullptr));
    EXPECT_EQ(body.childCount(), 0);
    EXPECT_EQ(filter.sharedMesh->vertexCount(), 72);
    filter.sharedMesh->recalculateBounds();
    // The arm's box ends at 1 + 0.5 = 1.5 in the space of the body, which is 5 + 2 x 1.5 = 8 in
    // the world. The combined vertices must therefore be stored in body space, without its scale.
    EXPECT_NEAR(body.toWorld(Vector3(1.5f, 0, 0)).x, 8, 1e-4f);
    EXPECT_NEAR(filter.sharedMesh->bounds.max().x, 1.5f, 1e-4f);
}

TEST(Sculpting, AStampPressesOnlyWhereItIsWhite) {
    TestWorld world;
    auto picture = make<Texture>(4, 4);
    for (int x = 0; x < 4; ++x)
        for (int y = 0; y < 4; ++y) picture->setPixel(x, y, x < 2 ? Color{1, 1, 1, 1} : Color{0, 0, 0, 1});
    auto pixels = GeometryModification::CalculateHeightmapPixelData(picture, false);
    ASSERT_TRUE(pixels);
    auto plane = PlastrelGeometry_Plane::GetPrimitive(11, 1, 1, "plane");
    // On the floor, on a wall with a rotated brush, and on a slope
    for (const Vector3& brush : {Vector3(90, 0, 0), Vector3(0, 0, 90), Vector3(-30, 40, 20)}) {
        // Plane and brush turn together, so the result in model space is the same for each
        // rotation. For {90, 0, 0} the two rotations cancel and the plane lies flat.
        Quaternion facing = euler(brush) * euler(-90, 0, 0);
        HeightmapAttributes ha{.vertices = plane->vertices,
                               .transRot = facing,
                               .transSca = Vector3(1),
                               .brushPos = {0, 0, 0},
                               .brushDir = facing * up,
                               .brushWorldEulerAngles = brush,
                               .brushSize = 1,
                               .brushIntens = -0.2f};
        auto stamped = GeometryModification::StampHeightmap(&ha, &*pixels, nullptr);
        for (size_t i = 0; i < stamped->size(); ++i) {
            const Vector3& was = ha.vertices[i];
            // Size 1 means a circle of radius 0.5, and only its half with negative x is white. The
            // negative intensity lifts: (-0.2, 0, 0.3) rises by 0.2, while (0.2, 0, 0.3) stays at
            // 0. Vertices near the colour change or the rim are skipped, as rounding may put them
            // on either side.
            float wanted = length(was) < 0.499f && was.x < -0.01f ? 0.2f : 0;
            bool isAtAnEdge = std::abs(was.x) < 0.01f || std::abs(length(was) - 0.5f) < 0.01f;
            EXPECT_TRUE(isAtAnEdge || std::abs((*stamped)[i].y - wanted) < 1e-5f)
                << was.x << " " << was.z << " " << brush.z;
        }
    }
    EXPECT_FALSE(GeometryModification::CalculateHeightmapPixelData(make<Texture>(8, 4), false));
    EXPECT_EQ(world.logged("is not in the 1:1 ratio"), 1u);
}

TEST(Sculpting, BakedVerticesAreMerged) {
    auto a = make<Plastrel_BakeVertices>(), b = make<Plastrel_BakeVertices>();
    // Both assets have a record for vertex 7, whose positions are averaged: (1 + 3) / 2 = 2.
    // Vertex 8 occurs once and is kept as it is.
    a->SetVerticesData({7, 8}, {{1, 0, 0}, {5, 5, 5}}, {{0, 1, 0}, {0, 1, 0}});
    b->SetVerticesData({7}, {{3, 0, 0}}, {{0, 1, 0}});
    auto merged = Plastrel_BakeVertices::Merge({a, b});
    ASSERT_EQ(merged->m_vertices.size(), 2u);
    EXPECT_EQ(merged->m_vertices[0].vertexPosition, Vector3(2, 0, 0));
    EXPECT_EQ(merged->m_vertices[1].vertexPosition, Vector3(5, 5, 5));
    EXPECT_THROW(a->SetVerticesData({1, 2}, {{0, 0, 0}}, {}), Error);
    Vm vm;
    vm.setGlobal("baked", Value(a));
    EXPECT_THROW(vm.run("baked:SetVerticesData(nil, nil, nil)"), ScriptError);
    // Lists of different lengths and nil are refused before anything is stored, so the two earlier
    // records are still there.
    EXPECT_EQ(a->m_vertices.size(), 2u);
}

TEST(Sculpting, ConvertsDirectionsAndReadsBetweenPixels) {
    // An uneven scale shows whether the inverse undoes scale and rotation in the opposite order;
    // with equal factors the order would not matter.
    TransformModelData stretched{{1, 2, 3}, euler(20, 30, 40), {2, 0.5f, 4}};
    Vector3 direction(0.3f, -0.5f, 0.8f);
    EXPECT_LT(distance(Transformations::TransformDirectionInverse(
                           stretched, Transformations::TransformDirection(stretched, direction)),
                       direction),
              1e-5f);
    std::vector<Color> pixels(4); // red is 0 and 1 in the lower row, 2 and 3 in the upper row
    for (size_t i = 0; i < 4; ++i) pixels[i].r = float(i);
    // A quarter of the way between columns and half way between rows: 0.25 x 1 + 0.5 x 2 = 1.25.
    EXPECT_NEAR(BilinearSampler(pixels, {0.25f, 0.5f}, 2, 2).r, 1.25f, 1e-5f);
}

TEST(Sculpting, SmallMeshesHaveNormalsToo) {
    // Edges of this bead are at most about 0.001 long, so their cross products are around 5e-7 or
    // less. A fixed threshold for zero length would drop such normals. The expected direction is
    // scaled by 100 before it is normalized for the same reason.
    auto bead = PlastrelGeometry_Sphere::GetPrimitive(64, 64, 0.01f, 360, 180, "bead");
    Vertices normals = AlternativeNormals::RecalculateNormals({bead->vertices, trianglesOf(*bead)}, 90);
    for (size_t i = 0; i < normals.size(); ++i)
        ASSERT_GT(dot(normals[i], normalized(bead->vertices[i] * 100.0f)), 0.99f) << i;
}
