/*
 * Checks drawing on surfaces, from single strokes on a texture up to a pen held in a hand. A
 * Paintable puts ink on the picture of one material slot, nearestSkinPoint finds the place on a
 * mesh for a point in space, and TipPainter with PenHelper draws from a moving object. The tests
 * read ink back by sampling the picture at UV coordinates or through count(0), which drops as ink
 * is added. Where components work in frames, the world runs between a change and its check. The
 * last tests cover a vanishing paper, cleaning, and a patch on a skinned body.
 */
#include "engine/graphics/skin_point.h"
#include "engine/script/vm.h"
#include "game/patient/mesh_color.h"
#include "game/props/pen_and_paper.h"
#include "game/sound/audio_manager.h"
#include "tests/support/player.h"

using namespace engine;
using namespace Hestan;

TEST(Painting, APenDrawsLinesInTheSignatureArea) {
    GameWorld world;
    SceneObject& paper = world.create("Paper");
    Keep<Mesh> shape = Mesh::quad();
    shape->setTriangles({0, 1, 2, 2, 1, 3, 0, 0, 3}); // some models contain triangles without an area
    paper.add<MeshRenderer>().setSharedMesh(shape);
    paper.add<BoxCollider>().setSize({1, 1, 0.002f});
    auto& sheet = paper.add<Paintable>();
    paper.setTag("SignArea");
    SceneObject& tip = world.create("Tip");
    // The paper's box ends at z = -0.001, so the tip is 5 mm away from it, near enough to draw.
    // Adding 0.5 to x and y gives the UV: the tip starts at (0.25, 0.75).
    tip.setPosition({-0.25f, 0.25f, -0.006f});
    auto& painter = tip.add<TipPainter>();
    painter.color = {0, 0, 0, 1};
    auto& pen = tip.add<PenHelper>();
    pen.TipPainter = painter;
    int whole = sheet.count(0);
    EXPECT_EQ(whole, 512 * 512);
    world.frames(2);
    EXPECT_TRUE(pen.AlreadySigned());
    // The tip jumps half the sheet's width in one frame. The sample at x = 0 is dark only if the
    // painter joins the previous position to the present one.
    tip.setPosition({0.25f, 0.25f, -0.006f});
    world.frames(1);
    for (float x : {-0.25f, 0.0f, 0.25f})
        EXPECT_LT(sheet.picture()->sample({0.5f + x, 0.75f}).r, 0.2f) << x; // a line, not two dots
    EXPECT_GT(sheet.picture()->sample({0.5f, 0.25f}).r, 0.9f);
    int left = sheet.count(0);
    EXPECT_LT(left, whole - 500);
    // One metre away the tip is out of reach, and leaving the sheet must not add a last stroke.
    tip.setPosition({0, 0, -1});
    world.frames(2);
    EXPECT_EQ(sheet.count(0), left);
}

TEST(Painting, ASkinMayChangeWhileItIsIndexed) {
    GameWorld world;
    auto& skin = world.create("Skin").add<SkinnedMeshRenderer>();
    skin.sharedMesh = Mesh::quad();
    skin.sharedMesh->setTriangles({0, 1, 2, 2, 1, 3});
    // Starts the index from two triangles. The next statement replaces the list while that job may
    // still run.
    indexAhead(*skin.sharedMesh);
    skin.sharedMesh->setTriangles({2, 1, 3});
    while (!isPoolIdle()) std::this_thread::yield();
    world.frames(1); // receives the index
    // Triangle 2, 1, 3 was number 1 in the old list and is number 0 now. An index of the old list
    // could return 1, which is past the end of the present one.
    EXPECT_EQ(nearestSkinPoint(skin, skin.object(), {0.4f, 0.4f, 0}).triangle, 0);
}

