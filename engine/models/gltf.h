#pragma once

#include "engine/content/content.h"
#include "engine/core/maths.h"
#include "engine/reflect/json.h"

namespace engine {

// Reads the data of a glTF 2.0 file, ".glb" or ".gltf". Every index and size is checked when it is used. Positions and
// rotations are still in the file's own axes.
class Gltf {
public:
    Gltf(const Bytes& file, std::string name);

    Json json;
    std::string name;

    const Json& list(const char* kind) const; // of a kind such as "meshes"; empty if there are none
    const Json& item(const char* kind, size_t index) const;
    size_t count(const char* kind) const { return list(kind).size(); }
    static std::optional<size_t> index(const Json& from, const char* member);

    std::vector<float> floats(size_t accessor, size_t width) const; // `width` numbers per element
    std::vector<uint32_t> integers(size_t accessor, size_t width) const;
    Bytes picture(size_t image) const;
    [[noreturn]] void fail(std::string_view why) const { throw Error("{0}: {1}", name, why); }

private:
    template <class Number> std::vector<Number> numbers(size_t accessor, size_t width) const;
    template <class Number> void copy(std::vector<Number>& to, size_t view, size_t offset, size_t count, size_t width,
                                      int kind, bool normalized, const std::vector<uint32_t>* places = nullptr) const;
    ByteView view(size_t index) const;
    Bytes load(const Json& buffer) const;
    std::vector<Bytes> buffers;
};

}
