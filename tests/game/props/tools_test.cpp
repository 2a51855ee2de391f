/*
 * Runs the water gun, flamethrower, spray can and magnifier from the game's content and checks
 * what scripts, sounds, particles and pictures show of them. The jet tests build a Tool, which
 * loads one prop, connects script callbacks that append words to the Lua global said, and puts the
 * prop into a test hand. They then place boxes along the nozzle's axis, call fire, advance frames
 * and read said, sounds() or the living particles. The magnifier tests need no Tool: they compare
 * material values, or count and locate red pixels in rendered pictures.
 */
#include "engine/graphics/particles.h"
#include "engine/reflect/json.h"
#include "engine/script/vm.h"
#include "game/patient/extensions_behaviour_tree.h"
#include "game/patient/patient_eyes.h"
#include "game/props/flamethrower_detector.h"
#include "game/props/magnifier.h"
#include "game/props/spray_detector.h"
#include "game/props/water_gun_v2.h"
#include "game/render/decal_projector_helper.h"
#include "game/sound/audio_manager.h"
#include "tests/support/player.h"
#include "tests/support/studio.h"

using namespace engine;
using Hestan::ControllerHand;

namespace {
// The content's water gun, flamethrower or spray can in a right hand that can squeeze its trigger.
struct Tool {
    // The world is declared first because the hand is constructed from it, and members are
    // destroyed in reverse order, so the hand and the script machine are gone before the world is.
    GameWorld world;
    Vm vm;
    const std::string name;
    // A Ref rather than a plain reference, because tests destroy the tool and then ask whether
    // this still refers to something.
    Ref<SceneObject> object;
    Ref<SceneObject> nozzle;
    TestHand hand{world, ControllerHand::Right, {0, 1.2f, 0}};

    explicit Tool(std::string name) : name(std::move(name)) {
        physics().gravity = Vector3(0);
        AudioManager& sounds = AudioManager::Instance();
        sounds.bankAddressablePaths = {"bank:/clinic"};
        sounds.Startup();
        // Startup may return before the sound system is ready, so the world runs until it is; the
        // tests rely on sounds from their first shots.
        world.runUntil([&] { return sounds.IsInitialized(); });
        // Each call of says makes a closure that appends its own word and a space, so said records
        // both which callbacks ran and in what order. The flamethrower takes three callbacks, the
        // spray can one. A target prop is connected separately through is_prop, which is why
        // 'prop' and 'props' are different events: the first comes from the prop that was hit, the
        // second from the tool.
        vm.run(R"(
            said = ''
            local function says(what) return function() said = said .. what .. ' ' end end
            function listen(tool)
                local item = tool:GetComponent('PropItem')
                item.luaOnWaterGunHitNpc, item.luaOnWaterGunHitGround = says 'npc', says 'ground'
                local flame, spray = tool:GetComponent('FlamethrowerDetector'), tool:GetComponent('SprayDetector')
                if flame then flame:InitCallBack(says 'npc', says 'props', says 'ice') end
                if spray then spray:InitCallBack(says 'props') end
            end
            function is_prop(thing) thing:GetComponent('PropItem').luaOnWaterGunHit = says 'prop' end)");
        Pose pose{{0, 1.2f, 0}};
        // The member is read through this-> because the parameter of the same name has been moved
        // from and no longer holds the text.
        object = content().load<Template>("props/" + this->name)->instantiate(world, nullptr, &pose);
        nozzle = object->descendant(this->name + "_nozzle");
        // The three detectors are unrelated types here except for being Components, so the list is
        // set through reflection by field name. It replaces the content's list, leaving Cloth as
        // the one listed type that the targets are built for.
        JsonReader().readFields(engine::classOf(detector()), &detector(),
                                parseJson(R"({"detectionTypes": ["Cloth"]})", "test"));
        vm.global("listen").function()->call(object);
        // The hand needs some simulated time to take hold. Afterwards the constructor leaves a
        // held tool that isn't firing yet.
        hand.grab();
        world.run(0.3);
    }
    Component& detector() {
        for (const char* kind : {"WaterGunV2", "FlamethrowerDetector", "SprayDetector"})
            if (Component* found = object->get(*Class::find(kind))) return *found;
        throw Error("{0} detects nothing", name);
    }
    // The trigger value is all the water gun gets, while the other two tools also need the call
    // that a script would make. The value stays in the input, so later frames keep firing until
    // something changes it.
    void fire() {
        world.input->RightTrigger = 1;
        if (auto* flame = object->get<FlamethrowerDetector>()) flame->Fire(true);
        if (auto* spray = object->get<SprayDetector>()) spray->StartSpray();
    }
    ParticleEffect& jet() { return *object->inChildren<ParticleEffect>(true); }
    bool sounds() {
        // Zero counts as playing, since a sound that has just begun has a playing time of 0. All
        // three events are checked whichever tool is used, so a wrong sound that is left running
        // is noticed as well.
        for (const char* noise : {"water_spray", "fire_spray", "spray"})
            if (AudioManager::Instance().GetPlayingTime(std::string("event:/gameplay/") + noise) >= 0) return true;
        return false;
    }
    // Creates a box in front of the nozzle, at a right angle to the jet.
    SceneObject& box(const char* called, float metres, Vector3 size, bool hasBody = true,
                     SceneObject* parent = nullptr) {
        SceneObject& made = world.create(called, parent);
        made.setPose(nozzle->toWorld({0, 0, metres}), nozzle->rotation());
        made.add<BoxCollider>().setSize(size);
        // A kinematic body takes part in hit detection without being pushed away. Walls are made
        // without one, and that is one of the differences the target table relies on.
        if (hasBody) made.add<Body>().setKinematic(true);
        return made;
    }
};
}

