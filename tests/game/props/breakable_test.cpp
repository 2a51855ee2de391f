/*
 * Checks that meshes are cut into closed pieces which together fill the original, and that
 * breakable objects turn into such pieces in the running game. The first test calls fracture()
 * directly; the others let a Breakable prepare its pieces and then break it with Demolish() or
 * hammer blows. Pieces are recognised by the name "Shard" and count only while active, because
 * they exist as hidden children before the break. An unbroken set has eight.
 */
#include "engine/graphics/fracture.h"
#include "engine/script/vm.h"
#include "game/grab/prop_item.h"
#include "game/props/breakable.h"
#include "game/scripts/observer.h"
#include "tests/game/patient/patient.h"

#include <map>

using namespace engine;
using namespace Hestan;

namespace {
// True when the triangles use each edge equally often in both directions.
bool isClosed(const Mesh& mesh) {
    using Point = std::array<float, 3>;
    // Counts an edge up in one direction and down in the other, so two neighbouring triangles, A
    // to B and B to A, add up to 0. Corners are compared by position, not by index, because a mesh
    // may repeat a vertex to give it another normal. Positions must match exactly.
    std::map<std::pair<Point, Point>, int> edges;
    auto all = mesh.triangles();
    for (size_t t = 0; t + 2 < all.size(); t += 3)
        for (size_t i = 0; i < 3; ++i) {
            const Vector3 &a = mesh.vertices[all[t + i]], &b = mesh.vertices[all[t + (i + 1) % 3]];
            Point from{a.x, a.y, a.z}, to{b.x, b.y, b.z};
            // Edges of zero length match neither case and are left out.
            if (from < to) ++edges[{from, to}];
            else if (to < from) --edges[{to, from}];
        }
    return std::ranges::all_of(edges, [](auto& edge) { return edge.second == 0; });
}
// Adds the signed volumes of the tetrahedra between each triangle and the origin; parts outside
// the mesh cancel out. This holds only for closed meshes. The final abs() makes the winding
// direction irrelevant.
float volumeOf(const Mesh& mesh) {
    float volume = 0;
    auto all = mesh.triangles();
    for (size_t t = 0; t + 2 < all.size(); t += 3)
        volume += dot(mesh.vertices[all[t]], cross(mesh.vertices[all[t + 1]], mesh.vertices[all[t + 2]])) / 6;
    return std::abs(volume);
}
}

TEST(Fracture, PiecesAreClosedAndKeepTheVolume) {
    auto tube = Mesh::cylinder(0.05f, 0.2f); // open at both ends
    auto sides = tube->triangles();
    std::vector<uint32_t> open;
    for (size_t t = 0; t + 2 < sides.size(); t += 3)
        if (std::abs(tube->normals[sides[t]].y) < 0.5f) open.insert(open.end(), {sides[t], sides[t + 1], sides[t + 2]});
    tube->setTriangles(open);
    ASSERT_FALSE(isClosed(*tube));
    for (auto& [name, mesh] : {std::pair("ball", Mesh::sphere(0.1f)),
                               {"box", Mesh::box(Vector3(0.1f, 0.3f, 0.2f))},
                               {"can", Mesh::cylinder(0.05f, 0.2f)},
                               {"tube", tube}}) {
        SCOPED_TRACE(name);
        // The seed is the same for each mesh, so a failure can be repeated.
        Random random(3);
        auto pieces = fracture(*mesh, 8, random);
        EXPECT_EQ(pieces.size(), 8u);
        float volume = 0;
        for (auto& piece : pieces) {
            EXPECT_TRUE(isClosed(*piece));
            volume += volumeOf(*piece);
        }
        // An open tube has no volume of its own, so its pieces are compared with the closed
        // cylinder.
        EXPECT_NEAR(volume / volumeOf(mesh == tube ? *Mesh::cylinder(0.05f, 0.2f) : *mesh), 1, 0.01f);
    }
}

