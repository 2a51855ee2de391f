#include "engine/platform/android.h"

#include "engine/scene/world.h"

namespace engine {

void AndroidBridge::deliver(std::string object, std::string operation, std::string text) {
    mainThread().post([=] {
        SceneObject* receiver = World::exists() ? World::current().find(object) : nullptr;
        if (receiver)
            for (Component* component : receiver->components())
                if (classOf(*component).method(operation)) {
                    Value argument(text);
                    callMember(*component, operation, {&argument, 1});
                    return;
                }
        logWarning("there is no object {1} that receives the message {0}", operation, object);
    });
}

void ScriptedAndroid::call(const std::string& method, const std::vector<std::string>& texts) {
    calls.push_back({method, texts});
    if (answer) answer(Call(calls.back()));
}

}