// The callbacks that scripts get for an object in front of the nozzle, in order.
TEST(Tools, ReportWhatTheyHitToScripts) {
    struct Target {
        const char* what;
        const char *water, *flame, *spray;
        std::function<void(Tool&)> build;
    };
    auto prop = [](Tool& tool, PropType kind, float metres = 0.3f) {
        PropItem& item = tool.box("Prop", metres, Vector3(0.05f)).add<PropItem>();
        item.propType = kind;
        tool.vm.global("is_prop").function()->call(&item.object());
    };
    auto patient = [](Tool& tool, const char* part = "Bip001 Spine1", int layer = 27, float metres = 0.4f) {
        SceneObject &top = tool.world.create("Patient"), &figure = tool.world.create("b_00001_1", &top);
        figure.add<GraphOwner>();
        figure.add<Blackboard>();
        auto& bridge = figure.add<ExtensionsBehaviourTree>();
        bridge.AddBlackboardVariable("is_treatment", true);
        // Treatment must be on, as the flamethrower doesn't report a patient otherwise. The eyes
        // below start out white, so a green value under 1 later means that an eye has been
        // coloured.
        bridge.SetBlackboardVariable("is_treatment", true);
        for (auto* eye : {"l_eye", "r_eye"})
            tool.world.create(eye, &top).add<MeshRenderer>().setSharedMaterial(Material::plain({1, 1, 1, 1}));
        top.add<EyeGazeController>();
        tool.box(part, metres, Vector3(0.1f), true, &top).setLayer(layer);
    };
    auto wall = [](Tool& tool, const char* name = "Wall", float metres = 0.35f) -> SceneObject& {
        return tool.box(name, metres, {2, 2, 0.02f}, false);
    };
    // The three texts are what the water gun, the flamethrower and the spray can should produce.
    // The water gun says npc for a stone, a shard or a hand as well as for a patient, and nothing
    // for a bare wall. A wall at 0.2 m keeps water from the patient at 0.4 m, but the flame still
    // reports the patient.
    const Target targets[] = {
        {"a prop of a listed type", "prop npc ", "props ", "props ", [&](Tool& t) { prop(t, PropType::Cloth); }},
        {"a prop with colliders on its parts", "prop npc ", "props ", "props ",
         [&](Tool& t) {
             // The body and the PropItem sit on the parent and the two colliders on its children.
             // The mug must still be reported once, so hits are counted per prop and not per
             // collider.
             SceneObject& item = t.world.create("Mug");
             item.add<Body>().setKinematic(true);
             item.add<PropItem>().propType = PropType::Cloth;
             for (float metres : {0.3f, 0.35f}) t.box("mug_collider", metres, Vector3(0.02f), false, &item);
             t.vm.global("is_prop").function()->call(&item);
         }},
        {"another prop", "npc ", "", "", [&](Tool& t) { prop(t, PropType::Stone); }},
        {"a patient", "npc ", "npc ", "", [&](Tool& t) { patient(t); }},
        {"a patient behind a wall", "", "npc ", "", [&](Tool& t) { wall(t, "Wall", 0.2f), patient(t); }},
        {"the ground", "ground ", "", "", [&](Tool& t) { wall(t, "Ground"); }},
        {"a wall", "", "", "", [&](Tool& t) { wall(t); }},
        {"a prop before the ground", "prop npc ground ", "props ", "props ",
         [&](Tool& t) { wall(t, "Ground"), prop(t, PropType::Cloth, 0.2f); }},
        {"a piece of ice", "npc ", "ice ", "",
         [&](Tool& t) { t.box("shard", 0.3f, Vector3(0.05f)).setTag("IceShell"); }},
        {"all that burns", "prop npc ", "props ice npc ", "props ",
         [&](Tool& t) {
             // The objects are created in the reverse of the order expected from the flamethrower,
             // so that creation order can't produce the right text by chance.
             patient(t), t.box("shard", 0.25f, Vector3(0.05f)).setTag("IceShell"), prop(t, PropType::Cloth, 0.2f);
         }},
        {"a hand", "npc ", "", "", [&](Tool& t) { t.box("Palm", 0.3f, Vector3(0.05f)).setTag("Hand"); }},
        {"an eye", "npc ", "", "red ", [&](Tool& t) { patient(t, "yanqiu_l_root", 0); }},
        {"a mark on a wall", "washed ", "", "",
         [&](Tool& t) {
             SceneObject& on = wall(t);
             // The wall's centre is at 0.35 m and it is 0.02 m thick, so its front face is at 0.34
             // m, exactly where the mark goes. As a child of the wall, the mark is removed along
             // with it.
             Pose pose{t.nozzle->toWorld({0, 0, 0.34f}), t.nozzle->rotation()};
             content()
                 .load<Template>("props/sticker_mark")
                 ->instantiate(t.world, &on, &pose)
                 .get<DecalProjectorHelper>()
                 ->fadeMode = FadeMode::Linear;
         }},
    };
    for (std::string name : {"water_gun", "flamethrower", "spray_can"}) {
        Tool tool(name);
        ASSERT_TRUE(tool.object->get<Hestan::Grabbable>()->BeingHeld) << name;
        // The roots are noted once the tool and the hand exist, so the clean-up after each target
        // removes that target and nothing the next one needs.
        std::vector<SceneObject*> before = tool.world.roots();
        for (auto& target : targets) {
            target.build(tool);
            tool.world.frames(1);
            tool.fire();
            // Cleared after fire, so that words count only if they come from the frames that
            // follow, and nothing remains from the previous target.
            tool.vm.run("said = ''");
            tool.world.frames(name == "water_gun" ? 2 : 1);
            std::string said = tool.vm.global("said").text();
            // Reddened eyes and faded marks have no callback. They are appended to the same text
            // so that one comparison covers every effect, including those that should not occur.
            tool.world.each<EyeGazeController>([&](EyeGazeController& eyes) {
                if (eyes.object().child("l_eye")->get<Renderer>()->material()->getColor("_BaseColor").g < 1)
                    said += "red ";
            });
            tool.world.each<DecalProjector>([&](DecalProjector& mark) {
                if (mark.fadeFactor < 1) said += "washed ";
            });
            EXPECT_EQ(said, name == "water_gun"      ? target.water
                            : name == "flamethrower" ? target.flame
                                                     : target.spray)
                << name << " at " << target.what;
            // The loop walks over a copy because destroying a root can change the world's own
            // list. The frame after it lets the removal finish before the next target is built in
            // the same place.
            for (SceneObject* root : std::vector(tool.world.roots()))
                if (std::find(before.begin(), before.end(), root) == before.end()) root->destroy();
            tool.world.frames(1);
        }
    }
}

