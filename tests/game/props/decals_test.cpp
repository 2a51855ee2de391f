/*
 * Makes props leave marks on a wall and on a patient's skin, and checks which marks remain and
 * where they lie. The PropDecals tests hand made-up contacts to props, or place cups before a
 * wall, and compare the existing marks with the limits, the callbacks and the props' own lists.
 * The tests on skin let a projector work out a cover, bend a sheet to the posed mesh and compare
 * its vertices with the spot aimed at, or render the scene and judge pixels.
 */
#include "engine/animation/animator.h"
#include "engine/graphics/decal.h"
#include "engine/graphics/liquid.h"
#include "engine/graphics/skin_point.h"
#include "engine/physics/physics.h"
#include "engine/script/vm.h"
#include "game/patient/game_data_controller.h"
#include "game/props/decal_base.h"
#include "game/props/projection_decal.h"
#include "game/props/prop_decal.h"
#include "game/props/water_gun_v2.h"
#include "game/render/decal_projector_helper.h"
#include "tests/game/patient/patient.h"
#include "tests/support/studio.h"

using namespace engine;

namespace {
// The wall is centred at z = 1 and 0.2 thick, so its front is at 0.9, where touch() puts its
// contact. The normal points back towards -z, so a mark that looks into the wall has a forward z
// near 1.
struct PropDecals : testing::Test {
    GameWorld world;
    Vm vm;
    SceneObject& wall = world.box("Wall", {0, 0, 1}, {4, 4, 0.2f});
    Keep<Template> mark = Template::parse(
        R"({"name": "Mark", "components": [{"type": "engine.DecalProjector", "pivot": [0, 0, 0]}, {"type": "DecalProjectorHelper"}]})",
        "Mark");

    Contact touch() { // a contact with the front of the wall
        Contact contact;
        contact.points.push_back(
            {.position = {0, 0, 0.9f}, .normal = {0, 0, -1}, .otherCollider = wall.get<Collider>()});
        return contact;
    }
    int marksOnWall() const { return wall.childCount(); }
};
}

TEST_F(PropDecals, TheOldestStickerIsRemovedWhicheverPropMadeIt) {
    std::vector<DecalSticker*> props;
    for (int i = 0; i < 3; ++i) {
        auto& sticker = world.create("Sticker").add<DecalSticker>();
        sticker.DecalObj = mark, sticker.TriggerOnCollision = sticker.UseGlobalMaxNum = true;
        props.push_back(&sticker);
    }
    world.frames(1);
    props[0]->onContactBegin(touch());
    props[0]->onContactBegin(touch()); // ignored, because it follows too soon
    ASSERT_EQ(marksOnWall(), 1);
    Ref<SceneObject> first = wall.childAt(0);
    EXPECT_GT(first->forward().z, 0.99f); // the mark is projected into the wall
    EXPECT_NEAR(first->get<DecalProjector>()->size.z, 0.3f, 1e-6f);
    // Nine more contacts go round the three props, which makes ten marks with the first one. That
    // one still exists afterwards, so ten marks are within the limit.
    for (int i = 1; i < 10; ++i) {
        world.run(0.6);
        props[size_t(i % 3)]->onContactBegin(touch());
    }
    EXPECT_TRUE(first);
    world.run(0.6);
    // The eleventh mark comes from props[1], while the oldest was made by props[0]. The limit
    // therefore counts across props, not for each one.
    props[1]->onContactBegin(touch());
    world.frames(1);
    EXPECT_FALSE(first);
    EXPECT_EQ(marksOnWall(), 10);

    // Without this pause the contact could be ignored for coming too soon, and the unchanged count
    // would say nothing about the layer.
    world.run(0.6);
    wall.setLayer(27); // the layer of a patient's skin, but there is no patient
    props[1]->onContactBegin(touch());
    EXPECT_EQ(marksOnWall(), 10);
}

