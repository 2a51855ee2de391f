/*
 * Keeps a list of visitors, the objects whose colliders are inside the trigger, and runs the
 * responses for each of them. The enter and exit callbacks maintain the list, and the frame
 * callback reads it: once the conditions hold, it hands the objects to `answer` in turn. Progress
 * is stored per visitor, so a response that takes several frames for one object doesn't hold up
 * another.
 */
#include "engine/physics/trigger_box.h"

#include "engine/physics/character.h"
#include "engine/scene/world.h"

#include <algorithm>

using namespace engine;

DESCRIBE(engine::TriggerCondition, engine::Component) { METHODS(ResetComponent, ExecuteAction, Validation); }
DESCRIBE(engine::TriggerResponse, engine::Component) { METHODS(ResetComponent, ExecuteAction, Validation); }
DESCRIBE(engine::TriggerBox, engine::Component) {
    FIELDS(conditions, responses, layers, tags, onlyOnce);
    PROPERTIES(inside);
}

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

// Colliders of one body share a visitor, the object of the body, so a second collider joins the
// entry and keeps its progress.
void TriggerBox::onTriggerEnter(Collider& collider) {
    SceneObject& object = collider.body() ? collider.body()->object() : collider.object();
    if (!(layers & object.layerBit())) return;
    if (!tags.empty() && std::find(tags.begin(), tags.end(), object.tag()) == tags.end()) return;
    if (!collider.body() && !dynamic_cast<CharacterCapsule*>(&collider)) return;
    auto known = find(&object);
    (known == visitors.end() ? visitors.emplace_back(Visitor{object}) : *known).colliders.push_back(collider);
}

void TriggerBox::onTriggerExit(Collider& collider) {
    // The visitor goes only with its last collider, and its progress with it, so an object that
    // comes back is answered from the first response again.
    std::erase_if(visitors, [&](Visitor& v) { return std::erase(v.colliders, &collider) && v.colliders.empty(); });
}

std::vector<TriggerBox::Visitor>::iterator TriggerBox::find(const SceneObject* object) {
    return std::find_if(visitors.begin(), visitors.end(), [&](const Visitor& v) { return v.object == object; });
}

std::vector<Ref<SceneObject>> TriggerBox::inside() const {
    std::vector<Ref<SceneObject>> found;
    for (const Visitor& v : visitors)
        if (v.object) found.push_back(v.object);
    return found;
}

void TriggerBox::onFrame() {
    if (world().clock.frameTime <= 0) return; // while the game is paused, the player's input operates a menu
    std::erase_if(visitors, [](const Visitor& v) { return !v.object; });
    auto waits = [&](const Visitor& v) { return !onlyOnce || !v.answered; };
    if (std::none_of(visitors.begin(), visitors.end(), waits)) return;
    // Stops at the first condition that fails, so later ones aren't called in this frame.
    // Half-finished responses keep their place meanwhile.
    for (size_t i = 0; i < conditions.size(); ++i)
        if (conditions[i] && !conditions[i]->ExecuteAction()) return;
    bool allDone = true;
    auto present = inside(); // a copy, because responses may move or destroy the objects
    // `&=` doesn't short-circuit, so each object gets its turn even if an earlier one still waits.
    for (auto& object : present) allDone &= answer(object);
    if (!allDone) return;
    for (auto& condition : conditions)
        if (condition) condition->ResetComponent();
}

bool TriggerBox::answer(Ref<SceneObject> object) {
    auto visitor = find(object);
    if (!object || visitor == visitors.end() || (onlyOnce && visitor->answered)) return true;
    // Resumes where the last frame stopped: if the second of three responses returns false, `done`
    // stays 1 and the next call starts at index 1.
    for (size_t i = visitor->done; i < responses.size(); ++i) {
        bool done = !responses[i] || responses[i]->ExecuteAction(object);
        visitor = find(object); // the response may have moved or destroyed objects
        if (visitor == visitors.end()) return true;
        visitor->done = done ? i + 1 : i;
        if (!done) return false;
    }
    // Without `onlyOnce`, the whole sequence starts over in the next frame.
    visitor->done = 0;
    visitor->answered = true;
    return true;
}

}