// A tool stops its jet and its sound when it is no longer held.
TEST(Tools, StopWhenTheyAreReleasedOrDisabled) {
    // Each way of stopping gets a newly built tool. In the fifth, fire is called after the
    // detector has been disabled, so starting it must not bring the jet back; the last also clears
    // the grabber's reference once the grip has opened.
    const std::pair<const char*, std::function<void(Tool&)>> ends[] = {
        {"it is released", [](Tool& t) { t.hand.squeeze(0); }},
        {"it is deactivated", [](Tool& t) { t.object->setActive(false); }},
        {"its detector is disabled", [](Tool& t) { t.detector().setEnabled(false); }},
        {"a script starts it while its detector is disabled",
         [](Tool& t) { t.detector().setEnabled(false), t.fire(); }},
        {"it is destroyed", [](Tool& t) { t.object->destroy(); }},
        {"its hand is destroyed", [](Tool& t) { t.hand.target.destroy(); }},
        {"its hand has lost its reference to it",
         [](Tool& t) { t.hand.squeeze(0), t.hand.grabber->HeldGrabbable = nullptr; }},
    };
    for (std::string name : {"water_gun", "flamethrower", "spray_can"})
        for (auto& [how, end] : ends) {
            Tool tool(name);
            tool.fire();
            tool.world.run(0.2);
            // Without this the checks below would pass for a tool that never fired at all.
            ASSERT_TRUE(tool.sounds() && tool.jet().particleCount() > 0) << name;
            end(tool);
            tool.world.frames(3);
            EXPECT_FALSE(tool.sounds()) << name << ", " << how;
            // The tool may be gone by now; testing the Ref first keeps jet() from being called
            // through an empty one. The later check, half a second on, catches a sound that starts
            // again.
            EXPECT_FALSE(tool.object && tool.jet().object().isActive()) << name << ", " << how;
            tool.world.run(0.5);
            EXPECT_FALSE(tool.sounds()) << name << ", " << how;
        }
}

