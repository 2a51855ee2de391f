#pragma once

#include "engine/physics/collider.h"

namespace engine {

class TriggerBox;

// A condition for the responses of a trigger box, for example that an action is pressed or a door is open.
class TriggerCondition : public Component {
public:
    virtual void ResetComponent() {}              // called after the responses have run
    virtual bool ExecuteAction() { return true; } // returns whether the condition holds
    virtual void Validation() {}                  // called when the box starts, to fill in missing settings
};

// A response of a trigger box to an object that entered it.
class TriggerResponse : public Component {
public:
    virtual void ResetComponent() {} // for scripts; the box doesn't call it
    // Returns true when done. Otherwise the following responses wait, and this one is called again in the next frame.
    virtual bool ExecuteAction(SceneObject* collisionObject) = 0;
    virtual void Validation() {}
};

// Runs the responses in order, in each frame while an object is inside and all conditions hold, but not while the game
// is paused; then resets the conditions. Static colliders such as floors and walls don't count as objects, but
// characters do.
class TriggerBox : public Component {
public:
    std::vector<Ref<TriggerCondition>> conditions; // empty: those on the same object, in order
    std::vector<Ref<TriggerResponse>> responses;   // empty: those on the same object, in order
    uint32_t layers = ~0u;                         // layers of the objects that it responds to
    std::vector<std::string> tags;                 // tags of the objects that it responds to; empty: any tag
    bool onlyOnce = false;                         // respond only once each time an object enters

    // The objects inside, in the order in which they entered.
    std::vector<Ref<SceneObject>> inside() const;

    void onStart() override;
    void onFrame() override;
    void onTriggerEnter(Collider& collider) override;
    void onTriggerExit(Collider& collider) override;

private:
    DESCRIBED;
    bool answer(Ref<SceneObject> object); // returns true when all responses are done
    struct Visitor {
        Ref<SceneObject> object;
        std::vector<Ref<Collider>> colliders; // those of the object that are inside
        size_t done = 0;                      // number of responses that are done
        bool answered = false;                // all responses were done at least once
    };
    std::vector<Visitor>::iterator find(const SceneObject* object);
    std::vector<Visitor> visitors;
};

}
