/*
 * Plays through situations at the full table of props with the player's own hands, mostly at three
 * frame rates, because highlights, contacts and presses must not depend on the length of a frame.
 * A test sets the pose of a hand's tracked device, advances the world so that the hand can follow,
 * and then counts outlines, started sounds or button events. Sounds from the settling of the scene
 * are recorded as well, so sound tests compare with a count that they took beforehand.
 */
#include "engine/audio/events.h"
#include "engine/ui/canvas.h"
#include "game/mechanisms/button.h"
#include "game/mechanisms/collision_sound.h"
#include "game/mechanisms/grab_rings.h"
#include "game/player/player_teleport.h"
#include "game/render/outline.h"
#include "game/sound/audio_manager.h"
#include "tests/support/full_hands.h"

using namespace engine;
using namespace Hestan;

namespace {
// The player's own hands at the table with all props.
struct PropsTable : FullHands {
    // The scene must be loaded before the doubled floor can be removed, and the last second lets
    // the props come to rest before a test measures anything.
    explicit PropsTable(float rate) : FullHands(rate) {
        content().load<Template>("scenes/props")->instantiate(world);
        world.find("Floor")->destroyNow(); // the room has its own
        AudioManager::Instance().initState = Varnholt::Framework::InitState::Inited;
        world.part<Audio>().record();
        run(1);
    }
    // Counts outlines that are enabled on an active object. The pointers are returned, so a test
    // can tell whether it is still the same item that is highlighted.
    std::vector<Outline*> highlighted() const {
        std::vector<Outline*> all;
        world.each<Outline>([&](Outline& light) {
            if (light.isEnabled() && light.object().isActive()) all.push_back(&light);
        });
        return all;
    }
    size_t soundCount() const { return const_cast<GameWorld&>(world).part<Audio>().startedSounds.size(); }
    // Sets the device at once, without a path. The hand needs frames afterwards to get there, so
    // sweeps call this again for each frame.
    void reach(Side& side, Vector3 place) { side.device->set(Pose{place}); }
};
constexpr float rates[] = {30, 72, 120};
}

TEST(Props, OneHighlightFollowsTheHandOverTheTable) {
    for (float rate : rates) {
        PropsTable w(rate);
        PropsTable::Side& hand = w.sides[1];
        int changes = 0;
        Outline* last = nullptr;
        w.world.find("plush_toy")->destroy(); // it is in the hand's way
        w.reach(hand, {-0.3f, 0.84f, 0.66f});
        w.run(0.5);
        // The hand travels 0.9 m in three seconds at any frame rate, from x = -0.3 to 0.6.
        for (float t = 0; t < 3; t += w.frame) {
            w.reach(hand, {-0.3f + 0.3f * t, 0.81f, 0.66f});
            w.world.frame(w.frame);
            auto highlighted = w.highlighted();
            ASSERT_LE(highlighted.size(), 1u)
                << rate << ": " << highlighted[0]->object().name() << ", " << highlighted[1]->object().name();
            Outline* now = highlighted.empty() ? nullptr : highlighted[0];
            // A gap without a highlight counts too, so passing from one item over a gap to the
            // next makes two changes. The lower bound shows that the highlight follows the hand at
            // all.
            if (now != last) ++changes;
            last = now;
        }
        EXPECT_GE(changes, 5) << rate;
        EXPECT_LE(changes, 12) << rate << ": the highlight flickers";
    }
}

TEST(Props, HighlightStaysWhileTheHandRestsAndEndsWhenItCloses) {
    for (float rate : rates) {
        PropsTable w(rate);
        PropsTable::Side& hand = w.sides[1];
        SceneObject &ball = *w.world.find("rubber_ball"), &toy = *w.world.find("bandage_roll");
        toy.setPosition(ball.position() + Vector3(0.09f, 0.01f, 0));
        // The hand is above the middle of two items that are about 9 cm apart. Being equally near
        // to both, it is where the smallest movement could make the choice jump.
        Vector3 between = (ball.position() + toy.position()) * 0.5f + Vector3(0, 0.07f, 0);
        w.reach(hand, between);
        w.run(0.5);
        auto highlighted = w.highlighted();
        ASSERT_EQ(highlighted.size(), 1u) << rate;
        for (int i = 0; i < rate * 3; ++i) { // simulates a trembling hand and inexact tracking
            w.reach(hand, between + chance().insideSphere() * 0.001f);
            w.world.frame(w.frame);
            ASSERT_EQ(w.highlighted(), highlighted) << rate << ", frame " << i;
        }
        hand.grip = 1;
        while (!hand.hand->HoldingObject()) w.world.frame(w.frame);
        EXPECT_TRUE(w.highlighted().empty()) << rate;
        w.run(0.3);
        // The hand is opened again before the player leaves. A closed hand shows no highlight
        // anyway and would prove nothing about the distance.
        hand.grip = 0;
        w.run(0.5);
        w.player->inChildren<PlayerTeleport>()->TeleportPlayer({0, 0, -3}, noRotation);
        w.run(1);
        EXPECT_TRUE(w.highlighted().empty()) << rate << ": the player is far away";
    }
}

