#pragma once

#include "engine/core/error.h"
#include "engine/scene/world.h"

// The bridge between an object and its table in the scripts: the patient has one, and many props.
class ScriptedEntity : public engine::Component {
public:
    virtual engine::Keep<engine::Table> scriptTable() = 0;
    // Calls the table's function of that name with the table; nothing happens without one.
    void tell(std::string_view function) {
        if (auto table = scriptTable()) table->call(function);
    }
    // The same for a function that such a table has to have.
    template <class... Arguments> void demand(std::string_view function, const Arguments&... arguments) {
        auto table = scriptTable();
        if (!table) return;
        if (!table->has(function))
            throw engine::Error("{0} has no function {1} in its table", object().name(), function);
        table->call(function, arguments...);
    }
};
