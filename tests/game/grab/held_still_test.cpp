/*
 * Checks that hands and the things they hold stay together and still while the player walks,
 * turns, teleports, rides a lift, falls, pauses or presses against furniture. A test builds a
 * small world, moves the controllers or sticks, lets frames pass, and then compares the poses of
 * the item, the hand and the anchor at which the hand should be. References are taken after a
 * settling time, so that only later movement counts. Many tests repeat over frame rates and kinds
 * of grab physics, as a steady grip at one setting says nothing about the others. FullHands serves
 * the tests with a whole player, and the Handles fixture those about handles, hinges and joined
 * bodies. Limits are in metres and degrees.
 */
#include "engine/physics/character.h"
#include "game/controls/player_movement.h"
#include "game/player/moving_platform.h"
#include "game/player/player_teleport.h"
#include "game/player/smooth_locomotion.h"
#include "tests/support/full_hands.h"

using namespace engine;
using namespace Hestan;

namespace {
// Frames a second. They make a frame last from 33 ms down to 8 ms, so the same hand speed gives
// steps that differ by a factor of four.
constexpr float rates[] = {30, 72, 90, 120};
constexpr GrabPhysics kinds[] = {GrabPhysics::Velocity, GrabPhysics::Kinematic, GrabPhysics::PhysicsJoint,
                                 GrabPhysics::FixedJoint};

// Makes a board that both hands can hold at once and that passes to the other hand if one lets go.
// The hands rest at the height and depth of its centre, so callers can grab it without moving
// them.
Grabbable& boardForTwoHands(GameWorld& world, GrabPhysics kind) {
    Grabbable& board = world.box("Board", {0, 1.2f, 0.4f}, {0.5f, 0.04f, 0.2f}, 1).add<Grabbable>();
    board.GrabPhysics = kind;
    board.SecondaryGrabBehavior = OtherGrabBehavior::DualGrab;
    board.TwoHandedDropBehavior = TwoHandedDropMechanic::Transfer;
    // The settings are made before this frame and the grab comes after it, so the grab meets a
    // board that has been through a frame with its final settings.
    world.frames(1, 1 / 72.0f);
    return board;
}
}

// The moves run one after another in the same world, so each starts where the last one left the
// player. Only a new combination of kind, rate and items gets a new world.
TEST(HeldStill, ItemsStayInPlaceWhateverThePlayerDoes) {
    using Side = FullHands::Side;
    const std::pair<const char*, const char*> items[] = {
        {"pen", "bottle"}, {"reflex_hammer", "plush_toy"}, {"oximeter", "sweet"}};
    const struct {
        const char* name;
        // Matters only if the move has a place or a tolerance. The others go straight on to the
        // one second wait.
        float seconds;
        // Called once before the move. It may set a stick, which then stays pushed until the loop
        // clears it.
        std::function<void(FullHands&)> begin;
        std::function<Pose(const Side&, float)> place; // of the hands; null: at rest
        float toleranceDuring;                         // metres that held items may shift during the move; 0: any
    } moves[] = {
        {"at rest", 0.2f, nullptr, nullptr, 0},
        {"wrists turn", 1, nullptr,
         [](const Side& s, float t) {
             // The turn starts at zero, so the hand doesn't jump at t = 0. The peak speeds are 60
             // * 9 = 540, 70 * 7 = 490 and 90 * 5 = 450 degrees a second, and the different
             // periods keep the three axes from repeating together.
             return Pose{s.rest.position, euler(60 * std::sin(t * 9), 70 * std::sin(t * 7), 90 * std::sin(t * 5))};
         },
         0},
        {"arms swing", 1, nullptr,
         [](const Side& s, float t) {
             // At its fastest the hand moves 0.3 * 12 = 3.6 m/s up and down and 0.2 * 7 = 1.4 m/s
             // forward and back.
             return Pose{s.rest.position + Vector3(0, 0.3f * std::sin(t * 12), 0.2f * std::sin(t * 7))};
         },
         0},
        {"a walk", 1,
         [](FullHands& w) {
             w.player->inChildren<SmoothLocomotion>()->WalkSpeed = 1.25f, w.leftStick = {0, 1};
         },
         nullptr, 0.002f},
        {"a run", 1,
         [](FullHands& w) {
             // Backwards, and at more than twice the speed of the walk, so it also covers the
             // opposite direction of pull on the items.
             w.player->inChildren<SmoothLocomotion>()->WalkSpeed = 3, w.leftStick = {0, -1};
         },
         nullptr, 0.002f},
        {"a snap turn", 0.2f,
         [](FullHands& w) {
             w.rightStick = {1, 0};
         },
         nullptr, 0.002f},
        {"a teleport", 0.2f,
         [](FullHands& w) {
             w.player->inChildren<PlayerTeleport>()->TeleportPlayer({3, 0, 3}, euler(0, 90, 0));
         },
         nullptr, 0.002f},
        {"a script that moves the player", 0.2f,
         [](FullHands& w) {
             // Sets the position directly instead of going through a movement component. With a
             // tolerance of 0, the items are judged only after the jump has settled.
             w.player->setPosition({-4, 0, 5});
         },
         nullptr, 0},
    };
    for (GrabPhysics kind : kinds)
        for (float rate : rates)
            for (auto& [one, other] : items) {
                SCOPED_TRACE(format("kind {0}, {1} frames a second", int(kind), rate));
                FullHands w(rate);
                w.take(w.sides[0], one, kind);
                w.take(w.sides[1], other, kind);
                // Lets the grips settle, so that the first move doesn't measure the end of the
                // grab.
                w.run(0.5);
                for (auto& move : moves) {
                    if (move.begin) move.begin(w);
                    if (move.place) w.moveHands(move.seconds, move.place);
                    else if (move.toleranceDuring > 0)
                        w.expectItemsInHands(move.name, move.seconds, move.toleranceDuring);
                    // Without this the walk or run would go on through the wait and into the next
                    // move.
                    w.leftStick = w.rightStick = Vector2(0);
                    w.run(1);
                    // The hands are still where the move left them. After the wrist turn, for
                    // example, sin(9), sin(7) and sin(5) leave them at about 25, 46 and -86
                    // degrees, so the grip is checked in a turned pose too.
                    w.expectItemsInHands(format("a second after {0}", move.name), 0.3f, 0.001f);
                    // A fatal failure inside a helper leaves only that helper. The test has to
                    // stop itself, or the remaining combinations would repeat the same failure.
                    if (testing::Test::HasFatalFailure()) return;
                    // Brings the hands back for the next move, which expects to begin from the
                    // rest pose.
                    w.moveHands(0.1f, [](const Side& s, float) { return s.rest; });
                    w.run(0.5);
                }
            }
}

// The controller moves evenly, so the gap between hand and anchor should stay the same. A hand
// that jitters changes this gap, even if it keeps up on average.
TEST(HeldStill, EmptyHandsFollowEvenlyAndNeverStepBack) {
    for (float rate : rates) {
        FullHands w(rate);
        FullHands::Side& side = w.sides[1];
        // The gap is signed and small, so 1 and -1 lie outside its range and the first judged
        // frame replaces both.
        float smallest = 1, largest = -1, last = -1, lastTurn = 0;
        for (float t = 0; t < 1; t += w.frame) {
            side.device->set(Pose{side.rest.position + Vector3(0, 0, 0.5f * t), euler(0, 60 * t, 0)});
            w.world.frame(w.frame);
            float z = side.hand->object().position().z, turn = deltaAngle(0, side.hand->object().eulerAngles().y);
            // The hand starts from rest and needs a moment to reach the controller's speed. These
            // frames aren't judged.
            if (t > 0.3f) {
                smallest = std::min(smallest, z - side.anchor->position().z);
                largest = std::max(largest, z - side.anchor->position().z);
                EXPECT_GE(z, last) << rate;
                EXPECT_GE(turn, lastTurn) << rate;
            }
            // Also kept up during the start, so that the first judged frame is compared with the
            // one just before it.
            last = z, lastTurn = turn;
        }
        // At 120 frames a second the controller moves 0.5 / 120 = 4.2 mm a frame, and more at
        // lower rates. A hand that stood still for a single frame would therefore exceed these 4
        // mm at any of the rates.
        EXPECT_LT(largest - smallest, 0.004f) << rate;
    }
}