TEST(Painting, ShirtAndShortsOfThePatientCanBeDrawnOn) {
    GameWorld world;
    SceneObject& figure = content().load<Template>("models/patient.glb")->instantiate(world);
    auto& clothes = *figure.descendant("clothes")->get<SkinnedMeshRenderer>();
    // One renderer carries both garments, so it gets two Paintables that differ in their slot. The
    // bone leads to a spot that the slot covers.
    for (auto [slot, bone] : {std::pair{0, "Bip001 Spine1"}, {1, "Bip001 L Thigh"}}) {
        auto& ink = clothes.object().add<Paintable>();
        ink.slot = slot;
        SceneObject& limb = *figure.descendant(bone);
        // The offset follows the world's axes. It is converted because nearestSkinPoint takes its
        // point in the space of the object passed second.
        auto uvAt = [&](float x) { // in front of the figure
            return nearestSkinPoint(clothes, limb, limb.toLocal(limb.position() + Vector3(x, -0.1f, 0.2f))).uv;
        };
        Vector2 from = uvAt(-0.03f), to = uvAt(0.03f);
        EXPECT_GT(distance(from, to), 0.005f) << bone;
        ink.paintLine(from, to, 0.01f, {0, 0, 0, 1});
        // Read through the renderer's material and not through ink, which also proves that the
        // painted texture is the one in use.
        Texture* shown = clothes.sharedMaterial(slot)->getTexture(Property("_BaseMap"));
        ASSERT_TRUE(shown) << bone;
        EXPECT_LT(shown->sample((from + to) * 0.5f).g, 0.1f) << bone;
    }
}

// The cloth is 1 mm thick. Its inner side has the right half of the texture.
TEST(Painting, InkDoesNotSoakThroughCloth) {
    GameWorld world;
    auto& cloth = world.create("Cloth").add<SkinnedMeshRenderer>();
    auto shape = make<Mesh>();
    std::vector<Vector2> uv;
    for (int side = 0; side < 2; ++side)
        for (Vector2 corner : {Vector2(0, 0), {1, 0}, {0, 1}, {1, 1}}) {
            // Vertices 0 to 3 form the side at z = 0, and 4 to 7 the side at z = 0.001.
            shape->vertices.write().push_back(Vector3(corner - Vector2(0.5f), 0.001f * float(side)));
            uv.push_back({(corner.x + float(side)) / 2, corner.y});
        }
    shape->uv[0] = uv;
    // The second side is wound the other way round, so the normals of the two sides point in
    // opposite directions.
    shape->setTriangles({0, 2, 1, 1, 2, 3, 4, 5, 6, 6, 5, 7});
    shape->recalculateNormals();
    shape->recalculateBounds();
    cloth.sharedMesh = shape;
    auto& ink = cloth.object().add<Paintable>();
    for (float side : {-1.0f, 1.0f}) {
        auto placeAt = [&](float x) { return nearestSkinPoint(cloth, cloth.object(), {x, 0, 0.004f * side}); };
        // The brush size of 0.02 is twenty times the thickness, so a brush that went by distance
        // alone would reach the other side too.
        ink.paintOnSkin(placeAt(-0.2f), placeAt(0.2f), 0.02f, {0, 0, 0, 1});
        for (float x : {-0.2f, 0.0f, 0.2f})
            for (float half : {0.25f, 0.75f}) {
                // Position x on the cloth has u = 0.25 + x / 2 on the side at z = 0 and 0.75 + x /
                // 2 on the other; x = -0.2 gives 0.15 and 0.65. Only the half of the drawn side
                // may be dark.
                bool isPainted = (half > 0.5f) == (side > 0);
                EXPECT_EQ(ink.picture()->sample({half + x / 2, 0.5f}).g < 0.5f, isPainted) << side << " " << x;
            }
        // Otherwise the ink of the first side would still be there when the second is checked.
        ink.clean();
    }
}

