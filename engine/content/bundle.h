#pragma once

#include "engine/core/byte_view.h"

#include <map>
#include <memory>

namespace engine {

// What a catalog says about a bundle's file.
struct BundleOptions {
    std::string hash;         // 32 hexadecimal digits: the first half of the file's SHA-256, as it is stored and sent
    uint32_t crc = 0;         // of the plain bytes; 0: not checked
    uint64_t size = 0;        // of the file, bytes
    bool isEncrypted = false; // the whole file is one ciphertext
    int retryCount = 3;       // further attempts when the network fails
    int redirectLimit = 32;
    int timeout = 0; // s; 0: as long as something arrives
};

std::string bundleHash(ByteView file);

// Many files in one, read one by one.
class Bundle {
public:
    // Both throw for what is damaged, cut short, or not what `options` promise.
    static std::shared_ptr<Bundle> open(const std::filesystem::path& file, const BundleOptions& options);
    static std::shared_ptr<Bundle> open(Bytes file, const BundleOptions& options, const std::string& name);
    static Bytes pack(const std::vector<std::pair<std::string, Bytes>>& files);

    Bytes read(const std::string& name) const;
    std::vector<std::string> names() const;

private:
    struct Place {
        uint64_t offset, size;
    };
    std::string name;
    Bytes bytes; // plain
    std::map<std::string, Place> places;
};

// Bundles that are stored enciphered: AES-128-CBC under the deployment's "bundleKey" and "bundleStart", 16 characters
// each.
Bytes encipherBundle(ByteView plain);
Bytes decipherBundle(ByteView file);
// Script texts: Base64 around AES-256-ECB under the deployment's "scriptKey", 32 characters.
std::string encipherScript(std::string_view plain); // empty stays empty
Bytes decipherScript(std::string_view text);

}
