/*
 * Measures outlines in rendered pictures and follows the companion objects that draw them. In the
 * measuring tests the object is white and its outline red on a dark background, so blue tells how
 * much of a pixel the object covers, and red without blue how much the outline does. The widths
 * and the search for gaps are both built on these two values. The other tests look at single
 * pixels beside an edge, or count objects while an outline is switched, recoloured, copied and
 * destroyed. Changes to the target are followed by a frame before the result is read.
 */
#include "game/render/outline.h"

#include "engine/graphics/gl/programs.h"
#include "tests/support/studio.h"

using namespace engine;

namespace {
struct Outlines : Studio {
    Outlines() : Studio(320, 240) {}

    // The fraction of a pixel that is covered, from its displayed brightness; values above 0.76 are displayed darker.
    static float coverage(float shown) {
        // Undoes the darkening of bright values: 0.5 stays 0.5, 0.81 becomes 0.88, and from 0.86
        // on a pixel counts as fully covered.
        return shown < 0.76f ? std::max(shown, 0.0f) : std::min(0.76f + (shown - 0.76f) * 2.4f, 1.0f);
    }
    float objectAt(int x, int y) const { return coverage(toLinear(picture->pixel(x, y)).b); }
    float outlineAt(int x, int y) const {
        Color c = toLinear(picture->pixel(x, y));
        // On the white object red and blue are equal and cancel out; the maximum removes small
        // negative differences.
        return std::max(coverage(c.r) - coverage(c.b), 0.0f);
    }
    // The smallest and largest width of the outline in pixels, without the 5 % at both ends, which are corners.
    std::pair<float, float> widths() const {
        // Collects one width for each pixel on the object's rim, measured across the outline at
        // that place. The object has to be in the picture, because an empty list has no entry to
        // return.
        std::vector<float> all;
        // The margin of 12 keeps the samples inside the picture, which go up to 8.75 pixels
        // outwards and then read one pixel further.
        for (int y = 12; y < height - 12; ++y)
            for (int x = 12; x < width - 12; ++x) {
                if (objectAt(x, y) < 0.5f) continue;
                // A covered pixel with four covered neighbours is inside the object and has no rim
                // to measure.
                if (std::min({objectAt(x - 1, y), objectAt(x + 1, y), objectAt(x, y - 1), objectAt(x, y + 1)}) >= 0.5f)
                    continue;
                Vector2 outward(0);
                // Adds up the directions to the covered pixels around and reverses them, so the
                // sum points away from the object. If the object lies to the left, the result
                // points to the right.
                for (int dy = -2; dy <= 2; ++dy)
                    for (int dx = -2; dx <= 2; ++dx) outward -= Vector2(dx, dy) * objectAt(x + dx, y + dy);
                outward = normalized(outward);
                float across = 0;
                // Begins two pixels inside the rim, where the outline may already share pixels
                // with the object. Each sample stands for a quarter of a pixel, so twelve fully
                // red ones add up to a width of 3.
                for (float step = -2; step < 9; step += 0.25f) {
                    Vector2 at = Vector2(x, y) + outward * step;
                    int left = int(std::floor(at.x)), below = int(std::floor(at.y));
                    float u = at.x - float(left), v = at.y - float(below);
                    // The sample falls between four pixels and is blended from them, so slanted
                    // outlines aren't measured in jumps.
                    across += 0.25f * (lerp(outlineAt(left, below), outlineAt(left + 1, below), u) * (1 - v) +
                                       lerp(outlineAt(left, below + 1), outlineAt(left + 1, below + 1), u) * v);
                }
                all.push_back(across);
            }
        std::sort(all.begin(), all.end());
        // With 200 values these are the entries 10 and 189 of the sorted list.
        return {all[all.size() / 20], all[all.size() - 1 - all.size() / 20]};
    }
    // True when the outline separates the object from the background everywhere.
    bool isClosed() const {
        std::vector<bool> seen(size_t(width * height));
        // Spreads from a corner of the picture, which must be background, over everything that
        // isn't mostly outline. Reaching the object proves a gap.
        std::vector<int> open{0};
        seen[0] = true;
        while (!open.empty()) {
            int at = open.back(), x = at % width, y = at / width;
            open.pop_back();
            if (objectAt(x, y) > 0.5f) return false;
            // Only the four direct neighbours are visited, so outline pixels that touch just at
            // their corners still count as closed.
            for (auto [dx, dy] : {std::pair(1, 0), {-1, 0}, {0, 1}, {0, -1}}) {
                int nx = x + dx, ny = y + dy;
                if (nx < 0 || ny < 0 || nx >= width || ny >= height || seen[size_t(ny * width + nx)] ||
                    outlineAt(nx, ny) > 0.5f)
                    continue;
                seen[size_t(ny * width + nx)] = true;
                open.push_back(ny * width + nx);
            }
        }
        return true;
    }
};
Keep<Mesh> threeParts() { // boxes beside each other, a submesh each
    auto mesh = make<Mesh>();
    std::vector<Mesh::Part> parts;
    // The boxes are as wide as their distance and therefore touch, and the steps of 0.1 in height
    // give the common shape inner corners.
    for (int i = -1; i <= 1; ++i)
        parts.push_back(
            {Mesh::box(Vector3(0.3f)), -1, placement({float(i) * 0.3f, 0.1f * float(i), 0}, noRotation, Vector3(1))});
    mesh->combine(parts, false);
    return mesh;
}
}

