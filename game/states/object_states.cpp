#include "game/states/object_states.h"

using namespace engine;

namespace Varnholt::ObjectStateManager {

void GameObjectState::EnterState() {
    if (gameObject) gameObject->setActive(isVisuable);
    else logError("GameObjectState: gameObject is null");
}

void TransformObjectState::EnterState() {
    if (!transform) return;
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
    case ValueType::Width: return rectTransform->setSize(0, width);
    case ValueType::Height: return rectTransform->setSize(1, height);
    case ValueType::Pivot: return rectTransform->setPivot(pivot);
    case ValueType::Size: return rectTransform->setSizeDelta(size);
    }
}

void ImageState::EnterState() {
    if (!image) return;
    image->setSprite(sprite);
    image->setMaterial(material);
    image->setColor(color);
    image->raycastTarget = raycastTarget;
}

MateiralPropertyValue::MateiralPropertyValue(std::string name, PropType type, const Value& value)
    : propertyName(std::move(name)), propertyType(type) {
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
    field<&Self::gameObject>("gameObject");
    field<&Self::isVisuable>("isVisuable");
}

DESCRIBE_ENUM(Varnholt::ObjectStateManager::TransformObjectState::ValueType, Position, Rotation, Scale);
DESCRIBE(Varnholt::ObjectStateManager::TransformObjectState, BaseObjectState) {
    constructor<>();
    field<&Self::transform>("transform");
    field<&Self::valueType>("valueType");
    field<&Self::localPosition>("localPosition");
    field<&Self::localRotation>("localRotation");
    field<&Self::localScale>("localScale");
}

DESCRIBE_ENUM(Varnholt::ObjectStateManager::RectTransformObjectState::ValueType, AnchoredPosition, Width, Height, Pivot,
              Size);
DESCRIBE(Varnholt::ObjectStateManager::RectTransformObjectState, BaseObjectState) {
    constructor<>();
    field<&Self::rectTransform>("rectTransform");
    field<&Self::valueType>("valueType");
    field<&Self::anchoredPosition>("anchoredPosition");
    field<&Self::width>("width");
    field<&Self::height>("height");
    field<&Self::pivot>("pivot");
    field<&Self::size>("size");
}

DESCRIBE(Varnholt::ObjectStateManager::ImageState, BaseObjectState) {
    constructor<>();
    field<&Self::image>("image");
    field<&Self::sprite>("sprite");
    field<&Self::material>("material");
    field<&Self::color>("color");
    field<&Self::raycastTarget>("raycastTarget");
}

DESCRIBE_ENUM(Varnholt::ObjectStateManager::PropType, Color, Vector, Float, Range, Texture, Int);
DESCRIBE(Varnholt::ObjectStateManager::MateiralPropertyValue, Record) {
    field<&Self::propertyName>("propertyName");
    field<&Self::propertyType>("propertyType");
    field<&Self::colorValue>("colorValue");
    field<&Self::vectorValue>("vectorValue");
    field<&Self::floatValue>("floatValue");
    field<&Self::textureValue>("textureValue");
    field<&Self::intValue>("intValue");
}
DESCRIBE(Varnholt::ObjectStateManager::MaterialState, BaseObjectState) {
    constructor<>();
    field<&Self::material>("material");
    field<&Self::selectedPropertyIndex>("selectedPropertyIndex");
    field<&Self::properties>("properties");
}

DESCRIBE_ENUM(Varnholt::ObjectStateManager::AnimatorStateType, Bool, Trigger, Int, Float);
DESCRIBE(Varnholt::ObjectStateManager::AnimatorStateValue, Record) {
    field<&Self::name>("name");
    field<&Self::type>("type");
    field<&Self::boolValue>("boolValue");
    field<&Self::triggerValue>("triggerValue");
    field<&Self::intValue>("intValue");
    field<&Self::floatValue>("floatValue");
}
DESCRIBE(Varnholt::ObjectStateManager::AnimatorState, BaseObjectState) {
    constructor<>();
    field<&Self::animator>("animator");
    field<&Self::stateValues>("stateValues");
}
