/*
 * Wraps the script access to a list so that reads and changes hold a SculptingPause while they
 * run. The type is a copy of the plain one with its list access and whole-list write replaced.
 */
#pragma once

#include "game/sculpt/plastrel_thread.h"

// Returns the script type for a list that the sculpting worker changes. Each access waits for the running pass.
template <class List> const engine::Type& synchronizedList() {
    using engine::Type, engine::Value;
    static const Type& plain = engine::typeOf<List>();
    // Used as a temporary before a comma, it lives until the end of the full expression and so
    // covers the whole call after it.
    struct WhilePaused : SculptingPause {
        WhilePaused() : SculptingPause(engine::World::current()) {}
    };
    static const Type::ListAccess access{
        plain.list->element,
        [](void* list) { return WhilePaused(), plain.list->length(list); },
        plain.list->at,
        [](void* list, size_t index) { return WhilePaused(), plain.list->get(list, index); },
        [](void* list, size_t index, const Value& value) { WhilePaused(), plain.list->set(list, index, value); },
        [](void* list, size_t index, const Value& value) { WhilePaused(), plain.list->insert(list, index, value); },
        [](void* list, size_t index) { WhilePaused(), plain.list->erase(list, index); },
        [](void* list) { WhilePaused(), plain.list->clear(list); }};
    static const Type type = [] {
        // Built once per list type; `access` is static too, so the stored pointer stays valid.
        Type type = plain;
        type.list = &access;
        type.write = [](void* at, const Value& from) { WhilePaused(), plain.write(at, from); };
        return type;
    }();
    return type;
}
