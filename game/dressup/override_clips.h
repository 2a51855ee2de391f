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

struct SpaceMathUtility {
    static engine::Vector3 GetSymmetricPoint(const engine::Vector3& point, const engine::Vector3& center,
                                             const engine::Vector3& normal);
    static engine::Quaternion GetMirrorRotation(const engine::Quaternion& rot, const engine::Vector3& center,
                                                const engine::Vector3& normal);
    static engine::Quaternion AverageRotation(const std::vector<engine::Quaternion>& rotations);
};

}

namespace Vestiary {

// A list with a fixed capacity and a variable size. A change of size allocates nothing, and the items keep their
// values.
template <class T> class SizedList {
public:
    explicit SizedList(size_t capacity) : items(capacity) {}
    void SetActiveSize(int size) { active = size < 0 ? 0 : std::min(size_t(size), items.size()); }
    size_t size() const { return active; }
    size_t capacity() const { return items.size(); }
    T& operator[](size_t index) { return items[index]; }
    auto begin() { return items.begin(); }
    auto end() { return items.begin() + ptrdiff_t(active); }

private:
    std::vector<T> items;
    size_t active = 0;
};

}
