/*
 * Declares three groups of data: objects that can be attached to a body, a stage with backdrop
 * pictures and a preview character, and sliders that shape a body through its bones. An
 * ObjectPosition describes one place and what goes there; BodyObjectData keeps a list of them as a
 * stored asset, and BodyObjectPosition keeps one on a scene object. Each position can point back
 * to such a component, so the two types refer to each other. The slider records nest by value,
 * from group to slider to controller to bone.
 */
#pragma once

#include "engine/animation/animator.h"
#include "engine/content/content.h"
#include "engine/graphics/decal.h"
#include "engine/scene/singleton_component.h"
#include "engine/scene/template.h"

// Tools for posing characters: objects on a body, and a stage with a backdrop.
namespace VhTools {

enum class BodyObjectType { Model, Decal, Prop };
// ObjectPosition needs this name before the class itself, which in turn holds a vector of complete
// ObjectPosition objects.
class BodyObjectPosition;

// A position at which an object can be attached to a body.
struct ObjectPosition {
    std::string name; // name of the bone that carries the object
    engine::Ref<engine::SceneObject> parent;
    engine::Vector3 position{0}; // local
    engine::Vector3 rotation{0}; // local, in degrees
    engine::Keep<engine::Clip> animationClip;
    engine::Keep<engine::Material> material;
    engine::Ref<BodyObjectPosition> bodyObjectPosition;
    BodyObjectType type = BodyObjectType::Model;
    std::string stateName, animationName;

    void SetPosition();
    void ReadPosition();
    void SetParent();
    void ChangePosition();
    void ChangeRotation();
    void ChangeAnim();
    void ChangeMaterial();

private:
    engine::SceneObject* placed() const; // the object on the body; null if several are allowed
};

class BodyObjectData : public engine::StoredAsset {
public:
    engine::Keep<engine::Template> _object;
    BodyObjectType type = BodyObjectType::Model;
    bool multiple = false;
    std::string stateName, animationName;
    std::vector<ObjectPosition> objectPositions;
    void SetDefault();
};

class BodyObjectPosition : public engine::Component {
public:
    engine::Keep<engine::Template> _object;
    engine::Keep<BodyObjectData> bodyObjectData;
    std::vector<ObjectPosition> objectPositions;
    engine::Ref<engine::SceneObject> _bodyObject;
    bool multiple = false;
    std::vector<engine::Ref<engine::SceneObject>> _objects;
    void onStart() override;
};

struct BackGroundPicture {
    engine::Keep<engine::Texture> texture;
    engine::Vector2 size{1}, offset{0};
    void SetTexture() const;
};

class CameraStage : public engine::Component {
public:
    // Being inline, it can be defined in the header, and all source files that include it share
    // one variable.
    static inline engine::SingletonComponent<CameraStage> instance;
    engine::Keep<engine::Material> bgMaterail;
    engine::Ref<engine::SceneObject> bg;
    float distance = 3; // metres to the backdrop
    bool showScene = true;
    engine::Keep<engine::Template> previewNPC;
    engine::Vector3 NPCPosition{0}, NPCRotation{0};
    std::vector<BackGroundPicture> backgroundPictures;

    void ResetNPCPosition();
    void ShowScene();
    void SearchSceneObjects(engine::SceneObject& transform);
    void HidePlayerHand();
    void SetTexture(const BackGroundPicture& picture);
    void onStart() override;

private:
    DESCRIBED;
    engine::Ref<engine::SceneObject> scene, npc;
    std::vector<engine::Ref<engine::SceneObject>> sceneObjects;
};

}

// The stored data of sliders that shape a body. The game has no code that applies them.
namespace BodyMaker {

struct BoneSet {
    engine::Ref<engine::SceneObject> bone;
    float moveWeight = 0, rotateWeight = 0, scaleWeight = 0;
    // The scale starts at 0, not 1, so a set must be filled in before its origin can be used as a
    // pose.
    engine::Vector3 originPos{0}, originRot{0}, originScale{0};
};
struct Controller {
    // One limit for one axis of one kind of movement; with the defaults it is off and its range is
    // empty, from 0 to 0.
    struct LimitComponent {
        bool enable = false;
        float min = 0, max = 0;
    };
    std::vector<BoneSet> boneSets;
    LimitComponent moveX, moveY, moveZ, rotateX, rotateY, rotateZ, scaleX, scaleY, scaleZ;
};
struct BodySlider {
    std::string key, name;
    std::vector<Controller> controllers;
    // All three start at 0, so the range has no width until min and max are filled in.
    float value = 0, min = 0, max = 0;
    bool output = false;
};
struct SliderGroup {
    // Declared because the constructor below would otherwise suppress it, and a vector needs it to
    // grow by resize().
    SliderGroup() = default;
    SliderGroup(int part, std::string name) : part(part), name(std::move(name)) {}
    int part = 0;
    std::string name;
    bool foldout = false;
    int ChangeCount = 0, count = 0;
    std::vector<BodySlider> sliders;
};
class BodyMaker : public engine::Component {
public:
    std::string controllerSettingPath = "bonecontroller", sliderSettingExcelPath = "AvatarUISliderSetting.xlsx",
                sliderValueOutputPath;
    std::vector<SliderGroup> sliderGroups;
    std::vector<engine::Ref<engine::SceneObject>> bodys;
};

}