// A callback can drop or destroy the tool that is just reporting its hits.
TEST(Tools, StopWhenACallbackDropsOrDestroysThem) {
    for (std::string name : {"water_gun", "flamethrower", "spray_can"})
        for (bool destroys : {true, false}) {
            Tool tool(name);
            // Two props lie in the jet, so further hits can be waiting when the first callback has
            // already dropped or destroyed the tool.
            for (float metres : {0.2f, 0.3f}) {
                PropItem& item = tool.box("Prop", metres, Vector3(0.05f)).add<PropItem>();
                item.propType = PropType::Cloth;
            }
            // Both versions of ends can be called repeatedly for one shot, so they first ask
            // whether the tool is alive or still held. Otherwise the script itself would raise the
            // errors that are counted below.
            tool.vm.run(
                destroys
                    ? "function ends() local t = TOOL if engine.IsAlive(t) then t:DestroyNow() end end"
                    : "function ends() local h = TOOL:GetComponent('Hestan.Grabbable') if h:GetPrimaryGrabber() then h:DropItem(h:GetPrimaryGrabber()) end end");
            tool.vm.run(R"(function wire(tool) TOOL = tool
                tool:GetComponent('PropItem').luaOnWaterGunHitNpc = ends
                local cone = tool:GetComponent('FlamethrowerDetector')
                if cone then cone:InitCallBack(ends, ends, ends) end
                cone = tool:GetComponent('SprayDetector')
                if cone then cone:InitCallBack(ends) end end)");
            tool.vm.global("wire").function()->call(tool.object);
            tool.fire();
            tool.world.frames(10);
            EXPECT_FALSE(tool.sounds()) << name;
            EXPECT_EQ(bool(tool.object), !destroys) << name;
            // A fault that is merely logged wouldn't fail the test on its own, so the log must
            // hold no line of level Error or Exception.
            EXPECT_EQ(std::count_if(tool.world.lines.begin(), tool.world.lines.end(),
                                    [](auto& line) {
                                        return line.level == LogLevel::Error || line.level == LogLevel::Exception;
                                    }),
                      0)
                << name;
        }
}

