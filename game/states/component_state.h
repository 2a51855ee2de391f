#pragma once

#include "engine/animation/animator.h"
#include "engine/animation/clip.h"
#include "engine/audio/clip.h"
#include "engine/graphics/mesh.h"
#include "engine/ui/image.h"
#include "game/states/object_state_manager.h"

namespace Varnholt::ObjectStateManager {

struct Color32 {
    uint8_t r = 0, g = 0, b = 0, a = 0;
    bool operator==(const Color32&) const = default;
};

// The declared type of a field. Fields of type `Other` are listed, but no state writes them.
enum class FieldKind {
    None,
    Int,
    Float,
    String,
    Bool,
    Vector3,
    Quaternion,
    Color,
    Color32,
    GameObject,
    Transform,
    Material,
    Mesh,
    Texture,
    Texture2D,
    AudioClip,
    Sprite,
    ScriptableObject,
    Animator,
    MonoBehaviour,
    AnimationClip,
    Other
};
FieldKind kindOf(const engine::Type& type);

// The new value of a component's field. Only the value that matches `propertyType` is used.
struct MonoBehaviourProperty {
    MonoBehaviourProperty() = default;
    MonoBehaviourProperty(std::string name, FieldKind type, const engine::Value& value);

    std::string propertyName;
    FieldKind propertyType = FieldKind::None;
    int intValue = 0;
    float floatValue = 0;
    std::string stringValue;
    bool boolValue = false;
    engine::Vector3 vector3Value{0};
    engine::Quaternion quaternionValue{1, 0, 0, 0};
    engine::Color colorValue{0, 0, 0, 0};
    Color32 color32Value;
    engine::Ref<engine::SceneObject> gameObjectValue, transformValue;
    engine::Keep<engine::Material> materialValue;
    engine::Keep<engine::Mesh> meshValue;
    engine::Keep<engine::Texture> textureValue, texture2dValue;
    engine::Keep<engine::AudioClip> audioClipValue;
    engine::Keep<engine::Sprite> spriteValue;
    engine::Keep<engine::Asset> scriptableObjectValue;
    engine::Ref<engine::Animator> animatorValue;
    engine::Ref<engine::Component> monoBehavorValue;
    engine::Keep<engine::Clip> animationClipValue;

    bool IsValid() const { return !propertyName.empty() && propertyType != FieldKind::None; }
    void SetValue(engine::Component& component) const; // does nothing if the component has no such field
};

// Enables or disables a component of any class, and writes its fields.
class MonoBehaviorState : public BaseObjectState {
public:
    engine::Ref<engine::Component> monoBehaviour, oldMonoBehaviour;
    bool enable = false, isShow = true;
    std::vector<MonoBehaviourProperty> properties;
    void EnterState() override;

    // For scene editors: lists the component's fields, and keeps the values of those already listed.
    void FreshProperties();
    void GetMonoBehaviourProperties();
};

}
