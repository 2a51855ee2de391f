#include "engine/core/cipher.h"

#include "engine/core/error.h"

#include <openssl/evp.h>
#include <openssl/rand.h>
#include <zlib.h>

#include <array>
#include <memory>
#include <numeric>

namespace engine {

constexpr size_t blockSize = 16;

static const EVP_CIPHER* find(Cipher cipher) {
    switch (cipher) {
    case Cipher::Aes256Ecb: return EVP_aes_256_ecb();
    case Cipher::Aes128Cbc: return EVP_aes_128_cbc();
    case Cipher::Aes128Cfb: return EVP_aes_128_cfb128();
    }
    throw Error("there is no such cipher");
}

static Bytes run(Cipher cipher, ByteView from, ByteView key, ByteView start, bool encrypt) {
    const EVP_CIPHER* kind = find(cipher);
    if (key.size() != size_t(EVP_CIPHER_key_length(kind)))
        throw Error("this cipher wants a key of {0} bytes, got {1}", EVP_CIPHER_key_length(kind), key.size());
    if (start.size() != size_t(EVP_CIPHER_iv_length(kind)))
        throw Error("this cipher wants an initialization vector of {0} bytes, got {1}", EVP_CIPHER_iv_length(kind),
                    start.size());
    if (from.size() > size_t(INT32_MAX) - blockSize) throw Error("too much data to encrypt at once");
    std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    Bytes to(from.size() + blockSize);
    int length = 0, rest = 0;
    bool done = context && EVP_CipherInit_ex(context.get(), kind, nullptr, key.data(), start.data(), encrypt) == 1 &&
                EVP_CipherUpdate(context.get(), to.data(), &length, from.data(), int(from.size())) == 1 &&
                EVP_CipherFinal_ex(context.get(), to.data() + length, &rest) == 1;
    if (!done)
        throw Error(encrypt ? "the encryption failed" : "cannot decrypt this: it is damaged, or the key is wrong");
    to.resize(size_t(length + rest));
    return to;
}

Bytes encrypt(Cipher cipher, ByteView plain, ByteView key, ByteView start) {
    if (cipher != Cipher::Aes128Cfb) return run(cipher, plain, key, start, true);
    Bytes padded(plain.begin(), plain.end()); // OpenSSL doesn't pad stream modes
    size_t padding = blockSize - plain.size() % blockSize;
    padded.insert(padded.end(), padding, uint8_t(padding));
    return run(cipher, padded, key, start, true);
}

Bytes decrypt(Cipher cipher, ByteView secret, ByteView key, ByteView start) {
    if (secret.empty() || secret.size() % blockSize)
        throw Error("encrypted data has a multiple of {0} bytes, got {1}", blockSize, secret.size());
    Bytes plain = run(cipher, secret, key, start, false);
    if (cipher != Cipher::Aes128Cfb) return plain;
    size_t padding = plain.back();
    bool right = padding >= 1 && padding <= blockSize;
    for (size_t i = 0; right && i < padding; ++i) right = plain[plain.size() - 1 - i] == padding;
    if (!right) throw Error("cannot decrypt this: it is damaged, or the key is wrong");
    plain.resize(plain.size() - padding);
    return plain;
}

void rc4(std::span<uint8_t> bytes, ByteView key) {
    if (key.empty()) throw Error("this cipher wants a key");
    std::array<uint8_t, 256> state;
    std::iota(state.begin(), state.end(), uint8_t(0));
    uint8_t j = 0;
    for (size_t i = 0; i < 256; ++i) {
        j = uint8_t(j + state[i] + key[i % key.size()]);
        std::swap(state[i], state[j]);
    }
    uint8_t i = 0;
    j = 0;
    for (uint8_t& byte : bytes) {
        j = uint8_t(j + state[++i]);
        std::swap(state[i], state[j]);
        byte ^= state[uint8_t(state[i] + state[j])];
    }
}

std::string base64(ByteView bytes) {
    static constexpr char letters[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    std::string text;
    text.reserve((bytes.size() + 2) / 3 * 4);
    for (size_t i = 0; i < bytes.size(); i += 3) {
        size_t count = std::min<size_t>(3, bytes.size() - i);
        uint32_t three = uint32_t(bytes[i]) << 16;
        if (count > 1) three |= uint32_t(bytes[i + 1]) << 8;
        if (count > 2) three |= bytes[i + 2];
        for (size_t k = 0; k < 4; ++k) text += k <= count ? letters[three >> (18 - 6 * k) & 63] : '=';
    }
    return text;
}

static int sixBits(char c) {
    static constexpr auto values = [] {
        std::array<int8_t, 256> list{};
        for (int i = 0; i < 256; ++i)
            list[size_t(i)] = int8_t(i >= 'A' && i <= 'Z'   ? i - 'A'
                                     : i >= 'a' && i <= 'z' ? i - 'a' + 26
                                     : i >= '0' && i <= '9' ? i - '0' + 52
                                     : i == '+'             ? 62
                                     : i == '/'             ? 63
                                                            : -1);
        return list;
    }();
    return values[uint8_t(c)];
}

Bytes fromBase64(std::string_view text) {
    if (text.size() % 4) throw Error("this is no Base64 text: its length is {0}", text.size());
    size_t padding = text.ends_with("==") ? 2 : text.ends_with('=') ? 1 : 0;
    Bytes bytes(text.size() / 4 * 3);
    auto* to = bytes.data();
    uint32_t gathered = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        int bits = i >= text.size() - padding ? 0 : sixBits(text[i]);
        if (bits < 0) throw Error("this is no Base64 text: character {0} is invalid", i + 1);
        gathered = gathered << 6 | uint32_t(bits);
        if (i % 4 != 3) continue;
        for (int shift : {16, 8, 0}) *to++ = uint8_t(gathered >> shift);
        gathered = 0;
    }
    bytes.resize(bytes.size() - padding);
    return bytes;
}

static Bytes digest(const EVP_MD* kind, ByteView bytes) {
    Bytes result(size_t(EVP_MD_size(kind)));
    if (EVP_Digest(bytes.data(), bytes.size(), result.data(), nullptr, kind, nullptr) != 1)
        throw Error("the digest failed");
    return result;
}
Bytes md5(ByteView bytes) { return digest(EVP_md5(), bytes); }
Bytes sha256(ByteView bytes) { return digest(EVP_sha256(), bytes); }

std::string hexText(ByteView bytes) {
    std::string text;
    for (uint8_t byte : bytes) text += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
    return text;
}

uint32_t crc32(ByteView bytes) { return uint32_t(::crc32_z(0, bytes.data(), bytes.size())); }

const uint16_t (&crc16Table())[256] {
    struct Table {
        uint16_t entries[256];
        Table() {
            for (unsigned i = 0; i < 256; ++i) {
                uint16_t crc = uint16_t(i << 8);
                for (int bit = 0; bit < 8; ++bit) crc = uint16_t(crc & 0x8000 ? crc << 1 ^ 0x1021 : crc << 1);
                entries[i] = crc;
            }
        }
    };
    static const Table table;
    return table.entries;
}

uint16_t crc16(ByteView bytes) {
    uint16_t crc = 0;
    for (uint8_t byte : bytes) crc = uint16_t(crc16Table()[crc >> 8 ^ byte] ^ crc << 8);
    return crc;
}

Bytes randomBytes(size_t count) {
    Bytes bytes(count);
    if (RAND_bytes(bytes.data(), int(count)) != 1) throw Error("cannot generate random bytes");
    return bytes;
}

}