// The texture has a seam where each of these lines crosses it.
TEST(Painting, LinesOnThePatientHaveNoGaps) {
    GameWorld world;
    SceneObject& figure = content().load<Template>("models/patient.glb")->instantiate(world);
    struct {
        const char *renderer, *bone;
        int slot;
        float height, ahead; // metres from the bone
    } cases[] = {{"clothes", "Bip001 Pelvis", 1, -0.08f, 0.3f},
                 {"clothes", "Bip001 Pelvis", 1, -0.08f, -0.3f},
                 {"body", "Bip001 L Calf", 0, -0.1f, -0.3f}};
    for (auto& [renderer, bone, slot, height, ahead] : cases) {
        SCOPED_TRACE(std::string(bone) + (ahead > 0 ? " in front" : " behind"));
        auto& skin = *figure.descendant(renderer)->get<SkinnedMeshRenderer>();
        auto& ink = skin.object().add<Paintable>();
        ink.slot = slot;
        Vector3 middle = figure.descendant(bone)->position() + Vector3(0, height, 0);
        // From 0.3 m away the nearest skin point can lie well to the side. Each round keeps x and
        // y and puts the point 4 mm from the z just found, on the side given by the sign of ahead,
        // so the result closes in on the wanted x and y.
        auto placeAt = [&](float x, float y = 0) { // moves straight towards the skin
            Vector3 point = middle + Vector3(x, y, ahead);
            SkinPoint place;
            for (int i = 0; i < 8; ++i) {
                place = nearestSkinPoint(skin, skin.object(), skin.object().toLocal(point));
                point.z = place.point.z + std::copysign(0.004f, ahead);
            }
            return place;
        };
        ink.paintOnSkin(placeAt(-0.03f), placeAt(0.03f), 0.0025f, {0, 0, 0, 1});
        auto darkest = [&](float x) { // the line isn't quite straight
            float least = 1;
            for (float y = -0.008f; y < 0.008f; y += 0.002f)
                least = std::min(least, ink.picture()->sample(placeAt(x, y).uv).g);
            return least;
        };
        // Returns the distance between the first and the last dark sample in 24 mm of height.
        // Without a dark sample the result is -1 - 1 = -2, which can't raise widest.
        auto width = [&](float x) {
            float first = 1, last = -1;
            for (float y = -0.012f; y < 0.012f; y += 0.0005f)
                if (ink.picture()->sample(placeAt(x, y).uv).g < 0.5f) first = std::min(first, y), last = y;
            return last - first;
        };
        float jump = 0, widest = 0;
        for (float x = -0.03f; x < 0.03f; x += 0.001f) {
            widest = std::max(widest, width(x));
            // One millimetre on the skin moves the UV little, except across a seam. If no step
            // exceeded 0.03, the line would have crossed no seam and the test would prove nothing.
            jump = std::max(jump, distance(placeAt(x).uv, placeAt(x + 0.001f).uv));
            EXPECT_LT(darkest(x), 0.25f) << x;
        }
        EXPECT_LT(ahead < 0 ? widest : 0, 0.008f)
            << "it has barbs"; // in front, the line is wider at the fork of the legs
        EXPECT_GT(jump, 0.03f);
        // The line ends at x = 0.03, so 8 mm further on there must be no ink.
        EXPECT_GT(darkest(0.038f), 0.5f);
    }
}