TEST_F(PropDecals, ScriptsReceiveOldMarksOnlyWhileTheyExist) {
    auto& prop = world.create("Plaster").add<PropDecal>();
    prop.decalObj = mark, prop.maxNum = 2, prop.lua_destroy = true, prop.delay = 0;
    std::vector<Ref<SceneObject>> made, evicted;
    prop.InitCallBack([&](SceneObject* decal) { made.emplace_back(decal); },
                      [&](SceneObject* decal) { evicted.emplace_back(decal); });
    world.frames(1);
    for (int i = 0; i < 3; ++i) prop.onContactBegin(touch());
    ASSERT_EQ(made.size(), 3u);
    ASSERT_EQ(evicted.size(), 1u);
    // With lua_destroy set, the evicted mark still exists when the second callback receives it.
    // Destroying it is left to the receiver.
    EXPECT_TRUE(evicted[0] && evicted[0] == made[0]);
    made[1]->destroy(); // faded
    // The limit is two. After the third contact the prop keeps made[1] and made[2]; with made[1]
    // destroyed, the fourth mark fits without an eviction. The fifth then pushes out made[2], not
    // the destroyed one.
    prop.onContactBegin(touch());
    EXPECT_EQ(evicted.size(), 1u);
    prop.onContactBegin(touch());
    ASSERT_EQ(evicted.size(), 2u);
    EXPECT_TRUE(evicted[1] == made[2]);
}

TEST_F(PropDecals, CupsShareOneLimitAndListTheirOwnMarks) {
    // This destroy() only records the mark and leaves it in the world, so the test can still look
    // at made[1] after it was handed over.
    vm.run("gone = {} function destroy(_, mark) gone[#gone + 1] = mark end");
    std::vector<ProjectionDecalCupping*> cups;
    for (int i = 0; i < 3; ++i) {
        SceneObject& cup = world.create("Cup");
        cup.setPosition({float(i) * 0.3f, 0, 0.85f});
        // The fields are written by name through the class description, inside the callback that
        // add() gets, so they are set before the frames below run.
        auto& added = cup.add(classOf<ProjectionDecalCupping>(), [&](Component& component) {
            auto set = [&](const char* name, const Value& value) {
                classOf<ProjectionDecalCupping>().field(name)->write(&component, value);
            };
            set("_rayDirection", "Forward"), set("_enableSharedCountLimit", true), set("_isDestroyByLua", true);
            set("_projectorTemplate", mark);
        });
        cups.push_back(static_cast<ProjectionDecalCupping*>(&added));
        cups.back()->LuaDestroyProjector = Keep<Function>(vm.global("destroy").function());
    }
    world.frames(2);
    std::vector<Ref<SceneObject>> made;
    // Eleven marks are made in turn by three cups, but made[0] is destroyed after the fifth, so
    // ten remain and the limit of ten has evicted nothing. The cup moves 5 cm before each
    // projection, because an unmoved cup makes no mark.
    for (int i = 0; i < 11; ++i) {
        ProjectionDecalCupping& cup = *cups[size_t(i % 3)];
        cup.object().move({0, 0.05f, 0}, true);
        cup.DoProjection();
        cup.DoProjection(); // ignored, because the cup hasn't moved
        made.emplace_back(cup.GeneratedProjectors().back()->object());
        world.frames(2);
        if (i == 4) made[0]->destroyNow(); // destroyed by the test, not by the limit
    }
    Keep<Table> gone(vm.global("gone").table());
    EXPECT_EQ(gone->length(), 0u); // the oldest mark had already been destroyed
    cups[0]->object().move({0, 0.05f, 0}, true);
    cups[0]->DoProjection();
    ASSERT_EQ(gone->length(), 1u);
    EXPECT_EQ(gone->get(1).object(), made[1].get());
    // Twelve marks were made. The cups no longer list made[0], which was destroyed, nor made[1],
    // which the limit handed to the script, although that object still exists.
    size_t listed = 0;
    for (auto* cup : cups) listed += cup->GeneratedProjectors().size();
    EXPECT_EQ(listed, 10u);
    EXPECT_GT(made[1]->forward().z, 0.99f);

    vm.setGlobal("cup", Value(cups[0]));
    // The cup is at z = 0.85 and the wall spans 0.9 to 1.1, so the wall lies before the first
    // point at 1.85. The second point is on the other side, where there is nothing to project on.
    vm.run(
        "reaches = {cup:CanProjectOnObject(cup.object.position + engine.Vector3(0, 0, 1)) ~= nil, cup:CanProjectOnObject(engine.Vector3(0, 0, -9)) ~= nil}");
    EXPECT_TRUE(vm.global("reaches").table()->get(1).flag());
    EXPECT_FALSE(vm.global("reaches").table()->get(2).flag());

    cups[0]->EnableProjection(); // projects automatically, also after the cup was inactive
    world.run(1);
    cups[0]->object().setActive(false);
    cups[0]->object().move({0, 0.05f, 0}, true);
    // Read while the cup is inactive, so a different last mark further down must have been made
    // after the cup came back.
    auto newest = cups[0]->GeneratedProjectors().back();
    cups[0]->object().setActive(true);
    world.run(1);
    EXPECT_NE(cups[0]->GeneratedProjectors().back(), newest);
}