TEST(Tools, TheSoundEndsWithTheLastOfTwoTools) {
    Tool tool("water_gun");
    tool.fire();
    auto& other = content().load<Template>("props/water_gun")->instantiate(tool.world);
    auto& second = *other.get<WaterGunV2>();
    // No hand holds the second gun; forceUse makes it fire. Both guns play the same event, so the
    // first one's release must not silence it while the second still sprays.
    second.forceUse = true;
    tool.world.frames(3);
    tool.hand.release();
    EXPECT_TRUE(tool.sounds());
    second.forceUse = false;
    second.ForceStopFire();
    EXPECT_FALSE(tool.sounds());
}

// The visible jet matches the volume in which hits are detected: at 3 m they differ by less than 10 cm, also while the
// player walks.
TEST(Tools, TheVisibleJetMatchesTheDetectedOne) {
    for (float frame : {1 / 30.0f, 1 / 72.0f, 1 / 120.0f}) {
        Tool tool("water_gun");
        tool.fire();
        int seen = 0;
        // The step is tied to the frame time, so the hand moves at the same speed at every rate:
        // 2/30 m per frame at 30 Hz, 2/120 m at 120 Hz. The first half metre, a quarter of a
        // second, is skipped to let the jet build up.
        for (float x = 0; x < 1; x += 2 * frame) { // 2 m/s
            tool.hand.target.setPosition({x, 1.2f, 0});
            tool.world.frame(frame);
            if (x < 0.5f) continue;
            for (auto& drop : tool.jet().living()) {
                // In the nozzle's space z runs along the jet, so the length of x and y is a drop's
                // distance from the axis.
                Vector3 at = tool.nozzle->toLocal(drop.position);
                if (at.z < 2.5f || at.z > 3) continue;
                ++seen;
                EXPECT_LT(length(Vector2(at)), 0.1f) << "at " << 1 / frame;
            }
        }
        // Guards against an empty result: with no drops between 2.5 m and 3 m the loop would have
        // compared nothing.
        EXPECT_GT(seen, 100);
    }
}

TEST(Tools, NoWaterGoesThroughAWall) {
    Tool tool("water_gun");
    SceneObject& wall = tool.box("Wall", 0.5f, {2, 2, 0.1f}, false);
    tool.box("Behind", 0.8f, Vector3(0.2f));
    tool.fire();
    // The wall approaches from half a metre away, until the nozzle is 2 cm inside the wall.
    for (float metres = 0.5f; metres > 0.03f; metres -= 0.01f) {
        wall.setPosition(tool.nozzle->toWorld({0, 0, metres}));
        // The box behind the wall has a body, so water that reached it would add a word. An empty
        // text means that nothing got through in these three frames.
        tool.vm.run("said = ''");
        tool.world.frames(3);
        EXPECT_EQ(tool.vm.global("said").text(), "") << metres;
        // The limit is the wall's centre, 5 cm behind its front face. A drop may be drawn slightly
        // inside the wall but not past its middle.
        for (auto& drop : tool.jet().living()) EXPECT_LT(tool.nozzle->toLocal(drop.position).z, metres) << metres;
    }
}

TEST(Tools, EachMagnifierHasItsOwnCentre) {
    GameWorld world;
    auto& eye = world.create("Eye");
    eye.setTag("MainCamera");
    eye.add<Camera>();
    MagnifierController* lenses[2];
    for (int i : {0, 1}) {
        Pose pose{{i ? 0.2f : -0.2f, 0, 1}};
        lenses[i] =
            content().load<Template>("props/magnifier")->instantiate(world, nullptr, &pose).get<MagnifierController>();
        lenses[i]->object().get<Body>()->setKinematic(true);
    }
    world.frames(2);
    for (auto* lens : lenses) lens->EnableMagnifierOpaqueTexture();
    world.frames(2);
    auto middle = [](MagnifierController* lens) { return lens->magnifierMaterial->getVector("_CenterL").x; };
    // The lenses stand 0.2 m to the left and right of the camera's axis. If they shared one
    // material, the last to write its centre would win and the difference would be 0.
    EXPECT_GT(middle(lenses[1]) - middle(lenses[0]), 0.1f);
    // The opaque texture is one global switch with several users. It must stay on while a lens
    // still uses it, go off when the last one is disabled, deactivated or destroyed, and come back
    // when a lens that was in use is activated again.
    lenses[0]->DisableMagnifierOpaqueTexture();
    EXPECT_TRUE(MagnifierOpaqueTexture::IsEnabled());
    EXPECT_EQ(lenses[1]->magnifierMaterial->getFloat("_EnableMagnifierOpaqueTexture"), 1);
    lenses[1]->object().setActive(false); // as when the player puts it away
    EXPECT_FALSE(MagnifierOpaqueTexture::IsEnabled());
    lenses[1]->object().setActive(true);
    EXPECT_TRUE(MagnifierOpaqueTexture::IsEnabled());
    // The switch is now off although the second lens still counts itself as a user. Enabling that
    // lens again must turn it on and not return early.
    MagnifierOpaqueTexture::SetIsEnabled(false); // by a script
    lenses[1]->EnableMagnifierOpaqueTexture();
    EXPECT_TRUE(MagnifierOpaqueTexture::IsEnabled());
    lenses[1]->object().destroy();
    world.frames(1);
    EXPECT_FALSE(MagnifierOpaqueTexture::IsEnabled());
}

