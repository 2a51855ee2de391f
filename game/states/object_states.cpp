/*
 * Writes prepared values to an engine object when a state is entered. Each EnterState first checks
 * its target and then writes; where a class stores several alternative values, a type tag picks
 * the one that counts, and the others stay stored without effect. The previous values of the
 * target are not remembered, so going back takes another state that holds them. The descriptions
 * at the end name the same fields and enum values that the switches use, so the two must change
 * together.
 */
#include "game/states/object_states.h"

using namespace engine;

namespace Varnholt::ObjectStateManager {

// Here a missing target is logged as an error, while the other states return silently.
void GameObjectState::EnterState() {
    if (gameObject) gameObject->setActive(isVisuable);
    else logError("GameObjectState: gameObject is null");
}

void TransformObjectState::EnterState() {
    if (!transform) return;
    // One state writes one property. With ValueType::Scale and a localScale of 2, the position and
    // rotation set in the same state are not applied, so moving and scaling an object takes two
    // states.
    switch (valueType) {
    case ValueType::Position: return transform->setLocalPosition(localPosition);
    case ValueType::Rotation: return transform->setLocalEulerAngles(localRotation);
    case ValueType::Scale: return transform->setLocalScale(localScale);
    }
}

void RectTransformObjectState::EnterState() {
    if (!rectTransform) return;
    switch (valueType) {
    case ValueType::AnchoredPosition: return rectTransform->setAnchoredPosition(anchoredPosition);
    // The first argument is the axis: 0 goes with the width, 1 with the height.
    case ValueType::Width: return rectTransform->setSize(0, width);
    case ValueType::Height: return rectTransform->setSize(1, height);
    case ValueType::Pivot: return rectTransform->setPivot(pivot);
    case ValueType::Size: return rectTransform->setSizeDelta(size);
    }
}

void ImageState::EnterState() {
    if (!image) return;
    // There is no tag here, so all four values are written on each entry. A state meant to change
    // only the color must also carry the sprite, material and raycastTarget that the image should
    // keep.
    image->setSprite(sprite);
    image->setMaterial(material);
    image->setColor(color);
    image->raycastTarget = raycastTarget;
}

MateiralPropertyValue::MateiralPropertyValue(std::string name, PropType type, const Value& value)
    : propertyName(std::move(name)), propertyType(type) {
    // Converts the value only to the type that the tag names and leaves the other members at their
    // defaults. PropType::Range with 0.5 sets floatValue to 0.5, and intValue stays 0.
    switch (type) {
    case PropType::Color: colorValue = TypeOf<Color>::from(value); break;
    case PropType::Vector: vectorValue = TypeOf<Vector4>::from(value); break;
    case PropType::Float:
    case PropType::Range: floatValue = TypeOf<float>::from(value); break;
    case PropType::Texture: textureValue = TypeOf<Keep<Texture>>::from(value); break;
    case PropType::Int: intValue = TypeOf<int>::from(value); break;
    }
}

void MaterialState::EnterState() {
    if (!material) return;
    // The entries are written in list order, so of two with the same name and type the later one
    // wins.
    for (auto& p : properties) switch (p.propertyType) {
        case PropType::Color: p.SetColor(*material, p.colorValue); break;
        case PropType::Vector: p.SetVector(*material, p.vectorValue); break;
        case PropType::Float:
        case PropType::Range: p.SetFloat(*material, p.floatValue); break;
        case PropType::Texture: p.SetTexture(*material, p.textureValue); break;
        case PropType::Int: p.SetInt(*material, p.intValue); break;
        }
}

void AnimatorState::EnterState() {
    if (!animator) return;
    // A Bool entry can also clear its parameter, because false is written like true. A Trigger
    // entry can only fire, and does so again each time the state is entered.
    for (auto& value : stateValues) switch (value.type) {
        case AnimatorStateType::Bool: animator->setBool(value.name, value.boolValue); break;
        case AnimatorStateType::Trigger: animator->setTrigger(value.name); break;
        case AnimatorStateType::Int: animator->setInteger(value.name, value.intValue); break;
        case AnimatorStateType::Float: animator->setFloat(value.name, value.floatValue); break;
        }
}

}

using namespace Varnholt::ObjectStateManager;
DESCRIBE(Varnholt::ObjectStateManager::GameObjectState, BaseObjectState) {
    constructor<>();
    FIELDS(gameObject, isVisuable);
}

DESCRIBE_ENUM(Varnholt::ObjectStateManager::TransformObjectState::ValueType, Position, Rotation, Scale);
DESCRIBE(Varnholt::ObjectStateManager::TransformObjectState, BaseObjectState) {
    constructor<>();
    FIELDS(transform, valueType, localPosition, localRotation, localScale);
}

DESCRIBE_ENUM(Varnholt::ObjectStateManager::RectTransformObjectState::ValueType, AnchoredPosition, Width, Height, Pivot,
              Size);
DESCRIBE(Varnholt::ObjectStateManager::RectTransformObjectState, BaseObjectState) {
    constructor<>();
    FIELDS(rectTransform, valueType, anchoredPosition, width, height, pivot, size);
}

DESCRIBE(Varnholt::ObjectStateManager::ImageState, BaseObjectState) {
    constructor<>();
    FIELDS(image, sprite, material, color, raycastTarget);
}

DESCRIBE_ENUM(Varnholt::ObjectStateManager::PropType, Color, Vector, Float, Range, Texture, Int);
DESCRIBE(Varnholt::ObjectStateManager::MateiralPropertyValue, Record) {
    FIELDS(propertyName, propertyType, colorValue, vectorValue, floatValue, textureValue, intValue);
}
DESCRIBE(Varnholt::ObjectStateManager::MaterialState, BaseObjectState) {
    constructor<>();
    FIELDS(material, selectedPropertyIndex, properties);
}

DESCRIBE_ENUM(Varnholt::ObjectStateManager::AnimatorStateType, Bool, Trigger, Int, Float);
DESCRIBE(Varnholt::ObjectStateManager::AnimatorStateValue, Record) {
    FIELDS(name, type, boolValue, triggerValue, intValue, floatValue);
}
DESCRIBE(Varnholt::ObjectStateManager::AnimatorState, BaseObjectState) {
    constructor<>();
    FIELDS(animator, stateValues);
}