// The hands are brought so close together that the items touch, and are then held still. Contacts
// that push an item away while its grip pulls it back would show as a rattle.
TEST(HeldStill, ItemsDoNotRattleBetweenBothHands) {
    const struct {
        const char *left, *right; // items; null: an empty hand
        Vector3 leftTurn, rightTurn;
    } cases[] = {
        {"pen", "sweet", {0, 0, 0}, {0, 0, 0}},
        {"thermometer", "reflex_hammer", {0, 60, 0}, {0, -60, 0}},
        {"blood_pressure_monitor", "rubber_ball", {0, 60, 0}, {0, -60, 0}},
        {nullptr, "rubber_ball", {0, 0, 90}, {0, -60, 0}},
    };
    for (float rate : {30.0f, 72.0f, 120.0f})
        for (auto& [left, right, leftTurn, rightTurn] : cases) {
            SCOPED_TRACE(format("{0} on {1}, {2} frames a second", right, left ? left : "a hand", rate));
            FullHands w(rate);
            if (left) w.take(w.sides[0], left);
            w.take(w.sides[1], right);
            // The items settle in hands that are still apart, before any contact.
            w.run(0.5);
            w.moveHands(1.5f, [&](const FullHands::Side& s, float t) {
                Vector3 turn = s.isRight ? rightTurn : leftTurn;
                // Each hand starts 15 cm from the middle and closes in at 0.3 m/s. After 0.4 s it
                // reaches 3 cm and stays there, which leaves more than a second for the contact to
                // calm down.
                return Pose{{(s.isRight ? 1 : -1) * std::max(0.15f - 0.3f * t, 0.03f), 1.2f, 0.4f}, euler(turn)};
            });
            // Adds up the path of each frame instead of comparing start and end, as an item that
            // shakes about one spot ends up where it began. In 60 frames at 120 a second, 1 cm
            // allows less than 0.2 mm a frame.
            float shift = 0, turn = 0;
            for (float t = 0; t < 0.5f; t += w.frame) {
                Pose before = w.sides[1].item->object().pose();
                w.world.frame(w.frame);
                Pose after = w.sides[1].item->object().pose();
                shift += distance(before.position, after.position), turn += angle(before.rotation, after.rotation);
            }
            EXPECT_LT(shift, 0.01f);
            EXPECT_LT(turn, 10);
        }
}

// The hand points the item down into the table, which keeps it from turning there.
TEST(HeldStill, PointersPressedIntoATableNeitherRattleNorFallThrough) {
    // Includes 15 frames a second, where a frame lasts longest and the hand makes its largest
    // steps towards the table.
    for (float rate : {15.0f, 30.0f, 72.0f, 90.0f, 144.0f}) {
        SCOPED_TRACE(rate);
        FullHands w(rate);
        // The top is at 0.4 + 0.8 / 2 = 0.8 m, and the table reaches from 0.45 to 0.95 m in depth,
        // so the hand at 0.55 m is above it.
        w.world.box("Table", {0, 0.4f, 0.7f}, {0.6f, 0.8f, 0.5f});
        FullHands::Side& side = w.sides[1];
        // Raises the hand before it takes the pointer, so the item doesn't begin inside the table.
        side.device->set(Pose{{0.05f, 1.35f, 0.55f}});
        w.run(0.3);
        SceneObject& pointer = w.take(side, "pointer").object();
        w.moveHands(1.2f, [](const FullHands::Side& s, float t) {
            // Goes down from 1.35 to 0.7 m within a second, which is 10 cm below the top. The last
            // 0.2 s of the move only press.
            Vector3 place(0.05f, 1.35f - 0.65f * std::min(t, 1.0f), 0.55f);
            // The turn is complete after 0.6 s, when the hand is at 1.35 - 0.65 * 0.6 = 0.96 m and
            // still above the table.
            return s.isRight ? Pose{place, slerp(noRotation, euler(70, 0, 40), std::min(t / 0.6f, 1.0f))} : s.rest;
        });
        w.run(1);
        // The sum of the turns in each frame, so turns to and fro don't cancel out.
        float turn = 0;
        for (float t = 0; t < 1; t += w.frame) {
            Quaternion before = pointer.rotation();
            w.world.frame(w.frame);
            turn += angle(before, pointer.rotation());
            // Checked in each frame, because a pointer that sinks in for a moment and comes back
            // would pass a check at the end.
            ASSERT_GT(pointer.position().y, 0.8f);
        }
        EXPECT_LT(turn, 10);
    }
}

// Frames and physics steps differ in length, but the item must follow the hand evenly.
TEST(HeldStill, ItemsThatAreLiftedFastDoNotShakeAtAnyFrameRate) {
    for (float rate : {15.0f, 20.0f, 24.0f, 30.0f, 45.0f, 72.0f, 90.0f, 120.0f}) {
        FullHands w(rate);
        FullHands::Side& side = w.sides[1];
        w.take(side, "reflex_hammer");
        // A full second, so that the distance measured below comes from the lift and not from the
        // grab.
        w.run(1);
        float smallest = 1, largest = 0;
        for (float t = 0; t < 0.8f; t += w.frame) {
            side.device->set(Pose{side.rest.position + Vector3(0, 0.75f * t, 0)});
            w.world.frame(w.frame);
            if (t < 0.3f) continue; // the start is jerky
            // Measured from the grab point, as the item's own origin may lie elsewhere than where
            // the hand grips it.
            float behind = distance(side.item->GetGrabPoint()->position(), side.anchor->position());
            smallest = std::min(smallest, behind), largest = std::max(largest, behind);
        }
        // At 15 frames a second the controller rises 0.75 / 15 = 5 cm a frame, so the item may lag
        // by less than one such frame.
        EXPECT_LT(largest, 0.035f) << rate;
        // An even lag is hardly seen, but a lag that changes from frame to frame looks like
        // shaking. This is why its range has a much tighter limit than its size.
        EXPECT_LT(largest - smallest, 0.003f) << rate;
    }
}

// A grip that works like a spring would carry the item on after the hand has stopped. The hands go
// 60 cm outwards in 0.2 s and then wait.
TEST(HeldStill, ItemsDoNotSwingPastHandsThatStop) {
    constexpr float length = 0.6f, duration = 0.2f; // metres, seconds
    for (float rate : {15.0f, 30.0f, 72.0f, 144.0f}) {
        FullHands w(rate);
        for (auto& side : w.sides) w.take(side, "reflex_hammer");
        w.run(1);
        w.moveHands(0.8f, [&](auto& s, float t) {
            // A curve with no speed and no acceleration at either end, so the stop itself isn't a
            // jolt. Halfway, x = 0.5 gives 0.125 * (10 + 0.5 * (3 - 15)) = 0.5, so 30 cm; the top
            // speed there is about 5.6 m/s.
            float x = std::min(t / duration, 1.0f), moved = length * x * x * x * (10 + x * (6 * x - 15));
            // Measured from the rest position, so any distance above the full 60 cm is an
            // overshoot, with 5 mm to spare. It is an EXPECT because an ASSERT can't be used in a
            // function that returns a value.
            EXPECT_LT(distance(s.item->GetGrabPoint()->position(), s.rest.position), length + 0.005f)
                << rate << ", " << t;
            // The hands move apart, so the two items can't meet.
            return Pose{s.rest.position + Vector3(s.isRight ? moved : -moved, 0, 0)};
        });
        for (auto& side : w.sides)
            EXPECT_LT(distance(side.item->GetGrabPoint()->position(), side.anchor->position()), 0.002f) << rate;
    }
}

