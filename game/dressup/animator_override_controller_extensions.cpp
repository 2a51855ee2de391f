/*
 * Exchanges animation clips on avatars by putting an OverrideController around the animator's
 * controller. The direct variants build a new override and start the state at a chosen time, while
 * the smooth one leaves the playback alone. SetDancer90OverrideClip instead keeps one override and
 * alternates between the two clips in oldClipNames, with the animator parameter "common_1"
 * remembering whose turn it is.
 */
#include "game/dressup/animator_override_controller_extensions.h"

#include "engine/scene/object.h"

using namespace engine;

namespace Varnholt::Framework {

using Clips = AnimatorOverrideControllerExtensions;

// Throws rather than returning null, so callers of swap() can rely on a controller.
static Animator& animatorOf(SceneObject& object) {
    auto* animator = object.get<Animator>();
    if (!animator || !animator->controller) throw Error("{0} has no animator with a controller", object.name());
    return *animator;
}

static Animator& swap(SceneObject& object, const std::string& clipName, Clip* clip) {
    Animator& animator = animatorOf(object);
    // The clip is set on a new override built from the current controller, not on that controller
    // itself, which other animators may share.
    auto own = make<OverrideController>(*animator.controller);
    own->set(clipName, clip);
    animator.controller = own;
    return animator;
}

static void play(Animator& animator, const std::string& state, const Clip* clip, float starttime) {
    // Converts seconds to a fraction of the clip: 3 s into a clip of 12 s is 0.25. A missing or
    // empty clip starts at 0, which also avoids dividing by zero.
    animator.play(state, 0, clip && clip->length > 0 ? starttime / clip->length : 0);
}

void Clips::SetOverrideClip(OverrideController& controller, const std::string& clipName, Clip* clip) {
    // The list is edited and then applied as a whole. If no base clip has the name, the controller
    // is left as it was.
    auto pairs = controller.pairs();
    for (auto& pair : pairs)
        if (pair.base && pair.base->name == clipName) {
            pair.replacement = clip;
            return controller.apply(pairs);
        }
}

void Clips::SetOverrideClip(const std::vector<Object>& objects, const std::string& clipName, Clip* clip,
                            float starttime) {
    // clipName serves as the name of the state too, so both must match in the controller. Unlike
    // the variant for one object, this neither enables the animators nor resets "common_1".
    for (auto& object : objects) play(swap(*object, clipName, clip), clipName, clip, starttime);
}

void Clips::SetOverrideClip(SceneObject& object, const std::string& clipName, Clip* clip, float starttime) {
    Animator& animator = swap(object, clipName, clip);
    animator.setEnabled(true);
    // Resets the alternation, so the next SetDancer90OverrideClip replaces the first of
    // oldClipNames.
    animator.setBool("common_1", false);
    play(animator, clipName, clip, starttime);
}

void Clips::SetOverrideClipSmooth(SceneObject& object, const std::string& clipName, Clip* clip) {
    swap(object, clipName, clip).setEnabled(true);
}

void Clips::StopAnimator(SceneObject& object) {
    if (auto* animator = object.get<Animator>()) animator->setEnabled(false);
}

void Clips::StopAnimator(const std::vector<Object>& objects) {
    for (auto& object : objects)
        if (object) StopAnimator(*object);
}

void Clips::SetAnimatorMirror(SceneObject& object, bool flag) {
    if (auto* animator = object.get<Animator>()) animator->setBool("mirror", flag);
}

// Replaces the clip that is not playing; the parameter "common_1" starts the transition to it.
void Clips::SetDancer90OverrideClip(SceneObject& object, Clip* clip, bool bIk, float starttime,
                                    const std::string& clipName) {
    // A start time can't be reached through a transition, so this case starts the named state
    // directly.
    if (starttime > 0 && !clipName.empty()) return SetOverrideClip(object, clipName, clip, starttime);
    auto* animator = object.get<Animator>();
    if (!animator || !animator->controller) return;
    // An existing override is reused, because it still holds the clip in the other slot, which may
    // be playing.
    auto* own = dynamic_cast<OverrideController*>(animator->controller.get());
    if (!own) {
        auto made = make<OverrideController>(*animator->controller);
        animator->controller = made;
        own = made;
    }
    // With false, "dance_standby" is replaced and the parameter becomes true; the next call
    // replaces "common" and sets it back to false. The clip must be in place before the parameter
    // changes.
    bool isSecond = animator->getBool("common_1");
    SetOverrideClip(*own, oldClipNames[isSecond], clip);
    animator->setBool("common_1", !isSecond);
    animator->setEnabled(true);
    // While "bfirst" is set, a state is started directly, chosen by bIk. Clearing it leaves later
    // calls to the transition.
    if (!animator->getBool("bfirst")) return;
    animator->setBool("bfirst", false);
    animator->play(bIk ? "common_1" : "common_off_footik_1");
}

}

using Varnholt::Framework::AnimatorOverrideControllerExtensions;
DESCRIBE(Varnholt::Framework::AnimatorOverrideControllerExtensions, Record) {
    using Objects = std::vector<Ref<SceneObject>>;
    FIELDS(oldClipNames);
    METHODS(GetOverridesList);
    // Args picks one overload by its parameters, since the name alone would be ambiguous.
    method<Args<OverrideController&, const std::string&, Clip*>::of(&Self::SetOverrideClip)>("SetOverrideClip");
    method<Args<const Objects&, const std::string&, Clip*, float>::of(&Self::SetOverrideClip)>("SetOverrideClip");
    method<Args<SceneObject&, const std::string&, Clip*, float>::of(&Self::SetOverrideClip)>("SetOverrideClip");
    method<Args<const Objects&>::of(&Self::StopAnimator)>("StopAnimator");
    method<Args<SceneObject&>::of(&Self::StopAnimator)>("StopAnimator");
    METHODS(SetAnimatorMirror, SetDancer90OverrideClip, SetOverrideClipSmooth);
}
