/*
 * Holds the data for each kind of change as plain public fields: a target, the values to write
 * and, for transforms, material properties and animator parameters, a tag that says which value
 * counts. EnterState copies the selected values to the target. A value under another tag may hold
 * anything, since it is not read until the tag changes.
 */
#pragma once

#include "engine/animation/animator.h"
#include "engine/ui/image.h"
#include "game/states/object_state_manager.h"

// The changes that a state can make, with a class for each kind of target. Without a target, they do nothing.
namespace Varnholt::ObjectStateManager {

class GameObjectState : public BaseObjectState {
public:
    engine::Ref<engine::SceneObject> gameObject;
    // True activates the object on entry, false deactivates it.
    bool isVisuable = true;
    void EnterState() override;
};

class TransformObjectState : public BaseObjectState {
public:
    enum class ValueType { Position, Rotation, Scale };
    engine::Ref<engine::SceneObject> transform;
    ValueType valueType = ValueType::Position;
    engine::Vector3 localPosition{0};
    engine::Vector3 localRotation{0}; // degrees
    engine::Vector3 localScale{1};
    void EnterState() override;
};

class RectTransformObjectState : public BaseObjectState {
public:
    enum class ValueType { AnchoredPosition, Width, Height, Pivot, Size };
    engine::Ref<engine::Rectangle> rectTransform;
    ValueType valueType = ValueType::AnchoredPosition;
    engine::Vector2 anchoredPosition{0};
    float width = 100, height = 100; // the actual size
    engine::Vector2 pivot{0.5f};
    // With anchors 300 apart, a size.x of -200 stands for an actual width of 100. With both
    // anchors at one point, the two numbers are equal.
    engine::Vector2 size{100}; // the actual size minus the distance between the anchors
    void EnterState() override;
};

class ImageState : public BaseObjectState {
public:
    engine::Ref<engine::Image> image;
    engine::Keep<engine::Sprite> sprite;
    engine::Keep<engine::Material> material;
    // The alpha is 0 too, so a state whose color was not set makes the image transparent.
    engine::Color color{0, 0, 0, 0};
    bool raycastTarget = true;
    void EnterState() override;
};

// A new kind needs a value member below, a case in the constructor and in
// MaterialState::EnterState, and an entry in the DESCRIBE_ENUM list. A switch that lacks the case
// does nothing for it.
enum class PropType { Color, Vector, Float, Range, Texture, Int };
struct MateiralPropertyValue {
    // Leaves the name empty, so IsValid returns false until a name is set.
    MateiralPropertyValue() = default;
    MateiralPropertyValue(std::string name, PropType type, const engine::Value& value);

    std::string propertyName;
    PropType propertyType = PropType::Color;
    engine::Color colorValue{0, 0, 0, 0};
    engine::Vector4 vectorValue{0};
    float floatValue = 0; // also for `PropType::Range`
    engine::Keep<engine::Texture> textureValue;
    int intValue = 0;

    // Looks only at the name, not at whether a material has such a property or whether the tag
    // fits the value.
    bool IsValid() const { return !propertyName.empty(); }
    // Only the name comes from this object. The value is an argument, so the caller has to pass
    // the member that fits propertyType, as MaterialState::EnterState does.
    void SetColor(engine::Material& material, const engine::Color& value) const {
        material.setColor(propertyName, value);
    }
    void SetVector(engine::Material& material, const engine::Vector4& value) const {
        material.setVector(propertyName, value);
    }
    void SetFloat(engine::Material& material, float value) const { material.setFloat(propertyName, value); }
    void SetTexture(engine::Material& material, engine::Texture* value) const {
        material.setTexture(propertyName, value);
    }
    void SetInt(engine::Material& material, int value) const { material.setInt(propertyName, value); }
};

// Changes the material itself, and thereby all objects that share it.
class MaterialState : public BaseObjectState {
public:
    engine::Keep<engine::Material> material;
    int selectedPropertyIndex = 0; // only for scene editors
    std::vector<MateiralPropertyValue> properties;
    void EnterState() override;
};

enum class AnimatorStateType { Bool, Trigger, Int, Float };
struct AnimatorStateValue {
    std::string name;
    AnimatorStateType type = AnimatorStateType::Bool;
    bool boolValue = false;
    bool triggerValue = false; // unused, because a trigger is always fired
    int intValue = 0;
    float floatValue = 0;
};

class AnimatorState : public BaseObjectState {
public:
    engine::Ref<engine::Animator> animator;
    std::vector<AnimatorStateValue> stateValues;
    void EnterState() override;
};

}
