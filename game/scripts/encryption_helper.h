#pragma once

#include "engine/core/files.h"

// The codec of the script texts: Base64 around AES-256 in ECB mode with PKCS#7 padding, under the build's key.
struct EncryptionHelper {
    static std::string Encrypt(const std::string& text);   // empty stays empty
    static engine::Bytes Decrypt(const std::string& text); // throws for what is no such text
    static std::string DecryptToString(const std::string& text);
};