// The content's pen in a hand, above a sheet of paper on a table.
TEST(Painting, APenIsHeardOnlyWhileItWrites) {
    // A stroke of 0.3 s takes 9 frames at 30 Hz but 36 at 120 Hz. Sound and ink must not depend on
    // that.
    for (float rate : {30.0f, 72.0f, 120.0f}) {
        SCOPED_TRACE(rate);
        GameWorld world;
        auto& sounds = AudioManager::Instance();
        sounds.bankAddressablePaths = {"bank:/clinic"};
        sounds.Startup();
        // Startup needs further frames. Until it is done, silence would say nothing about the pen.
        ASSERT_TRUE(world.runUntil([&] { return sounds.IsInitialized(); }));
        auto isHeard = [&] { return sounds.GetPlayingTime("event:/gameplay/signpen_write") >= 0; };
        // The table's top is at 0.4 + 0.4 = 0.8. The paper lies flat and is 2 mm thick around
        // 0.801, so its upper face is at 0.802.
        world.box("Table", {0, 0.4f, 0}, {1, 0.8f, 1});
        SceneObject& paper = world.box("Paper", {0, 0.801f, 0}, {1, 1, 0.002f});
        paper.setRotation(euler(90, 0, 0));
        paper.setLocalScale({0.21f, 0.3f, 1});
        paper.add<MeshRenderer>().setSharedMesh(Mesh::quad());
        paper.setTag("SignArea");
        auto& sheet = paper.add<Paintable>();

        SceneObject& pen = content().load<Template>("props/pen")->instantiate(world);
        pen.setPosition({0, 1, 0});
        SceneObject &tip = world.create("Tip", &pen), &end = world.create("End", &pen);
        tip.setLocalPosition({0, -0.06f, 0}), end.setLocalPosition({0, -0.09f, 0});
        auto& painter = tip.add<TipPainter>();
        painter.to = end, painter.color = {0, 0, 0, 1};
        auto& helper = pen.add<PenHelper>();
        helper.TipPainter = painter, helper.rd = pen.get<Body>(), helper.grabbable = pen.get<Grabbable>();
        TestHand hand(world, ControllerHand::Right, {0, 1, 0}, true);
        hand.squeeze(1);
        hand.grabber->GrabGrabbable(helper.grabbable, false, nullptr);
        world.run(0.3, 1 / rate);
        // moveTipTo places the middle between Tip and End. With an upright pen and that middle at
        // 0.805, Tip is at 0.82 and End at 0.79, so the stretch between them crosses the paper's
        // face. At 0.85 both are above it.
        Vector3 grip = (tip.position() + end.position()) * 0.5f - hand.target.position();
        auto moveTipTo = [&](Vector3 position, double seconds) { hand.moveTo(position - grip, seconds, 1 / rate); };
        int ink = sheet.count(0);
        auto hasWritten = [&] { return std::exchange(ink, sheet.count(0)) - ink > 30; };

        moveTipTo({-0.05f, 0.85f, 0}, 0.3);
        EXPECT_FALSE(isHeard() || hasWritten() || helper.AlreadySigned());
        moveTipTo({-0.05f, 0.805f, 0}, 0.3);
        moveTipTo({0.05f, 0.805f, 0}, 0.3);
        EXPECT_TRUE(isHeard() && hasWritten() && helper.AlreadySigned());
        world.run(1, 1 / rate);
        // Called just to store the present count, so earlier ink stays out of the later checks.
        hasWritten();
        world.clock.scale = 0; // the hand moves on, for example to point at a menu
        moveTipTo({0.05f, 0.805f, -0.05f}, 0.3);
        EXPECT_FALSE(isHeard());
        EXPECT_FALSE(hasWritten());
        world.clock.scale = 1;
        // Ink from lifting the pen isn't judged, as the next line only stores the count. The move
        // after it stays in the air.
        moveTipTo({0.05f, 0.9f, 0}, 0.3);
        hasWritten();
        moveTipTo({-0.05f, 0.9f, 0.05f}, 0.3);
        EXPECT_FALSE(isHeard() || hasWritten());
        moveTipTo({-0.05f, 0.805f, 0.05f}, 0.3);
        world.run(0.1, 1 / rate);
        // The sheet is 0.21 wide, so it now covers x from -0.075 to 0.135 and is still below the
        // pen at -0.05.
        paper.setPosition({0.03f, 0.801f, 0}); // the paper moves below the pen
        world.run(0.1, 1 / rate);
        EXPECT_TRUE(isHeard() && hasWritten());
        paper.setTag("");
        world.run(0.1, 1 / rate);
        EXPECT_FALSE(isHeard());
        paper.setTag("SignArea");
        world.run(0.1, 1 / rate);
        EXPECT_TRUE(isHeard());
        pen.setActive(false); // the pen is deactivated in the middle of a line
        // No frame has run since, so the sound has to end during the deactivation itself.
        EXPECT_FALSE(isHeard());
        pen.setActive(true);
        world.run(0.1, 1 / rate);
        EXPECT_TRUE(isHeard());
        hand.release();
        world.run(0.1, 1 / rate);
        EXPECT_FALSE(isHeard());
        // The hand stays open. Enabling the painter alone must bring the sound back, so the sound
        // goes with the painter and not with the grip.
        painter.setEnabled(true);
        world.run(0.1, 1 / rate);
        EXPECT_TRUE(isHeard());
        Vm vm;
        // The script returns a function that counts its calls. FinishSign must call it exactly
        // once and also silence the pen.
        helper.AddFinishSignEvent(
            Keep<Function>(vm.run("finished = 0 return function() finished = finished + 1 end").function()));
        helper.FinishSign();
        world.run(0.1, 1 / rate);
        EXPECT_FALSE(isHeard());
        EXPECT_EQ(vm.global("finished").whole(), 1);
    }
}

TEST(Painting, APaperIsDestroyedOnceItsSmokeHasGone) {
    GameWorld world;
    SceneObject &paper = world.create("Paper"), &smoke = world.create("Smoke", &paper),
                &text = world.create("Text", &paper);
    paper.add<MeshRenderer>().setSharedMesh(Mesh::quad());
    auto& effect = smoke.add<ParticleEffect>();
    effect.duration = 2, effect.playOnAwake = false;
    auto& label = text.add<Label>();
    auto& helper = static_cast<PaperHelper&>(paper.add(classOf<PaperHelper>(), [&](Component& made) {
        static_cast<PaperHelper&>(made).smokeEffect = effect, static_cast<PaperHelper&>(made).CoinText = label;
    }));
    // Turns false once the paper is destroyed, when the plain reference can no longer be used.
    Ref<SceneObject> alive(paper);
    helper.ShowCoin(25);
    EXPECT_EQ(label.text(), "25");
    world.run(1);
    EXPECT_GT(effect.particleCount(), 0);
    helper.Disappear();
    world.frames(1);
    // The sheet and its text are hidden first. The paper itself has to stay, because the smoke is
    // its child and would go with it.
    EXPECT_FALSE(paper.get<MeshRenderer>()->isEnabled() || text.isActive());
    int before = effect.particleCount();
    EXPECT_GT(before, 10);
    world.run(1);
    EXPECT_LT(effect.particleCount(), before * 2 / 3);
    // About 1.9 s have now passed since Disappear, less than the effect's duration of 2 s. The 0.2
    // s that follow go beyond it.
    world.run(0.9);
    EXPECT_TRUE(alive);
    world.run(0.2);
    EXPECT_FALSE(alive);
}

