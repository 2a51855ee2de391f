#pragma once

#include "game/grab/grabbable.h"
#include "game/grab/passing.h"
#include "game/grab/snap_zone.h"
#include "game/patient/patient_ragdoll.h"

// How a tool sits on the patient: a place on the body takes it and lets go at once, the tool pins itself to the bone
// below the place, and passes through the whole patient until it has come off: a cuff first has to get past the arm
// that it is around. All of it ends with this.
struct OnBody {
    using SceneObject = engine::SceneObject;

    engine::Ref<SceneObject> npc, bone; // the patient's top object, and the bone that it is pinned to
    Passing passing, leaving;

    // The patient's body, a direct child or deeper down; and a bone of it. None where there is none.
    static SceneObject* ragdollOf(SceneObject& npc);
    static SceneObject* boneOf(SceneObject& npc, const std::string& name);

    // False where the patient has no such bone to hold on to; the tool then stays as it is.
    bool putOn(Hestan::Grabbable& tool, SceneObject& place, const std::string& boneName);
    void comeOff(Hestan::Grabbable& tool); // whoever was brought to it from afar is back with it
    void end();
    void update() { // each frame
        if (!leaving) return;
        if (leaving.isApart()) leaving.end();
        else leaving.renew(); // coming off has given the bone back
    }
    explicit operator bool() const { return bool(npc); }
};

// What a needle or a swab sticks in. Held by a hand it comes out of whoever falls or goes away: it can't bear anybody.
class StuckIn {
public:
    StuckIn() = default;
    explicit StuckIn(engine::SceneObject& part);
    bool slipsOut(const Hestan::Grabbable& tool); // asked in each frame

private:
    bool isDown() const;
    engine::Ref<engine::SceneObject> part;
    engine::Ref<PatientRagdoll> body; // none: no patient
    bool wasDown = false;
};

// It came off: its hand takes it anew, and it follows that as any thing does.
void backToHand(Hestan::Grabbable& item);

// Whoever holds it lets go, both hands if need be.
void leaveHands(engine::Ref<Hestan::Grabbable> item);
