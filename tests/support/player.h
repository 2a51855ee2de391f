/*
 * Provides the world and the hands for tests of grabbing, without loading the whole rig.
 * `GameWorld` builds boxes and items from colliders, bodies and grabbables, and `TestHand` adds a
 * grabber that reads its grip from the world's input bridge. A test moves the hand's target,
 * squeezes or releases, and lets the world run frames so that the components can react.
 */
#pragma once

#include "engine/physics/collider.h"
#include "game/controls/input_bridge.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"
#include "game/hands/hand_physics.h"
#include "game/ranks.h"
#include "tests/support/test_world.h"

// A world in which components run in the game's order, with helpers that create boxes and grabbable items.
class GameWorld : public TestWorld {
public:
    GameWorld() {
        // The ranks come first, so they are in place before the helpers add components.
        setRanks(gameRanks());
        input = Hestan::InputBridge::Instance();
    }
    engine::Ref<Hestan::InputBridge> input;

    engine::SceneObject& box(std::string name, engine::Vector3 position, engine::Vector3 size, float mass = 0) {
        engine::SceneObject& object = create(std::move(name));
        object.setPosition(position);
        object.add<engine::BoxCollider>().setSize(size);
        // With the default mass of 0 the box gets a collider but no body, as suits floors and
        // walls.
        if (mass > 0) object.add<engine::Body>().setMass(mass);
        return object;
    }
    Hestan::Grabbable& item(std::string name, engine::Vector3 position, engine::Vector3 size = engine::Vector3(0.1f),
                            float mass = 0.5f) {
        return box(std::move(name), position, size, mass).add<Hestan::Grabbable>();
    }
    // Adds the listener before the `Grabbable`, which looks for listeners when it is created.
    template <class Listener>
    Listener& itemWith(std::string name, engine::Vector3 position, engine::Vector3 size = engine::Vector3(0.1f)) {
        engine::SceneObject& object = box(std::move(name), position, size, 0.5f);
        auto& listener = object.add<Listener>();
        // `Listener` needs a member `grab` that can refer to the item.
        listener.grab = object.add<Hestan::Grabbable>();
        return listener;
    }
};

// A hand like those of the player's rig: a grabber with a trigger collider. If `physical`, its parent is a body that
// follows `target`.
struct TestHand {
    // Without `physical` the grabber hangs directly on the target. With it, the chain is target,
    // body, grabber, and the `HandPhysics` is added last because it needs the finished grabber.
    TestHand(GameWorld& world, Hestan::ControllerHand side, engine::Vector3 position, bool physical = false)
        : world(world), right(side == Hestan::ControllerHand::Right),
          target(world.create(right ? "RightAnchor" : "LeftAnchor")) {
        target.setPosition(position);
        engine::SceneObject* parent = &target;
        if (physical) {
            engine::SceneObject& body = world.create(right ? "rightphysichand" : "leftphysichand", &target);
            body.add<engine::Body>().setUsesGravity(false);
            body.get<engine::Body>()->setMass(1);
            body.add<engine::SphereCollider>().setRadius(0.04f);
            parent = &body;
        }
        engine::SceneObject& object = world.create("Grabber", parent);
        auto& reach = object.add<engine::SphereCollider>();
        reach.setTrigger(true);
        reach.setRadius(0.1f);
        object.add<Hestan::GrabbablesInTrigger>();
        grabber = object.add<Hestan::Grabber>();
        grabber->HandSide = side;
        // For a simple hand, `hand` stays empty.
        if (!physical) return;
        parent->add(engine::classOf<Hestan::HandPhysics>(), [&](engine::Component& added) {
            hand = static_cast<Hestan::HandPhysics&>(added);
            hand->controllerHand = side;
            hand->ThisGrabber = grabber;
        });
    }
    void squeeze(float grip) { (right ? world.input->RightGrip : world.input->LeftGrip) = grip; }
    // Stops waiting after half a second even if nothing was grabbed, so the test must check the
    // result itself.
    void grab() {
        squeeze(1);
        world.runUntil([this] { return grabber->HoldingItem(); }, 0.5);
    }
    void release() {
        squeeze(0);
        world.frames(2);
    }
    // Moves the hand at a constant speed, frame by frame.
    void moveTo(engine::Vector3 place, double duration, float frame = 1 / 72.0f) {
        engine::Vector3 from = target.position();
        // A duration of 0.1 s with frames of 0.03 s gives 3 steps of a third of the way each. At
        // least one step is made, so a duration of 0 still reaches `place`.
        int count = std::max(1, int(duration / frame));
        for (int i = 1; i <= count; ++i) {
            target.setPosition(engine::lerp(from, place, float(i) / float(count)));
            world.frame(frame);
        }
    }

    // Held by reference, so the world must outlive the hand.
    GameWorld& world;
    bool right;
    engine::SceneObject& target;
    engine::Ref<Hestan::Grabber> grabber;
    engine::Ref<Hestan::HandPhysics> hand;
};
