#pragma once

#include "game/patient/ragdoll_muscle_helper.h"
#include "tests/support/player.h"

// The patient as the clinic has it, on a floor.
struct PatientScene {
    PlayWorld world;
    engine::SceneObject& floor = world.box("Ground", {0, -0.5f, 0}, {20, 1, 20});
    engine::SceneObject& patient;
    RagdollMuscleHelper& helper = *patient.inChildren<RagdollMuscleHelper>();
    PatientRagdoll& body = *patient.inChildren<PatientRagdoll>();

    explicit PatientScene(engine::Vector3 at = {0, 0, 0}) : patient(place(world, at)) { body.hit_time = -1000; }
    static engine::SceneObject& place(engine::World& world, engine::Vector3 at) {
        engine::content().addFolder(SOURCE_FOLDER "/content");
        engine::Pose pose{at};
        return engine::content().load<engine::Template>("patient/patient.json")->instantiate(world, nullptr, &pose);
    }
    engine::Muscle& muscle(const std::string& name) { return *body.find("Bip001 " + name); }

    // How far the body is from where the animation wants it, metres.
    float worst() const {
        float most = 0;
        for (auto& m : body.muscles) most = std::max(most, engine::distance(m->body->simulatedPose().position, m->animatedPosition()));
        return most;
    }
    // The widest gap between two parts that a joint holds together.
    float widestGap() const {
        float most = 0;
        for (auto& m : body.muscles) {
            if (!m->joint) continue;
            engine::Pose above = body.muscles[size_t(m->parent)]->body->simulatedPose();
            most = std::max(most, engine::distance((above * engine::Pose{m->joint->connectedAnchor()}).position, m->body->simulatedPose().position));
        }
        return most;
    }
    float fastest() const {
        float most = 0;
        for (auto& m : body.muscles) most = std::max(most, engine::length(m->body->velocity()));
        return most;
    }
};

// A physical hand with the point that a limb is pinned to.
struct CaringHand : TestHand {
    engine::SceneObject& point = world.create("RigidGrabPoint", &grabber->object());

    CaringHand(PlayWorld& world, Hestan::ControllerHand side, engine::Vector3 at) : TestHand(world, side, at, true) {
        hand->object().setTag("Hand");
        point.add<SpringController>().controlPointC = target;
        grabber->RigidGrabPoint = point;
    }
    // Reaches for a limb until it touches it, then takes it.
    bool take(engine::SceneObject& limb) {
        moveTo(limb.toWorld({-0.08f, 0, 0}), 1);
        world.frames(5);
        grab();
        return grabber->HeldGrabbable && &grabber->HeldGrabbable->object() == &limb;
    }
};
