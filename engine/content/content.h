#pragma once

#include "engine/core/files.h"
#include "engine/reflect/class.h"

#include <functional>

namespace engine {

// What the game is fed: everything has an address, "props/oximeter" or "models/clinic.glb".
class Content {
public:
    // Blocks until it is there; what is loaded stays the same object while somebody keeps it.
    Keep<Asset> load(const std::string& address, const Class& type);
    template <class T> Keep<T> load(const std::string& address) { return Keep<T>(static_cast<T*>(load(address, classOf<T>()).get())); }
    Bytes bytes(const std::string& address);
    bool has(const std::string& address) const;

    // A folder whose files are found by their path in it, with or without their ending.
    void addFolder(std::filesystem::path folder);
    // Made at run time, or by a test.
    void put(const std::string& address, Keep<Asset> asset);

private:
    std::filesystem::path find(const std::string& address) const;
    std::vector<std::filesystem::path> folders;
    std::map<std::string, Ref<Asset>> loaded;
    std::map<std::string, Keep<Asset>> own;
};
Content& content();

// The room that owns a kind of asset says how it is read from a file:
//     static AssetReader readsMeshes(classOf<Mesh>, {".glb"}, [](const AssetFile& file) { … });
struct AssetFile {
    std::string address;
    Bytes bytes;
    std::string_view text() const { return {reinterpret_cast<const char*>(bytes.data()), bytes.size()}; }
};
struct AssetReader {
    using Read = std::function<Keep<Asset>(const AssetFile& file)>;
    AssetReader(const Class& (*type)(), std::vector<std::string> endings, Read read);
};

}
