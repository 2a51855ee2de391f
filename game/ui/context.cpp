/*
 * Connects scene objects to view-models written in Lua. Construction obtains a table of options,
 * passes it to the script module's `new` function and keeps the attach and reload functions that
 * this returns. Attaching a view calls the first of them and stores the detach function it gives
 * back, which runs when the view is detached or destroyed or the context is disposed of. A part of
 * the world visits the contexts once a frame, ticks the machines they own and keeps contexts with
 * views alive.
 */
#include "game/ui/context.h"

#include "engine/scene/lists.h"
#include "engine/scene/world.h"
#include "game/scripts/lua_manager.h"

using namespace engine;

namespace Orvane {

// Head of a linked list of marks. It is null before any constructor of a static object runs, so
// marks in other source files can register in any order. Marks are not taken out again and must
// therefore live as long as the program.
static OperationAttribute* firstAttribute = nullptr;
OperationAttribute::OperationAttribute(const std::type_info& owner, const char* operation, bool isExport)
    : owner(owner), operation(operation), isExport(isExport), next(std::exchange(firstAttribute, this)) {}

// Updates all contexts once a frame.
class Contexts {
public:
    explicit Contexts(World& world) {
        world.at(Stage::End, [this] { update(); });
    }

    std::vector<Ref<Context>> all;
    std::vector<Keep<Context>> shown;        // contexts with a view, which keeps them alive
    std::vector<std::unique_ptr<Vm>> ending; // machines disposed of by one of their own scripts, which is still running

private:
    void update() {
        std::erase_if(all, [](auto& context) { return !context; });
        // Loops over a copy, because scripts called below may create contexts, which are added to
        // `all`.
        for (auto& context : std::vector(all)) {
            if (!context) continue;
            // Keeps the context alive while its own scripts run, even if they drop the last other
            // reference.
            Keep<Context> held = context;
            held->detachDestroyedViews();
            // Checked after the views are detached, because a detach function may dispose of the
            // context. A machine passed in from outside isn't ticked here.
            if (held->ownVm) held->ownVm->tick();
        }
        std::vector<Keep<Context>> over; // destroyed after the loop, because that may run scripts
        std::erase_if(shown, [&](auto& context) {
            bool isOver = context->attachedViews.empty();
            // The copy in `over` holds a reference, so erasing the entry from `shown` can't
            // destroy the context during the loop.
            if (isOver) over.push_back(context);
            return isOver;
        });
        std::erase_if(ending, [](auto& machine) { return !machine->isRunning(); });
    }
};
static Contexts& contexts() { return World::current().part<Contexts>(); }

// --- the script machine

static const char* const orvaneInit = "return require('base.viewmodel.orvane').new";
// Wraps a method so that scripts call it without its object. Module "Shop" and method "Buy" give
// `options.commands["Shop.Buy"]`, which puts `obj` in front of the arguments and returns nothing.
// `options.data` must already be a table.
static const char* const commandSetterText = R"(return function(options, module_name, method_name, obj)
    options.data[module_name] = options.data[module_name] or {}
    options.commands = options.commands or {}
    local func = obj[method_name]
    options.commands[module_name .. "." .. method_name] = function(...) func(obj, ...) end
end)";
// Exports are nested by module, as in `options.exports.Shop.Buy`, where commands use one joined
// key. `options.exports` must exist beforehand, as it isn't created here.
static const char* const exportSetterText = R"(return function(options, module_name, method_name, obj)
    options.data[module_name] = options.data[module_name] or {}
    options.exports[module_name] = options.exports[module_name] or {}
    local func = obj[method_name]
    options.exports[module_name][method_name] = function(...) func(obj, ...) end
end)";

Context::Context(Env env) {
    initLua(env);
    init(Value(vm().newTable()));
}

Context::Context(const std::string& script, Env env) {
    initLua(env);
    init(vm().run(script, "chunk"));
}

Context::Context(Keep<Function> compiled, Env env) {
    initLua(env);
    init(compiled->call());
}

// `Attach`, `ReloadModule` and `AddCompiledModule` call this first just for the check, so using a
// disposed context throws before anything is changed.
Vm& Context::vm() const {
    if (!machine) throw Error("this context or its script machine has ended");
    return machine->vm;
}

void Context::initLua(const Env& env) {
    machine = env;
    if (!env) {
        ownVm = std::make_unique<Vm>();
        // The loader must be set before the first script below runs, because that script requires
        // a module.
        ownVm->loader = Varnholt::LuaManager::CustomLoader;
        machine = ScriptMachine::of(*ownVm);
    }
    auto result = [this](const char* text, const char* name) {
        return Keep<Function>(vm().run(text, name).function());
    };
    creator = result(orvaneInit, "orvane_init.lua");
    commandSetter = result(commandSetterText, "command_setter.lua");
    exportSetter = result(exportSetterText, "export_setter.lua");
    if (!creator) throw Error("the module base.viewmodel.orvane has no function \"new\"");
}

