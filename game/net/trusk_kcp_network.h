#pragma once

#include "engine/net/kcp.h"
#include "game/net/trusk_client.h"

namespace Varnholt::Framework {

// Datagrams to the game server, either as they are or with KCP, which sees to it that each message arrives once and in
// order.
class TruskKcpNetwork : public TruskClient<TruskKcpNetwork> {
public:
    TruskKcpNetwork(int maxBytesOnceSent, int maxReceiveBuffer, bool writeDelay, bool ackNoDelay);
    ~TruskKcpNetwork() override { end(); }

    bool bUDP = true;                                 // without KCP; counts for the next connection
    bool dropPackage() const { return mDropPackage; } // the oldest message gives way when the window is full
    void setDropPackage(bool drop) { mDropPackage = drop; }
    const bool WriteDelay; // a message waits for the next round of sending while there is room
    const bool AckNoDelay; // what arrives is confirmed at once

    void Connect();
    void DoConnect() override;
    void AdjustWindowSize(int sndWnd, int rcvWnd); // segments of 1376 bytes
    void DoReceive(CustomDataStruct::StreamBuffer&, int&) override {}
    void ReceiveThread() override;

protected:
    void sendOne(const ByteArray& message) override { Send(message, 0, int(message.size())); }

private:
    using ByteView = engine::ByteView;
    int Send(const ByteArray& data, int index, int length); // how much went on its way
    void RawSend(ByteView output);
    void KCPDoReceive(std::span<uint8_t> datagram);
    void queueMessages();

    std::atomic<bool> mDropPackage{true};
    std::unique_ptr<engine::Kcp> mKCP; // none while `bUDP` held at the last connect
    engine::Bytes key;
    engine::Bytes mKcpReceiveBuffer; // the receiving thread's
    engine::Bytes enciphered;        // under way; KCP puts out one datagram at a time
};

}
