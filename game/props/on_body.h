#pragma once

#include "game/grab/grabbable.h"
#include "game/grab/pass_through.h"
#include "game/grab/snap_zone.h"
#include "game/patient/patient_ragdoll.h"

// Attaches a tool, such as a cuff, to a bone of the patient. A snap zone on the body receives the tool and passes it on
// to the bone. Tool and patient don't collide until the tool has come off and is clear of the patient, or until the
// `OnBody` is destroyed.
struct OnBody {
    using SceneObject = engine::SceneObject;

    engine::Ref<SceneObject> npc, bone; // the patient's top object, and the bone that holds the tool
    engine::IgnoredCollisions passing;

    // Return the patient's ragdoll, or one of its bones; null if there is none.
    static SceneObject* ragdollOf(SceneObject& npc);
    static SceneObject* boneOf(SceneObject& npc, const std::string& name);

    // Returns false and changes nothing if the patient has no such bone, or hands can't grab it.
    bool putOn(Hestan::Grabbable& tool, SceneObject& place, const std::string& boneName);
    void comeOff(Hestan::Grabbable& tool); // also moves the holding hand back to its usual position
    void end() { npc = bone = nullptr; }
    void update() { // call each frame
        if (!npc && passing.areApart()) passing.end();
    }
    explicit operator bool() const { return bool(npc); }
};

// The body part that a needle or a swab sticks in. The tool slips out when the patient leaves. It also slips out of a
// patient who falls while a hand holds the tool, because the tool can't carry the patient's weight.
class StuckIn {
public:
    StuckIn() = default;
    explicit StuckIn(engine::SceneObject& part);
    bool slipsOut(const Hestan::Grabbable& tool); // call each frame

private:
    bool isDown() const;
    engine::Ref<engine::SceneObject> part;
    engine::Ref<PatientRagdoll> body; // null if the part belongs to no patient
    bool wasDown = false;
};

// After an item came off the patient: makes the holding hand grab it again, so that it follows the hand as usual.
void backToHand(Hestan::Grabbable& item);

// Makes all hands release the item.
void leaveHands(engine::Ref<Hestan::Grabbable> item);