struct Lens : Studio {
    Lens() : Studio(320, 240) {}
};
TEST_F(Lens, MagnifiesWhatIsBehindItWhileItIsUsed) {
    physics().gravity = Vector3(0);
    eye.setPosition({0, 0, -0.5f});
    camera.nearClip = 0.01f;
    auto& magnifier = content().load<Template>("props/magnifier")->instantiate(world);
    magnifier.get<Body>()->setKinematic(true);
    SceneObject& lens = *magnifier.descendant("magnifier_lens");
    // Multiplying by the inverse of the lens's rotation aligns the lens, not the handle, with the
    // view. Turning the magnifier also moves the lens, so the shift that brings it to the origin
    // has to come second.
    magnifier.setRotation(lookRotation(eye.forward(), up) * inverse(lens.rotation()));
    magnifier.setPosition(magnifier.position() - lens.position());
    put(Mesh::box(), unlit({1, 0, 0, 1}), {0, 0, 0.3f}).object().setLocalScale(Vector3(0.02f));
    auto red = [&] {
        render(), render();
        int count = 0;
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                Color c = picture->pixel(x, y); // the glass makes the colour lighter
                // Pale red counts but grey doesn't: (0.9, 0.3) passes because 0.3 is below 0.45,
                // while (0.7, 0.7) fails.
                count += c.r > 0.6f && c.g < c.r / 2;
            }
        return count;
    };
    int usual = red();
    auto& use = *magnifier.get<MagnifierController>();
    use.EnableMagnifierOpaqueTexture();
    int larger = red();
    EXPECT_GT(usual, 20);
    // Three times the pixels means about 1.7 times the width. The check before it makes sure that
    // there were enough red pixels for the ratio to mean something.
    EXPECT_GT(larger, 3 * usual);
    use.DisableMagnifierOpaqueTexture();
    EXPECT_EQ(red(), usual);
}

TEST(Tools, BothEyesCanLookThroughAMagnifierAtAnyDistance) {
    content().addFolder(SOURCE_FOLDER "/content");
    GameWorld world;
    physics().gravity = Vector3(0);
    constexpr int width = 600;
    Display display(world, {.width = width, .height = 450, .twoEyes = true});
    auto& eyes = world.create("Eyes");
    eyes.setTag("MainCamera");
    auto& camera = eyes.add<Camera>();
    camera.nearClip = 0.01f;
    auto& magnifier = content().load<Template>("props/magnifier")->instantiate(world);
    magnifier.get<Body>()->setKinematic(true);
    magnifier.setPosition(Vector3(0, 0, 0.3f) - magnifier.descendant("magnifier_lens")->position());
    magnifier.get<MagnifierController>()->EnableMagnifierOpaqueTexture();
    auto& ball = world.create("Ball").add<MeshRenderer>();
    ball.setSharedMesh(Mesh::sphere(0.5f));
    ball.setSharedMaterial(Studio::unlit({1, 0, 0, 1}));
    for (float metres : {0.5f, 1.5f, 6.0f}) {
        // The size grows with the distance, so the ball covers the same angle each time: 1 cm
        // across at 0.5 m, 12 cm at 6 m.
        ball.object().setPosition({0, 0, metres}), ball.object().setLocalScale(Vector3(metres * 0.02f));
        world.frames(2);
        auto picture = display.picture();
        auto middle = [&](int from) {
            float sum = 0, count = 0;
            for (int y = 0; y < picture->height(); ++y)
                for (int x = from; x < from + width; ++x)
                    if (Studio::isRed(picture->pixel(x, y))) sum += float(x - from), ++count;
            // If an eye sees no red, this is 0 / 0, and the comparison below fails because the
            // result is not a number.
            return sum / count;
        };
        // With half the view's height at 30 degrees, 225 pixels / tan 30° gives a focal length of
        // about 390 pixels. The usual shift is that times the eye distance over the ball's
        // distance, and the lens should enlarge it 2.2 times.
        float shift = middle(0) - middle(width), usual = eyeDistance() / metres * 450 / 2 / std::tan(30 * toRadians);
        EXPECT_NEAR(shift, usual * 2.2f, 3) << "pixels between the eyes' pictures, at " << metres << " m";
    }
}

