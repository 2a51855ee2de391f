#pragma once

#include "game/net/byte_array.h"

// Encodes and decodes the messages of the game's servers. Game and servers share the settings "packetKey" and
// "packetStart".
class PelmAES {
public:
    static engine::Bytes savedKey(); // 16 bytes; the key of both ciphers
    static engine::Bytes ivdKey();   // 16 bytes; the last 12 are the end of every initialisation vector

    // Checksum of the bytes from `i` up to, but not including, `j`.
    static int crc16(const ByteArray& data, int i, int j);
    // Applies RC4 to the bytes from `start` up to, but not including, `end`. A second call decrypts them.
    static ByteArray recEncypt(ByteArray data, int start, int end);

    // Creates a complete message for a client's `SendMessage`.
    static ByteArray AESCFBEncrypt(int protoId, const ByteArray& plainText, bool bEncrypt);
    // Decodes a received message that is either plain or, despite the name, encrypted with RC4. Returns its body; null
    // if the checksum is wrong.
    static std::optional<ByteArray> AESCFBDecrypt(ByteArray cipherText);
    // The same for a message that is either plain or encrypted with AES.
    static std::optional<ByteArray> AESCFBDecryptBk(const ByteArray& cipherText);

    // Returns 4 zero bytes for length and checksum, 4 bytes of the initialisation vector, and the ciphertext.
    static ByteArray AESencode(const ByteArray& src);
    // Decrypts the result of `AESencode`. `srcOffset` is the position of the initialisation vector's 4 bytes.
    static ByteArray decode(const ByteArray& src, int srcOffset);

    static double forluatime(); // real seconds since the game's start
};
