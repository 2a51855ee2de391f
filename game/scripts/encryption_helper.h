#pragma once

#include "engine/core/files.h"

// Enciphers and deciphers script texts: AES-256 in ECB mode with PKCS#7 padding and the deployment's key, as Base64.
struct EncryptionHelper {
    static std::string Encrypt(const std::string& text);   // an empty text stays empty
    static engine::Bytes Decrypt(const std::string& text); // throws if the text wasn't enciphered
    static std::string DecryptToString(const std::string& text);
};
