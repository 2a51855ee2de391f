#pragma once

#include "engine/core/byte_view.h"

// Ciphers, digests and checksums. Keys come from `deployment()` and are never logged.
namespace engine {

enum class Cipher {
    Aes256Ecb, // 32 bytes of key
    Aes128Cbc, // 16 bytes of key and of start vector
    Aes128Cfb, // the same, with whole blocks as feedback
};
// All with PKCS#7 padding: the result is 1 to 16 bytes longer.
Bytes encipher(Cipher cipher, ByteView plain, ByteView key, ByteView start = {});
Bytes decipher(Cipher cipher, ByteView secret, ByteView key,
               ByteView start = {}); // throws for what the key did not make

void rc4(std::span<uint8_t> bytes, ByteView key); // in place, both ways, always from the stream's first byte

std::string base64(ByteView bytes);
Bytes fromBase64(std::string_view text); // throws unless it is the standard alphabet with its padding

Bytes md5(ByteView bytes);
Bytes sha256(ByteView bytes);
std::string hexText(ByteView bytes); // lower case
uint32_t crc32(ByteView bytes);
uint16_t crc16(ByteView bytes); // XMODEM
const uint16_t (&crc16Table())[256];
Bytes randomBytes(size_t count); // for keys and tokens

}
