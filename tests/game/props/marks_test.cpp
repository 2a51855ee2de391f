/*
 * Tests the marks that props leave: stickers and plasters put down by contacts, projections cast
 * by cups, and water that fades a mark in its way. The MarksOfProps tests share one wall and one
 * mark template; they pass contacts to the props or let frames run, then look at the wall's
 * children, the callbacks or what script functions recorded. Most limits are counted as marks
 * arrive, so the order and spacing of the contacts decide which mark goes. The last test uses the
 * Studio fixture to put a mark on a patient's skin, and checks both the mesh it covers and the
 * rendered picture.
 */
#include "engine/graphics/decal.h"
#include "engine/graphics/skin_place.h"
#include "engine/physics/physics.h"
#include "engine/script/vm.h"
#include "game/patient/game_data_controller.h"
#include "game/props/decal_base.h"
#include "game/props/projection_decal.h"
#include "game/props/prop_decal.h"
#include "game/props/water_gun.h"
#include "game/render/decal_projector_helper.h"
#include "tests/support/player.h"
#include "tests/support/studio.h"

using namespace engine;

namespace {
struct MarksOfProps : testing::Test {
    PlayWorld world;
    Vm vm;
    // The wall is 0.2 thick and centred on z = 1, so its front face lies at z = 0.9, the depth
    // that touch() reports and where the water has to end.
    SceneObject& wall = world.box("Wall", {0, 0, 1}, {4, 4, 0.2f});
    Keep<Template> mark = Template::parse(R"({"name": "Mark", "components": [{"type": "engine.DecalProjector", "pivot": [0, 0, 0]}, {"type": "DecalProjectorHelper"}]})", "Mark");

    Contact touch() { // the front of the wall
        Contact contact;
        // The normal points out of the wall, towards -z, so a mark that looks into the wall has a
        // forward of +z.
        contact.points.push_back({.position = {0, 0, 0.9f}, .normal = {0, 0, -1}, .otherCollider = wall.get<Collider>()});
        return contact;
    }
    int marksOnWall() const { return wall.childCount(); }
};
}

TEST_F(MarksOfProps, TheOldestStickerGoesWhicheverPropLeftIt) {
    std::vector<DecalSticker*> props;
    for (int i = 0; i < 3; ++i) {
        auto& sticker = world.create("Sticker").add<DecalSticker>();
        sticker.DecalObj = mark, sticker.TriggerOnCollision = sticker.UseGlobalMaxNum = true;
        props.push_back(&sticker);
    }
    world.frames(1);
    props[0]->onContactBegin(touch());
    props[0]->onContactBegin(touch()); // too soon
    ASSERT_EQ(marksOnWall(), 1);
    // A Ref turns false once its object is destroyed, so the test can ask later whether this mark
    // is gone.
    Ref<SceneObject> first = wall.childAt(0);
    EXPECT_GT(first->forward().z, 0.99f); // it looks into the wall
    EXPECT_NEAR(first->get<DecalProjector>()->size.z, 0.3f, 1e-6f);
    // Nine more marks, shared out by i % 3, make ten with the first one. The pause of 0.6 seconds
    // keeps each contact from coming too soon.
    for (int i = 1; i < 10; ++i) {
        world.run(0.6);
        props[size_t(i % 3)]->onContactBegin(touch());
    }
    EXPECT_TRUE(first);
    world.run(0.6);
    // The eleventh mark comes from props[1], yet the one that goes was left by props[0]: the limit
    // counts across the props.
    props[1]->onContactBegin(touch());
    world.frames(1);
    EXPECT_FALSE(first);
    EXPECT_EQ(marksOnWall(), 10);

    // After this pause a refusal can only come from the wall's layer, not from the time since the
    // last contact.
    world.run(0.6);
    wall.setLayer(27); // a patient's skin, but nobody is treated
    props[1]->onContactBegin(touch());
    EXPECT_EQ(marksOnWall(), 10);
}

