#pragma once

#include "engine/reflect/types.h"
#include "engine/script/machine.h"

namespace Orvane {

// Marks an operation for view-models. It stands beside the description of its class, and `AddCompiledModule` finds it:
//
//     static const Orvane::CommandAttribute buys(typeid(Shop), "Buy");
struct OperationAttribute {
    OperationAttribute(const std::type_info& owner, const char* operation, bool isExport);
    const std::type_info& owner;
    const char* operation;
    bool isExport;
    OperationAttribute* next;
};
struct CommandAttribute : OperationAttribute { // for controls
    CommandAttribute(const std::type_info& owner, const char* operation)
        : OperationAttribute(owner, operation, false) {}
};
struct ExportAttribute : OperationAttribute { // for the scripts of the view-model
    ExportAttribute(const std::type_info& owner, const char* operation) : OperationAttribute(owner, operation, true) {}
};

// The compiled side of a view-model, whose rules the scripts' module "base.viewmodel.orvane" has. It lives as long as
// somebody holds it or one of its views is there. Made with make<Context>(…).
class Context : public engine::Counted {
public:
    using Env = engine::Keep<engine::ScriptMachine>; // that of the game, say; none: a machine of its own
    explicit Context(Env env);
    explicit Context(const std::string& script, Env env = {});               // which returns the options
    explicit Context(engine::Keep<engine::Function> compiled, Env env = {}); // the same
    ~Context() override { Dispose(); }

    engine::Keep<engine::Function> Compile(const std::string& script);
    void Attach(engine::SceneObject& view, bool throwIfFound = false);
    void Detach(engine::SceneObject& view, bool throwIfNotFound = false);
    void ReloadModule(const std::string& moduleName, bool reloadData = false);
    void AddCompiledModule(const std::string& moduleName, engine::Object& module); // its marked operations
    void Dispose();

    engine::Keep<engine::Table> options;

private:
    friend class Contexts;
    struct Attached {
        engine::Ref<engine::SceneObject> view;
        engine::Keep<engine::Function> detach; // none while it is being attached
    };
    engine::Vm& vm() const;
    void initLua(const Env& env);
    void init(const engine::Value& options);
    std::vector<Attached>::iterator find(const engine::SceneObject& view);
    void detachGone();

    Env luaEnv;
    std::unique_ptr<engine::Vm> ownEnv;
    engine::Keep<engine::Function> creator, commandSetter, exportSetter, attach, reload;
    std::vector<Attached> detachs;
};

}
