/*
 * Fixes tools to a patient's bones, takes them off again, and decides when something stuck in a
 * body has to come out. `StuckIn` remembers the patient's state between calls, so `slipsOut` has
 * to be asked regularly.
 */
#include "game/props/on_body.h"

#include "game/grab/grabber.h"
#include "game/patient/whole_patient.h"
#include "game/scripts/game_utility.h"

using namespace engine;
using Hestan::Grabbable;

SceneObject* OnBody::ragdollOf(SceneObject& npc) {
    SceneObject* own = npc.child("RagdollRoot");
    return own ? own : GameUtility::RecursiveSearchChildren(npc, "RagdollRoot");
}

SceneObject* OnBody::boneOf(SceneObject& npc, const std::string& name) {
    SceneObject* ragdoll = ragdollOf(npc);
    return ragdoll ? GameUtility::RecursiveSearchChildren(ragdoll, name) : nullptr;
}

bool OnBody::putOn(Grabbable& tool, SceneObject& place, const std::string& boneName) {
    SceneObject& patient = patientRoot(place);
    SceneObject* found = boneOf(patient, boneName);
    // Checked before anything changes: on failure, the tool and any earlier placement stay as they
    // were.
    if (!found || !found->get<Grabbable>()) return false;
    *this = {};
    npc = patient;
    bone = found;
    tool.object().setParent(&place);
    tool.AttachToGrabbable(found, Hestan::ControllerHand::None, 0, true, &place, PunctureType::Npc);
    tool.UpdateOriginalParent(&place);
    passing = passThrough(tool.object(), patient);
    tool.EnableTeleportGrab = true;
    return true;
}

void OnBody::comeOff(Grabbable& tool) {
    end();
    tool.object().setParent(nullptr);
    tool.ResetScale(); // the tool was scaled to fit this patient
    tool.EnableTeleportGrab = false;
    if (auto* hand = tool.GetPrimaryGrabber()) hand->OnRestPositon();
}

StuckIn::StuckIn(SceneObject& part)
    : part(part), body(patientRoot(part).inChildren<PatientRagdoll>(true)), wasDown(isDown()) {}
bool StuckIn::isDown() const {
    return body &&
           (body->state == RagdollController::State::Dead || body->posture() == RagdollController::Posture::Fallen);
}

bool StuckIn::slipsOut(const Grabbable& tool) {
    // True only in the call that first sees the patient down: the old value was false and the new
    // one is true. A fall seen while no hand holds the tool is used up.
    bool falls = !std::exchange(wasDown, isDown()) && wasDown;
    // A part that was set but is now gone or inactive releases the tool; one that was never set
    // does not.
    if (part.identityOrNull() && (!part || !part->isActive())) return true;
    return falls && tool.GetPrimaryGrabber();
}

void backToHand(Grabbable& item) {
    if (auto* hand = item.GetPrimaryGrabber()) hand->PullDownGrabbable();
    else item.SwitchToOrigin();
}

void leaveHands(Ref<Grabbable> item) {
    // Stops after two releases even if the item still counts as held, and checks it each time
    // because dropping may destroy it.
    for (int hands = 2; hands > 0 && item && item->BeingHeld; --hands) item->DropItem(item->GetPrimaryGrabber());
}
