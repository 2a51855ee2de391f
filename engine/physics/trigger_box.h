#pragma once

#include "engine/physics/collider.h"

namespace engine {

class TriggerBox;

// Something that must hold before a trigger box answers: an action is pressed, a door is open.
class TriggerCondition : public Component {
public:
    virtual void ResetComponent() {}              // after the responses ran
    virtual bool ExecuteAction() { return true; } // does it hold?
    virtual void Validation() {}                  // fills in what the author left out, when the box begins
};

// Something that a trigger box does with what entered it.
class TriggerResponse : public Component {
public:
    virtual void ResetComponent() {}
    // Done when true; otherwise those after it wait, and it is called again in the next frame.
    virtual bool ExecuteAction(SceneObject* collisionObject) = 0;
    virtual void Validation() {}
};

// Each frame while something is inside and all conditions hold, the responses run in order with that object; then the
// conditions are reset. What has no body, and is no person, was there before: floors and walls do not count.
class TriggerBox : public Component {
public:
    std::vector<Ref<TriggerCondition>> conditions; // without any listed: those on its object, in order
    std::vector<Ref<TriggerResponse>> responses;   // likewise
    uint32_t layers = ~0u;                         // whom it notices
    std::vector<std::string> tags;                 // without any: everybody
    bool onlyOnce = false;                         // for each time that something enters

    // Whose bodies or bodiless colliders are inside, the first to enter first.
    std::vector<Ref<SceneObject>> inside() const;

    void onStart() override;
    void onFrame() override;
    void onDisable() override;
    void onTriggerEnter(Collider& collider) override;
    void onTriggerExit(Collider& collider) override;

private:
    DESCRIBED;
    bool answer(Ref<SceneObject> object); // whether all responses to it are done
    struct Visitor {
        Ref<Collider> collider;
        Ref<SceneObject> object;
        size_t done = 0; // responses to it, since the conditions were last reset
        bool answered = false;
    };
    std::vector<Visitor> visitors;
};

}
