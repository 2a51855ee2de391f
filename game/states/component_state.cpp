/*
 * Records the fields of a component by name, and writes the recorded values back when a state is
 * entered. Recording walks the description of the component's class, turns the type of each field
 * into a kind, and stores the current value in the member for that kind. Entering looks each field
 * up by name again and writes that member to it. Both directions go through withValue, so the kind
 * alone decides which member is used.
 */
#include "game/states/component_state.h"

#include <algorithm>

using namespace engine;

namespace Varnholt::ObjectStateManager {

// Types are compared exactly, so a type derived from one in the table gives Other. Transform and
// Texture2D have no row, so this function does not return them.
FieldKind kindOf(const Type& type) {
    static const std::pair<const std::type_info&, FieldKind> kinds[] = {
        {typeid(int), FieldKind::Int},
        {typeid(float), FieldKind::Float},
        {typeid(std::string), FieldKind::String},
        {typeid(bool), FieldKind::Bool},
        {typeid(Vector3), FieldKind::Vector3},
        {typeid(Quaternion), FieldKind::Quaternion},
        {typeid(Color), FieldKind::Color},
        {typeid(Color32), FieldKind::Color32},
        {typeid(SceneObject), FieldKind::GameObject},
        {typeid(Material), FieldKind::Material},
        {typeid(Mesh), FieldKind::Mesh},
        {typeid(Texture), FieldKind::Texture},
        {typeid(AudioClip), FieldKind::AudioClip},
        {typeid(Sprite), FieldKind::Sprite},
        {typeid(Asset), FieldKind::ScriptableObject},
        {typeid(Animator), FieldKind::Animator},
        {typeid(Component), FieldKind::MonoBehaviour},
        {typeid(Clip), FieldKind::AnimationClip},
    };
    for (auto& [info, kind] : kinds)
        if (info == *type.info) return kind;
    return FieldKind::Other;
}

// Calls the function with the value that matches the property's type, and not at all if the type has no value.
template <class Property, class Call> static void withValue(Property& p, const Call& call) {
    // Property can be const or not, which lets the constructor assign the member and SetValue only
    // read it. A new kind needs a case here as well as a row in kindOf, or its fields are listed
    // but not written.
    switch (p.propertyType) {
    case FieldKind::Int: return call(p.intValue);
    case FieldKind::Float: return call(p.floatValue);
    case FieldKind::String: return call(p.stringValue);
    case FieldKind::Bool: return call(p.boolValue);
    case FieldKind::Vector3: return call(p.vector3Value);
    case FieldKind::Quaternion: return call(p.quaternionValue);
    case FieldKind::Color: return call(p.colorValue);
    case FieldKind::Color32: return call(p.color32Value);
    case FieldKind::GameObject: return call(p.gameObjectValue);
    case FieldKind::Transform: return call(p.transformValue);
    case FieldKind::Material: return call(p.materialValue);
    case FieldKind::Mesh: return call(p.meshValue);
    case FieldKind::Texture: return call(p.textureValue);
    case FieldKind::Texture2D: return call(p.texture2dValue);
    case FieldKind::AudioClip: return call(p.audioClipValue);
    case FieldKind::Sprite: return call(p.spriteValue);
    case FieldKind::ScriptableObject: return call(p.scriptableObjectValue);
    case FieldKind::Animator: return call(p.animatorValue);
    case FieldKind::MonoBehaviour: return call(p.monoBehavorValue);
    case FieldKind::AnimationClip: return call(p.animationClipValue);
    case FieldKind::None:
    case FieldKind::Other: return;
    }
}

MonoBehaviourProperty::MonoBehaviourProperty(std::string name, FieldKind type, const Value& value)
    : propertyName(std::move(name)), propertyType(type) {
    // T follows from the member that propertyType selects: for Int it is int, and the value goes
    // to intValue. For Other nothing is called, and the members keep their defaults.
    withValue(*this, [&]<class T>(T& own) { own = TypeOf<T>::from(value); });
}

// The field is looked up on each call, so an entry whose field no longer exists is skipped without
// an error. Static fields are skipped because writing one would reach beyond this component.
void MonoBehaviourProperty::SetValue(Component& component) const {
    const Field* field = classOf(component).field(propertyName);
    if (field && !field->isStatic) withValue(*this, [&](const auto& own) { field->write(&component, toValue(own)); });
}

// The switch comes before the fields, so code that runs during setEnabled still sees the old
// values. With enable false the fields are not written.
void MonoBehaviorState::EnterState() {
    if (!monoBehaviour) return;
    monoBehaviour->setEnabled(enable);
    if (!enable) return;
    for (auto& property : properties) property.SetValue(*monoBehaviour);
}

// The list belongs to the component in oldMonoBehaviour. It is emptied when another or none is
// chosen, so that old values do not end up in fields of the same name in a different component.
void MonoBehaviorState::FreshProperties() {
    if (!monoBehaviour || monoBehaviour != oldMonoBehaviour) {
        oldMonoBehaviour = monoBehaviour;
        properties.clear();
    }
    GetMonoBehaviourProperties();
}

// Merges the component's fields into the list. If the list has speed and color, and the component
// has speed and size, then speed keeps its listed value, size is added with its current value, and
// color is dropped.
void MonoBehaviorState::GetMonoBehaviourProperties() {
    if (!monoBehaviour) return;
    std::set<std::string> seen;
    for (const Field* field : classOf(*monoBehaviour).allFields()) {
        // A field skipped here is not added to seen either, so an entry it already has is removed
        // at the end.
        if (field->isStatic || !field->isStored || !field->canWrite) continue;
        seen.insert(field->name);
        if (std::any_of(properties.begin(), properties.end(), [&](auto& p) { return p.propertyName == field->name; }))
            continue;
        properties.push_back({field->name, kindOf(*field->type), field->read(monoBehaviour, monoBehaviour)});
    }
    // Fields of kind Other stay in the list, because IsValid rejects only an empty name or the
    // kind None.
    std::erase_if(properties, [&](auto& p) { return !seen.contains(p.propertyName) || !p.IsValid(); });
}

}

using namespace Varnholt::ObjectStateManager;
DESCRIBE(Varnholt::ObjectStateManager::Color32, Record) { FIELDS(r, g, b, a); }
DESCRIBE_ENUM(Varnholt::ObjectStateManager::FieldKind, None, Int, Float, String, Bool, Vector3, Quaternion, Color,
              Color32, GameObject, Transform, Material, Mesh, Texture, Texture2D, AudioClip, Sprite, ScriptableObject,
              Animator, MonoBehaviour, AnimationClip, Other);
DESCRIBE(Varnholt::ObjectStateManager::MonoBehaviourProperty, Record) {
    FIELDS(propertyName, propertyType, intValue, floatValue, stringValue, boolValue, vector3Value, quaternionValue,
           colorValue, color32Value, gameObjectValue, transformValue, materialValue, meshValue, textureValue,
           texture2dValue, audioClipValue, spriteValue, scriptableObjectValue, animatorValue, monoBehavorValue,
           animationClipValue);
}
DESCRIBE(Varnholt::ObjectStateManager::MonoBehaviorState, BaseObjectState) {
    constructor<>();
    FIELDS(monoBehaviour, oldMonoBehaviour, enable, isShow, properties);
    METHODS(FreshProperties);
}