TEST_F(MarksOfProps, ScriptsGetOnlyOldMarksThatAreStillThere) {
    auto& prop = world.create("Plaster").add<PropDecal>();
    // With no delay, three contacts in a row leave three marks. lua_destroy hands an evicted mark
    // to the callback instead of destroying it, so evicted[0] still exists.
    prop.decalObj = mark, prop.maxNum = 2, prop.lua_destroy = true, prop.delay = 0;
    std::vector<Ref<SceneObject>> made, evicted;
    prop.InitCallBack([&](SceneObject* decal) { made.emplace_back(decal); }, [&](SceneObject* decal) { evicted.emplace_back(decal); });
    world.frames(1);
    for (int i = 0; i < 3; ++i) prop.onContactBegin(touch());
    ASSERT_EQ(made.size(), 3u);
    ASSERT_EQ(evicted.size(), 1u);
    EXPECT_TRUE(evicted[0] && evicted[0] == made[0]);
    made[1]->destroy(); // faded
    // The prop still lists made[1] and made[2]. This contact pushes out made[1], which is gone, so
    // no callback follows; the next one pushes out made[2].
    prop.onContactBegin(touch());
    EXPECT_EQ(evicted.size(), 1u);
    prop.onContactBegin(touch());
    ASSERT_EQ(evicted.size(), 2u);
    EXPECT_TRUE(evicted[1] == made[2]);
}

TEST_F(MarksOfProps, CupsShareTheirLimitAndTheirOwnListsAgree) {
    vm.run("gone = {} function destroy(_, mark) gone[#gone + 1] = mark end");
    std::vector<ProjectionDecalCupping*> cups;
    for (int i = 0; i < 3; ++i) {
        SceneObject& cup = world.create("Cup");
        cup.setPosition({float(i) * 0.3f, 0, 0.85f});
        auto& added = cup.add(classOf<ProjectionDecalCupping>(), [&](Component& component) {
            auto set = [&](const char* name, const Value& value) { classOf<ProjectionDecalCupping>().field(name)->write(&component, value); };
            set("_rayDirection", "Forward"), set("_enableSharedCountLimit", true), set("_isDestroyByLua", true);
            set("_projectorTemplate", mark);
        });
        cups.push_back(static_cast<ProjectionDecalCupping*>(&added));
        cups.back()->LuaDestroyProjector = Keep<Function>(vm.global("destroy").function());
    }
    world.frames(2);
    std::vector<Ref<SceneObject>> made;
    for (int i = 0; i < 11; ++i) {
        ProjectionDecalCupping& cup = *cups[size_t(i % 3)];
        // A cup that has not moved since its last projection makes no new one, so it first takes a
        // step of 0.05.
        cup.object().move({0, 0.05f, 0}, true);
        cup.DoProjection();
        cup.DoProjection(); // it has not moved since
        made.emplace_back(cup.GeneratedProjectors().back()->object());
        world.frames(2);
        if (i == 4) made[0]->destroyNow(); // by hand
    }
    Keep<Table> gone(vm.global("gone").table());
    EXPECT_EQ(gone->length(), 0u); // the oldest one was gone already
    // The eleventh mark only pushed out made[0], which was destroyed by hand. This twelfth one
    // exceeds ten living marks, so the script gets made[1].
    cups[0]->object().move({0, 0.05f, 0}, true);
    cups[0]->DoProjection();
    ASSERT_EQ(gone->length(), 1u);
    EXPECT_EQ(gone->get(1).object(), made[1].get());
    size_t listed = 0;
    // made[1] was cast by cups[1] but pushed out by cups[0], so a sum of ten shows that it also
    // left its owner's list.
    for (auto* cup : cups) listed += cup->GeneratedProjectors().size();
    EXPECT_EQ(listed, 10u);
    EXPECT_GT(made[1]->forward().z, 0.99f);
}