// Random props make 300 marks. Some marks are washed off or destroyed, and one prop is destroyed half-way.
TEST_F(PropDecals, MarksOfAllPropsStayWithinTheirLimits) {
    struct Made {
        Ref<SceneObject> mark;
        size_t prop; // index; there are three props of each kind
        // A mark can still be reached for a while after destroy(), so the second condition leaves
        // it out of the counts at once.
        bool exists() const { return mark && !mark->isBeingDestroyed(); }
    };
    std::vector<Made> made;
    std::vector<Ref<SceneObject>> props;
    // Indexes 0 to 2 are stickers, 3 to 5 plasters, 6 to 8 cups with the shared limit, and 9 to 11
    // props with a limit of four each. The checks below select the kinds by these ranges.
    for (size_t i = 0; i < 12; ++i) {
        SceneObject& prop = world.create("Prop");
        props.emplace_back(prop);
        if (i < 3) {
            auto& sticker = prop.add<DecalSticker>();
            sticker.DecalObj = mark, sticker.TriggerOnCollision = sticker.UseGlobalMaxNum = true, sticker.Delay = 0;
            sticker.OnHitCallBack = [&made, this, i] {
                SceneObject* newest = nullptr;
                // This callback gets no mark as an argument, so the newest one is taken to be the
                // wall's last child. The walk ends at the first index without a child.
                for (int child = 0; wall.childAt(child); ++child) newest = wall.childAt(child);
                made.push_back({newest, i});
            };
        } else if (i < 6) {
            auto& plaster = prop.add<PropDecal>();
            plaster.decalObj = mark, plaster.useGlobalMaxNum = true, plaster.maxNum = 4, plaster.delay = 0;
            plaster.InitCallBack([&made, i](SceneObject* decal) { made.push_back({decal, i}); }, {});
        } else {
            const Class& kind = i < 9 ? classOf<ProjectionDecalCupping>() : classOf<ProjectionDecalPoop>();
            prop.add(kind, [&](Component& component) {
                auto set = [&](const char* name, const Value& value) { kind.field(name)->write(&component, value); };
                set("_rayDirection", "Forward"), set("_projectorTemplate", mark);
                if (i < 9) set("_enableSharedCountLimit", true);
                else set("_maxCount", 4);
            });
        }
    }
    // This caps the marks of indexes 6 to 11 together. The cups' ten and the others' three times
    // four could add up to 22, so 15 is a limit of its own.
    vm.run("ProjectionDecalBase.GlobalProjectorSharedCountLimitService.MaxCount = 15");
    world.frames(1);

    auto count = [&](size_t from, size_t to) {
        return std::ranges::count_if(
            made, [&](const Made& known) { return known.exists() && known.prop >= from && known.prop < to; });
    };
    std::array<ptrdiff_t, 4> largest{};
    while (made.size() < 300) {
        size_t i = size_t(chance().range(0, 12));
        if (!props[i]) continue;
        // get() finds nothing for the other kinds, so only one of these three branches acts in a
        // round.
        if (auto* sticker = props[i]->get<DecalSticker>()) sticker->onContactBegin(touch());
        if (auto* plaster = props[i]->get<PropDecal>()) plaster->onContactBegin(touch());
        if (auto* cup = props[i]->get<ProjectionDecalBase>()) {
            // Positions stay within 1.5 of the middle while the wall reaches 2, so the cup always
            // faces it. The new place also keeps the projection from being ignored, so back() is a
            // new mark.
            cup->object().setPosition({chance().range(-1.5f, 1.5f), chance().range(-1.5f, 1.5f), 0.85f});
            cup->DoProjection();
            made.push_back({cup->GeneratedProjectors().back()->object(), i});
        }
        // Picked only after this round's mark was added, because a growing vector would invalidate
        // the reference.
        const Made& any = made[size_t(chance().range(0, int(made.size())))];
        if (any.exists() && chance().range(0, 4) == 0) any.mark->destroy();
        if (any.exists() && chance().range(0, 4) == 0) { // washes the mark off completely
            auto* helper = any.mark->get<DecalProjectorHelper>();
            helper->fadeMode = FadeMode::Linear, helper->fadeDelta = 0.001f, helper->destroyOnFadeout = true;
            helper->onHitByWaterGun();
        }
        // The marks of the destroyed cup stay in made under index 7, so the limits are still
        // checked with them included.
        if (made.size() == 150 && props[7]) props[7]->destroyNow();
        world.frames(1);

        ptrdiff_t now[] = {count(0, 3), count(3, 6), count(6, 9), count(6, 12)}, limits[] = {10, 10, 10, 15};
        for (size_t k = 0; k < 4; ++k) {
            ASSERT_LE(now[k], limits[k]) << "after " << made.size();
            largest[k] = std::max(largest[k], now[k]);
        }
        for (size_t k : {3, 4, 5, 9, 10, 11}) ASSERT_LE(count(k, k + 1), 4) << "after " << made.size();
        for (size_t k = 6; k < 12; ++k) { // each prop lists exactly its own marks
            if (!props[k]) continue;
            auto& listed = props[k]->get<ProjectionDecalBase>()->GeneratedProjectors();
            // The lists may hold empty references and marks that are on their way out. Both are
            // skipped, by the same rule as in exists().
            ASSERT_EQ(
                std::ranges::count_if(listed, [](auto& known) { return known && !known->object().isBeingDestroyed(); }),
                count(k, k + 1))
                << "after " << made.size();
        }
        ASSERT_EQ(DecalProjectorHelper::AllDecalCount(), count(0, 12)) << "after " << made.size();
    }
    for (ptrdiff_t reached : largest) EXPECT_GE(reached, 8); // so the limits did matter
}