// Compares the item with the visible hand instead of the anchor. Both may lag behind the
// controller together, but a thin tool that shifts between the fingers is seen at once.
TEST(HeldStill, TweezersStayInTheFingersWhenLiftedFast) {
    for (float rate : rates) {
        FullHands w(rate);
        FullHands::Side& side = w.sides[1];
        w.take(side, "tweezers");
        w.run(1);
        for (float t = 0; t < 0.5f; t += w.frame) {
            // At 30 frames a second this is 5 cm a frame, against 3 mm that the tweezers may
            // shift.
            side.device->set(Pose{side.rest.position + Vector3(0, 1.5f * t, 0)});
            w.world.frame(w.frame);
            ASSERT_LT(distance(side.item->GetGrabPoint()->position(), side.hand->object().position()), 0.003f) << rate;
        }
    }
}

// With two hands on one item, both grips act on the same body. If they took up the player's
// movement at different times, the board would be pulled between them.
TEST(HeldStill, ItemsInBothHandsStayInPlaceWhileWalking) {
    for (GrabPhysics kind : kinds)
        for (GrabType mechanic : {GrabType::Snap, GrabType::Precise}) {
            FullHands w(72);
            SceneObject& board = w.world.box("Board", {0, 1.2f, 0.4f}, {0.5f, 0.04f, 0.2f}, 1);
            Grabbable& item = board.add<Grabbable>();
            item.GrabPhysics = kind;
            item.GrabMechanic = mechanic;
            item.SecondaryGrabBehavior = OtherGrabBehavior::DualGrab;
            w.world.frames(1, w.frame);
            for (auto& side : w.sides) side.hand->ThisGrabber->GrabGrabbable(&item, false, nullptr);
            w.run(1);
            w.leftStick = {0, 1};
            // The walk gets up to speed first, so the start isn't part of the reference.
            w.run(0.3);
            // In the player's space, where the walk itself cancels out and only a shift relative
            // to the player remains.
            Vector3 place = w.player->toLocal(board.position());
            for (int i = 0; i < 40; ++i) {
                w.world.frame(w.frame);
                ASSERT_LT(distance(w.player->toLocal(board.position()), place), 0.002f) << int(kind) << int(mechanic);
            }
        }
}

// The hands have shifted on the item since they gripped it, because they moved differently.
TEST(HeldStill, ItemsInBothHandsStayInPlaceWhenTheFirstOneLetsGo) {
    for (GrabPhysics kind : kinds) {
        SCOPED_TRACE(int(kind));
        FullHands w(72);
        Grabbable& board = boardForTwoHands(w.world, kind);
        // The left hand grips first, as sides[0] is the left one. It is also the one that lets go
        // below.
        for (auto& side : w.sides) side.hand->ThisGrabber->GrabGrabbable(&board, false, nullptr);
        // Only the left hand moves, 10 cm forward, so the grips no longer match the places where
        // they began.
        w.moveHands(0.5f,
                    [&](auto& s, float t) { return Pose{s.rest.position + Vector3(0, 0, s.isRight ? 0 : 0.2f * t)}; });
        w.run(0.5);
        // Taken while both hands still hold the board. The hand that stays must keep it here and
        // not pull it back to where it was first gripped.
        Vector3 place = board.object().position();
        w.sides[0].hand->ThisGrabber->TryRelease();
        w.run(0.3);
        // Transfer passes the board on to the second hand. Without this check, a board that has
        // only just begun to fall would be harder to tell from one that shifts.
        EXPECT_TRUE(board.BeingHeld);
        EXPECT_LT(distance(board.object().position(), place), 0.003f);
    }
}

// Otherwise the first hand would end up a little further from its controller each time.
TEST(HeldStill, ItemsReturnToTheFirstHandWhenTheSecondOneLetsGo) {
    for (GrabPhysics kind : kinds) {
        SCOPED_TRACE(int(kind));
        FullHands w(72);
        Grabbable& board = boardForTwoHands(w.world, kind);
        // Here the right hand is the first one, so the order is the reverse of the sides array.
        FullHands::Side &second = w.sides[0], &first = w.sides[1];
        first.hand->ThisGrabber->GrabGrabbable(&board, false, nullptr);
        w.run(0.3);
        // The reference for all three rounds, taken while only the first hand holds the board. The
        // glove is included because it could shift even if the board returned.
        Vector3 place = board.object().position(), glove = first.hand->HandModelOffset->position();
        // Each round is compared with the same reference, so small shifts that add up are found,
        // which a single round might hide in its tolerance.
        for (int i = 0; i < 3; ++i) {
            second.hand->ThisGrabber->GrabGrabbable(&board, false, nullptr);
            w.moveHands(0.5f, [&](auto& s, float t) {
                // The second hand drags its end 20 cm forward, which turns and shifts the board in
                // the first hand.
                return Pose{s.rest.position + Vector3(0, 0, s.isRight ? 0 : 0.4f * t)};
            });
            second.hand->ThisGrabber->TryRelease();
            // Brings the second hand back for the next round and gives the board half a second to
            // return.
            w.moveHands(0.5f, [](auto& s, float) { return s.rest; });
            EXPECT_LT(distance(board.object().position(), place), 0.01f) << i;
            EXPECT_LT(distance(first.hand->HandModelOffset->position(), glove), 0.01f) << i;
        }
    }
}

// The space around a tilted board is much larger than the board itself. The cup stands in this
// space without touching the board, and must not be pushed when the walk starts.
TEST(HeldStill, WalkingPlayersLeaveWhatIsOnlyNearTheirItem) {
    FullHands w(72);
    FullHands::Side& side = w.sides[1];
    SceneObject& board = w.world.box("Board", side.anchor->position(), {0.4f, 0.02f, 0.1f}, 0.5f);
    Grabbable& item = board.add<Grabbable>();
    w.world.frames(1, w.frame);
    side.hand->ThisGrabber->GrabGrabbable(&item, false, nullptr);
    // Tilts the board by 45 degrees, so its ends lie about 14 cm above and below its centre.
    side.device->set(Pose{side.rest.position, euler(0, 0, 45)});
    w.run(1);
    // The point on the board is about 11 cm below the centre, so the cup stands 4 cm above it and
    // lower than the upper end. Its distance from the board's surface is about 10 cm.
    Vector3 place = board.toWorld({-0.15f, 0, 0}) + up * 0.15f; // above the lower end, and beside the upper one
    // The shelf's top is 2.5 - 0.5 = 2 cm below the cup's centre. This is half the cup's height,
    // so the cup neither drops nor is pushed up when it settles.
    w.world.box("Shelf", place - up * 0.025f, {0.04f, 0.01f, 0.04f});
    SceneObject& cup = w.world.item("Cup", place, Vector3(0.04f)).object();
    w.run(0.2);
    w.leftStick = {0, 1};
    // Kept short, as the cup has to be judged before the player has walked far enough to really
    // reach it.
    w.run(0.2);
    EXPECT_TRUE(item.BeingHeld);
    EXPECT_LT(distance(cup.position(), place), 0.001f);
}

// A lift that moves as a script would: by its position in each frame, or by its body in each physics step.
class ScriptedLift : public Component {
public:
    bool isBody = false;
    // Metres a second. The test changes it from one frame to the next, without a ramp.
    Vector3 speed{0};
    void onFrame() override {
        // Uses the time of the frame, so the lift covers the same distance at any frame rate.
        if (!isBody) object().setPosition(object().position() + speed * world().clock.frameTime);
    }
    void onStep() override {
        if (isBody)
            object().get<Body>()->moveTo(object().get<Body>()->simulatedPose().position + speed * world().clock.step);
    }
};
DESCRIBE(ScriptedLift, Component) {}

