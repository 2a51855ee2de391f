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

// The bones that every human figure has, in the order of `HumanBone`. Any may be missing.
struct HumanBones {
    Ref<SceneObject> root, pelvis, spine, chest, neck, head;
    Ref<SceneObject> leftShoulder, leftUpperArm, leftForearm, leftHand;
    Ref<SceneObject> rightShoulder, rightUpperArm, rightForearm, rightHand;
    Ref<SceneObject> leftThigh, leftCalf, leftFoot, leftToes;
    Ref<SceneObject> rightThigh, rightCalf, rightFoot, rightToes;

    Ref<SceneObject>& operator[](HumanBone bone);
    SceneObject* operator[](HumanBone bone) const { return const_cast<HumanBones&>(*this)[bone]; }
    std::vector<Ref<SceneObject>> list() const; // all 22
    bool isFilled() const; // nothing that a solver needs is missing: shoulders, chest, neck and toes may be

    // Finds them below a figure's object by their names, whatever tool named them.
    static HumanBones detect(SceneObject& figure);
};

}
