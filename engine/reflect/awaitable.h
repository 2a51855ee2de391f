#pragma once

#include "engine/core/task.h"
#include "engine/reflect/types.h"

namespace engine {

// The future result of an operation that takes a while. Scripts can ask whether it is done, or pass a function that is
// called once it is.
class Awaitable : public Counted {
public:
    std::function<bool()> done;
    std::function<std::string()> why;
    std::function<Value()> answer;
    std::function<void(std::function<void()>)> whenDone;

    bool isDone() { return done(); }
    std::string failure() { return why(); } // the error message; empty after a success
    Value result() { return answer(); }
    void onDone(std::function<void()> call) { whenDone(std::move(call)); }
};

template <class T> struct TypeOf<Task<T>> {
    static Value read(void* at) {
        Task<T> task = *static_cast<Task<T>*>(at);
        if (!task) return {};
        auto made = make<Awaitable>();
        made->done = [task] { return task.isDone(); };
        made->why = [task] { return task.failureText(); };
        made->answer = [task] {
            if constexpr (std::is_void_v<T>) return Value();
            else return task.isDone() ? toValue(T(task.result())) : Value();
        };
        made->whenDone = [task](std::function<void()> call) { task.then([call](auto&) { call(); }); };
        return Value(made);
    }
    static const Type& type() {
        static const Type type{Type::Kind::Any, sizeof(Task<T>), &typeid(Task<T>), read, nullptr, nullptr, nullptr};
        return type;
    }
};

}