// Combines both ways in which the platform carries a player with both ways in which a lift can
// move. Eyes, hands and items must follow it in the same frame, or the view would shake.
TEST(HeldStill, LiftsCarryEyesHandsAndItems) {
    for (auto method : {MovingPlatformMethod::ParentToPlatform, MovingPlatformMethod::PositionDifference})
        for (bool isBody : {false, true})
            for (GrabPhysics kind : kinds)
                for (float rate : {30.0f, 72.0f, 120.0f, 144.0f, 240.0f}) {
                    FullHands w(rate);
                    w.take(w.sides[0], "bottle", kind);
                    w.take(w.sides[1], "pen", kind);
                    // Its top is at -0.09 + 0.1 = 0.01 m, just above the floor.
                    SceneObject& lift = w.world.box("Lift", {0, -0.09f, 0}, {3, 0.2f, 3}, 1);
                    // The box has a mass, so without this it would fall and be pushed by the
                    // player instead of carrying them.
                    lift.get<Body>()->setKinematic(true);
                    lift.add<MovingPlatform>().MovementMethod = method;
                    auto& script = lift.add<ScriptedLift>();
                    script.isBody = isBody;
                    // Starts 2 cm above the lift. The second that follows lets the player settle
                    // on it before the eye height is taken.
                    w.player->setPosition({0, 0.03f, 0});
                    w.run(1);
                    SceneObject& eyes = *w.player->descendant("CenterEyeAnchor");
                    float height = eyes.position().y - lift.position().y;
                    // The lift abruptly goes up, stops, then goes down and aside. Nothing may shake or lag behind.
                    for (Vector3 speed : {Vector3(0, 1.5f, 0), Vector3(0), Vector3(0.5f, -1, 0)}) {
                        script.speed = speed;
                        for (float t = 0; t < 0.5f; t += w.frame) {
                            // The loop has no frame call of its own: time passes inside this
                            // helper. Half a frame is short enough that it doesn't ask for more
                            // than one frame, so the eyes and hands below are checked after each.
                            w.expectItemsInHands("on the lift", w.frame / 2, 0.002f);
                            // Height above the lift, not above the ground, so the lift's own
                            // travel cancels out.
                            ASSERT_NEAR(eyes.position().y - lift.position().y, height, 0.001f);
                            for (auto& side : w.sides)
                                ASSERT_LT(distance(side.hand->object().position(), side.anchor->position()), 0.002f);
                        }
                    }
                    if (testing::Test::HasFatalFailure()) return;
                }
}

// Falling moves the player without any stick or script, and ever faster. A hand or an item that
// used the position of the last frame would lag further behind the longer the fall lasts.
TEST(HeldStill, HandsAndItemsFallWithThePlayer) {
    for (GrabPhysics kind : kinds)
        for (GrabType mechanic : {GrabType::Snap, GrabType::Precise})
            for (bool isPartOfHand : {false, true})
                for (float rate : rates) {
                    SCOPED_TRACE(format("kind {0}, {1}, below the hand: {2}, {3} frames a second", int(kind),
                                        int(mechanic), isPartOfHand, rate));
                    FullHands w(rate);
                    FullHands::Side& side = w.sides[1];
                    SceneObject& bottle = content().load<Template>("props/bottle")->instantiate(w.world);
                    // Puts the bottle at the anchor, so the grab doesn't have to pull it in from
                    // elsewhere.
                    bottle.setPose(side.anchor->pose());
                    Grabbable& item = *bottle.get<Grabbable>();
                    item.GrabPhysics = kind;
                    item.GrabMechanic = mechanic;
                    // Set before the grab, like the kind and the mechanic, so that the grab itself
                    // already uses it.
                    item.ParentToHands = isPartOfHand;
                    w.world.frames(1, w.frame);
                    side.hand->ThisGrabber->GrabGrabbable(&item, false, nullptr);
                    w.run(1);
                    // Where the bottle settled in relation to the anchor. The fall must not change
                    // this, whatever the offset is.
                    Vector3 inHand = side.anchor->toLocal(bottle.position());
                    w.player->setPosition({0, 5, 0});
                    // The frames of the jump to 5 m aren't judged, only the fall after it.
                    w.world.frames(2, w.frame);
                    // The player's height ends the loop, not a time, so each frame of the fall is
                    // checked until just above the floor.
                    while (w.player->position().y > 0.1f) {
                        w.world.frame(w.frame);
                        ASSERT_LT(distance(side.hand->object().position(), side.anchor->position()), 0.002f);
                        ASSERT_LT(distance(side.anchor->toLocal(bottle.position()), inHand), 0.002f);
                    }
                }
}

// Time stands still in a pause, but the player may point at a menu.
TEST(HeldStill, HandsStillMoveWhileTheGameIsPaused) {
    for (GrabPhysics kind : kinds) {
        FullHands w(72);
        w.take(w.sides[0], "bottle", kind);
        w.run(0.7);
        // Stops the game's time, while the loop still plays frames of normal length in which the
        // controllers move.
        w.world.clock.scale = 0;
        w.moveHands(1, [](auto& s, float t) {
            return Pose{s.rest.position + Vector3(0, 0.4f * t, 0), euler(0, 60 * t, 0)};
        });
        for (auto& side : w.sides) {
            // The glove sits a little away from the anchor, so its limit is loose. The hands have
            // risen about 40 cm, so a glove that stayed behind would still exceed 15 cm.
            EXPECT_LT(distance(side.hand->HandModelOffset->position(), side.anchor->position()), 0.15f) << int(kind);
            EXPECT_LT(distance(side.hand->object().position(), side.anchor->position()), 0.001f) << int(kind);
        }
        EXPECT_LT(distance(w.sides[0].item->GetGrabPoint()->position(), w.sides[0].anchor->position()), 0.001f)
            << int(kind);
        // Whatever built up during the pause is released now. Hands and items are checked in each
        // frame, because a jump at this moment would soon be corrected and missed by a check at
        // the end.
        w.world.clock.scale = 1;
        for (float t = 0; t < 1; t += w.frame) {
            w.world.frame(w.frame);
            ASSERT_LT(distance(w.sides[1].hand->object().position(), w.sides[1].anchor->position()), 0.01f) << t;
            ASSERT_LT(distance(w.sides[0].item->GetGrabPoint()->position(), w.sides[0].anchor->position()), 0.01f)
                << int(kind) << " after " << t;
        }
        EXPECT_LT(distance(w.sides[0].item->GetGrabPoint()->position(), w.sides[0].anchor->position()), 0.001f)
            << int(kind);
    }
}

// Slow motion doesn't slow down the player's real hands.
TEST(HeldStill, HandsFollowAsCloselyInSlowMotion) {
    // The scale of 1 is there for comparison: the limits are the same at full speed and in slow
    // motion.
    for (float rate : {30.0f, 90.0f, 144.0f})
        for (float scale : {1.0f, 0.5f, 0.3f}) {
            SCOPED_TRACE(format("{0} frames a second, time scale {1}", rate, scale));
            FullHands w(rate);
            w.take(w.sides[1], "reflex_hammer");
            w.run(0.6);
            w.world.clock.scale = scale;
            // Shortens the step along with the time, so that as many steps fall into a real second
            // as before. At a scale of 0.5 and an unchanged step, there would be only half as
            // many, and the hands would follow more coarsely.
            w.world.clock.step *= scale;
            w.moveHands(0.5f, [&](auto& s, float t) {
                EXPECT_LT(distance(s.hand->object().position(), s.anchor->position()), 0.03f) << t;
                // Only the right hand holds something, but the function runs for both.
                if (s.item) {
                    EXPECT_LT(distance(s.item->GetGrabPoint()->position(), s.anchor->position()), 0.08f) << t;
                }
                // At 30 frames a second, 1 m/s is 3.3 cm a frame, so the hand may lag by less than
                // one frame.
                return Pose{s.rest.position + forward * t, euler(0, 0, 90 * t)};
            });
        }
}

TEST(HeldStill, ItemsReleasedInaPauseStayWhereTheyAre) {
    for (GrabPhysics kind : kinds) {
        FullHands w(72);
        Grabbable& bottle = w.take(w.sides[0], "bottle", kind);
        w.run(0.7);
        w.world.clock.scale = 0;
        // Raises the hand by about 40 cm, so the bottle is let go somewhere other than where the
        // pause began.
        w.moveHands(0.5f, [](auto& s, float t) { return Pose{s.rest.position + Vector3(0, 0.8f * t, 0)}; });
        Vector3 place = bottle.object().position();
        w.sides[0].grip = 0;
        // The release must work without the game's time, and the bottle must neither fall nor fly
        // off while it stands still.
        w.run(0.1);
        EXPECT_FALSE(bottle.BeingHeld);
        EXPECT_LT(distance(bottle.object().position(), place), 0.001f) << int(kind);
        bottle.object().setPosition({2, 1, 0}); // like a script that puts it back on its table
        w.world.clock.scale = 1;
        w.run(0.1);
        // In 0.1 s a bottle falls about 5 cm, which the limit allows. One that went back to the
        // hand or was thrown by its movement in the pause would be further away.
        EXPECT_LT(distance(bottle.object().position(), {2, 1, 0}), 0.1f) << int(kind);
    }
}

