/*
 * Creates and verifies Ed25519 signatures with OpenSSL: each function loads a key from its own
 * format, passes it through the same type check, and handles the whole message in one call.
 */
#include "engine/core/signature.h"

#include "engine/core/error.h"

#include <memory>

#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/x509.h>

namespace engine {

using Key = std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)>;
using Digest = std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)>;

static void check(const Key& key, std::string_view what) {
    // A key that failed to parse is null and must be caught before its type is read.
    if (!key || EVP_PKEY_id(key.get()) != EVP_PKEY_ED25519) throw Error("{0} is no Ed25519 key", what);
}

Bytes sign(ByteView text, const std::filesystem::path& privateKey) {
    std::string file = files::readText(privateKey);
    std::unique_ptr<BIO, decltype(&BIO_free)> reader(BIO_new_mem_buf(file.data(), int(file.size())), BIO_free);
    Key key(PEM_read_bio_PrivateKey(reader.get(), nullptr, nullptr, nullptr), EVP_PKEY_free);
    check(key, privateKey.string());
    Digest digest(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    // Ed25519 signatures have a fixed length of 64 bytes.
    Bytes signature(64);
    size_t size = signature.size();
    // No digest is named, because Ed25519 hashes the message itself and OpenSSL refuses another
    // one.
    if (EVP_DigestSignInit(digest.get(), nullptr, nullptr, nullptr, key.get()) != 1 ||
        EVP_DigestSign(digest.get(), signature.data(), &size, text.data(), text.size()) != 1)
        throw Error("{0} cannot sign", privateKey.string());
    return signature;
}

bool isSigned(ByteView text, ByteView signature, std::string_view publicKey) {
    Bytes form = fromBase64(publicKey);
    const uint8_t* at = form.data();
    Key key(d2i_PUBKEY(nullptr, &at, long(form.size())), EVP_PKEY_free);
    check(key, "the public key");
    Digest digest(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    // A signature that doesn't match gives false, unlike an unusable key, which throws above.
    return EVP_DigestVerifyInit(digest.get(), nullptr, nullptr, nullptr, key.get()) == 1 &&
           EVP_DigestVerify(digest.get(), signature.data(), signature.size(), text.data(), text.size()) == 1;
}

}