TEST(Fracture, AHandIsEmptyAfterItsItemBreaksWhateverListenersDo) {
    // What a listener may do in the middle of the break: nothing, destroy the pot, break it again,
    // or drop it from the hand.
    std::vector<std::function<void(SceneObject&)>> listeners = {
        [](SceneObject&) {}, [](SceneObject& pot) { pot.destroyNow(); },
        [](SceneObject& pot) { pot.get<Breakable>()->Demolish(pot.position()); },
        [](SceneObject& pot) { pot.get<Grabbable>()->DropItem(pot.get<Grabbable>()->GetPrimaryGrabber()); }};
    for (auto& listener : listeners) {
        GameWorld world;
        // Without gravity, the pot and the arrow stay where the hand and the blow expect them.
        physics().gravity = Vector3(0);
        Grabbable& pot = world.item("Pot", {0, 1, 0}, Vector3(0.1f));
        pot.object().add<MeshRenderer>().setSharedMesh(Mesh::box(Vector3(0.1f)));
        auto& breakable = pot.object().add<Breakable>();
        Grabbable& arrow = world.item("Arrow", {0, 1, 0.1f}, Vector3(0.02f));
        // The arrow sticks in the pot, so it must be let go when the pot breaks.
        arrow.AttachToGrabbable(&pot, ControllerHand::None, 0, true, nullptr, PunctureType::Npc);
        TestHand hand(world, ControllerHand::Right, {0, 1, 0}, true);
        hand.grab();
        ASSERT_EQ(hand.grabber->HeldGrabbable, &pot);
        breakable.OnDemolished.add([&] { listener(pot.object()); });
        breakable.Demolish({0, 1, -0.1f});
        // Checked before another frame runs: the hand must be empty as soon as Demolish() returns.
        EXPECT_FALSE(hand.grabber->HoldingItem());
        world.frames(3);
        EXPECT_FALSE(arrow.BAttachToGrabbable());
        EXPECT_FALSE(arrow.object().get<Body>()->isKinematic());
        int shards = 0;
        world.each<Body>([&](Body& body) { shards += body.object().name() == "Shard" && body.isActive(); });
        // Also for the listener that breaks the pot again: a second set would make 16.
        EXPECT_EQ(shards, 8);
    }
}

TEST(Fracture, APatientKeepsStandingWhileTheIceAroundThemBreaks) {
    PatientScene scene;
    SceneObject& ice = content().load<Template>("models/ice_shell.glb")->instantiate(scene.world);
    // Kinematic, so the shell stays in place around the patient during the second before it
    // breaks.
    ice.add<Body>().setKinematic(true);
    ice.get<Body>()->setMass(20);
    auto& breakable = ice.add<Breakable>();
    scene.world.run(1);
    breakable.Demolish({0, 1, 0.4f});
    // Keeps the largest value over all frames, so that a short push counts even if the patient
    // recovers from it.
    float worst = 0;
    for (int i = 0; i < 100; ++i) {
        scene.world.frames(1);
        worst = std::max(worst, scene.worst());
    }
    EXPECT_LT(worst, 0.1f);
    // By now the pieces must have fallen: one still above 0.8 m would be hanging on the patient or
    // in the air.
    scene.world.each<Body>([&](Body& body) {
        bool isInTheAir = body.object().name() == "Shard" && body.worldCenterOfMass().y > 0.8f;
        EXPECT_FALSE(isInTheAir);
    });
}

TEST(Fracture, BlowsBreakAnItemAndItsPiecesFlyOnAndVanish) {
    GameWorld world;
    physics().gravity = Vector3(0);
    SceneObject& pot = world.box("Pot", {0, 1, 0}, Vector3(0.2f), 0.4f);
    pot.add<MeshRenderer>().setSharedMesh(Mesh::box(Vector3(0.2f)));
    auto& item = pot.add<PropItem>();
    auto& breakable = pot.add<Breakable>();
    breakable.pieceLifeTime = 1;
    auto& hammer = world.create("Hammer").add<DamageHelper>();
    hammer.damageValue = 60;
    world.frames(2);
    pot.get<Body>()->setVelocity({2, 0, 0});
    // This blow and the next must not count: first the item forbids it, then the breakable. The
    // check for 0 covers both.
    hammer.tryShatterOther(&pot, false); // the pot can't be shattered yet
    item.CouldBeShattered = true;
    breakable.damageEnabled = false;
    hammer.tryShatterOther(&pot, false);
    EXPECT_EQ(breakable.currentDamage, 0);
    breakable.damageEnabled = true;
    pot.get<Body>()->setAngularVelocity({0, 5, 0});
    // One blow of 60 isn't enough to break the pot, but two, 120 together, are.
    hammer.tryShatterOther(&pot, false);
    EXPECT_TRUE(pot.isActive());
    hammer.tryShatterOther(&pot, false);
    EXPECT_FALSE(pot.isActive());
    auto shards = [&] {
        std::vector<Body*> found;
        world.each<Body>([&](Body& body) {
            if (body.object().name() == "Shard" && body.isActive()) found.push_back(&body);
        });
        return found;
    };
    ASSERT_EQ(shards().size(), 8u);
    for (Body* shard : shards()) {
        Vector3 away = shard->worldCenterOfMass() - Vector3(0, 0.9f, 0); // the hammer struck from below
        // The pot's own 2 m/s are subtracted first; what remains must point away from the place of
        // the blow.
        EXPECT_GT(dot(shard->velocity() - Vector3(2, 0, 0), away), 0);
        EXPECT_NEAR(shard->angularVelocity().y, 5, 0.01f);
    }
    world.run(0.2);
    Vector3 mean(0);
    for (Body* shard : shards()) mean += shard->object().position() / 8.0f;
    // After 0.2 s at 2 m/s the pieces have moved 0.4 m on average, so they kept the pot's speed.
    EXPECT_NEAR(mean.x, 0.4f, 0.15f);
    // Now 1.2 s have passed since the break, more than the pieces' lifetime of 1 s.
    world.run(1);
    EXPECT_TRUE(shards().empty());
}