// Friction can make a hand stick to the table and then jump. The length of each frame's step shows
// this, while the average speed wouldn't.
TEST(HeldStill, HandsSlideSmoothlyOverATable) {
    for (float rate : rates) {
        FullHands w(rate);
        FullHands::Side& side = w.sides[1];
        w.world.box("Table", {0, 0.4f, 0.8f}, {2, 0.8f, 1});
        // 2 cm into the table
        w.moveHands(0.5f, [](auto& s, float t) { return Pose{s.rest.position - Vector3(0, 0.8f * t, 0)}; });
        float last = side.hand->object().position().x, shortest = 1, longest = 0;
        for (float t = 0; t < 1; t += w.frame) {
            // Keeps the controller 42 cm below its rest height of 1.2 m while it moves sideways,
            // so the hand is pressed down all the way.
            side.device->set(Pose{side.rest.position + Vector3(-0.3f * t, -0.42f, 0)});
            w.world.frame(w.frame);
            float step = last - side.hand->object().position().x;
            if (t > 0.6f) shortest = std::min(shortest, step), longest = std::max(longest, step);
            // Subtracting the step gives the current x, ready for the next frame.
            last -= step;
        }
        // The controller moves 10 mm a frame at 30 frames a second, so each step of the hand must
        // be between 5 and 17 mm. A hand that sticks falls below this range, and one that jumps
        // exceeds it.
        EXPECT_GT(shortest, 0.3f * w.frame * 0.5f) << rate;
        EXPECT_LT(longest, 0.3f * w.frame * 1.7f) << rate;
    }
}

// A contact at the fingertips or the edge of the palm acts as a lever that could turn the hand
// over. The four turns bring different sides of the hand onto the table.
TEST(HeldStill, HandsPressedOntoATableKeepTheirRotation) {
    for (float rate : rates)
        for (Vector3 turn : {Vector3(0), Vector3(60, 0, 0), Vector3(-30, 0, 0), Vector3(0, 0, 90)}) {
            SCOPED_TRACE(format("{0} frames a second, held at {1}", rate, turn));
            FullHands w(rate);
            FullHands::Side& side = w.sides[1];
            w.world.box("Table", {0, 0.4f, 0.8f}, {2, 0.8f, 1});
            for (float t = 0; t < 2; t += w.frame) { // 10 cm into the table, then along it
                // For the first second only the depth grows, to 50 cm below the rest height. After
                // that the hand is dragged along the table at 0.2 m/s.
                float depth = clamp01(t) * 0.5f, along = std::max(t - 1, 0.0f) * 0.2f;
                side.device->set(Pose{side.rest.position + Vector3(0, -depth, along), euler(turn)});
                w.world.frame(w.frame);
                if (t < 0.3f) continue; // the hand is still turning
                ASSERT_LT(angle(side.hand->object().rotation(), euler(turn)), 20) << t;
            }
            // The controller is almost 20 cm further on by now, so a hand that stuck to the table
            // would fail clearly.
            EXPECT_LT(std::abs(side.hand->object().position().z - side.anchor->position().z), 0.02f);
        }
}

// The cupboard's top is at 1.21 m, only 1 cm above the hand's rest height. The shortest way out of
// the contact is upwards, so this is where a pushed hand would most easily slip over the edge.
TEST(HeldStill, HandsPushedAgainstACupboardDoNotClimbIt) {
    for (float rate : rates) {
        FullHands w(rate);
        FullHands::Side& side = w.sides[1];
        w.world.box("Cupboard", {0, 0.605f, 1.1f}, {2, 1.21f, 1});
        for (float t = 0; t < 1.5f; t += w.frame) {
            // The front is at 0.6 m and the hand goes from 0.4 to 0.65 m, so it ends 5 cm inside,
            // and is pressed on for another half second.
            side.device->set(Pose{side.rest.position + Vector3(0, 0, clamp01(t) * 0.25f)});
            w.world.frame(w.frame);
            ASSERT_LT(side.hand->object().position().y, 1.23f) << rate << ", " << t;
        }
    }
}

TEST(HeldStill, HandsStayAboveTheTableWhenTheyPutItemsDown) {
    for (float rate : rates)
        for (const char* prop : {"pen", "oximeter", "bottle"}) {
            SCOPED_TRACE(format("{0}, {1} frames a second", prop, rate));
            FullHands w(rate);
            FullHands::Side& side = w.sides[1];
            w.world.box("Table", {0, 0.4f, 0.8f}, {2, 0.8f, 1});
            Body& body = *w.take(side, prop).object().get<Body>();
            w.run(0.5);
            // Moves the right hand straight up or down, or holds it if both heights are equal, and
            // checks the fingers after each frame.
            auto move = [&](float from, float to, float seconds) { // metres above the table
                for (float t = 0; t < seconds; t += w.frame) {
                    side.device->set(
                        Pose{{side.rest.position.x, 0.8f + lerp(from, to, t / seconds), side.rest.position.z}});
                    w.world.frame(w.frame);
                    // Leaves 1 cm for contacts, as the top is at 0.8 m. An ASSERT here ends only
                    // this call of move, so the test asks for fatal failures at the end of each
                    // round.
                    for (auto& finger : side.hand->handColliders) ASSERT_GT(finger->object().position().y, 0.79f);
                }
            };
            // Starts at 0.8 + 0.4 = 1.2 m, the rest height, and goes 8 cm into the table.
            move(0.4f, -0.08f, 0.5f);
            move(-0.08f, -0.08f, 0.5f);
            side.grip = 0;
            // The hand stays pressed down after the release. Item and fingers now share the little
            // space above the table and must not push each other through it.
            move(-0.08f, -0.08f, 1.5f);
            // The centre of mass lies between the top and 10 cm above it, so the item rests on the
            // table: it has neither fallen through nor stayed in the hand.
            EXPECT_LT(body.worldCenterOfMass().y, 0.9f);
            EXPECT_GT(body.worldCenterOfMass().y, 0.8f);
            move(-0.08f, 0.4f, 0.5f);
            if (testing::Test::HasFatalFailure()) return;
        }
}

// The player presses the ball to their chest, lets it slip, catches it and walks on with it.
TEST(HeldStill, HeldItemsDoNotCollideWithThePlayer) {
    for (GrabPhysics kind : kinds) {
        SCOPED_TRACE(int(kind));
        FullHands w(72);
        w.take(w.sides[0], "pen", kind);
        Grabbable& ball = w.take(w.sides[1], "rubber_ball", kind);
        w.run(0.5);
        w.moveHands(0.5f, [](auto& s, float t) {
            // Reaches the chest after 0.5 s, as 2 * t is 1 by then. The player stands at the
            // origin, so the ball ends up only a few centimetres from their axis.
            return Pose{s.isRight ? lerp(s.rest.position, Vector3(0.03f, 1.2f, 0.06f), 2 * t) : s.rest.position};
        });
        w.run(0.5);
        w.expectItemsInHands("at the chest", 0.3f, 0.001f);
        w.sides[1].grip = 0;
        // Only two or three frames at this rate, so the ball is still at the chest and overlaps
        // the player when it is caught.
        w.run(0.03);
        w.sides[1].grip = 0.7f;
        w.sides[1].hand->ThisGrabber->GrabGrabbable(&ball, false, nullptr);
        w.player->inChildren<SmoothLocomotion>()->WalkSpeed = 1.25f;
        w.leftStick = {0, 1};
        w.run(1);
        w.leftStick = {0, 0};
        // A second at 1.25 m/s leads past 1 m only if the ball doesn't hold the player back.
        EXPECT_GT(w.player->position().z, 1);
        w.moveHands(0.3f, [](auto& s, float) { return s.rest; });

        auto& capsule = *w.player->inChildren<CharacterCapsule>();
        EXPECT_TRUE(capsule.ignores(*ball.object().get<Collider>()));
        w.sides[1].grip = 0;
        w.run(0.1);
        // Moves the player away from the ball. Collisions may return only once the two are apart,
        // or the ball would be flung out of the body.
        w.player->setPosition({5, 0, 5});
        w.run(0.1);
        EXPECT_FALSE(capsule.ignores(*ball.object().get<Collider>()))
            << "a dropped ball collides with the player again";
        for (auto& finger : w.sides[1].hand->handColliders)
            EXPECT_TRUE(capsule.ignores(*finger)) << "the player's own hand doesn't collide with them";
    }
}

