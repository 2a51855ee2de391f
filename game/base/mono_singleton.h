#pragma once

#include "engine/scene/world.h"

namespace Varnholt::Framework {

enum class InitState { None, Initializing, Inited };

// The interface for the start of services. `Startup` may return before the service is initialised.
class IInitializable {
public:
    virtual ~IInitializable() = default;
    virtual bool IsInitialized() = 0;
    virtual void Startup() = 0;
};

class ServiceBase : public engine::Component {
public:
    InitState initState = InitState::None; // set by the service itself
    std::string startupFailure;            // why the start failed, or empty
    bool isRequired = false;               // true: if the start fails, the player has to retry it; false: it is skipped

    virtual void Init() {}
    virtual void Dispose(); // may be called several times
    void onDisable() override { Dispose(); }

protected:
    static void placeUnderBoot(engine::SceneObject& service);
    static engine::SceneObject& newServiceObject(const engine::Class& type);
};

// A service with a single instance, which is created at first use below the object "Boot".
template <class T> class MonoSingleton : public ServiceBase {
public:
    static inline engine::PerWorld<engine::Ref<T>> mInstance;

    static T& Instance() {
        engine::Ref<T>& instance = *mInstance;
        if (!instance) instance = engine::World::current().first<T>();
        if (!instance) {
            engine::SceneObject& object = newServiceObject(engine::classOf<T>());
            mInstance = engine::Ref<T>(object.add<T>());
            placeUnderBoot(object);
        }
        return **mInstance;
    }
    static bool Exists() { return bool(*mInstance); }

    void onCreate() override {
        engine::Ref<T>& instance = *mInstance;
        if (instance && instance != static_cast<T*>(this)) {
            object().destroy(); // only the first instance is kept
            return;
        }
        instance = static_cast<T*>(this);
        Init();
    }
    void DestroySelf() {
        Dispose();
        object().destroyNow(); // the next call of `Instance` creates a new one
    }
};

}
