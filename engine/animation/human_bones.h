#pragma once

#include "engine/scene/object.h"

#include <array>

namespace engine {

enum class HumanBone {
    Root,
    Pelvis,
    Spine,
    Chest,
    Neck,
    Head,
    LeftShoulder,
    LeftUpperArm,
    LeftForearm,
    LeftHand,
    RightShoulder,
    RightUpperArm,
    RightForearm,
    RightHand,
    LeftThigh,
    LeftCalf,
    LeftFoot,
    LeftToes,
    RightThigh,
    RightCalf,
    RightFoot,
    RightToes,
    Count
};

// The main bones of a human figure, in the order of `HumanBone`. Any of them may be null.
struct HumanBones {
    Ref<SceneObject> root, pelvis, spine, chest, neck, head;
    Ref<SceneObject> leftShoulder, leftUpperArm, leftForearm, leftHand;
    Ref<SceneObject> rightShoulder, rightUpperArm, rightForearm, rightHand;
    Ref<SceneObject> leftThigh, leftCalf, leftFoot, leftToes;
    Ref<SceneObject> rightThigh, rightCalf, rightFoot, rightToes;

    Ref<SceneObject>& operator[](HumanBone bone);
    SceneObject* operator[](HumanBone bone) const { return const_cast<HumanBones&>(*this)[bone]; }
    std::vector<Ref<SceneObject>> list() const; // all 22
    // True if all bones that a solver needs are set; shoulders, chest, neck and toes are optional.
    bool isFilled() const;

    // Finds the bones below a figure's object by name. Knows the names that common modelling tools use.
    static HumanBones detect(SceneObject& figure);
};

}
