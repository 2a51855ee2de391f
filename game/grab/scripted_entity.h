#pragma once

#include "engine/core/error.h"
#include "engine/scene/world.h"

// Connects an object to its script table. The patient has one, and so do many props.
class ScriptedEntity : public engine::Component {
public:
    virtual engine::Keep<engine::Table> scriptTable() = 0;
    // Calls the table's function of that name with the table as argument. Does nothing if there is no such function.
    void tell(std::string_view function) {
        if (auto table = scriptTable()) table->call(function);
    }
    // Calls a function that the table must have; throws if it is missing.
    template <class... Arguments> void callRequired(std::string_view function, const Arguments&... arguments) {
        auto table = scriptTable();
        if (!table) return;
        if (!table->has(function))
            throw engine::Error("{0} has no function {1} in its table", object().name(), function);
        table->call(function, arguments...);
    }
};
