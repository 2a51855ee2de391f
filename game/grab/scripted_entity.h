#pragma once

#include "engine/scene/world.h"

// The bridge between an object and its table in the scripts: the patient has one, and many props.
class ScriptedEntity : public engine::Component {
public:
    virtual engine::Keep<engine::Table> scriptTable() = 0;
    // Calls the table's function of that name with the table; nothing happens without one.
    void tell(std::string_view function) {
        if (auto table = scriptTable()) table->call(function);
    }
};