TEST_F(MarksOfProps, WaterTellsWhomItHitsInTheirOrderAndWashesMarks) {
    vm.run("said = '' function says(what) return function(_, point) said = said .. what .. ' ' where = point end end");
    wall.setName("Ground");
    auto says = [&](const char* what) { return Keep<Function>(vm.global("says").function()->call(what).function()); };
    SceneObject &gun = world.create("Gun"), &ball = world.box("Ball", {0, 0, 0.5f}, Vector3(0.1f), 1);
    ball.get<Body>()->setKinematic(true);
    auto& own = gun.add<PropItem>();
    own.luaOnWaterGunHitNpc = says("npc"), own.luaOnWaterGunHitGround = says("ground");
    auto& other = ball.add<PropItem>();
    other.propType = PropType::Cloth, other.luaOnWaterGunHit = says("prop");
    SceneObject& behind = world.box("Behind", {0, 0, 2}, Vector3(1), 1);
    behind.get<Body>()->setKinematic(true);
    // This box has the type the gun looks for, so only its place behind the wall keeps its word
    // out of the recorded text.
    behind.add<PropItem>().propType = PropType::Cloth;
    behind.get<PropItem>()->luaOnWaterGunHit = says("behind");
    auto& water = static_cast<WaterGunV2&>(gun.add(classOf<WaterGunV2>(), [&](Component& component) {
        classOf<WaterGunV2>().field("waterPointTransform")->write(&component, gun);
        // at() gives an untyped pointer to the field, so this cast has to name the field's exact
        // type.
        static_cast<std::vector<PropType>*>(classOf<WaterGunV2>().field("detectionTypes")->at(&component))->push_back(PropType::Cloth);
    }));
    world.frames(2);
    water.forceUse = true;
    world.frames(4);
    EXPECT_EQ(vm.global("said").text(), "prop npc ground prop npc ground ");
    EXPECT_LT(distance(Vector3(vm.global("where").vector()), {0, 0, 0.9f}), 0.01f);

    // The sticker hangs between the gun and the ball. Its collider is a trigger that the water,
    // still forced on, meets on its way.
    Pose pose{{0, 0, 0.3f}};
    SceneObject& sticker = mark->instantiate(world, nullptr, &pose);
    sticker.add<BoxCollider>().setSize(Vector3(0.1f));
    sticker.get<BoxCollider>()->setTrigger(true);
    sticker.get<DecalProjectorHelper>()->fadeMode = FadeMode::Linear;
    world.frames(10);
    EXPECT_LT(sticker.get<DecalProjector>()->fadeFactor, 0.95f);
}

// It lies on the side of the limb where it was put, and shows nowhere else.
TEST_F(Studio, AMarkOnSkinCoversItsSpotOnly) {
    physics().gravity = Vector3(0);
    Pose here{{0, -1.1f, 0}, euler(0, 180, 0)};
    SceneObject& patient = content().load<Template>("patient/patient.json")->instantiate(world, nullptr, &here);
    world.frames(3);
    auto* skin = patient.descendant("body")->get<SkinnedMeshRenderer>();
    ASSERT_TRUE(skin);
    SceneObject* hand = patient.descendant("RagdollRoot")->descendant("Bip001 L Hand");
    // The search starts 0.2 in front of the hand, so it finds skin on the side that faces -z.
    SkinPlace place = nearestPlace(*skin, *hand, hand->toLocal(hand->position() + Vector3(0, 0, -0.2f)));
    SceneObject& mark = world.create("Mark");
    mark.setPose(place.point, lookRotation(-place.normal, up));
    auto& projector = mark.add<DecalProjector>();
    // The box is 0.05 wide but 0.3 deep, enough to reach through a hand, which is why the far side
    // is checked too.
    projector.material = Material::of("Decal"), projector.pivot = Vector3(0), projector.size = {0.05f, 0.05f, 0.3f};
    projector.material->setColor("_BaseColor", {1, 0, 0, 1});
    mark.setParent(hand);

    Mesh* covered = projector.patchOn(*skin).cover(projector.boxMatrix(), mark.position(), *skin->shownMesh());
    ASSERT_TRUE(covered && covered->vertexCount() > 3);
    EXPECT_LT(covered->vertexCount(), 400);
    for (const Vector3& vertex : covered->vertices) EXPECT_LT(distance(vertex, place.point), 0.1f);

    auto redFrom = [&](const Vector3& side) {
        eye.setPosition(place.point + side * 0.4f);
        eye.lookAt(place.point);
        camera.nearClip = 0.01f;
        look();
        int red = 0;
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                Color c = picture->pixel(x, y);
                // Skin is reddish as well, so red has to exceed three times green: (0.8, 0.6, 0.5)
                // fails because 0.8 < 1.8, while (0.5, 0.05, 0) counts.
                red += c.r > 0.1f && c.r > 3 * c.g;
            }
        return red;
    };
    EXPECT_GT(redFrom(place.normal), 25);
    EXPECT_EQ(redFrom(-place.normal), 0);
}