// Otherwise the first item that a hand reaches for would delay its frame. This is the first test, because the others
// compile the shaders, too.
TEST_F(Outlines, CompileTheirShadersBeforeTheyShow) {
    MeshRenderer& target = put(Mesh::box(Vector3(0.3f)), unlit({1, 1, 1, 1}), {0, 0, 0});
    // The outline is added and disabled while the object is inactive, so it is never shown before
    // the test enables it.
    target.object().setActive(false);
    Outline& outline = target.object().add<Outline>();
    outline.OutlineColor({1, 0, 0, 1});
    outline.setEnabled(false);
    target.object().setActive(true);
    render();
    // Counts the compiled variants over each pass of the two shaders that outlines use.
    auto programs = [&] {
        size_t count = 0;
        for (auto name : {"Materials/OutlineMask", "Materials/OutlineFill"})
            for (auto& variants : gl::sideOf(*content().resource<Material>(name)->shader()).passes)
                count += variants.size();
        return count;
    };
    // Taken after a frame with the outline still disabled. If the number is the same once it
    // shows, nothing had to be compiled at that moment.
    size_t before = programs();
    outline.setEnabled(true);
    render();
    EXPECT_TRUE(isClosed());
    EXPECT_EQ(programs(), before);
}

TEST_F(Outlines, AreClosedAndTwoToThreePixelsWideAtAnyDistanceAndScale) {
    auto white = unlit({1, 1, 1, 1});
    // The negative scale turns the triangles' winding round, the card has no thickness, and the
    // last shape has several submeshes.
    struct {
        const char* what;
        Keep<Mesh> mesh;
        Vector3 angles{0}, scale{1};
    } shapes[] = {{"box", Mesh::box(Vector3(0.6f)), {25, 40, 0}},
                  {"plank", Mesh::box(Vector3(1)), {20, 30, 50}, {1, 0.1f, 0.3f}},
                  {"mirrored plank", Mesh::box(Vector3(1)), {20, 30, 50}, {-1, 0.1f, 0.3f}},
                  {"ball", Mesh::sphere(0.4f)},
                  {"card", Mesh::quad(), {10, 20, 30}, Vector3(0.7f)},
                  {"three parts", threeParts(), {30, 20, 10}}};
    for (auto& shape : shapes) {
        MeshRenderer& target = put(shape.mesh, white, {0, 0, 0});
        // Each submesh needs a material of its own slot, otherwise parts of the last shape would
        // be missing in the picture.
        target.setSharedMaterials(std::vector<Keep<Material>>(size_t(shape.mesh->submeshCount()), white));
        target.object().setEulerAngles(shape.angles);
        target.object().setLocalScale(shape.scale);
        target.object().add<Outline>().OutlineColor({1, 0, 0, 1});
        // The width has to stay the same in displayed pixels, whether the object is near or far
        // and whether or not the picture is rendered at a lower resolution.
        for (float metres : {1.8f, 6.0f})
            for (float scale : {1.0f, 0.7f}) {
                eye.setPosition({0, 0, -metres});
                Quality::current().pipeline().renderScale = scale;
                render();
                auto [least, most] = widths();
                EXPECT_TRUE(isClosed()) << shape.what << " from " << metres << " m at " << scale;
                EXPECT_GE(least, 1.5f) << shape.what << " from " << metres << " m at " << scale;
                EXPECT_LE(most, 3.5f) << shape.what << " from " << metres << " m at " << scale;
            }
        // Removed at once, because a second object in the next picture would spoil its
        // measurements.
        target.object().destroyNow();
    }
}