TEST_F(PropDecals, WaterReportsItsHitsInOrderAndWashesMarksOff) {
    vm.run("said = '' function says(what) return function(_, point) said = said .. what .. ' ' where = point end end");
    // In front of the static wall, as in rooms.
    world.box("Ground", {0, 0, 0.89f}, {4, 4, 0.02f}).get<Collider>()->setTrigger(true);
    auto says = [&](const char* what) { return Keep<Function>(vm.global("says").function()->call(what).function()); };
    SceneObject &gun = world.create("Gun"), &ball = world.box("Ball", {0, 0, 0.5f}, Vector3(0.1f), 1);
    ball.get<Body>()->setKinematic(true);
    auto& own = gun.add<PropItem>();
    own.luaOnWaterGunHitNpc = says("npc"), own.luaOnWaterGunHitGround = says("ground");
    auto& other = ball.add<PropItem>();
    other.propType = PropType::Cloth, other.luaOnWaterGunHit = says("prop");
    SceneObject& behind = world.box("Behind", {0, 0, 2}, Vector3(1), 1);
    behind.get<Body>()->setKinematic(true);
    behind.add<PropItem>().propType = PropType::Cloth;
    behind.get<PropItem>()->luaOnWaterGunHit = says("behind");
    auto& water = static_cast<WaterGunV2&>(gun.add(classOf<WaterGunV2>(), [&](Component& component) {
        classOf<WaterGunV2>().field("waterPointTransform")->write(&component, gun);
        // The field is reached as an untyped address, so the type in this cast has to match the
        // field's own type exactly.
        static_cast<std::vector<PropType>*>(classOf<WaterGunV2>().field("detectionTypes")->at(&component))
            ->push_back(PropType::Cloth);
    }));
    world.frames(2);
    water.forceUse = true;
    world.frames(4);
    // Two rounds of hits fall into the four frames. In each, the ball at 0.5 reports before the
    // ground, whose front is at 0.89 - 0.01 = 0.88. The last call leaves that point in where. The
    // prop behind the wall never speaks.
    EXPECT_EQ(vm.global("said").text(), "prop npc ground prop npc ground ");
    EXPECT_LT(distance(Vector3(vm.global("where").vector()), {0, 0, 0.88f}), 0.01f);

    Pose pose{{0, 0, 0.3f}};
    SceneObject& sticker = mark->instantiate(world, nullptr, &pose);
    // The template has no collider of its own, so the mark gets one to be found by the water. It
    // hangs at z = 0.3, before the ball.
    sticker.add<BoxCollider>().setSize(Vector3(0.1f));
    sticker.get<BoxCollider>()->setTrigger(true);
    sticker.get<DecalProjectorHelper>()->fadeMode = FadeMode::Linear;
    world.frames(10);
    EXPECT_LT(sticker.get<DecalProjector>()->fadeFactor, 0.95f);
}

