// Bruises the skin where a needle came out.
#include "game/patient/patient_ragdoll.h"
#include "game/props/syringe.h"
#include "game/sculpt/model_binding_helper.h"
#include "game/sculpt/plastrel_realtime.h"

using namespace engine;

// Goes from the body part to its muscle, from there to the binding helper on the same object, and
// on to the sculptable model. If a link or the brush is missing, nothing happens.
static void bruiseSkin(SceneObject& part, const Vector3& point, const Vector3& normal, float radius, float intensity) {
    Plastrel_Realtime* brush = *Plastrel_Realtime::instance;
    auto* muscle = part.inChildren<MuscleCollisionBroadcaster>();
    auto* binding = muscle ? muscle->object().get<Plastrel_ModelBindingHelper>() : nullptr;
    auto* model = binding && binding->modelObject ? binding->modelObject->get<Plastrel_Model>() : nullptr;
    if (brush && model) brush->Kdt_OnCustomHitSculpting(model, point, normal, true, radius, intensity, false);
}

// The comma expression installs the handler while statics are initialised; the constant exists
// only for that.
[[maybe_unused]] static const bool isRegistered = (SyringeControll::bruise = bruiseSkin, true);
