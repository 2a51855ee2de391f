#pragma once

#include "game/grab/grabbable.h"
#include "game/grab/passing.h"
#include "game/grab/snap_zone.h"
#include "game/patient/patient_ragdoll.h"

// Attaches a tool to the patient. A snap zone on the body receives the tool and lets go at once; then the tool is fixed
// to the bone below the zone. It passes through the whole patient until it has come off and is clear of them: a cuff
// first has to get past the arm that it is around. Destroying this lets both collide again.
struct OnBody {
    using SceneObject = engine::SceneObject;

    engine::Ref<SceneObject> npc, bone; // the patient's top object, and the bone that holds the tool
    Passing passing, leaving;

    // Find the patient's ragdoll, at any depth, and one of its bones. Null if there is none.
    static SceneObject* ragdollOf(SceneObject& npc);
    static SceneObject* boneOf(SceneObject& npc, const std::string& name);

    // Returns false and changes nothing if the patient has no such bone, or hands can't grab it.
    bool putOn(Hestan::Grabbable& tool, SceneObject& place, const std::string& boneName);
    void comeOff(Hestan::Grabbable& tool); // also returns a hand that was moved to the tool to its player
    void end();
    void update() { // call each frame
        if (!leaving) return;
        if (leaving.isApart()) leaving.end();
        else leaving.renew(); // detaching the tool has let it collide with the bone again
    }
    explicit operator bool() const { return bool(npc); }
};

// The body part that a needle or a swab sticks in. The tool slips out when the patient leaves. It also slips out of a
// patient who falls while a hand holds the tool, because it can't carry their weight.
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

// Makes the hand grab an item again that has come off the patient, so that the item follows the hand as usual.
void backToHand(Hestan::Grabbable& item);

// Makes all hands release the item.
void leaveHands(engine::Ref<Hestan::Grabbable> item);