TEST(Fracture, PiecesDestroyedDuringTheCuttingAreMissingLater) {
    GameWorld world;
    SceneObject& pot = world.box("Pot", {0, 1, 0}, Vector3(0.2f), 0.4f);
    pot.add<MeshRenderer>().setSharedMesh(Mesh::box(Vector3(0.2f)));
    auto& breakable = pot.add<Breakable>();
    int taken = 0, left = 0;
    // The pieces appear below the pot over several frames. Two are destroyed as soon as they are
    // found, with at most 20 frames of waiting, so the test can't hang if none appear.
    for (int i = 0; i < 20 && taken < 2; ++i, world.frames(1))
        if (SceneObject* shard = pot.child("Shard")) shard->destroyNow(), ++taken;
    breakable.Demolish({0, 1, 0});
    world.each<Body>([&](Body& body) { left += body.object().name() == "Shard" && body.isActive(); });
    // The lost pieces are neither replaced nor touched again: 8 - 2 = 6.
    EXPECT_EQ(std::pair(taken, left), std::pair(2, 6));
}

TEST(Fracture, ACopyBreaksLikeItsOriginal) {
    GameWorld world;
    SceneObject& pot = world.box("Pot", {0, 1, 0}, Vector3(0.2f), 0.4f);
    pot.add<MeshRenderer>().setSharedMesh(Mesh::box(Vector3(0.2f)));
    pot.add<Breakable>();
    world.frames(20); // the pieces are ready
    SceneObject& copy = Template::of(pot)->instantiate(world);
    world.frames(20);
    // An equal number of children shows that the copy took over the finished pieces and didn't add
    // a second set.
    EXPECT_EQ(copy.childCount(), pot.childCount());
    copy.get<Breakable>()->Demolish(copy.position());
    int pieces = 0;
    world.each<Body>([&](Body& body) { pieces += body.object().name() == "Shard" && body.isActive(); });
    EXPECT_EQ(pieces, 8);
}

// Only the first object with a mesh is cut; later ones reuse its pieces.
TEST(Fracture, ObjectsWithTheSameMeshBreakAlike) {
    // Sets up `number` pots with the same mesh one after another, breaks the last one and returns
    // where its pieces lie after a second.
    auto piecesOf = [](int number) {
        GameWorld world;
        auto whole = Mesh::box(Vector3(0.2f));
        Breakable* last = nullptr;
        for (int i = 0; i < number; ++i) {
            // The earlier pot is gone before the next one comes, so the shared pieces must outlive
            // the object they were cut for.
            if (last) last->object().destroyNow();
            SceneObject& pot = world.box("Pot", {0, 0.5f, 0}, Vector3(0.2f), 0.4f);
            // Keeps the pot from falling during the frames before the break, whose number differs
            // between the runs.
            pot.get<Body>()->setKinematic(true);
            pot.add<MeshRenderer>().setSharedMesh(whole);
            last = &pot.add<Breakable>();
            world.frames(2);
        }
        last->Demolish({0.1f, 0.5f, 0});
        world.run(1);
        std::vector<Pose> poses;
        world.each<Body>([&](Body& body) {
            if (body.object().name() == "Shard" && body.isActive()) poses.push_back(body.object().pose());
        });
        return poses;
    };
    auto first = piecesOf(1), third = piecesOf(3);
    ASSERT_EQ(first.size(), 8u);
    ASSERT_EQ(third.size(), 8u);
    for (size_t i = 0; i < first.size(); ++i) {
        // Compared exactly: the same pieces from the same start must also move alike, and the
        // smallest difference in the cut would show after a second.
        EXPECT_EQ(third[i].position, first[i].position) << i;
        EXPECT_EQ(third[i].rotation, first[i].rotation) << i;
    }
}