// The right hand holds a patient's arm, the left one the hand at its end.
TEST(HeldStill, HandsOnPartsOfAHeldItemDoNotCollideWithThePlayer) {
    FullHands w(72);
    Grabbable& arm = w.world.item("Arm", {0.25f, 1.2f, 0.4f}, {0.05f, 0.05f, 0.3f});
    // A child of the arm with a collider but no item of its own yet, so the left hand grips
    // something that moves with what the right hand holds.
    SceneObject& part = w.world.create("Hand", &arm.object());
    part.add<SphereCollider>().setRadius(0.04f);
    w.sides[1].hand->ThisGrabber->GrabGrabbable(&arm, false, nullptr);
    w.sides[0].hand->ThisGrabber->GrabGrabbable(&part.add<Grabbable>(), false, nullptr);
    w.run(0.3);
    // The right hand lets go of the arm first, while the left one still holds the part. This
    // release concerns the whole arm and must not undo what applies to the hand that is still on
    // it.
    for (int side : {1, 0}) {
        w.sides[side].grip = 0;
        w.run(0.5);
    }
    auto& capsule = *w.player->inChildren<CharacterCapsule>();
    for (auto& finger : w.sides[0].hand->handColliders) EXPECT_TRUE(capsule.ignores(*finger));
}

// A bouncy ball pressed against a wall would keep jumping between wall and hand. It has to rest
// while held, and get its bounce back when it is let go.
TEST(HeldStill, RubberBallsRestWhenPressedAgainstAWall) {
    for (float rate : rates) {
        FullHands w(rate);
        w.world.box("Wall", {0, 1.2f, 0.75f}, {2, 1, 0.1f});
        FullHands::Side& side = w.sides[1];
        SceneObject& ball = w.take(side, "rubber_ball").object();
        w.run(0.5);
        // 30 cm into the wall
        w.moveHands(1, [](auto& s, float t) { return Pose{s.rest.position + Vector3(0, 0, 0.6f * t)}; });
        Vector3 place = ball.position();
        // The controllers don't move in this loop, so any shift comes from the ball itself.
        for (float t = 0; t < 1; t += w.frame) {
            w.world.frame(w.frame);
            ASSERT_LT(distance(ball.position(), place), 0.002f) << rate;
        }
        // The left hand comes first and the right one second, so the ball is back in the right
        // hand when that one opens below. The bounce must survive being passed on twice.
        for (auto& next : w.sides) { // to the other hand and back, while pressed against the wall
            next.hand->ThisGrabber->GrabGrabbable(side.item, false, nullptr);
            w.run(0.5);
        }
        side.grip = 0;
        w.run(0.1);
        EXPECT_GT(ball.get<Collider>()->material()->bounciness, 0.5f) << "bounces again once released";
    }
}

// Scripts duplicate what the player holds.
TEST(HeldStill, CopiesOfHeldItemsDoNotIncludeTheHand) {
    FullHands w(72);
    SceneObject& ball = w.take(w.sides[1], "rubber_ball").object();
    w.run(0.3);
    // Makes sure that the hand's bones really are below the held ball. Otherwise the next check
    // would pass without showing anything.
    ASSERT_TRUE(ball.descendant("Bip001 R Finger1"));
    EXPECT_FALSE(Template::of(ball)->instantiate(w.world).descendant("Bip001 R Finger1"));
}

// A script may shrink or hide a held item. The hand keeps its size and position.
TEST(HeldStill, HandsStayWhenTheirItemIsShrunkOrHidden) {
    FullHands w(72);
    FullHands::Side& side = w.sides[1];
    Grabbable& toy = w.take(side, "plush_toy");
    w.run(0.5);
    // The glove is below the item while it is held, so it would inherit the item's scale and
    // whether it is active.
    SceneObject& model = *side.hand->HandModelOffset;
    Vector3 place = side.anchor->toLocal(model.position());
    // Zero is the hard case, as no scale of the glove could make up for a parent of size zero. The
    // last 1 shows that the hand also gets through the way back.
    for (float scale : {1.0f, 0.3f, 0.0f, 1.0f}) {
        toy.object().setLocalScale(Vector3(scale));
        w.run(0.3);
        EXPECT_LT(length(model.worldScale() - Vector3(1)), 1e-3f) << scale;
        EXPECT_LT(distance(side.anchor->toLocal(model.position()), place), 0.002f) << scale;
    }
    toy.object().setActive(false);
    // A single frame, so that the glove isn't gone for a visible moment.
    w.world.frames(1, w.frame);
    EXPECT_TRUE(model.isActive());
    w.run(0.3);
    EXPECT_LT(distance(side.anchor->toLocal(model.position()), place), 0.002f);
}

// --- handles

namespace {
// A world with two bare hands and no player, for handles that are parts of larger bodies. The
// world is declared before the hands because they are built from it. Loops within a test share it,
// so each round removes its objects.
struct Handles : testing::Test {
    GameWorld world;
    TestHand right{world, ControllerHand::Right, {0, 1, 0}, true}, left{world, ControllerHand::Left, {-1, 1, 0}, true};
    static constexpr float frame = 1 / 72.0f;
    // The place is in world space. The handle has a collider but gets no body here, so a pull on
    // it has to move the object above it.
    Grabbable& handleOf(SceneObject& object, Vector3 place) {
        SceneObject& handle = world.create("Handle", &object);
        handle.setPosition(place);
        handle.add<SphereCollider>().setRadius(0.02f);
        return handle.add<Grabbable>();
    }
    // Plays a walk for the right hand alone. The events must enclose the shift, as they tell
    // listeners that the player and not the hand has moved.
    void walk(Vector3 velocity, double seconds) {
        for (double t = 0; t < seconds; t += frame) {
            PlayerMovement::beforeMove->raise();
            right.target.move(velocity * frame, true);
            PlayerMovement::afterMove->raise();
            world.frame(frame);
        }
    }
};
}

// The hand may pull, but the hinge decides where the door can go. When the player walks, turns or
// teleports, the door must not be carried along with them.
TEST_F(Handles, DoorsStayOnTheirHinges) {
    for (GrabPhysics kind :
         {GrabPhysics::Velocity, GrabPhysics::Kinematic, GrabPhysics::PhysicsJoint, GrabPhysics::FixedJoint}) {
        SCOPED_TRACE(int(kind));
        SceneObject& door = world.box("Door", {0.4f, 1, 0}, {0.8f, 2, 0.04f}, 10);
        auto& hinge = door.add<HingeJoint>();
        hinge.setAxis({0, 1, 0});
        // The right edge of the door, at x = 0.8. The handle at x = 0 is therefore 0.8 m away from
        // the hinge.
        hinge.setAnchor({0.4f, 0, 0});
        Grabbable& handle = handleOf(door, {0, 1, 0});
        handle.GrabPhysics = kind;
        Vector3 hinges = door.toWorld({0.4f, 0, 0});
        auto expectOnHinges = [&](const char* during) {
            EXPECT_LT(distance(door.toWorld({0.4f, 0, 0}), hinges), 0.01f) << during;
            // The handle is a child of the door, so a grip that moved only the handle would tear
            // it off without moving the door.
            EXPECT_LT(distance(handle.object().localPosition(), {-0.4f, 0, 0}), 1e-3f) << during;
            EXPECT_LT(angle(door.up(), up), 1) << during;
        };
        right.target.setPose({0, 1, -0.08f}, noRotation);
        world.run(0.3, frame);
        right.grabber->GrabGrabbable(&handle, false, nullptr);
        right.squeeze(0.7f);
        world.run(1, frame);
        EXPECT_LT(distance(handle.object().position(), {0, 1, 0}), 0.005f);
        // The target is about 0.78 m from the hinge and the handle swings at 0.8 m, so the door
        // can follow the hand nearly all the way.
        right.moveTo({0.2f, 1, -0.5f}, 1);
        world.run(0.5, frame);
        EXPECT_LT(handle.object().position().z, -0.3f) << "the hand opens the door";
        expectOnHinges("opened");
        // Leads 1.5 m further away, which the handle can't follow. From here on only the door is
        // judged, not whether it is still held.
        walk({0, 0, -3}, 0.5);
        expectOnHinges("a walk");
        PlayerMovement::beforeTurn->raise();
        right.target.setRotation(euler(0, 45, 0));
        PlayerMovement::afterTurn->raise();
        world.run(0.3, frame);
        expectOnHinges("a turn");
        PlayerMovement::beforeTeleport->raise();
        right.target.setPosition({5, 1, 5});
        PlayerMovement::afterTeleport->raise();
        world.run(0.5, frame);
        expectOnHinges("a teleport");
        right.release();
        door.destroyNow();
        // Lets the removal take effect before the next door appears in the same place.
        world.frames(2);
    }
}

