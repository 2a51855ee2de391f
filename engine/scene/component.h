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

// The callbacks that a class overrides. Only these are called, so the others cost nothing.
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

// A part of an object's behaviour. Override the callbacks that you need, publicly, and describe the class with
// DESCRIBE.
class Component : public Object {
public:
    // Components of the same size are allocated next to each other, because each frame visits thousands of them.
    static void* operator new(size_t size);
    static void operator delete(void* memory, size_t size);

    SceneObject& object() const { return *owner; }
    World& world() const;

    bool isEnabled() const { return enabledFlag; }
    void setEnabled(bool enabled); // `onEnable` or `onDisable` runs immediately
    bool isActive() const;         // enabled, and its object and all parents are active
    bool isBeingDestroyed() const; // about to be destroyed at the end of the frame

    // In the order in which they first run:
    virtual void onCreate() {} // inside the call that adds the component; fields from content are already set
    virtual void onEnable() {}
    virtual void onStart() {} // once, before its first step, frame or after-frame call
    virtual void onStep() {}  // before each physics step
    virtual void onFrame() {}
    virtual void onAfterFrame() {}
    virtual void onBeforeRender() {}
    virtual void onGui() {}     // draws boxes and labels on the screen for this frame
    virtual void onDisable() {} // also before destruction
    virtual void onDestroy() {}

    // Contacts and triggers of the colliders on this object and, if it has a body, of all colliders of the body.
    // Disabled components receive them too.
    virtual void onContactBegin(const Contact&) {}
    virtual void onContactStay(const Contact&) {} // each physics step
    virtual void onContactEnd(const Contact&) {}
    virtual void onTriggerEnter(Collider&) {}
    virtual void onTriggerStay(Collider&) {}
    virtual void onTriggerExit(Collider&) {}

    virtual void onFocus(bool) {}
    virtual void onQuit() {}
    virtual void onTreeChange() {} // its object or one above was reparented or reordered
    virtual void onSizeChange() {} // its UI rectangle was resized
    virtual void onAnimated() {}   // an animation changed its fields

    // Starts a routine; its first part runs inside this call. It ends when this component's object is deactivated, or
    // when this component or the one that defines the routine is destroyed. Disabling a component doesn't end it.
    Keep<RunningRoutine> start(Routine routine);
    void stopRoutines();
    // Calls a function later, once or repeatedly, after seconds of game time. `cancelCalls` cancels by name; without a
    // name, all.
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
