/*
 * Builds a world with a floor whose top lies at y = 0 and two test hands, and lets tests place
 * templates, force a grab and advance time in steps of `frame`.
 */
#pragma once

#include "engine/scene/template.h"
#include "tests/support/player.h"

// A wide floor and the player's hands.
struct Range : testing::Test {
    Range() { world.box("Floor", {0, -0.5f, 0}, {200, 1, 200}); }
    engine::SceneObject& put(const std::string& address, engine::Vector3 place,
                             engine::Quaternion turned = engine::noRotation) {
        engine::Pose pose{place, turned};
        engine::SceneObject& made =
            engine::content().load<engine::Template>(address)->instantiate(world, nullptr, &pose);
        world.run(0.1, frame);
        return made;
    }
    void grab(engine::SceneObject& item, TestHand& by) {
        item.get<Hestan::Grabbable>()->BreakDistance = 0;
        by.squeeze(1);
        by.grabber->GrabGrabbable(item.get<Hestan::Grabbable>(), false, nullptr);
    }
    void run(double seconds) { world.run(seconds, frame); }

    // Must stay declared before the hands: members are initialised in this order, and both hands
    // are constructed with the world.
    GameWorld world;
    float frame = 1 / 72.0f;
    TestHand hand{world, Hestan::ControllerHand::Right, {0, 1.4f, -0.4f}},
        other{world, Hestan::ControllerHand::Left, {0, 1.4f, 0}};
};