// Unlike the door, the pan is free, so it has to follow the hand completely, although only its
// handle is held.
TEST_F(Handles, PansFollowTheirHandle) {
    for (GrabPhysics kind : kinds) {
        SCOPED_TRACE(int(kind));
        right.target.setPose({-0.08f, 1, 0}, noRotation);
        world.run(0.3, frame);
        SceneObject& pan = world.box("Pan", {0.3f, 1, 0}, {0.2f, 0.05f, 0.2f}, 1);
        Grabbable& handle = handleOf(pan, {0, 1, 0});
        handle.GrabPhysics = kind;
        world.frames(1, frame);
        right.grabber->GrabGrabbable(&handle, false, nullptr);
        right.squeeze(0.7f);
        // In the hand's space, so the same reference holds after the turn and the walk.
        Vector3 place = right.target.toLocal(handle.object().position());
        auto expectInHand = [&](const char* during) {
            EXPECT_LT(distance(right.target.toLocal(handle.object().position()), place), 0.002f) << during;
            EXPECT_LT(distance(handle.object().localPosition(), {-0.3f, 0, 0}), 1e-4f) << during;
            EXPECT_LT(angle(pan.rotation(), right.target.rotation()), 1) << during;
        };
        // The turn happens at once. The pan's centre is some 38 cm from the hand and has to swing
        // a long way to catch up.
        right.target.setRotation(euler(30, 60, 20));
        world.run(1, frame);
        expectInHand("turned");
        walk({0, 0, 3}, 1);
        expectInHand("a walk");
        right.release();
        world.run(0.3, frame);
        // In 0.3 s a free body falls about 44 cm, so this is reached easily unless something still
        // holds the pan.
        EXPECT_LT(pan.position().y, 0.9f) << "a released pan must fall";
        pan.destroyNow();
        world.frames(2);
    }
}

// The handle is a light body, joined to the lid.
TEST_F(Handles, LidsFollowTheirHandle) {
    for (bool isHinged : {true, false}) {
        SCOPED_TRACE(isHinged);
        SceneObject& pot = world.box("Pot", {0, 0.9f, 0.2f}, {0.36f, 0.18f, 0.36f});
        // Its underside is at 0.99 m, exactly the height of the pot's top, so it starts at rest.
        SceneObject& lid = world.box("Lid", {0, 1, 0.2f}, {0.4f, 0.02f, 0.4f}, 2);
        if (isHinged) {
            auto& hinge = lid.add<HingeJoint>();
            hinge.setAxis({1, 0, 0});
            // The back edge of the lid, at z = 0.4, opposite the knob.
            hinge.setAnchor({0, 0, 0.2f});
        }
        SceneObject& knob = world.box("Knob", {0, 1.03f, 0.02f}, {0.1f, 0.02f, 0.02f}, 0.1f);
        // The hand pulls a body of 0.1 that has to lift one of 2, so the joint carries twenty
        // times the mass of what is held.
        knob.add<FixedJoint>().setConnectedBody(lid.get<Body>());
        auto& handle = knob.add<Grabbable>();
        right.target.setPose({0, 1.03f, -0.02f}, noRotation);
        world.run(0.5, frame);
        right.grabber->GrabGrabbable(&handle, false, nullptr);
        right.squeeze(0.7f);
        world.run(0.3, frame);
        right.moveTo({0, 1.3f, 0.1f}, 1);
        world.run(1, frame);
        // On the hinge the knob swings at a distance of about 38 cm, but the target is 42 cm from
        // it. The limit leaves room for what the hinged lid can't reach.
        EXPECT_LT(distance(knob.position(), right.target.position()), 0.1f);
        // The knob's starting place in the lid's space: 1.03 - 1 = 0.03 and 0.02 - 0.2 = -0.18.
        // The joint must not give way under the pull.
        EXPECT_LT(distance(lid.toLocal(knob.position()), {0, 0.03f, -0.18f}), 0.001f);
        EXPECT_LT(length(lid.get<Body>()->velocity()), 0.05f);
        right.release();
        // The knob goes before the lid it is joined to.
        for (SceneObject* part : {&knob, &lid, &pot}) part->destroyNow();
        world.frames(2);
    }
}

// The second hand grips a part of what the first one holds. Its grip must add no pull of its own,
// and must be able to carry the gun alone later.
TEST_F(Handles, ItemsStayStillWhenASecondHandGrabsTheirHandle) {
    for (GrabPhysics kind : kinds)
        for (bool rightLetsGoFirst : {false, true}) {
            SCOPED_TRACE(format("kind {0}, right lets go first: {1}", int(kind), rightLetsGoFirst));
            right.target.setPose({0.08f, 1, 0}, noRotation);
            left.target.setPosition({0.08f, 1, 0.2f});
            world.run(0.3, frame);
            Grabbable& gun = world.item("Gun", {0, 1, 0}, {0.05f, 0.05f, 0.3f}, 2);
            Grabbable& handle = handleOf(gun.object(), {0, 1, 0.2f});
            gun.GrabPhysics = kind;
            gun.SecondaryGrabbable = handle;
            gun.TwoHandedDropBehavior = TwoHandedDropMechanic::None;
            world.frame(0); // the gun starts, but doesn't fall yet
            right.grabber->GrabGrabbable(&gun, false, nullptr);
            right.squeeze(0.7f);
            world.run(0.5, frame);
            // Taken while the right hand holds the gun alone, and used for all that follows.
            Vector3 place = gun.object().position();
            left.grabber->GrabGrabbable(&handle, false, nullptr);
            left.squeeze(0.7f);
            for (int i = 0; i < 72; ++i) {
                world.frame(frame);
                ASSERT_LT(distance(gun.object().position(), place), 0.001f);
            }
            (rightLetsGoFirst ? right : left).release();
            // If the right hand has let go, the left one holds only the handle, yet the whole gun
            // has to stay where it is.
            world.run(0.5, frame);
            EXPECT_LT(distance(gun.object().position(), place), 0.005f) << "the other hand still holds it";
            (rightLetsGoFirst ? left : right).release();
            world.run(0.3, frame);
            EXPECT_LT(gun.object().position().y, 0.9f) << "the gun falls once both hands let go";
            gun.object().destroyNow();
            world.frames(2);
        }
}

