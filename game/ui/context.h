#pragma once

#include "engine/reflect/types.h"
#include "engine/script/machine.h"

namespace Orvane {

// Marks a method for view-models. Place it beside the description of its class, where `AddCompiledModule` finds it:
//
//     static const Orvane::CommandAttribute buys(typeid(Shop), "Buy");
struct OperationAttribute {
    OperationAttribute(const std::type_info& owner, const char* operation, bool isExport);
    const std::type_info& owner;
    const char* operation;
    bool isExport;
    OperationAttribute* next;
};
struct CommandAttribute : OperationAttribute { // marks a command that controls call
    CommandAttribute(const std::type_info& owner, const char* operation)
        : OperationAttribute(owner, operation, false) {}
};
struct ExportAttribute : OperationAttribute { // marks a function that the view-model's scripts call
    ExportAttribute(const std::type_info& owner, const char* operation) : OperationAttribute(owner, operation, true) {}
};

// The C++ side of a view-model. The script module "base.viewmodel.orvane" contains its logic. A context lives as long
// as it is referenced or one of its views exists. Create it with make<Context>(…).
class Context : public engine::Counted {
public:
    using Env = engine::Keep<engine::ScriptMachine>; // the script machine, such as the game's; null: its own
    explicit Context(Env env);
    explicit Context(const std::string& script, Env env = {});               // `script` returns the options
    explicit Context(engine::Keep<engine::Function> compiled, Env env = {}); // `compiled` returns the options
    ~Context() override { Dispose(); }

    engine::Keep<engine::Function> Compile(const std::string& script);
    void Attach(engine::SceneObject& view, bool throwIfFound = false);
    void Detach(engine::SceneObject& view, bool throwIfNotFound = false);
    void ReloadModule(const std::string& moduleName, bool reloadData = false);
    // Adds the marked methods of `module`.
    void AddCompiledModule(const std::string& moduleName, engine::Object& module);
    void Dispose();

    engine::Keep<engine::Table> options;

private:
    friend class Contexts;
    struct Attached {
        engine::Ref<engine::SceneObject> view;
        engine::Keep<engine::Function> detach; // null while the view is being attached
    };
    engine::Vm& vm() const;
    void initLua(const Env& env);
    void init(const engine::Value& options);
    std::vector<Attached>::iterator find(const engine::SceneObject& view);
    void detachDestroyedViews();

    Env machine;
    std::unique_ptr<engine::Vm> ownVm;
    engine::Keep<engine::Function> creator, commandSetter, exportSetter, attach, reload;
    std::vector<Attached> attachedViews;
};

}
