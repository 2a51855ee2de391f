/*
 * Builds outgoing messages and opens received ones, using one key and a checksum field that
 * doubles as the mark of a plain message. Outgoing bodies start with a two-byte number and are
 * either copied or encrypted with AES; the length is written last, once the final size is known.
 * Received messages are expected without their length, as `splitFrames` delivers them. Their
 * checksum is tested first, and then the body is copied or decrypted with RC4 or AES, depending on
 * the method called.
 */
#include "game/net/pelm_aes.h"

#include "engine/core/log.h"
#include "engine/core/settings.h"
#include "engine/reflect/describe.h"
#include "engine/scene/world.h"
#include "game/net/frames.h"

using namespace engine;
using namespace Varnholt::Framework;

#define HOTFIX_HERE(Result, operation, ...) HOTFIX_STATIC(PelmAES, Result, operation, __VA_ARGS__)

constexpr size_t protoIdSize = 2, nonceSize = 4, headSize = lengthSize + checkSize;

static Bytes setting(const char* name) {
    constexpr size_t size = 16;
    std::string text = deployment().text(name);
    // AES-128 needs a key and an initialisation vector of exactly 16 bytes.
    if (text.size() != size) throw Error("the setting {0} needs {1} characters", name, size);
    return {text.begin(), text.end()};
}

Bytes PelmAES::savedKey() { return setting("packetKey"); }
Bytes PelmAES::ivdKey() { return setting("packetStart"); }

int PelmAES::crc16(const ByteArray& data, int i, int j) {
    HOTFIX_HERE(int, crc16, data, i, j);
    return engine::crc16(data.part(i, j));
}

ByteArray PelmAES::recEncypt(ByteArray data, int start, int end) {
    HOTFIX_HERE(ByteArray, recEncypt, data, start, end);
    // Changes the bytes in place, but in this method's own copy, so the caller gets them only as
    // the return value.
    rc4(data.part(start, end), savedKey());
    return data;
}

// --- encoding

static Bytes initialisationVector(ByteView nonce) {
    Bytes start = PelmAES::ivdKey();
    std::copy(nonce.begin(), nonce.end(), start.begin());
    return start;
}

ByteArray PelmAES::AESencode(const ByteArray& src) {
    HOTFIX_HERE(ByteArray, AESencode, src);
    uint8_t nonce[nonceSize];
    // New random bytes for each message let equal texts give different ciphertexts, and let
    // `makeEncrypted` reach another checksum when it tries again.
    for (uint8_t& byte : nonce) byte = uint8_t(chance().range(0, 255));
    ByteArray message(headSize);
    message.insert(message.end(), nonce, nonce + nonceSize);
    Bytes ciphertext = encrypt(Cipher::Aes128Cfb, src, savedKey(), initialisationVector(nonce));
    message.insert(message.end(), ciphertext.begin(), ciphertext.end());
    return message;
}

// Repeats the encryption while the checksum is 0, because a checksum of 0 marks a plain message.
static ByteArray makeEncrypted(const ByteArray& body) {
    for (;;) {
        ByteArray message = PelmAES::AESencode(body);
        // Covers the nonce and the ciphertext, the same bytes that `isIntact` checks on arrival.
        uint16_t check = engine::crc16(ByteView(message).subspan(headSize));
        write16(std::span(message).subspan(lengthSize), check);
        if (check) return message;
    }
}

ByteArray PelmAES::AESCFBEncrypt(int protoId, const ByteArray& plainText, bool bEncrypt) {
    HOTFIX_HERE(ByteArray, AESCFBEncrypt, protoId, plainText, bEncrypt);
    ByteArray body(protoIdSize);
    // Keeps the low 16 bits: 65537 is written as 1.
    write16(body, size_t(protoId) & 0xffff);
    body.insert(body.end(), plainText.begin(), plainText.end());
    ByteArray message;
    if (bEncrypt) {
        message = makeEncrypted(body);
    } else {
        message.assign(headSize, 0);
        message.insert(message.end(), body.begin(), body.end());
    }
    // Counts everything after the 4 leading bytes, so the nonce too. A plain message with 3 bytes
    // of text has the length 5 and takes 9 bytes in all.
    size_t length = message.size() - headSize;
    if (length > longestBody) throw Error("a message has at most {0} bytes, not {1}", longestBody, length);
    write16(message, length);
    return message;
}

// --- decoding

// Returns whether the message's checksum is right. Sets `isPlain` if the message isn't encrypted.
static bool isIntact(const ByteArray& message, bool& isPlain) {
    if (message.size() < checkSize) return false;
    uint16_t expected = read16(message);
    isPlain = !expected;
    if (isPlain) return true;
    uint16_t check = engine::crc16(ByteView(message).subspan(checkSize));
    if (check == expected) return true;
    logInfo("{0}", check);
    logInfo("{0}", expected);
    return false;
}

static ByteArray bodyOf(const ByteArray& message) { return ByteArray(ByteView(message).subspan(checkSize)); }

std::optional<ByteArray> PelmAES::AESCFBDecrypt(ByteArray cipherText) {
    HOTFIX_HERE(std::optional<ByteArray>, AESCFBDecrypt, cipherText);
    bool isPlain = false;
    if (!isIntact(cipherText, isPlain)) return std::nullopt;
    ByteArray body = bodyOf(cipherText);
    // RC4 is its own inverse and keeps the length, so the body can be decrypted in place.
    if (!isPlain) rc4(body, savedKey());
    return body;
}

std::optional<ByteArray> PelmAES::AESCFBDecryptBk(const ByteArray& cipherText) {
    HOTFIX_HERE(std::optional<ByteArray>, AESCFBDecryptBk, cipherText);
    bool isPlain = false;
    if (!isIntact(cipherText, isPlain)) return std::nullopt;
    // The length is already gone here, so the nonce starts at position 2 and the ciphertext at 6.
    return isPlain ? bodyOf(cipherText) : decode(cipherText, checkSize);
}

ByteArray PelmAES::decode(const ByteArray& src, int srcOffset) {
    HOTFIX_HERE(ByteArray, decode, src, srcOffset);
    // Adding in 64 bits keeps a large offset from overflowing; `part` then throws if the nonce
    // isn't complete.
    ByteView nonce = src.part(srcOffset, int64_t(srcOffset) + int64_t(nonceSize));
    ByteView ciphertext = src.part(int64_t(srcOffset) + int64_t(nonceSize), int64_t(src.size()));
    return decrypt(Cipher::Aes128Cfb, ciphertext, savedKey(), initialisationVector(nonce));
}

double PelmAES::forluatime() {
    HOTFIX_HERE(double, forluatime);
    return World::current().realTime();
}

DESCRIBE(PelmAES, Record) {
    METHODS(crc16, recEncypt, AESCFBEncrypt, AESencode, AESCFBDecrypt, AESCFBDecryptBk, decode, forluatime);
}