TEST(Painting, CleaningRestoresThePictureExactly) {
    TestWorld world;
    for (bool hasPicture : {true, false}) {
        SceneObject& skin = world.create("Skin");
        auto& renderer = skin.add<MeshRenderer>();
        renderer.setSharedMesh(Mesh::quad());
        renderer.setSharedMaterial(Material::of("Lit"));
        auto picture = make<Texture>(200, 150); // not a multiple of the tile size
        // Red repeats every 7 pixels and green every 11, so the pair repeats only after 77, and
        // pixels restored in a wrong place are likely to show.
        for (int i = 0; i < 200 * 150; ++i)
            picture->setPixel(i % 200, i / 200, {float(i % 7) / 7, float(i % 11) / 11, 0, 1});
        // Without a texture in the material, Paintable must still provide a picture and restore
        // it.
        if (hasPicture) renderer.material()->setTexture("_BaseMap", picture);
        auto& ink = skin.add<Paintable>();
        Bytes before = ink.picture()->data();
        for (int time = 0; time < 2; ++time) {
            ink.paintLine({0.1f, 0.05f}, {1, 1}, 0.05f, {0, 0, 1, 1});
            EXPECT_NE(ink.picture()->data(), before);
            ink.clean();
            EXPECT_TRUE(ink.picture()->data() == before);
        }
    }
}

TEST(Painting, APatchFollowsTheSkin) {
    GameWorld world;
    SceneObject &body = world.create("Body"), &bone = world.create("Bone", &body),
                &patch = world.create("Patch", &body);
    auto& skin = body.add<SkinnedMeshRenderer>();
    auto mesh = Mesh::sphere(0.5f);
    // Each vertex hangs on bone 0 with full weight, and the bind pose is the identity, so the
    // sphere moves rigidly with the bone.
    mesh->setFourBones(std::vector<FourBones>(mesh->vertices.size(), FourBones{{0, 0, 0, 0}, {1, 0, 0, 0}}));
    mesh->bindPoses = {Matrix(1)};
    skin.sharedMesh = mesh, skin.bones = {bone};
    auto cut = mesh->copy(); // a part of the skin, and a vertex that is not on the skin
    auto some = mesh->triangles(0);
    cut->setTriangles({some.begin() + 300, some.begin() + 360});
    cut->vertices.write().back() = {5, 5, 5};
    patch.add<MeshRenderer>().setSharedMesh(cut);
    auto& align = patch.add<MeshVertexAlign>();
    auto& baker = body.add<MeshVertexBaker>();
    baker.body = body, baker.aligns = {align}, align.baker = baker;
    // Matches the patch's vertices to those of the skin within 0.1 mm. The stray one at (5, 5, 5)
    // finds no partner and gets -1.
    align.SetDictionary(Vector3(0), 1e-4f);
    EXPECT_EQ(align.vertexIndexMap.back(), -1);
    world.frames(1);
    EXPECT_FALSE(patch.isActive());
    EXPECT_EQ(baker.CreateIllness(), 0);
    bone.setLocalPose({0, 1, 0}, euler(0, 90, 0));
    world.frames(1);
    ASSERT_TRUE(patch.isActive());
    const Mesh& shown = *align.mesh;
    // The skin has a radius of 0.5 around the bone, now at (0, 1, 0). The patch must lie 1 mm
    // outside it, hence 0.501.
    for (uint32_t vertex : shown.triangles()) EXPECT_NEAR(distance(shown.vertices[vertex], {0, 1, 0}), 0.501f, 1e-4f);
    // A box that included the stray vertex would have extents above 2.
    EXPECT_LT(length(shown.bounds.extents), 1);
    baker.Cure();
    world.frames(2);
    EXPECT_FALSE(patch.isActive());
    EXPECT_LT(distance(MeshVertexAlign::rotated({0, 1, 0}, {90, 0, 0}), {0, 0, 1}), 1e-5f);
}