// The right hand fixes the place of the rifle and the left one its direction. The test also covers
// a wall that keeps the rifle from pointing where it should, and the way back to one hand.
TEST_F(Handles, RiflesPointAtTheHandThatHoldsTheirHandle) {
    right.target.setPosition({0, 1, 0});
    left.target.setPosition({0, 1, 0.3f});
    world.run(0.3, frame);
    Grabbable& rifle = world.item("Rifle", {0, 1, 0}, {0.05f, 0.05f, 0.6f}, 2);
    Grabbable& handle = handleOf(rifle.object(), {0, 1, 0.3f});
    rifle.GrabPhysics = GrabPhysics::PhysicsJoint;
    rifle.SecondaryGrabBehavior = OtherGrabBehavior::DualGrab;
    rifle.TwoHandedRotation = TwoHandedRotationType::LookAtSecondary;
    rifle.SecondaryGrabbable = handle;
    world.frame(0);
    right.grabber->GrabGrabbable(&rifle, false, nullptr);
    right.squeeze(0.7f);
    left.grabber->GrabGrabbable(&handle, false, nullptr);
    left.squeeze(0.7f);
    // Up to the right, 45 degrees to the left, and about 39 degrees down, as seen from the right
    // hand at (0, 1, 0).
    for (const Vector3& aim : {Vector3(0.2f, 1.1f, 0.2f), {-0.2f, 1, 0.2f}, {0, 0.8f, 0.25f}}) {
        left.moveTo(aim, 0.3);
        world.run(0.5, frame);
        for (int i = 0; i < 36; ++i) {
            world.frame(frame);
            ASSERT_LT(angle(rifle.object().forward(), aim - right.target.position()), 2);
            ASSERT_LT(distance(rifle.object().position(), right.target.position()), 0.01f);
        }
    }
    // Its near side is at x = 0.175. Aimed 45 degrees to the right, the rifle's front end would be
    // at 0.3 * sin(45°) = 0.21, so the wall stops it before it gets there.
    SceneObject& wall = world.box("Wall", {0.2f, 1, 0.3f}, {0.05f, 2, 0.6f});
    left.moveTo({0.1f, 1, 0.1f}, 0.3);
    world.run(1, frame);
    for (int i = 0; i < 72; ++i) {
        Vector3 before = rifle.object().forward();
        world.frame(frame);
        // Compares neighbouring frames, not the aim, which can't be reached here. What counts is
        // that the rifle doesn't tremble between the wall and the hands.
        ASSERT_LT(angle(rifle.object().forward(), before), 0.1f) << "the rifle rests at the wall";
        ASSERT_LT(distance(right.hand->object().position(), right.target.position()), 0.03f);
    }
    wall.destroy();
    left.release();
    world.run(0.5, frame);
    // With one hand left, the direction comes from the right hand's own rotation again.
    EXPECT_LT(angle(rifle.object().rotation(), right.target.rotation()), 1);
}

// The board stays calmly on top of the table, and returns to the hands when these are lifted.
TEST(HeldStill, HeldItemsAreNotPushedIntoATable) {
    for (GrabPhysics kind : {GrabPhysics::Velocity, GrabPhysics::PhysicsJoint, GrabPhysics::FixedJoint})
        for (bool withBoth : {false, true}) {
            SCOPED_TRACE(format("kind {0}, {1} hands", int(kind), 1 + withBoth));
            FullHands w(72);
            w.world.box("Table", {0, 0.4f, 0.8f}, {2, 0.8f, 1.4f});
            // Moves the free left hand away from the board, which reaches only to x = -0.25, so
            // that it can't hold or push it. The short move below brings it there before the board
            // appears.
            if (!withBoth) w.sides[0].rest.position.x = -0.6f;
            w.moveHands(0.3f, [](auto& s, float) { return s.rest; });
            SceneObject& board = w.world.box("Board", {0, 1.2f, 0.4f}, {0.5f, 0.04f, 0.2f}, 0.5f);
            Grabbable& item = board.add<Grabbable>();
            item.GrabPhysics = kind;
            item.SecondaryGrabBehavior = OtherGrabBehavior::DualGrab;
            w.world.frames(1, w.frame);
            w.sides[1].hand->ThisGrabber->GrabGrabbable(&item, false, nullptr);
            if (withBoth) w.sides[0].hand->ThisGrabber->GrabGrabbable(&item, false, nullptr);
            w.run(0.5);
            Vector3 before = board.position();
            // 30 cm into the table
            w.moveHands(0.5f, [](auto& s, float t) { return Pose{s.rest.position - Vector3(0, 1.4f * t, 0)}; });
            float lowest = 9, fastest = 0;
            for (int i = 0; i < 144; ++i) {
                w.world.frame(w.frame);
                // The four lower corners. The centre alone would miss a board that tilts and dips
                // one end into the table.
                for (float x : {-0.25f, 0.25f})
                    for (float z : {-0.1f, 0.1f}) lowest = std::min(lowest, board.toWorld({x, -0.02f, z}).y);
                // The first second is for landing. After that the board must lie still, although
                // the hands keep pulling it down.
                if (i > 72) fastest = std::max(fastest, length(board.get<Body>()->velocity()));
            }
            EXPECT_GT(lowest, 0.79f); // the table is at 0.8
            EXPECT_LT(fastest, 0.1f);
            // Starts 70 cm down, where the last move ended, and reaches the rest height after 0.5
            // s.
            w.moveHands(0.5f, [](auto& s, float t) { return Pose{s.rest.position - Vector3(0, 0.7f - 1.4f * t, 0)}; });
            w.moveHands(1, [](auto& s, float) { return s.rest; });
            EXPECT_LT(distance(board.position(), before), 0.005f);
        }
}

// During a pause, players move their hands to point at the menu.
TEST(HeldStill, HandsStayAtMechanismsAndRungsUntilTheyAreBackAfterAPause) {
    for (const char* name : {"workshop/cabinet", "workshop/door", "workshop/lever", "workshop/joystick",
                             "workshop/steering", "workshop/slider", "workshop/dial", "props/rung"}) {
        SCOPED_TRACE(name);
        FullHands w(72);
        FullHands::Side& side = w.sides[1];
        // Makes the object at the given pose and returns the part of it that can be grabbed, which
        // may be below the root.
        auto make = [&](const Pose& place) -> Grabbable& {
            return *content().load<Template>(name)->instantiate(w.world, nullptr, &place).inChildren<Grabbable>();
        };
        // A sample at the origin shows where its grab point lies. It is removed at once, or it
        // would stand in the way of the real one.
        Grabbable& sample = make({});
        Vector3 grip = sample.GetClosestGrabPoint(side.hand->ThisGrabber)->position();
        sample.object().root().destroyNow();
        // Shifts the object so that its grab point meets the anchor. A point 0.9 m up and an
        // anchor at 1.2 m, for example, put the object at 0.3 m.
        Grabbable& item = make({side.anchor->position() - grip});
        w.run(0.1);
        side.hand->ThisGrabber->GrabGrabbable(&item, false, nullptr);
        w.run(0.5);
        Vector3 glove = side.hand->HandModelOffset->position(), player = w.player->position();
        auto expectStill = [&](const char* when) {
            EXPECT_TRUE(item.BeingHeld) << when;
            EXPECT_LT(distance(side.hand->HandModelOffset->position(), glove), 0.01f) << when;
            // A grip on something fixed could turn the hand's movement into one of the player, so
            // the player's place is checked as well.
            EXPECT_LT(distance(w.player->position(), player), 0.01f) << when;
        };
        // Almost 70 cm in all, far more than a grip would normally bear.
        const Vector3 toMenu(-0.3f, 0.6f, 0.1f);
        w.world.clock.scale = 0;
        w.moveHands(0.5f, [&](auto& s, float t) { return Pose{s.rest.position + toMenu * (t * 2)}; });
        expectStill("in the pause");
        w.world.clock.scale = 1;
        // The controllers are still at the menu, although time runs again. The hand must not pull
        // the mechanism towards them yet.
        w.run(0.5);
        expectStill("after the pause");
        // Goes back the same way, from the full offset at t = 0 to none at 0.5 s. Once there, the
        // hand may follow its controller again.
        w.moveHands(0.5f, [&](auto& s, float t) { return Pose{s.rest.position + toMenu * (1 - t * 2)}; });
        w.run(0.2);
        EXPECT_TRUE(item.BeingHeld);
        EXPECT_LT(distance(side.hand->object().position(), side.anchor->position()), 0.02f) << "follows again";
        // The long stay away from the controller must not leave a grip that no longer opens.
        side.grip = 0;
        w.run(0.1);
        EXPECT_FALSE(item.BeingHeld);
    }
}
