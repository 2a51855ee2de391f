/*
 * Offers game code a typed way to make options for the debug console. The static functions wrap
 * typed getters and setters into the untyped callbacks of `DebugOption`; the caller then adds the
 * option to a container from `CreateContainer`. A panel that is already open shows the addition
 * after `DebugConsole::refresh`.
 */
#pragma once

#include "game/base/mono_singleton.h"
#include "game/debug/debug_console.h"

// Owns the option containers that the game's code adds to the debug console.
class DebugConsoleManager : public Varnholt::Framework::MonoSingleton<DebugConsoleManager>,
                            public Varnholt::Framework::IInitializable {
public:
    using Option = engine::Keep<DebugOption>;
    template <class T> using Getter = std::function<T()>;
    template <class T> using Setter = std::function<void(T)>;

    // False until `Startup` has run. `GMCustomOptions` then registers its container with the
    // console directly.
    bool IsInitialized() override { return initState == Varnholt::Framework::InitState::Inited; }
    void Startup() override { initState = Varnholt::Framework::InitState::Inited; }

    engine::Keep<DebugOptionContainer> CreateContainer(); // also adds it to the console
    void RemoveContainer(DebugOptionContainer& container);
    void AddOption(DebugOption& option); // adds the option to every container
    // Doesn't refresh the panel, so that many options can be added before one refresh.
    void AddContainerOption(DebugOptionContainer& container, DebugOption& option) { container.AddOption(option); }

    static Option CreateOptionFromMethod(const std::string& label, const std::string& category, int sortPriority,
                                         std::function<void()> action);
    // The getter runs whenever the console builds the option's row, so it should be quick and free
    // of side effects.
    static Option CreateOptionBool(const std::string& label, const std::string& category, int sortPriority,
                                   Getter<bool> getter, Setter<bool> setter) {
        return valueOption(DebugOption::Kind::Bool, label, category, sortPriority, getter, setter);
    }
    // The setter receives whatever number was typed; limits such as a minimum are up to the
    // setter.
    static Option CreateOptionInt(const std::string& label, const std::string& category, int sortPriority,
                                  Getter<int> getter, Setter<int> setter) {
        return valueOption(DebugOption::Kind::Int, label, category, sortPriority, getter, setter);
    }
    static Option CreateOptionFloat(const std::string& label, const std::string& category, int sortPriority,
                                    Getter<float> getter, Setter<float> setter) {
        return valueOption(DebugOption::Kind::Float, label, category, sortPriority, getter, setter);
    }
    static Option CreateOptionString(const std::string& label, const std::string& category, int sortPriority,
                                     Getter<std::string> getter, Setter<std::string> setter) {
        return valueOption(DebugOption::Kind::String, label, category, sortPriority, getter, setter);
    }

private:
    static Option newOption(DebugOption::Kind kind, const std::string& label, const std::string& category,
                            int sortPriority);
    // The kind must suit `T`, because the console chooses the control by the kind alone and passes
    // a bool, a number or a string accordingly.
    template <class T> static Option valueOption(DebugOption::Kind kind, const std::string& label,
                                                 const std::string& category, int sortPriority, Getter<T> getter,
                                                 Setter<T> setter) {
        Option option = newOption(kind, label, category, sortPriority);
        // The getter is copied into the callback, so whatever it captures must live as long as the
        // option.
        option->get = [getter] { return engine::Value(getter()); };
        // Numbers arrive from the console as double, also for int options, and are converted to
        // `T` here.
        option->set = [setter](const engine::Value& value) { setter(engine::TypeOf<T>::from(value)); };
        return option;
    }
    // A second hold on the containers besides the console's; `RemoveContainer` releases both.
    std::vector<engine::Keep<DebugOptionContainer>> containers;
};