TEST(Props, RoundItemsRollWhenPushedAndThenLieStill) {
    PropsTable w(72);
    for (const char* name : {"props/bandage_roll", "props/sticker_roll", "props/bottle", "props/spray_can",
                             "props/strawberry", "workshop/torch"}) {
        SceneObject& item = content().load<Template>(name)->instantiate(w.world);
        // Lies on its side, with the long axis along x, so that a push along z can roll it.
        item.setPose({-0.5f, 0.05f, -1.5f}, euler(0, 0, 90));
        w.run(1);
        Vector3 start = item.position(), side = item.forward();
        w.run(10);
        EXPECT_LT(distance(item.position(), start), 1e-3f) << name;
        float turned = 0; // degrees
        item.get<Body>()->setVelocity({0, 0, 1});
        for (int i = 0; i < 72; ++i) {
            w.run(w.frame);
            // The small turns of the frames are added up, because the angle between start and end
            // can't exceed 180 degrees and would be near zero after a full turn. An item that
            // slides without rolling would add almost nothing.
            turned += angle(side, item.forward());
            side = item.forward();
        }
        EXPECT_GT(turned, 60) << name;
        start = item.position();
        w.run(10);
        EXPECT_LT(distance(item.position(), start), 0.05f) << name;
        item.destroyNow();
    }
}

TEST(Props, MakeSoundsOnlyWhenTheyLand) {
    for (const char* name : {"plush_toy", "bottle", "tweezers", "pen", "syringe", "reflex_hammer", "rubber_ball",
                             "oximeter", "bandage_roll"}) {
        // Each item gets a fresh table, so the props that fell earlier can't lie in its way or add
        // sounds.
        PropsTable w(72);
        SceneObject& object = *w.world.find(name);
        size_t before = w.soundCount();
        object.setPose({0, 0.9f, -1}, euler(30, 40, 20));
        w.run(5); // the rubber ball bounces the longest
        size_t landed = w.soundCount() - before;
        EXPECT_GE(landed, 1u) << name;
        // Several bounces may each be heard, but a long series would mean that the contact
        // chatters.
        EXPECT_LE(landed, 12u) << name;
        w.run(10);
        EXPECT_EQ(w.soundCount() - before, landed) << name << " is silent while lying on the floor";
    }
}

TEST(Props, AreSilentWhenPressedOntoTheTable) {
    for (float rate : rates)
        for (const char* name : {"bottle", "pen", "reflex_hammer", "rubber_ball"}) {
            PropsTable w(rate);
            PropsTable::Side& hand = w.sides[1];
            w.take(hand, name);
            w.run(0.5);
            Vector3 place{0, 0.76f, 0.5f}; // the item would be half inside the table
            // Lowers the item within half a second. The factor 2 turns the time from 0 to 0.5 into
            // a share from 0 to 1.
            for (float t = 0; t < 0.5f; t += w.frame) {
                w.reach(hand, lerp(hand.rest.position, place, t * 2));
                w.world.frame(w.frame);
            }
            w.run(1);
            // The first contact may be heard, so counting starts after it. From then on the hand
            // trembles by up to 2 mm for ten seconds, and one more sound is tolerated.
            size_t before = w.soundCount();
            for (float t = 0; t < 10; t += w.frame) {
                w.reach(hand, place + chance().insideSphere() * 0.002f);
                w.world.frame(w.frame);
            }
            EXPECT_LE(w.soundCount(), before + 1) << name << ", " << rate;
        }
}

TEST(Props, ButtonReactsToAFingertipButNotToAHandAboveIt) {
    for (float rate : rates) {
        PropsTable w(rate);
        PropsTable::Side& hand = w.sides[1];
        auto& button = *w.world.first<Button>();
        int presses = 0, releases = 0;
        button.onButtonDown.add([&] { ++presses; });
        button.onButtonUp.add([&] { ++releases; });
        // Taken while the button is up. A later reading would sink with the pressed button and
        // shift the goals.
        Vector3 cap = button.object().position();
        SceneObject& tip = *hand.hand->object().descendant("Bip001 R Finger1Nub");
        Quaternion down = euler(50, 0, 0);
        // The device moves the hand and not the fingertip, so the current distance between the two
        // is added to the goal. That distance can change while the hand moves, and the second
        // round corrects for it.
        auto moveFingertip = [&](Vector3 above) { // to a point relative to the button
            w.run(0.3);
            hand.device->set(Pose{cap + above + (hand.anchor->position() - tip.position()), down});
            w.run(0.3);
            hand.device->set(Pose{cap + above + (hand.anchor->position() - tip.position()), down});
            w.run(0.3);
        };
        // Brings the hand near in its tilted pose first, so that the first measurement in
        // moveFingertip is already made with the right rotation.
        hand.device->set(Pose{cap + Vector3(0, 0.2f, -0.1f), down});
        moveFingertip({0, 0.05f, 0});
        EXPECT_EQ(presses, 0) << rate << ": 4 cm above the button";
        moveFingertip({0, 0.005f, 0});
        EXPECT_EQ(presses, 1) << rate;
        moveFingertip({0, 0.08f, 0});
        EXPECT_EQ(std::pair(presses, releases), std::pair(1, 1)) << rate;
        // Sweeps the flat hand across at half a metre per second, from 20 cm on one side to 20 cm
        // on the other.
        for (float x = -0.2f; x < 0.2f; x += 0.5f * w.frame) {
            hand.device->set(Pose{cap + Vector3(x, 0.1f, 0)});
            w.world.frame(w.frame);
        }
        EXPECT_EQ(presses, 1) << rate << ": a palm 9 cm above the button";
        hand.device->set(Pose{cap + Vector3(0, 0.03f, 0)});
        w.run(0.5);
        EXPECT_EQ(presses, 2) << rate << ": a flat hand on the button";
        // Lifts the hand off so that the button can come up. Otherwise the last check would pass
        // simply because it was still down.
        hand.device->set(Pose{cap + Vector3(0, 0.3f, 0)});
        w.run(0.5);
        w.take(hand, "pen");
        w.run(0.5);
        // This is 1 cm lower than the empty hand that pressed the button before, so the pen in the
        // hand makes the difference and not the height.
        hand.device->set(Pose{cap + Vector3(0, 0.02f, 0)});
        w.run(0.5);
        EXPECT_EQ(presses, 2) << rate << ": a hand that holds an item must not press it";
    }
}
