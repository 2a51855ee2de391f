#pragma once

#include "engine/core/files.h"

// Encrypts and decrypts script texts: AES-256 in ECB mode with PKCS#7 padding and the deployment's key, as Base64.
struct EncryptionHelper {
    static std::string Encrypt(const std::string& text);   // an empty text stays empty
    static engine::Bytes Decrypt(const std::string& text); // throws if the text wasn't encrypted
    static std::string DecryptToString(const std::string& text);
};