// The mark is visible only on the side of the limb where it was made.
TEST_F(Studio, AMarkOnSkinCoversItsSpotOnly) {
    physics().gravity = Vector3(0);
    Pose here{{0, -1.1f, 0}, euler(0, 180, 0)};
    SceneObject& patient = content().load<Template>("patient/patient.json")->instantiate(world, nullptr, &here);
    world.frames(3);
    auto* skin = patient.descendant("body")->get<SkinnedMeshRenderer>();
    ASSERT_TRUE(skin);
    SceneObject* hand = patient.descendant("RagdollRoot")->descendant("Bip001 L Hand");
    // Searches from a point 20 cm to the hand's -z side in world space, converted to the hand's
    // own space, so that the spot found is on that side of the hand.
    SkinPoint place = nearestSkinPoint(*skin, *hand, hand->toLocal(hand->position() + Vector3(0, 0, -0.2f)));
    SceneObject& mark = world.create("Mark");
    mark.setPose(place.point, lookRotation(-place.normal, up));
    auto& projector = mark.add<DecalProjector>();
    // A depth of 0.3 is far more than a hand's thickness, so the projector's box alone would not
    // keep the mark off the far side.
    projector.material = Material::of("Decal"), projector.pivot = Vector3(0), projector.size = {0.05f, 0.05f, 0.3f};
    projector.material->setColor("_BaseColor", {1, 0, 0, 1});
    mark.setParent(hand);

    MarkSheet sheet;
    sheet.add(projector.coverOn(std::array{skin}).at(0));
    sheet.bend(*skin->shownMesh());
    ASSERT_GT(sheet.mesh->vertexCount(), 3);
    EXPECT_LT(sheet.mesh->vertexCount(), 400);
    for (const Vector3& vertex : sheet.mesh->vertices) EXPECT_LT(distance(vertex, place.point), 0.1f);
    // Also false for a mirrored mark.
    auto isUpright = [&](const Vector3& middle, const Vector3& right, const Vector3& up) {
        for (int i = 0; i < sheet.mesh->vertexCount(); ++i) {
            // Texture coordinates start at the mark's middle and are scaled by its width. A vertex
            // at (0.4, 0) must lie 0.4 * 0.05 = 2 cm to the right of the middle. In a mirrored
            // mark it would be 2 cm to the left, 4 cm away from there and far beyond the
            // tolerance.
            Vector3 from = sheet.mesh->vertices[size_t(i)] - middle;
            Vector2 at = sheet.mesh->uv[0][size_t(i)] * 0.05f;
            // The tolerance is for the mark bending around the hand.
            if (distance(at, Vector2(dot(from, right), dot(from, up))) > 0.008f) return false;
        }
        return true;
    };
    EXPECT_TRUE(isUpright(place.point, mark.right(), mark.up()));

    // The mark follows the arm when it bends.
    SceneObject* forearm = patient.descendant("b_00001_1")->descendant("Bip001 L Forearm");
    Quaternion straight = forearm->localRotation(), before = forearm->rotation();
    forearm->setLocalRotation(straight * euler(0, 0, 70));
    // The world-space turn from the old forearm rotation to the new one. The mark's own object is
    // parented elsewhere and no frame runs, so its axes are still the old ones and have to be
    // turned by this.
    Quaternion turned = forearm->rotation() * inverse(before);
    sheet.bend(*skin->shownMesh());
    SkinPoint now = currentPlace(*skin, place);
    EXPECT_GT(distance(now.point, place.point), 0.1f);
    EXPECT_TRUE(isUpright(now.point, turned * mark.right(), turned * mark.up()));
    // The pictures below aim at place.point, which is only right for the straight arm.
    forearm->setLocalRotation(straight);

    auto redFrom = [&](const Vector3& side) {
        eye.setPosition(place.point + side * 0.4f);
        eye.lookAt(place.point);
        camera.nearClip = 0.01f;
        render();
        int red = 0;
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                Color c = picture->pixel(x, y);
                // Red must be three times as strong as green, so white surfaces and plain skin
                // don't count. The minimum of 0.1 leaves out near-black pixels, whose ratio means
                // little.
                red += c.r > 0.1f && c.r > 3 * c.g;
            }
        return red;
    };
    EXPECT_GT(redFrom(place.normal), 25);
    EXPECT_EQ(redFrom(-place.normal), 0);

    // A box in front of the hand hides the mark. Once the hand wears it, the mark lies on it.
    SceneObject& box = put(Mesh::box(Vector3(0.1f)), unlit({1, 1, 1, 1}), place.point + place.normal * 0.08f).object();
    // The box is centred 8 cm out and is 10 cm wide, so it fills roughly 3 to 13 cm before the
    // skin. The eye is at 40 cm and sees the box first.
    EXPECT_EQ(redFrom(place.normal), 0);
    SceneObject* worn = patient.descendant("b_00001_1")->descendant("Bip001 L Hand");
    box.setParent(worn);
    EXPECT_GT(redFrom(place.normal), 25);
    box.setActive(false);

    // Instruments cover the mark instead, so that a cuff's gauge stays readable and a bandage clean.
    projector.size.x = projector.size.y = 0.03f;
    std::pair<std::string, Quaternion> covers[] = {
        {"blood_pressure_monitor", lookRotation(mark.up(), place.normal)},
        {"bandage_roll", lookRotation(place.normal, mark.up())}, // its hole points up
    };
    for (auto& [name, rotation] : covers) {
        SceneObject& cover = content().load<Template>("props/" + name + ".json")->instantiate(world, worn);
        cover.setPose(place.point + place.normal * 0.06f, rotation);
        mark.setActive(true);
        // The same view is counted with and without the mark. If the mark showed on the
        // instrument, the first count would be larger.
        int red = redFrom(place.normal);
        mark.setActive(false);
        EXPECT_EQ(red, redFrom(place.normal)) << name; // the gauge has a red needle
        cover.setActive(false);
    }

    // A liquid hides the mark too. Its surface is drawn without a renderer.
    mark.setActive(true);
    // The box is inactive by now, but its position still serves as the place for the liquid.
    put(Mesh::box(Vector3(0.1f)), Material::of("Liquid"), box.position()).object().add<Liquid>().level = 0.9f;
    EXPECT_EQ(redFrom(place.normal), 0);
}

