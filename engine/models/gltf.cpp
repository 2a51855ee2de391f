#include "engine/models/gltf.h"

#include "engine/core/cipher.h"

#include <algorithm>
#include <charconv>
#include <cstring>

namespace engine {

static uint32_t wordAt(const Bytes& file, size_t at) {
    uint32_t word;
    std::memcpy(&word, file.data() + at, 4);
    return word;
}

Gltf::Gltf(const Bytes& file, std::string fileName) : name(std::move(fileName)) {
    constexpr uint32_t mark = 0x46546c67, jsonChunk = 0x4e4f534a, binaryChunk = 0x004e4942;
    ByteView text = file;
    Bytes binary;
    if (file.size() >= 20 && wordAt(file, 0) == mark) {
        if (wordAt(file, 4) != 2) fail("is not in version 2 of glTF");
        size_t length = wordAt(file, 12);
        if (wordAt(file, 16) != jsonChunk || length > file.size() - 20) fail("is cut short");
        text = ByteView(file).subspan(20, length);
        size_t next = 20 + length;
        if (next + 8 <= file.size() && wordAt(file, next + 4) == binaryChunk) {
            size_t size = wordAt(file, next);
            if (size > file.size() - next - 8) fail("is cut short");
            binary.assign(file.begin() + ptrdiff_t(next + 8), file.begin() + ptrdiff_t(next + 8 + size));
        }
    }
    json = parseJson(textOf(text), name);
    if (!json.is_object()) fail("is not a glTF file");
    for (const Json& wanted : list("extensionsRequired"))
        if (wanted != "KHR_mesh_quantization" && wanted != "KHR_texture_transform" &&
            !(wanted.is_string() && wanted.get<std::string>().starts_with("KHR_materials_")))
            fail(format("needs {0}, which isn't supported", wanted.dump()));
    for (size_t i = 0; i < count("buffers"); ++i)
        buffers.push_back(i == 0 && !list("buffers")[0].contains("uri") ? std::move(binary) : load(list("buffers")[i]));
}

// Replaces codes such as "%20". Other percent signs stay as they are.
static std::string percentDecoded(std::string_view uri) {
    std::string text;
    for (size_t i = 0; i < uri.size(); ++i) {
        const char *code = uri.data() + i + 1, *end = code + 2;
        uint8_t byte = 0;
        if (uri[i] == '%' && i + 2 < uri.size() && std::from_chars(code, end, byte, 16).ptr == end) i += 2;
        else byte = uint8_t(uri[i]);
        text += char(byte);
    }
    return text;
}

Bytes Gltf::load(const Json& from) const {
    std::string uri = from.is_object() ? from.value("uri", std::string()) : "";
    if (uri.starts_with("data:"))
        return fromBase64(std::string_view(uri).substr(std::min(uri.size(), uri.find(',') + 1)));
    if (!mainThread().isHere()) fail("needs other files");
    return content().bytes((std::filesystem::path(name).parent_path() / percentDecoded(uri)).generic_string());
}

const Json& Gltf::list(const char* kind) const {
    static const Json nothing = Json::array();
    auto found = json.find(kind);
    if (found == json.end()) return nothing;
    if (!found->is_array()) fail(format("{0} wants a list", kind));
    return *found;
}

const Json& Gltf::item(const char* kind, size_t index) const {
    const Json& all = list(kind);
    if (index >= all.size() || !all[index].is_object()) fail(format("there is no {0}/{1}", kind, index));
    return all[index];
}

std::optional<size_t> Gltf::index(const Json& from, const char* member) {
    auto found = from.find(member);
    if (found == from.end()) return std::nullopt;
    if (!found->is_number_integer() || found->get<int64_t>() < 0) throw Error("{0} wants an index", member);
    return found->get<size_t>();
}

ByteView Gltf::view(size_t number) const {
    const Json& view = item("bufferViews", number);
    size_t buffer = index(view, "buffer").value_or(0), offset = index(view, "byteOffset").value_or(0);
    size_t length = index(view, "byteLength").value_or(0);
    if (buffer >= buffers.size() || offset > buffers[buffer].size() || length > buffers[buffer].size() - offset)
        fail(format("bufferViews/{0} reaches past its buffer", number));
    return ByteView(buffers[buffer]).subspan(offset, length);
}

template <class Number, class Stored> static Number convert(const uint8_t* at, bool normalized) {
    Stored value;
    std::memcpy(&value, at, sizeof value);
    if constexpr (std::is_floating_point_v<Number> && std::is_integral_v<Stored>)
        if (normalized) return std::max(Number(value) / Number(std::numeric_limits<Stored>::max()), Number(-1));
    if constexpr (std::is_integral_v<Number> && std::is_floating_point_v<Stored>) return Number(clamp(value, 0, 4e9f));
    else return Number(value);
}

template <class Number> void Gltf::copy(std::vector<Number>& to, size_t number, size_t offset, size_t count,
                                        size_t width, int kind, bool normalized,
                                        const std::vector<uint32_t>* places) const {
    ByteView from = view(number);
    Number (*read)(const uint8_t*, bool) = nullptr;
    size_t size = 0;
    switch (kind) {
    case 5120: read = convert<Number, int8_t>, size = 1; break;
    case 5121: read = convert<Number, uint8_t>, size = 1; break;
    case 5122: read = convert<Number, int16_t>, size = 2; break;
    case 5123: read = convert<Number, uint16_t>, size = 2; break;
    case 5125: read = convert<Number, uint32_t>, size = 4; break;
    case 5126: read = convert<Number, float>, size = 4; break;
    default: fail(format("there is no component type {0}", kind));
    }
    size_t stride = index(item("bufferViews", number), "byteStride").value_or(0);
    if (!stride) stride = size * width;
    if (stride > 252 && stride != size * width) fail(format("bufferViews/{0} has too large a stride", number));
    if (count && (offset > from.size() || from.size() - offset < size * width ||
                  (from.size() - offset - size * width) / stride < count - 1))
        fail(format("bufferViews/{0} is too short for {1} elements", number, count));
    if (!places) to.resize(count * width);
    for (size_t i = 0; i < count; ++i) {
        size_t place = places ? (*places)[i] : i;
        if ((place + 1) * width > to.size()) fail("a sparse element lies past the end");
        for (size_t k = 0; k < width; ++k)
            to[place * width + k] = read(from.data() + offset + i * stride + k * size, normalized);
    }
}

template <class Number> std::vector<Number> Gltf::numbers(size_t number, size_t width) const {
    const Json& accessor = item("accessors", number);
    static const std::map<std::string, size_t> widths{
        {"SCALAR", 1}, {"VEC2", 2}, {"VEC3", 3}, {"VEC4", 4}, {"MAT4", 16}};
    auto known = widths.find(accessor.value("type", std::string()));
    if (known == widths.end() || known->second != width)
        fail(format("accessors/{0} needs {1} numbers per element", number, width));
    size_t count = index(accessor, "count").value_or(0);
    int kind = accessor.value("componentType", 0);
    bool normalized = accessor.value("normalized", false);
    std::vector<Number> result;
    auto sparse = accessor.find("sparse");
    if (auto from = index(accessor, "bufferView")) {
        copy(result, *from, index(accessor, "byteOffset").value_or(0), count, width, kind, normalized);
    } else {
        // All elements are 0 except the sparse ones. No data confirms the length, so it has to be plausible.
        if (count > 10'000'000) fail(format("accessors/{0} is too long", number));
        result.resize(count * width);
    }
    if (sparse == accessor.end()) return result;
    const Json &places = sparse->at("indices"), &values = sparse->at("values");
    size_t changed = index(*sparse, "count").value_or(0);
    std::vector<uint32_t> at;
    copy(at, index(places, "bufferView").value_or(0), index(places, "byteOffset").value_or(0), changed, 1,
         places.value("componentType", 0), false);
    copy(result, index(values, "bufferView").value_or(0), index(values, "byteOffset").value_or(0), changed, width, kind,
         normalized, &at);
    return result;
}

std::vector<float> Gltf::floats(size_t accessor, size_t width) const {
    auto result = numbers<float>(accessor, width);
    for (float& value : result)
        if (!isFinite(value)) fail(format("accessors/{0} contains a value that isn't finite", accessor));
    return result;
}
std::vector<uint32_t> Gltf::integers(size_t accessor, size_t width) const { return numbers<uint32_t>(accessor, width); }

Bytes Gltf::picture(size_t number) const {
    const Json& image = item("images", number);
    auto from = index(image, "bufferView");
    if (!from) return load(image);
    ByteView bytes = view(*from);
    return {bytes.begin(), bytes.end()};
}

}
