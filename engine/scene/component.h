#pragma once

#include "engine/core/object.h"
#include "engine/reflect/describe.h"

namespace engine {

class SceneObject;
class World;
class Collider;
struct Contact;
class Routine;
class RunningRoutine;

// Which callbacks a class overrides; one that it does not override costs nothing.
enum class Callbacks : uint32_t {
    Step = 1,
    Frame = 2,
    AfterFrame = 4,
    BeforeRender = 8,
    Gui = 16,
    Contact = 32,
    Trigger = 64,
    TriggerStay = 128,
    Start = 256,
    ContactStay = 512,
    Quit = 1024,
    Focus = 2048,
    Tree = 4096,
    Size = 8192,
};

// What an object can do. Override the callbacks that you need, publicly; describe the class with DESCRIBE.
class Component : public Object {
public:
    // Components of a size lie side by side, as each frame walks over thousands of them.
    static void* operator new(size_t size);
    static void operator delete(void* memory, size_t size);

    SceneObject& object() const { return *owner; }
    World& world() const;

    bool isEnabled() const { return enabledFlag; }
    void setEnabled(bool enabled); // its callbacks run at once
    bool isActive() const;         // enabled, and its object active in the tree
    bool isEnding() const;         // waits for its end at the end of the frame

    // In the order of a life:
    virtual void onCreate() {} // fields from content are set; inside the call that adds the component
    virtual void onEnable() {}
    virtual void onStart() {} // once, before its first step, frame or after-frame call
    virtual void onStep() {}  // before each physics step
    virtual void onFrame() {}
    virtual void onAfterFrame() {}
    virtual void onBeforeRender() {}
    virtual void onGui() {}     // immediate boxes and labels on the screen
    virtual void onDisable() {} // also ahead of destruction
    virtual void onDestroy() {}

    // Colliders of this object or of its body's object; disabled components hear them too.
    virtual void onContactBegin(const Contact&) {}
    virtual void onContactStay(const Contact&) {} // each physics step
    virtual void onContactEnd(const Contact&) {}
    virtual void onTriggerEnter(Collider&) {}
    virtual void onTriggerStay(Collider&) {}
    virtual void onTriggerExit(Collider&) {}

    virtual void onFocus(bool) {}
    virtual void onQuit() {}
    virtual void onTreeChange() {} // it or a parent got another parent, or another place among its siblings
    virtual void onSizeChange() {} // its rectangle on a panel got another size
    virtual void onAnimated() {}   // an animation changed fields of it

    // Its first part runs inside this call. It ends when this component or the one whose coroutine it is gets
    // destroyed, or this component's object is deactivated; disabling a component does not end it.
    Keep<RunningRoutine> start(Routine routine);
    void stopRoutines();
    // Delayed and repeated calls in game time, under a name by which they can be cancelled.
    void callAfter(float seconds, std::function<void()> call, std::string name = {});
    void callEvery(float first, float every, std::function<void()> call, std::string name = {});
    void cancelCalls(const std::string& name = {});

    template <class T> static uint32_t callbacksOf() {
        auto bit = [](bool overridden, Callbacks callback) { return overridden ? uint32_t(callback) : 0; };
#define ENGINE_OVERRIDES(callback) (!std::is_same_v<decltype(&T::callback), decltype(&Component::callback)>)
        return bit(ENGINE_OVERRIDES(onStep), Callbacks::Step) | bit(ENGINE_OVERRIDES(onFrame), Callbacks::Frame) |
               bit(ENGINE_OVERRIDES(onAfterFrame), Callbacks::AfterFrame) |
               bit(ENGINE_OVERRIDES(onBeforeRender), Callbacks::BeforeRender) |
               bit(ENGINE_OVERRIDES(onGui), Callbacks::Gui) | bit(ENGINE_OVERRIDES(onStart), Callbacks::Start) |
               bit(ENGINE_OVERRIDES(onContactBegin) || ENGINE_OVERRIDES(onContactEnd), Callbacks::Contact) |
               bit(ENGINE_OVERRIDES(onContactStay), Callbacks::ContactStay) |
               bit(ENGINE_OVERRIDES(onTriggerEnter) || ENGINE_OVERRIDES(onTriggerExit), Callbacks::Trigger) |
               bit(ENGINE_OVERRIDES(onTriggerStay), Callbacks::TriggerStay) |
               bit(ENGINE_OVERRIDES(onQuit), Callbacks::Quit) | bit(ENGINE_OVERRIDES(onFocus), Callbacks::Focus) |
               bit(ENGINE_OVERRIDES(onTreeChange), Callbacks::Tree) |
               bit(ENGINE_OVERRIDES(onSizeChange), Callbacks::Size);
#undef ENGINE_OVERRIDES
    }
    bool overrides(Callbacks callback) const { return callbacks & uint32_t(callback); }

private:
    friend class SceneObject;
    friend class World;
    friend class RunningRoutine;
    friend struct PhaseList;

    SceneObject* owner = nullptr;
    uint32_t callbacks = 0;
    int rank = 0;
    uint64_t serial = 0;
    bool enabledFlag = true, created = false, running = false, started = false, ending = false, dead = false;
    bool listed = false, hasRoutines = false;
};

}