// A sticker lies where it touched a seated patient, also on a knee or a broad belly. It stays on that spot of the skin
// when the patient stands up or grows.
TEST(Stickers, LieWhereTheyTouchABentBody) {
    PatientScene scene;
    SceneObject& figure = *scene.patient.descendant("b_00001_1");
    auto& skin = *figure.descendant("body")->get<SkinnedMeshRenderer>();
    figure.descendant("Bip001 Spine")->setLocalScale({1, 1.35f, 1.2f});
    struct {
        const char* name;
        Vector3 from, direction;
    } places[] = {{"left knee", {-0.1f, 0.45f, 1}, {0, 0, -1}},
                  {"right knee", {0.12f, 0.49f, 1}, {0, 0, -1}},
                  {"belly", {0.09f, 0.8f, 1}, {0, 0, -1}},
                  {"side", {1, 0.7f, 0}, {-1, 0, 0}}};
    for (auto& place : places) {
        // Each round ends with the patient standing, so they have to sit down again before the
        // next ray is cast.
        scene.patient.inChildren<Animator>()->setBool("sits", true);
        scene.world.run(2);
        // The mask lets the ray hit only layer 27, that of the patient's skin.
        Hit hit = physics().ray(place.from, place.direction, 2, 1u << 27);
        ASSERT_TRUE(hit) << place.name;
        SceneObject& mark = scene.world.create("Mark");
        mark.setPose(hit.point, lookRotation(place.direction, up));
        auto& sticker = mark.add<DecalProjector>();
        sticker.pivot = Vector3(0), sticker.size = {0.06f, 0.06f, 0.3f};
        mark.setParent(hit.object());
        auto covered = sticker.coverOn(std::array{&skin}).at(0);
        ASSERT_TRUE(covered) << place.name;
        MarkSheet sheet;
        sheet.add(covered);
        sheet.bend(*skin.shownMesh());
        auto& at = sheet.mesh->uv[0];
        // Finds the vertex closest to the mark's middle, which is where the texture coordinates
        // are nearest to zero.
        size_t middle = size_t(std::ranges::min_element(at, {}, [](auto& at) { return length(at); }) - at.begin());
        Vector3 offset = sheet.mesh->vertices[middle] - hit.point;
        // Only the shift across the mark counts. The ray hits a collider, whose surface can lie
        // above or below the drawn skin, so the depth is left out.
        Vector2 aside(dot(offset, mark.right()), dot(offset, mark.up()));
        EXPECT_LT(distance(aside, at[middle] * 0.06f), 0.01f) << place.name << " " << hit.object()->name();

        scene.patient.inChildren<Animator>()->setBool("sits", false);
        scene.world.run(2);
        // The cover is worked out anew in the other pose. An equal result means that the sticker
        // keeps its spot on the skin and doesn't project again from where it now is.
        EXPECT_EQ(sticker.coverOn(std::array{&skin}).at(0)->at, covered->at) << place.name;
        scene.patient.setLocalScale(Vector3(1.5f)); // the sticker grows, too
        EXPECT_EQ(sticker.coverOn(std::array{&skin}).at(0)->at, covered->at) << place.name;
        scene.patient.setLocalScale(Vector3(1));
    }
}

TEST_F(Studio, BandageSurroundsTheArm) {
    SceneObject& arm =
        *content().load<Template>("models/patient.glb")->instantiate(world).descendant("bpmonitor_node_l");
    SceneObject& graze = content().load<Template>("props/graze.json")->instantiate(world, &arm);
    graze.setLocalPosition({0, 0.05f, 0});
    graze.child("bandage")->setActive(true);
    SceneObject& light = sun({}).object();
    for (float angle = 0; angle < 360; angle += 30) {
        // The view direction turns around the arm's forward axis in steps of 30 degrees, so twelve
        // pictures go once around it. The light turns with the eye, so no side is judged in
        // shadow.
        Vector3 ahead = arm.rotation() * angleAxis(angle, forward) * up;
        eye.setPose(arm.position() - ahead * 0.25f, lookRotation(ahead, arm.forward()));
        light.setRotation(eye.rotation());
        render();
        Color color = colorAt(arm.position());
        // A neutral grey of 0.7 passes, as 0.7 > 0.56, while skin has too little blue for its red.
        // A black pixel fails as well, because 0 > 0 is false.
        EXPECT_GT(color.b, 0.8f * color.r) << "bare skin at " << angle << " degrees";
    }
}
