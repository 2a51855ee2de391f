#include "engine/animation/human_bones.h"

#include "engine/reflect/describe.h"

#include <algorithm>

namespace engine {

Ref<SceneObject>& HumanBones::operator[](HumanBone bone) {
    static constexpr Ref<SceneObject> HumanBones::*members[] = {
        &HumanBones::root,         &HumanBones::pelvis,    &HumanBones::spine,         &HumanBones::chest,
        &HumanBones::neck,         &HumanBones::head,      &HumanBones::leftShoulder,  &HumanBones::leftUpperArm,
        &HumanBones::leftForearm,  &HumanBones::leftHand,  &HumanBones::rightShoulder, &HumanBones::rightUpperArm,
        &HumanBones::rightForearm, &HumanBones::rightHand, &HumanBones::leftThigh,     &HumanBones::leftCalf,
        &HumanBones::leftFoot,     &HumanBones::leftToes,  &HumanBones::rightThigh,    &HumanBones::rightCalf,
        &HumanBones::rightFoot,    &HumanBones::rightToes};
    return this->*members[size_t(bone)];
}
std::vector<Ref<SceneObject>> HumanBones::list() const {
    std::vector<Ref<SceneObject>> all;
    for (int i = 0; i < int(HumanBone::Count); ++i) all.push_back((*this)[HumanBone(i)]);
    return all;
}
bool HumanBones::isFilled() const {
    using enum HumanBone;
    for (HumanBone bone : {Root, Pelvis, Spine, Head, LeftUpperArm, LeftForearm, LeftHand, RightUpperArm, RightForearm,
                           RightHand, LeftThigh, LeftCalf, LeftFoot, RightThigh, RightCalf, RightFoot})
        if (!(*this)[bone]) return false;
    return true;
}

namespace {
// A bone's name without the conventions of its modelling tool: "Bip001 L UpperArm", "mixamorig:LeftArm" and
// "upper_arm.L" are all the left upper arm.
struct BoneName {
    char side = 0; // 'l' or 'r'; 0 for the middle
    std::string what;

    explicit BoneName(const std::string& name) {
        std::vector<std::string> words(1);
        for (size_t i = 0; i < name.size(); ++i) {
            char c = name[i];
            bool letter = std::isalpha(static_cast<unsigned char>(c));
            bool begins = std::isupper(static_cast<unsigned char>(c)) && i &&
                          std::islower(static_cast<unsigned char>(name[i - 1]));
            if (!letter || begins) words.emplace_back();
            if (letter) words.back() += char(std::tolower(static_cast<unsigned char>(c)));
        }
        for (auto& word : words) {
            if (word == "l" || word == "left") side = 'l';
            else if (word == "r" || word == "right") side = 'r';
            else if (word != "bip" && word != "mixamorig" && word != "def" && word != "bone" && word != "jnt")
                what += word;
        }
    }
};
struct Synonyms {
    HumanBone middleOrLeft, right;
    std::vector<std::string_view> names; // preferred ones first
};
}

HumanBones HumanBones::detect(SceneObject& figure) {
    using enum HumanBone;
    static const Synonyms table[] = {
        {Pelvis, Pelvis, {"pelvis", "hips", "hip"}},
        {Chest, Chest, {"chest", "upperchest", "thorax", "ribcage"}},
        {Neck, Neck, {"neck"}},
        {Head, Head, {"head"}},
        {LeftShoulder, RightShoulder, {"clavicle", "shoulder", "collar"}},
        {LeftUpperArm, RightUpperArm, {"upperarm", "uparm", "arm"}},
        {LeftForearm, RightForearm, {"forearm", "lowerarm", "elbow"}},
        {LeftHand, RightHand, {"hand", "wrist"}},
        {LeftThigh, RightThigh, {"thigh", "upleg", "upperleg"}},
        {LeftCalf, RightCalf, {"calf", "shin", "lowerleg", "leg", "knee"}},
        {LeftFoot, RightFoot, {"foot", "ankle"}},
        {LeftToes, RightToes, {"toe", "toes", "toebase", "ball"}},
    };
    HumanBones found;
    found.root = figure;
    size_t rank[size_t(Count)];
    std::fill(std::begin(rank), std::end(rank), size_t(99));
    std::vector<SceneObject*> spines;
    figure.visit([&](SceneObject& object) {
        if (&object == &figure) return;
        BoneName name(object.name());
        if (!name.side && (name.what == "spine" || name.what == "abdomen" || name.what == "torso"))
            spines.push_back(&object);
        for (auto& entry : table) {
            bool paired = entry.middleOrLeft != entry.right;
            if (paired != (name.side != 0)) continue;
            size_t place = size_t(std::find(entry.names.begin(), entry.names.end(), name.what) - entry.names.begin());
            HumanBone bone = name.side == 'r' ? entry.right : entry.middleOrLeft;
            if (place == entry.names.size() || place >= rank[size_t(bone)]) continue;
            rank[size_t(bone)] = place;
            found[bone] = object;
        }
    });
    if (!spines.empty()) found.spine = spines.front();
    if (spines.size() > 1 && !found.chest) found.chest = spines.back();
    return found;
}

}

DESCRIBE_ENUM(engine::HumanBone, Root, Pelvis, Spine, Chest, Neck, Head, LeftShoulder, LeftUpperArm, LeftForearm,
              LeftHand, RightShoulder, RightUpperArm, RightForearm, RightHand, LeftThigh, LeftCalf, LeftFoot, LeftToes,
              RightThigh, RightCalf, RightFoot, RightToes);
DESCRIBE(engine::HumanBones, engine::Record) {
    FIELDS(root, pelvis, spine, chest, neck, head, leftShoulder, leftUpperArm, leftForearm, leftHand, rightShoulder,
           rightUpperArm, rightForearm, rightHand, leftThigh, leftCalf, leftFoot, leftToes, rightThigh, rightCalf,
           rightFoot, rightToes);
    method<&Self::list>("GetTransforms");
    METHODS(isFilled);
    method<&Self::detect>("Detect");
}