TEST_F(Outlines, FollowAChangedMesh) {
    MeshRenderer& target = put(Mesh::box(Vector3(0.3f)), unlit({1, 1, 1, 1}), {0, 0, 0});
    Outline& outline = target.object().add<Outline>();
    outline.OutlineColor({1, 0, 0, 1});
    render();
    target.setSharedMesh(Mesh::sphere(0.4f)); // while the outline is enabled
    render();
    EXPECT_TRUE(isClosed());
    outline.setEnabled(false);
    // The mesh object stays the same and only its vertices change, from a radius of 0.4 to 0.6. An
    // outline still made for the old shape would lie inside the ball.
    for (Vector3& vertex : target.sharedMesh()->vertices.write()) vertex *= 1.5f; // while it is disabled
    render();
    outline.setEnabled(true);
    render();
    EXPECT_TRUE(isClosed());
    // The outline must fit the larger ball closely, not just surround it.
    EXPECT_LE(widths().second, 3.5f);
}

TEST_F(Outlines, AreHiddenByObjectsInFrontOrShowThroughThem) {
    MeshRenderer& ball = put(Mesh::sphere(0.4f), unlit({1, 1, 1, 1}), {0, 0, 0});
    put(Mesh::quad(), unlit({0, 0.3f, 0, 1}), {0.5f, 0, -0.6f}); // covers the ball's right half
    Outline& outline = ball.object().add<Outline>();
    outline.OutlineColor({1, 0, 0, 1});
    outline.OutlineWidth(6);
    struct {
        Outline::Mode mode;
        // Expected red beside the free left side, beside the covered right side, and on the ball
        // itself behind the quad.
        bool left, right, hiddenPart;
    } cases[] = {{Outline::Mode::OutlineAll, true, true, false},
                 {Outline::Mode::OutlineVisible, true, false, false},
                 {Outline::Mode::OutlineHidden, false, true, false},
                 {Outline::Mode::OutlineAndSilhouette, true, true, true},
                 {Outline::Mode::SilhouetteOnly, false, true, true}};
    auto at = [&](const Vector3& point, int sideways) {
        Vector3 on = camera.worldToScreenPoint(point);
        return isRed(picture->pixel(int(on.x) + sideways, int(on.y)));
    };
    for (auto& c : cases) {
        outline.OutlineMode(c.mode);
        render();
        EXPECT_EQ(at({-0.4f, 0, 0}, -4), c.left) << int(c.mode);
        EXPECT_EQ(at({0.4f, 0, 0}, 4), c.right) << int(c.mode);
        EXPECT_EQ(at({0.2f, 0, 0}, 0), c.hiddenPart) << int(c.mode);
    }
    outline.OutlineMode(Outline::Mode::OutlineAll);
    // While time stands still the covered part of the outline must disappear, and it has to return
    // when time goes on.
    for (float timeScale : {1.0f, 0.0f, 1.0f}) {
        world.clock.scale = timeScale;
        render();
        EXPECT_EQ(at({0.4f, 0, 0}, 4), timeScale > 0) << "shows through the pause menu";
    }
}

TEST_F(Outlines, LeaveOutPartsThatWereTakenAway) {
    auto white = unlit({1, 1, 1, 1});
    SceneObject& pistol = put(Mesh::box(Vector3(0.3f)), white, {-0.5f, 0, 0}).object();
    SceneObject& magazine = put(Mesh::box(Vector3(0.3f)), white, {0.5f, 0, 0}).object();
    magazine.setParent(&pistol);
    pistol.add<Outline>().OutlineColor({1, 0, 0, 1});
    auto isOutlined = [&](float x) {
        float side = x < 0 ? -1 : 1; // the outer one
        // The front edge of the outer side is nearest to the camera and so marks the box's border
        // in the picture; two pixels further out lies the outline.
        Vector3 edge = camera.worldToScreenPoint({x + 0.15f * side, 0, -0.15f});
        return isRed(picture->pixel(int(edge.x + 2 * side), int(edge.y)));
    };
    // The magazine is taken out and put back while the outline stays enabled, so the change of
    // parent alone has to be noticed by the next picture.
    for (bool isIn : {true, false, true}) {
        magazine.setParent(isIn ? &pistol : nullptr);
        render();
        EXPECT_TRUE(isOutlined(-0.5f));
        EXPECT_EQ(isOutlined(0.5f), isIn);
    }
}

