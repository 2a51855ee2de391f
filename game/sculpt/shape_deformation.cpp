/*
 * Applies strokes with a sphere, box or capsule volume to the hair of a model, either by itself
 * when the tool comes near or on request. Each frame compares the model's sculpting flag with the
 * tool's own and reports a change through the callback. The worker's queue decides when the next
 * automatic stroke may start. `hasStroke` remembers that a change of the model may come from this
 * tool.
 */
#include "game/sculpt/shape_deformation.h"

#include "engine/reflect/names.h"

using namespace engine;

// Creates the volume of the chosen shape at its first use and keeps one per shape, so switching to
// another shape and back retains the earlier settings.
ShapeBoundBase* Plastrel_ShapeDeformation::shapeBound() {
    switch (boundShape) {
    case BoundShape::Sphere:
        if (!_sphereBound) _sphereBound = make<SphereBound>(Vector3(0), 1.0f);
        return _sphereBound;
    case BoundShape::Box:
        if (!_boxBound) _boxBound = make<BoxBound>(Vector3(0), Vector3(1));
        return _boxBound;
    case BoundShape::Capsule:
        if (!_capsuleBound) _capsuleBound = make<CapsuleBound>(Vector3(0), 1.0f, 2.0f);
        return _capsuleBound;
    }
    // Reached only when the field holds a number outside the enumeration. Callers have to handle
    // the null result.
    logWarning("Unknown shape bound type: {0}", nameOf(boundShape));
    return nullptr;
}

void Plastrel_ShapeDeformation::stroke(ShapeBoundBase& bound, const Vector3& normal, bool isRaise, float intensity) {
    if (!plastrel_Realtime) return;
    hasStroke = true;
    plastrel_Realtime->Ktd_OnCustomShapeSculpting(plastrel_Model, &object(), &bound, object().position(), normal,
                                                  isRaise, intensity, false);
}

void Plastrel_ShapeDeformation::DeformHairLength(float lengthOffset, bool isRaise) {
    // `shapeBound` runs only if there is a model, so a call without one creates no volume.
    ShapeBoundBase* bound = plastrel_Model ? shapeBound() : nullptr;
    if (!bound) return logWarning("Plastrel_Model or shapeBound is null. Cannot deform hair length.");
    logInfo("Deforming hair length: {0}", lengthOffset);
    stroke(*bound, object().forward(), isRaise, lengthOffset);
}

void Plastrel_ShapeDeformation::RestoreHairLength() {
    if (!plastrel_Model) return;
    logInfo("Restoring hair length.");
    if (plastrel_Realtime) plastrel_Realtime->Kdt_RestoreShapeSculpting(plastrel_Model);
}

void Plastrel_ShapeDeformation::tell(bool changes) {
    // The flag changes before the call, so a callback that reads it sees the new state.
    is_sculpting = changes;
    if (onChangeState) onChangeState(changes);
}

void Plastrel_ShapeDeformation::onStart() {
    if (!plastrel_Realtime) plastrel_Realtime = *Plastrel_Realtime::instance;
    if (!plastrel_Realtime) logError("Plastrel_Realtime instance not found. Please ensure it is set in the scene.");
}

void Plastrel_ShapeDeformation::onFrame() {
    float time = world().clock.frameTime;
    if (!plastrel_Realtime) plastrel_Realtime = *Plastrel_Realtime::instance; // the next scene has another one
    Plastrel_Thread* worker = Plastrel_Thread::Instance();
    bool isBusy = worker && worker->isQueued(object()), isNear = false;
    if (plastrel_Model) {
        SceneObject& pivot = plastrel_Model->pivot ? *plastrel_Model->pivot : plastrel_Model->object();
        // A positive cooling time makes the tool count as far away. With 0.5 left and frames of
        // 0.25 seconds, two frames pass before it can be near again.
        isNear = distance(object().position(), pivot.position()) <= triggerDistance && _coolingTime <= 0;
        // A tool that lies elsewhere doesn't report the strokes of other tools.
        if ((isNear || hasStroke) && plastrel_Model->is_sculpting != is_sculpting) tell(plastrel_Model->is_sculpting);
    }
    if (isNear) {
        _coolingTime = 0;
        // Without `autoTrigger`, no further stroke would show that the hair no longer changes.
        if (!autoTrigger && !isBusy && std::exchange(hasStroke, false)) stop();
        if (!plastrel_Realtime || !autoTrigger || isBusy) return; // the previous stroke has to end first
        if (ShapeBoundBase* bound = shapeBound()) stroke(*bound, -object().forward(), false, 1);
        return;
    }
    _coolingTime -= time;
    stop();
    // Out of range, the tool keeps its claim only while its stroke is queued, so that the effect
    // of that stroke is still reported.
    hasStroke = hasStroke && isBusy;
}

void Plastrel_ShapeDeformation::stop() {
    if (!is_sculpting) return;
    // The model's flag has to be cleared too. Otherwise the next frame would find the two flags
    // different and report a change again.
    if (plastrel_Model) plastrel_Model->is_sculpting = false;
    tell(false);
}

DESCRIBE(Plastrel_ShapeDeformation, Component) {
    FIELDS(plastrel_Realtime, plastrel_Model, autoTrigger, triggerDistance, coolingTime, _coolingTime, boundShape,
           is_sculpting, onChangeState, _boxBound, _sphereBound, _capsuleBound, showGizmo);
    PROPERTIES(shapeBound);
    METHODS(InitCallBack, RemoveCallBack, DeformHairLength, DeformHairLengthEditor, RestoreHairLength);
}