void Context::init(const Value& given) {
    options = Keep<Table>(given.table());
    if (!options) wants("a table of options", given);
    Value results[2];
    creator->invoke(&given, 1, results, 2);
    attach = Keep<Function>(results[0].function());
    reload = Keep<Function>(results[1].function());
    // Comes last, so a context whose construction throws is never registered.
    contexts().all.push_back(this);
}

Keep<Function> Context::Compile(const std::string& script) { return vm().compile(script, "chunk"); }

// --- views

std::vector<Context::Attached>::iterator Context::find(const SceneObject& view) {
    return std::find_if(attachedViews.begin(), attachedViews.end(),
                        [&](Attached& one) { return one.view == const_cast<SceneObject*>(&view); });
}

void Context::Attach(SceneObject& view, bool throwIfFound) {
    vm();
    if (find(view) != attachedViews.end()) {
        if (throwIfFound) throw Error("view is already attached");
        return;
    }
    // Adds the view before the call, so that the called script can't attach it a second time.
    attachedViews.push_back({view, nullptr});
    Keep<Function> detach;
    try {
        detach = Keep<Function>(attach->call(&view).function());
    } catch (...) {
        // Searches for the view again, because the script may have attached or detached others,
        // which makes earlier iterators invalid.
        if (auto here = find(view); here != attachedViews.end()) attachedViews.erase(here);
        throw;
    }
    auto here = find(view);
    if (here == attachedViews.end()) { // the called script has detached the view
        // `Detach` found no function yet when the script called it, so the one returned now is
        // called here to undo the attachment.
        if (detach) detach->call();
        return;
    }
    here->detach = detach;
    auto& shown = contexts().shown;
    // This reference keeps the context alive until a frame's update finds it without views. A
    // second view adds no second entry.
    addOnce(shown, this);
}

void Context::Detach(SceneObject& view, bool throwIfNotFound) {
    auto here = find(view);
    if (here == attachedViews.end()) {
        if (throwIfNotFound) throw Error("view is not attached");
        return;
    }
    // The entry is removed before the call, so a script that detaches the same view again finds
    // nothing and the function runs once.
    Keep<Function> detach = std::move(here->detach);
    attachedViews.erase(here);
    if (detach) detach->call();
}

void Context::detachDestroyedViews() {
    // Detach functions run after the erasing, because they may change `attachedViews` themselves.
    std::vector<Attached> gone;
    std::erase_if(attachedViews, [&](Attached& one) {
        // Without a machine, views that still exist are dropped too.
        bool isGone = !one.view || !machine;
        if (isGone) gone.push_back(one);
        return isGone;
    });
    for (Attached& one : gone)
        if (one.detach) guarded("a view's end", [&] { one.detach->call(); });
}

void Context::ReloadModule(const std::string& moduleName, bool reloadData) {
    vm();
    reload->call(moduleName, reloadData);
}

// Goes through the methods twice, adding commands first and exports second. A mark counts only if
// its owner is exactly the class of `module`, so marks made for a base class don't match.
void Context::AddCompiledModule(const std::string& moduleName, Object& module) {
    vm();
    const Class& type = classOf(module);
    for (bool isExport : {false, true})
        for (auto& method : type.methods)
            for (OperationAttribute* mark = firstAttribute; mark; mark = mark->next)
                if (mark->isExport == isExport && mark->owner == *type.info && method->name == mark->operation)
                    (isExport ? exportSetter : commandSetter)->call(options, moduleName, method->name, &module);
}

// Takes the list away first, so a detach function that calls back finds no attached views. A
// second call, such as the destructor's, finds everything empty and does nothing.
void Context::Dispose() {
    for (Attached& one : std::exchange(attachedViews, {}))
        if (one.detach) guarded("a view's end", [&] { one.detach->call(); });
    // References to script objects are released before the machine that owns them.
    options = nullptr;
    creator = commandSetter = exportSetter = attach = reload = nullptr;
    machine = nullptr;
    if (!ownVm) return;
    // A machine can't be destroyed while one of its scripts is on the call stack, so it is handed
    // over and destroyed in a later update.
    if (ownVm->isRunning()) contexts().ending.push_back(std::move(ownVm));
    ownVm = nullptr;
}

}

using namespace Orvane;
DESCRIBE(Orvane::Context, engine::Object) {
    constructor<Context::Env>().defaults(nullptr);
    constructor<std::string, Context::Env>().defaults(nullptr);
    constructor<Keep<Function>, Context::Env>().defaults(nullptr);
    readOnly<&Self::options>("options");
    METHODS(Compile);
    method<&Self::Attach>("Attach").defaults(false);
    method<&Self::Detach>("Detach").defaults(false);
    method<&Self::ReloadModule>("ReloadModule").defaults(false);
    METHODS(AddCompiledModule, Dispose);
}