TEST(Tools, AJetReportsAnObjectOncePerStepHoweverManyDropsHitIt) {
    Tool tool("water_gun");
    tool.box("Wall", 0.5f, {2, 2, 0.1f}, false);
    tool.fire();
    tool.world.run(0.2, 1 / 72.0f);
    int reports = 0;
    // The listener is added after 0.2 s, when the jet has reached the wall. Twenty frames must
    // then give exactly twenty reports: fewer means a frame without one, more means that single
    // drops were reported.
    tool.jet().onHit.add([&](Ref<SceneObject> thing) { reports += thing->name() == "Wall"; });
    tool.world.frames(20, 1 / 72.0f);
    EXPECT_EQ(reports, 20);
}

TEST(Tools, ASupportingHandDoesNotPullTheTrigger) {
    Tool tool("water_gun");
    auto& gun = *tool.object->get<Hestan::Grabbable>();
    gun.SecondaryGrabBehavior = Hestan::OtherGrabBehavior::DualGrab;
    gun.TwoHandedDropBehavior = Hestan::TwoHandedDropMechanic::None;
    TestHand left(tool.world, ControllerHand::Left, tool.object->position());
    left.grab();
    ASSERT_TRUE(gun.BeingHeldWithTwoHands());
    // This pulls the right trigger only. The left hand holds the gun with its trigger open, which
    // must not interrupt the jet in any of the ten frames.
    tool.fire();
    tool.world.frames(2);
    for (int i = 0; i < 10; ++i) {
        tool.world.frames(1);
        EXPECT_TRUE(tool.jet().object().isActive() && tool.jet().particleCount() > 10) << i;
    }
    tool.hand.release(); // the other hand still holds the gun
    ASSERT_TRUE(gun.BeingHeld);
    EXPECT_FALSE(tool.sounds());
    // With the right hand gone, the left one is the holder, so its trigger now has to start the
    // gun.
    tool.world.input->LeftTrigger = 1;
    tool.world.frames(3);
    EXPECT_TRUE(tool.sounds());
}

// A moving tool is displayed slightly away from its colliders; the jet must not hit these.
TEST(Tools, KeepSprayingWhileTheyAreMoved) {
    for (std::string name : {"water_gun", "flamethrower", "spray_can"})
        for (Vector3 velocity :
             {Vector3(2, 0, 0), Vector3(-2, 0, 0), Vector3(0, 0, 2), Vector3(0, 0, -2), Vector3(0, 2, 0)}) {
            Tool tool(name);
            tool.fire();
            for (float time = 0; time < 0.6f; time += 1 / 72.0f) {
                tool.hand.target.setPosition(Vector3(0, 1.2f, 0) + velocity * time);
                tool.world.frame(1 / 72.0f);
            }
            // A steady jet holds about rate times lifetime particles: at 100 per second and 0.5 s
            // that would be 50, of which 35 must be there. Drops that hit the tool's own colliders
            // would die early and pull the count below this.
            EXPECT_GT(float(tool.jet().particleCount()), 0.7f * tool.jet().rate * tool.jet().lifetimeMin)
                << name << " " << velocity.x << " " << velocity.y << " " << velocity.z;
        }
}
