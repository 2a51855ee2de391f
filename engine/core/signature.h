#pragma once

#include "engine/core/cipher.h"

namespace engine {

// Ed25519, with the keys that OpenSSL's own commands make.
Bytes sign(ByteView text, const std::filesystem::path& privateKey);           // a PEM file
bool isSigned(ByteView text, ByteView signature, std::string_view publicKey); // in base64; throws for what is no key

}