TEST_F(Outlines, LeaveNoObjectsBehind) {
    SceneObject& target = put(threeParts(), unlit({1, 1, 1, 1}), {0, 0, 0}).object();
    SceneObject& arm = world.create("Arm", &target);
    auto& skin = arm.add<SkinnedMeshRenderer>();
    skin.sharedMesh = Mesh::box(Vector3(0.2f));
    skin.sharedMesh->bindPoses = {Matrix(1)};
    // Each vertex follows the only bone with full weight. The blend shape gives the skin something
    // besides its pose that the outline has to copy.
    skin.sharedMesh->setFourBones(std::vector<FourBones>(skin.sharedMesh->vertices.size(), {{0}, {1}}));
    skin.sharedMesh->addBlendShapeFrame("long", 100,
                                        std::vector<Vector3>(skin.sharedMesh->vertices.size(), Vector3(0, 1, 0)));
    SceneObject& bone = world.create("Bone", &target);
    skin.bones = {bone};
    render();
    // The number of objects without an outline, to which everything must return at the end.
    size_t before = world.objectCount();

    Outline& outline = target.add<Outline>();
    auto companions = [&] {
        std::vector<Ref<SceneObject>> found;
        // Objects that are already being destroyed can still be in the list of children until the
        // frame ends, so they are left out.
        for (SceneObject* child : target.children())
            if (child->name().ends_with("Outline") && !child->isBeingDestroyed()) found.push_back(child);
        return found;
    };
    render();
    auto first = companions();
    ASSERT_EQ(first.size(), 2u);
    EXPECT_EQ(first[0]->name(), "Thing_MeshOutline");
    EXPECT_EQ(first[1]->name(), "Arm_SkinnedOutline");
    // A Ref doesn't keep the mesh alive, so the last line of the test can tell whether the mesh
    // was released.
    Ref<Mesh> mesh = first[0]->get<MeshFilter>()->sharedMesh;
    EXPECT_EQ(mesh->submeshCount(), 1);
    // The three submeshes become one, with 12 triangles or 36 indices for each box.
    EXPECT_EQ(mesh->indices().size(), 3u * 36);
    EXPECT_EQ(first[0]->get<MeshRenderer>()->sharedMaterials().size(), 2u);
    skin.setBlendShapeWeight(0, 50);
    render();
    EXPECT_FLOAT_EQ(first[1]->get<SkinnedMeshRenderer>()->blendShapeWeight(0), 50);
    // Changes the shown vertices directly, past bones and blend shapes, so the outline must take
    // over the finished shape instead of computing its own.
    for (Vector3& vertex : skin.shownMesh()->vertices.write()) vertex.x += 0.1f; // as cloth does
    render();
    EXPECT_EQ(first[1]->get<SkinnedMeshRenderer>()->shownMesh()->vertices.list(), skin.shownMesh()->vertices.list());

    // The last value of i is 999, so the outline ends up enabled. The companions must be the same
    // objects as before, not new ones for each change.
    for (int i = 0; i < 1000; ++i) outline.setEnabled(i % 2);
    render();
    EXPECT_EQ(companions(), first);
    EXPECT_EQ(world.objectCount(), before + 2);
    outline.OutlineColor({0, 1, 0, 1});
    // The new colour brings new companions, which takes a frame.
    world.frames(1);
    ASSERT_EQ(companions().size(), 2u);
    EXPECT_FALSE(first[0]); // replaced by new ones
    EXPECT_EQ(companions()[0]->get<MeshRenderer>()->block().getColor("_OutlineColor"), (Color{0, 1, 0, 1}));
    outline.OutlineRenderQueue(2500);
    // Applied without a frame in between. The first material gets the queue just before the
    // second, so it is drawn first.
    EXPECT_EQ(companions()[0]->get<MeshRenderer>()->sharedMaterial(0)->renderQueue(), 2499);
    EXPECT_EQ(companions()[0]->get<MeshRenderer>()->sharedMaterial(1)->renderQueue(), 2500);

    // The stored object already contains the companions as children. The copy must end up with
    // two, not with these and two new ones.
    Ref<SceneObject> copy = Template::of(target)->instantiate(world); // of an object with an outline
    world.frames(2);
    int copied = 0;
    for (SceneObject* child : copy->children()) copied += child->name().ends_with("Outline");
    EXPECT_EQ(copied, 2);
    copy->destroy();

    // Removing the component has to take its companions and their mesh along; the copy was
    // destroyed before and must not be counted, either.
    SceneObject::destroy(outline);
    world.frames(2);
    EXPECT_EQ(world.objectCount(), before);
    EXPECT_FALSE(mesh);
}
