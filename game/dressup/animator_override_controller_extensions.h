#pragma once

#include "engine/animation/animator.h"

namespace Varnholt::Framework {

// Replaces clips in an avatar's animator, so that its states play other dances.
struct AnimatorOverrideControllerExtensions {
    using Object = engine::Ref<engine::SceneObject>;
    // The clips that SetDancer90OverrideClip replaces in turn.
    static inline const std::vector<std::string> oldClipNames{"dance_standby", "common"};

    static std::vector<engine::ClipPair> GetOverridesList(engine::OverrideController& controller) {
        return controller.pairs();
    }

    // Replaces the first clip with that name.
    static void SetOverrideClip(engine::OverrideController& controller, const std::string& clipName,
                                engine::Clip* clip);
    static void SetOverrideClip(const std::vector<Object>& objects, const std::string& clipName, engine::Clip* clip,
                                float starttime);
    static void SetOverrideClip(engine::SceneObject& object, const std::string& clipName, engine::Clip* clip,
                                float starttime);
    static void StopAnimator(const std::vector<Object>& objects);
    static void StopAnimator(engine::SceneObject& object);
    static void SetAnimatorMirror(engine::SceneObject& object, bool flag);
    static void SetDancer90OverrideClip(engine::SceneObject& object, engine::Clip* clip, bool bIk, float starttime,
                                        const std::string& clipName);
    // Replaces the clip without restarting the state.
    static void SetOverrideClipSmooth(engine::SceneObject& object, const std::string& clipName, engine::Clip* clip);
};

}
