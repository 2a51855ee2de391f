#pragma once

#include "game/net/byte_array.h"

// Makes and reads the messages of the game's servers. Both ends share two settings, the packet key and the packet
// start.
class PelmAES {
public:
    static engine::Bytes savedKey(); // 16 bytes, for both ciphers
    static engine::Bytes ivdKey();   // 16 bytes; the last 12 end every start vector

    static int crc16(const ByteArray& data, int i, int j); // of the bytes i to before j
    static ByteArray recEncypt(ByteArray data, int start, int end);

    // A whole message for a client's `SendMessage`.
    static ByteArray AESCFBEncrypt(int protoId, const ByteArray& plainText, bool bEncrypt);
    // The body of a message as it comes from a client; none when it was damaged on its way.
    static std::optional<ByteArray> AESCFBDecrypt(ByteArray cipherText);
    static std::optional<ByteArray> AESCFBDecryptBk(const ByteArray& cipherText);

    static ByteArray AESencode(const ByteArray& src); // 4 empty bytes, 4 of the start vector, the secret
    static ByteArray decode(const ByteArray& src,
                            int srcOffset); // the 4 of the start vector stand there, the secret behind them

    static double forluatime(); // s since the start
};
