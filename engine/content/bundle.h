#pragma once

#include "engine/core/byte_view.h"

#include <map>
#include <memory>

namespace engine {

// Properties of a bundle's file, from its catalog.
struct BundleOptions {
    std::string hash;         // the first half of the SHA-256 of the file as stored and sent, 32 hexadecimal digits
    uint32_t crc = 0;         // of the decrypted bytes; 0: not checked
    uint64_t size = 0;        // of the file, bytes
    bool isEncrypted = false; // the whole file is encrypted
    int retryCount = 3;       // further attempts when the network fails
    int redirectLimit = 32;
    int timeout = 0; // seconds; 0: no limit while data arrives
};

std::string bundleHash(ByteView file);

// An archive of content files that is kept in memory.
class Bundle {
public:
    // `open` throws if the file is damaged, cut short, or doesn't match `options`.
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
    Bytes bytes; // decrypted
    std::map<std::string, Place> places;
};

// Encryption of bundles: AES-128-CBC. The deployment's settings "bundleKey" and "bundleStart" are the key and the
// initialization vector, 16 characters each.
Bytes encryptBundle(ByteView plain);
Bytes decryptBundle(ByteView file);
// Encryption of scripts: Base64 of AES-256-ECB. The deployment's setting "scriptKey" is the key, 32 characters.
std::string encryptScript(std::string_view plain); // an empty text stays empty
Bytes decryptScript(std::string_view text);

}
