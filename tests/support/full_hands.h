/*
 * Gives tests a floor, a headset, two controllers and the player's rig, with grips and sticks that
 * a test sets as plain fields. Device poses go through the engine's input, while a handler on
 * `OnInputsUpdated` writes the grip and stick values straight into the input bridge. A test
 * usually calls `take` for a side, then moves the controllers or runs frames and checks the items.
 */
#pragma once

#include "engine/input/input.h"
#include "engine/scene/template.h"
#include "game/controls/input_bridge.h"
#include "game/player/player_controller.h"
#include "tests/support/player.h"

// The player's rig with both controllers, at a fixed frame rate.
struct FullHands {
    struct Side {
        bool isRight;
        engine::Pose rest;
        engine::InputDevice* device = nullptr;
        engine::Ref<Hestan::HandPhysics> hand;
        engine::Ref<engine::SceneObject> anchor;
        engine::Ref<Hestan::Grabbable> item;
        float grip = 0.7f; // between the thresholds: neither grabs nor releases
    };

    // The rate is in frames per second, so 50 gives frames of 0.02 s. The handler added below
    // keeps `this`, so the object must stay at its address as long as the event can fire.
    explicit FullHands(float rate) : frame(1 / rate) {
        world.box("Floor", {0, -0.5f, 0}, {60, 1, 60});
        player = engine::content().load<engine::Template>("player/rig")->instantiate(world);
        engine::Input& input = world.part<engine::Input>();
        input.hasKeyboard = false;
        input.connect(engine::InputDevice::Head, "headset").set(engine::Pose{{0, 1.7f, 0}});
        for (Side& side : sides) {
            side.device = &input.connect(side.isRight ? engine::InputDevice::RightHand : engine::InputDevice::LeftHand,
                                         side.isRight ? "right" : "left");
            side.device->set(side.rest);
        }
        run(0.5);
        Hestan::InputBridge::OnInputsUpdated->add([this] {
            Hestan::InputBridge& in = Hestan::InputBridge::Instance();
            in.LeftGrip = sides[0].grip, in.RightGrip = sides[1].grip;
            in.LeftThumbstickAxis = leftStick;
            in.RightThumbstickAxis = rightStick;
        });
        findHands();
    }
    // The rig must contain a `HestanPlayerController`, because the result of the search is
    // dereferenced at once.
    void findHands() {
        auto& rig = *player->inChildren<Hestan::HestanPlayerController>(true);
        for (Side& side : sides) {
            side.hand = side.isRight ? rig.rightHandPhysics : rig.leftHandPhysics;
            side.anchor = player->descendant(side.isRight ? "RightControllerAnchor" : "LeftControllerAnchor");
        }
    }
    void run(double seconds) { world.run(seconds, frame); }
    // Grabs by a direct call to the grabber, not by raising the grip. The item is first put at the
    // controller and gets one frame in the world before the grab.
    Hestan::Grabbable& take(Side& side, const std::string& prop,
                            Hestan::GrabPhysics kind = Hestan::GrabPhysics::Velocity) {
        engine::SceneObject& object = engine::content().load<engine::Template>("props/" + prop)->instantiate(world);
        object.setPose(side.anchor->pose());
        side.item = object.get<Hestan::Grabbable>();
        side.item->GrabPhysics = kind;
        world.frames(1, frame);
        side.hand->ThisGrabber->GrabGrabbable(side.item, false, nullptr);
        return *side.item;
    }
    // Checks for some seconds that the grip of each held item stays at its controller.
    void expectItemsInHands(const std::string& during, float seconds, float metres) {
        // Both sides must hold an item, so call `take` for each first. A failed ASSERT leaves only
        // this function, and the calling test goes on.
        for (float t = 0; t < seconds; t += frame) {
            world.frame(frame);
            for (Side& side : sides) {
                ASSERT_TRUE(side.item && side.item->BeingHeld) << during;
                engine::Pose grip = side.item->GetGrabPoint()->pose(), hand = side.anchor->pose();
                ASSERT_LT(engine::distance(grip.position, hand.position), metres)
                    << during << ", " << side.item->object().name();
                ASSERT_LT(engine::angle(grip.rotation, hand.rotation), 1)
                    << during << ", " << side.item->object().name();
            }
        }
    }
    // `place` gets the side and the time since the start, and returns the pose to set before that
    // frame.
    template <class Place> void moveHands(float seconds, Place&& place) {
        for (float t = 0; t < seconds; t += frame) {
            for (Side& side : sides) side.device->set(place(side, t));
            world.frame(frame);
        }
    }

    // Declared first and so destroyed last, after the references to its objects.
    GameWorld world;
    float frame;
    engine::Ref<engine::SceneObject> player;
    engine::Vector2 leftStick{0}, rightStick{0};
    // Left comes first: the input handler takes index 0 for the left grip and index 1 for the
    // right.
    Side sides[2] = {{false, {{-0.25f, 1.2f, 0.4f}}}, {true, {{0.25f, 1.2f, 0.4f}}}};
};
