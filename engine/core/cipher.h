#pragma once

#include "engine/core/byte_view.h"

// Ciphers, digests and checksums. Keys come from `deployment()` and are never logged.
namespace engine {

enum class Cipher {
    Aes256Ecb, // 32-byte key
    Aes128Cbc, // 16-byte key and initialization vector
    Aes128Cfb, // the same, with a feedback of 128 bits
};
// All ciphers use PKCS#7 padding, so the encrypted text is 1 to 16 bytes longer. `start` is the initialization vector.
Bytes encrypt(Cipher cipher, ByteView plain, ByteView key, ByteView start = {});
// Throws if the padding is invalid, because the key is wrong or the text is damaged.
Bytes decrypt(Cipher cipher, ByteView secret, ByteView key, ByteView start = {});

void rc4(std::span<uint8_t> bytes, ByteView key); // encrypts or decrypts in place; each call restarts the key stream

std::string base64(ByteView bytes);
Bytes fromBase64(std::string_view text); // throws unless it has the standard alphabet and padding

Bytes md5(ByteView bytes);
Bytes sha256(ByteView bytes);
std::string hexText(ByteView bytes); // lower case
uint32_t crc32(ByteView bytes);
uint16_t crc16(ByteView bytes); // XMODEM
const uint16_t (&crc16Table())[256];
Bytes randomBytes(size_t count); // secure enough for keys and tokens

}
