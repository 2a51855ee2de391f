#pragma once

#include "engine/scene/world.h"

namespace Varnholt::Framework {

enum class InitState { None, Initializing, Inited };

// The start-up contract: `Startup` may finish at once or later.
class IInitializable {
public:
    virtual ~IInitializable() = default;
    virtual bool IsInitialized() = 0;
    virtual void Startup() = 0;
};

class ServiceBase : public engine::Component {
public:
    InitState initState = InitState::None; // each service sets its own
    std::string startupFailure;            // why `Startup` did not get it ready
    bool isRequired = false;               // there is no game without it: the player may try again. Others are left out

    virtual void Init() {}
    virtual void Dispose(); // may come several times
    void onDisable() override { Dispose(); }

protected:
    static void placeUnderBoot(engine::SceneObject& service);
    static engine::SceneObject& newServiceObject(const engine::Class& type);
};

// One live instance a service, made at first use below the object "Boot".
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
            object().destroy(); // the first one keeps serving
            return;
        }
        instance = static_cast<T*>(this);
        Init();
    }
    void DestroySelf() {
        Dispose();
        object().destroyNow(); // the next `Instance` makes a fresh one
    }
};

}
