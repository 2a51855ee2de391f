#pragma once

#include "game/patient/ragdoll_muscle_helper.h"
#include "tests/support/player.h"

// The clinic's patient on a floor.
struct PatientScene {
    GameWorld world;
    engine::SceneObject& floor = world.box("Ground", {0, -0.5f, 0}, {20, 1, 20});
    engine::SceneObject& patient;
    RagdollMuscleHelper& helper = *patient.inChildren<RagdollMuscleHelper>();
    PatientRagdoll& body = *patient.inChildren<PatientRagdoll>();

    explicit PatientScene(engine::Vector3 at = {0, 0, 0}) : patient(place(world, at)) {
        body.hit_time = -1000;
        for (auto* joint : body.object().allInChildren<engine::ConfigurableJoint>())
            rest[&joint->object()] = joint->object().localRotation();
    }
    static engine::SceneObject& place(engine::World& world, engine::Vector3 at) {
        engine::content().addFolder(SOURCE_FOLDER "/content");
        engine::Pose pose{at};
        return engine::content().load<engine::Template>("patient/patient.json")->instantiate(world, nullptr, &pose);
    }
    engine::Muscle& muscle(const std::string& name) { return *body.find("Bip001 " + name); }

    // The largest distance between a muscle's body and its animated position, in metres.
    float worst() const {
        float largest = 0;
        for (auto& m : body.muscles)
            largest = std::max(largest, engine::distance(m->body->simulatedPose().position, m->animatedPosition()));
        return largest;
    }
    // Name of the muscle that is farthest from its animated position.
    std::string worstMuscle() const {
        auto offset = [](auto& m) {
            return engine::distance(m->body->simulatedPose().position, m->animatedPosition());
        };
        return (*std::max_element(body.muscles.begin(), body.muscles.end(),
                                  [&](auto& a, auto& b) { return offset(a) < offset(b); }))
            ->name;
    }
    // The widest gap between two bodies that a joint connects, in metres.
    float widestGap() const {
        float largest = 0;
        for (auto& m : body.muscles) {
            if (!m->joint) continue;
            engine::Pose above = body.muscles[size_t(m->parent)]->body->simulatedPose();
            largest = std::max(largest, engine::distance((above * engine::Pose{m->joint->connectedAnchor()}).position,
                                                         m->body->simulatedPose().position));
        }
        return largest;
    }
    // The largest angle by which a joint exceeds its limits, in degrees; negative when none does.
    float worstTwist(bool prints = false) const {
        float largest = -1000;
        for (auto& m : body.muscles) {
            if (!m->joint) continue;
            engine::Quaternion above = body.muscles[size_t(m->parent)]->body->simulatedPose().rotation;
            engine::Quaternion turn = m->joint->inFrame(inverse(above) * m->body->simulatedPose().rotation *
                                                        inverse(rest.at(m->transform.get())));
            float twist = engine::deltaAngle(0, 2 * std::atan2(turn.x, turn.w) * engine::toDegrees), degrees;
            engine::Vector3 axis;
            engine::toAngleAxis(turn * inverse(engine::angleAxis(twist, engine::right)), degrees, axis);
            axis *= engine::deltaAngle(0, degrees);
            const engine::ConfigurableJoint& j = *m->joint;
            float past = std::max({j.lowAngularXLimit.limit - twist, twist - j.highAngularXLimit.limit,
                                   std::abs(axis.y) - j.angularYLimit.limit, std::abs(axis.z) - j.angularZLimit.limit});
            if (prints)
                std::printf("  %-20s bend %.0f twist %.0f lean %.0f\n", m->name.c_str(), double(twist), double(axis.y),
                            double(axis.z));
            largest = std::max(largest, past);
        }
        return largest;
    }
    float fastest() const {
        float largest = 0;
        for (auto& m : body.muscles) largest = std::max(largest, engine::length(m->body->velocity()));
        return largest;
    }
    std::map<engine::SceneObject*, engine::Quaternion> rest;
};

// A physical hand with the point that a grabbed limb follows.
struct CaringHand : TestHand {
    engine::SceneObject& point = world.create("RigidGrabPoint", &grabber->object());

    CaringHand(GameWorld& world, Hestan::ControllerHand side, engine::Vector3 at) : TestHand(world, side, at, true) {
        hand->object().setTag("Hand");
        point.add<SpringController>();
    }
    // Moves to a limb until the hand touches it, then grabs it.
    bool take(engine::SceneObject& limb) {
        moveTo(limb.toWorld({-0.08f, 0, 0}), 1);
        world.runUntil(
            [&] { // follows the limb, which gives way at first
                target.setPosition(engine::lerp(target.position(), limb.toWorld({-0.08f, 0, 0}), 0.2f));
                return limb.get<LimbGrabbableCondition>()->CanThisHandGrabbed(right);
            },
            1);
        grab();
        return grabber->HeldGrabbable && &grabber->HeldGrabbable->object() == &limb;
    }
};
