#pragma once

#include "engine/reflect/describe.h"

namespace engine {

// Adds members to a class that another folder of the code describes:
//
//     EXTEND(engine::Button, engine::Selectable) { extension<&AddLongPress>("AddLongPress"); }
struct MoreMembers {
    MoreMembers(const std::type_info& info, void (*describe)(Class&)) : info(info), describe(describe), next(first()) {
        first() = this;
    }
    static MoreMembers*& first();
    const std::type_info& info;
    void (*describe)(Class&);
    MoreMembers* next;
};

}

#define EXTEND(T, Base)                                                                                       \
    namespace {                                                                                               \
    struct ENGINE_JOIN(More, __LINE__) : engine::Builder<T, Base> {                                           \
        using Builder::Builder;                                                                               \
        void members();                                                                                       \
    };                                                                                                        \
    }                                                                                                         \
    static engine::MoreMembers ENGINE_JOIN(more, __LINE__){typeid(T), [](engine::Class& target) {             \
                                                               ENGINE_JOIN(More, __LINE__)(target).members(); \
                                                           }};                                                \
    void ENGINE_JOIN(More, __LINE__)::members()
