#include "engine/core/error.h"

#include <cxxabi.h>
#include <dlfcn.h>
#include <execinfo.h>

#include <cstdlib>
#include <memory>
#include <mutex>
#include <unordered_map>

namespace engine {

static std::string demangled(const char* symbol) {
    int status = 0;
    std::unique_ptr<char, void (*)(void*)> name(abi::__cxa_demangle(symbol, nullptr, nullptr, &status), std::free);
    return status == 0 ? name.get() : symbol;
}

std::string typeName(const std::type_info& type) { return demangled(type.name()); }

struct Frames {
    void* places[24];
    int count = 0;
};
static thread_local Frames thrown;

// Caches the names, because looking one up takes longer than a frame may, and an error often repeats in every frame.
static const std::string& functionAt(void* place) {
    static std::mutex mutex;
    static std::unordered_map<void*, std::string> known;
    std::lock_guard lock(mutex);
    auto [found, isNew] = known.try_emplace(place);
    Dl_info info{};
    if (!isNew || !dladdr(place, &info) || !info.dli_sname) return found->second;
    found->second = demangled(info.dli_sname);
    if (found->second.size() > 160) found->second = found->second.substr(0, 157) + "...";
    return found->second;
}

static std::string describe(const Frames& frames, int skip) {
    std::string text;
    for (int i = skip; i < frames.count; ++i)
        if (auto& name = functionAt(frames.places[i]); !name.empty())
            text += (text.empty() ? "  at " : "\n  at ") + name;
    return text;
}

std::string callStack() {
    Frames frames;
    frames.count = backtrace(frames.places, 24);
    return describe(frames, 2);
}
std::string thrownFrom() { return describe(thrown, 1); }

std::string message(const std::exception_ptr& failure) {
    try {
        std::rethrow_exception(failure);
    } catch (const std::exception& error) {
        return error.what();
    } catch (...) {
        return "unknown failure";
    }
}

}

// The linker redirects every throw to this function (--wrap), so that the log can show where an exception was thrown.
extern "C" {
[[noreturn]] void __real___cxa_throw(void* thrown, void* type, void (*destroy)(void*));
[[noreturn]] void __wrap___cxa_throw(void* object, void* type, void (*destroy)(void*)) {
    engine::thrown.count = backtrace(engine::thrown.places, 24);
    __real___cxa_throw(object, type, destroy);
}
}
