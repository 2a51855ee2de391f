/*
 * Packs named files into one block of bytes and gets them back by name. Opening a bundle checks
 * and, if asked, decrypts the whole block, then reads its table into `places`; the contents stay
 * where they are until `read` copies one out. Packing writes the same layout but does not encrypt,
 * which is a separate step. The functions at the end take their keys from the deployment's
 * settings.
 */
#include "engine/content/bundle.h"

#include "engine/core/cipher.h"
#include "engine/core/error.h"
#include "engine/core/files.h"
#include "engine/core/settings.h"

#include <cstring>

namespace engine {

// The format: "BUNDLE 1", number of files; for each file its offset, size, length of the name, name; then the contents.
static constexpr std::string_view mark = "BUNDLE 1";

// Keeps the first half of the digest, 16 of its 32 bytes as hexadecimal digits.
std::string bundleHash(ByteView file) { return hexText(sha256(file)).substr(0, 32); }

namespace {
// Walks through the bytes from front to back and throws when they run out. It holds only a view
// and a reference, so the bytes and the name have to outlive it.
class Reader {
public:
    Reader(ByteView bytes, const std::string& name) : bytes(bytes), name(name) {}
    template <class Number> Number number() {
        Number value;
        // Copied because a number may lie at an address that is not aligned for its type. The byte
        // order is that of the machine.
        std::memcpy(&value, take(sizeof value).data(), sizeof value);
        return value;
    }
    ByteView take(size_t count) {
        // `at` never exceeds the size, so this subtraction can't wrap, whereas `at + count` could
        // for a huge count.
        if (count > bytes.size() - at) throw Error("{0} is cut short", name);
        at += count;
        return bytes.subspan(at - count, count);
    }

private:
    ByteView bytes;
    const std::string& name;
    size_t at = 0;
};
}

std::shared_ptr<Bundle> Bundle::open(const std::filesystem::path& file, const BundleOptions& options) {
    return open(files::readBytes(file), options, file.filename().string());
}

std::shared_ptr<Bundle> Bundle::open(Bytes file, const BundleOptions& options, const std::string& name) {
    // The hash covers the file as stored, the checksum further down covers the decrypted bytes. An
    // empty hash or a checksum of 0 skips its check.
    if (!options.hash.empty() && bundleHash(file) != options.hash)
        throw Error("{0} is damaged: its digest differs", name);
    auto bundle = std::make_shared<Bundle>();
    bundle->name = name;
    bundle->bytes = options.isEncrypted ? decryptBundle(file) : std::move(file);
    const Bytes& bytes = bundle->bytes;
    if (options.crc && crc32(bytes) != options.crc) throw Error("{0} is damaged: its checksum differs", name);
    Reader reader(bytes, name);
    // The size is tested first so that a very short file is reported as no bundle, not as cut
    // short.
    if (bytes.size() < mark.size() || textOf(reader.take(mark.size())) != mark) throw Error("{0} is no bundle", name);
    for (auto left = reader.number<uint32_t>(); left > 0; --left) {
        Place place;
        place.offset = reader.number<uint64_t>();
        place.size = reader.number<uint64_t>();
        std::string entry(textOf(reader.take(reader.number<uint16_t>())));
        // Comparing with the remaining space avoids a sum that could overflow. Of 100 bytes,
        // offset 90 leaves 10, so size 20 is refused. `read` relies on this check.
        if (place.offset > bytes.size() || place.size > bytes.size() - place.offset)
            throw Error("{0}: {1} reaches past its end", name, entry);
        // If a name occurs twice, the later entry wins.
        bundle->places[entry] = place;
    }
    return bundle;
}

Bytes Bundle::pack(const std::vector<std::pair<std::string, Bytes>>& files) {
    Bytes result;
    auto put = [&](const auto& what, size_t size) {
        auto* from = reinterpret_cast<const uint8_t*>(&what);
        result.insert(result.end(), from, from + size);
    };
    // The contents begin after the table: 12 bytes of header, then 18 and the name for each file.
    // A single file named "a.txt" starts at 12 + 18 + 5 = 35.
    uint64_t offset = mark.size() + 4;
    for (auto& [name, content] : files) offset += 18 + name.size();
    result.insert(result.end(), mark.begin(), mark.end());
    put(uint32_t(files.size()), 4);
    for (auto& [name, content] : files) {
        if (name.size() > UINT16_MAX) throw Error("the name {0} is too long", name);
        put(offset, 8);
        put(uint64_t(content.size()), 8);
        put(uint16_t(name.size()), 2);
        result.insert(result.end(), name.begin(), name.end());
        offset += content.size();
    }
    // Has to keep the order of the table, whose offsets were summed up in it.
    for (auto& [name, content] : files) result.insert(result.end(), content.begin(), content.end());
    return result;
}

Bytes Bundle::read(const std::string& entry) const {
    auto found = places.find(entry);
    if (found == places.end()) throw Error("{0} holds no {1}", name, entry);
    auto from = bytes.begin() + ptrdiff_t(found->second.offset);
    return {from, from + ptrdiff_t(found->second.size)};
}
std::vector<std::string> Bundle::names() const {
    std::vector<std::string> list;
    for (auto& [entry, place] : places) list.push_back(entry);
    return list;
}

// The characters serve directly as key bytes, so their number has to match the cipher: 16 for
// AES-128 and for the CBC start block, 32 for AES-256.
static std::string secret(const char* name, size_t length = 16) {
    std::string text = deployment().text(name);
    if (text.empty()) throw Error("the deployment's settings lack {0}", name);
    if (text.size() != length)
        throw Error("deployment.json: {0} needs {1} characters, not {2}", name, length, text.size());
    return text;
}

Bytes encryptBundle(ByteView plain) {
    return encrypt(Cipher::Aes128Cbc, plain, viewOf(secret("bundleKey")), viewOf(secret("bundleStart")));
}
Bytes decryptBundle(ByteView file) {
    // Empty input needs no keys and stays empty; `open` then rejects it.
    if (file.empty()) return {};
    return decrypt(Cipher::Aes128Cbc, file, viewOf(secret("bundleKey")), viewOf(secret("bundleStart")));
}
std::string encryptScript(std::string_view plain) {
    return plain.empty() ? "" : base64(encrypt(Cipher::Aes256Ecb, viewOf(plain), viewOf(secret("scriptKey", 32))));
}
// Undoes `encryptScript` in reverse order: first base64, then the cipher.
Bytes decryptScript(std::string_view text) {
    return decrypt(Cipher::Aes256Ecb, fromBase64(text), viewOf(secret("scriptKey", 32)));
}

}
