#include "engine/graphics/fracture.h"
#include "engine/script/vm.h"
#include "game/props/breakable.h"
#include "game/grab/prop_item.h"
#include "game/scripts/observer.h"
#include "tests/support/player.h"

#include <map>

using namespace engine;

namespace {
// Every edge is gone along as often one way as the other.
bool isClosed(const Mesh& mesh) {
    using Place = std::array<float, 3>;
    std::map<std::pair<Place, Place>, int> edges;
    auto all = mesh.triangles();
    for (size_t t = 0; t + 2 < all.size(); t += 3)
        for (size_t i = 0; i < 3; ++i) {
            const Vector3 &a = mesh.vertices[all[t + i]], &b = mesh.vertices[all[t + (i + 1) % 3]];
            Place from{a.x, a.y, a.z}, to{b.x, b.y, b.z};
            if (from < to) ++edges[{from, to}];
            else if (to < from) --edges[{to, from}];
        }
    return std::ranges::all_of(edges, [](auto& edge) { return edge.second == 0; });
}
float volumeOf(const Mesh& mesh) {
    float volume = 0;
    auto all = mesh.triangles();
    for (size_t t = 0; t + 2 < all.size(); t += 3)
        volume += dot(mesh.vertices[all[t]], cross(mesh.vertices[all[t + 1]], mesh.vertices[all[t + 2]])) / 6;
    return std::abs(volume);
}
}

TEST(Fracture, PiecesAreClosedAndMakeUpTheWhole) {
    for (auto& [name, mesh] : {std::pair("ball", Mesh::sphere(0.1f)), {"box", Mesh::box(Vector3(0.1f, 0.3f, 0.2f))}, {"can", Mesh::cylinder(0.05f, 0.2f)}}) {
        SCOPED_TRACE(name);
        Random random(3);
        auto pieces = fracture(*mesh, 8, random);
        EXPECT_EQ(pieces.size(), 8u);
        float volume = 0;
        for (auto& piece : pieces) {
            EXPECT_TRUE(isClosed(*piece));
            volume += volumeOf(*piece);
        }
        EXPECT_NEAR(volume / volumeOf(*mesh), 1, 0.01f);
    }
}

TEST(Fracture, AThingBreaksUnderABlowAndItsPiecesFlyOnAndVanish) {
    PlayWorld world;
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
    hammer.tryShatterOther(&pot, false); // it can't be shattered
    EXPECT_EQ(breakable.currentDamage, 0);
    item.CouldBeShattered = true;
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
    world.run(0.2);
    Vector3 mean(0);
    for (Body* shard : shards()) mean += shard->object().position() / 8.0f;
    EXPECT_NEAR(mean.x, 0.4f, 0.15f);
    world.run(1);
    EXPECT_TRUE(shards().empty());
}
