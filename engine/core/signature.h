#pragma once

#include "engine/core/cipher.h"

namespace engine {

// Ed25519 signatures, with keys in the formats of OpenSSL's commands.
Bytes sign(ByteView text, const std::filesystem::path& privateKey); // `privateKey` is a PEM file
// `publicKey` is Base64. Throws if it isn't a key.
bool isSigned(ByteView text, ByteView signature, std::string_view publicKey);

}
