#include "engine/physics/trigger_box.h"

#include "engine/physics/character.h"
#include "engine/scene/lists.h"
#include "engine/scene/world.h"

#include <algorithm>

using namespace engine;

DESCRIBE(engine::TriggerCondition, engine::Component) { METHODS(ResetComponent, ExecuteAction, Validation); }
DESCRIBE(engine::TriggerResponse, engine::Component) { METHODS(ResetComponent, ExecuteAction, Validation); }
DESCRIBE(engine::TriggerBox, engine::Component) { FIELDS(conditions, responses, layers, tags, onlyOnce); }

namespace engine {

template <class T> static std::vector<Ref<T>> onObject(const SceneObject& object) {
    auto found = object.all<T>();
    return {found.begin(), found.end()};
}

void TriggerBox::onStart() {
    if (conditions.empty()) conditions = onObject<TriggerCondition>(object());
    if (responses.empty()) responses = onObject<TriggerResponse>(object());
    for (auto& condition : conditions)
        if (condition) condition->Validation();
    for (auto& response : responses)
        if (response) response->Validation();
}

void TriggerBox::onTriggerEnter(Collider& collider) {
    SceneObject& object = collider.body() ? collider.body()->object() : collider.object();
    if (!(layers & object.layerBit())) return;
    if (!tags.empty() && std::find(tags.begin(), tags.end(), object.tag()) == tags.end()) return;
    if (!collider.body() && !dynamic_cast<CharacterCapsule*>(&collider)) return;
    visitors.push_back({collider, object});
}

void TriggerBox::onTriggerExit(Collider& collider) {
    std::erase_if(visitors, [&](const Visitor& v) { return v.collider == &collider; });
}
void TriggerBox::onDisable() {
    if (!object().isActive()) visitors.clear(); // a disabled collider doesn't report objects that leave
}

std::vector<Ref<SceneObject>> TriggerBox::inside() const {
    std::vector<Ref<SceneObject>> found;
    for (const Visitor& v : visitors)
        if (v.object) addOnce(found, v.object);
    return found;
}

void TriggerBox::onFrame() {
    std::erase_if(visitors, [](const Visitor& v) { return !v.object || !v.collider; });
    auto waits = [&](const Visitor& v) { return !onlyOnce || !v.answered; };
    if (std::none_of(visitors.begin(), visitors.end(), waits)) return;
    for (size_t i = 0; i < conditions.size(); ++i)
        if (conditions[i] && !conditions[i]->ExecuteAction()) return;
    bool allDone = true;
    auto present = inside(); // a copy, because responses may move or destroy the objects
    for (auto& object : present) allDone &= answer(object);
    if (!allDone) return;
    for (auto& condition : conditions)
        if (condition) condition->ResetComponent();
}

// An object with several colliders is one visitor; its first collider in the list stores the progress.
bool TriggerBox::answer(Ref<SceneObject> object) {
    auto visitor = [&] {
        return std::find_if(visitors.begin(), visitors.end(), [&](const Visitor& v) { return v.object == object; });
    };
    auto first = visitor();
    if (!object || first == visitors.end() || (onlyOnce && first->answered)) return true;
    for (size_t i = first->done; i < responses.size(); ++i) {
        bool done = !responses[i] || responses[i]->ExecuteAction(object);
        first = visitor();
        if (first == visitors.end()) return true;
        first->done = done ? i + 1 : i;
        if (!done) return false;
    }
    first->done = 0;
    first->answered = true;
    return true;
}

}
