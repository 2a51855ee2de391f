#include "game/scripts/encryption_helper.h"

#include "engine/content/bundle.h"
#include "engine/reflect/describe.h"

using namespace engine;

std::string EncryptionHelper::Encrypt(const std::string& text) { return encryptScript(text); }
Bytes EncryptionHelper::Decrypt(const std::string& text) { return decryptScript(text); }
std::string EncryptionHelper::DecryptToString(const std::string& text) { return std::string(textOf(Decrypt(text))); }

DESCRIBE(EncryptionHelper, Record) {
    METHODS(Encrypt);
    method<&Self::DecryptToString>("Decrypt"); // scripts get bytes as a string
    METHODS(DecryptToString);
}
