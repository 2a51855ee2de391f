#pragma once

#include "engine/net/kcp.h"
#include "game/net/trusk_client.h"

namespace Varnholt::Framework {

// A UDP connection to the game server, either plain or with KCP, which delivers each message exactly once and in order.
class TruskKcpNetwork : public TruskClient<TruskKcpNetwork> {
public:
    TruskKcpNetwork(int maxBytesOnceSent, int maxReceiveBuffer, bool writeDelay, bool ackNoDelay);
    ~TruskKcpNetwork() override { end(); }

    bool bUDP = true;                                 // true: without KCP; applies from the next connection on
    bool dropPackage() const { return mDropPackage; } // true: the oldest message is dropped when the window is full
    void setDropPackage(bool drop) { mDropPackage = drop; }
    const bool WriteDelay; // true: messages are sent with KCP's next update unless the window is full
    const bool AckNoDelay; // true: received data is acknowledged at once

    void Connect();
    void DoConnect() override;
    void AdjustWindowSize(int sndWnd, int rcvWnd); // in segments of 1376 bytes; receives at least 128
    void DoReceive(CustomDataStruct::StreamBuffer&, int&) override {}
    void ReceiveThread() override;

protected:
    void sendOne(const ByteArray& message) override { Send(message, 0, int(message.size())); }

private:
    using ByteView = engine::ByteView;
    int Send(const ByteArray& data, int index, int length); // returns the number of bytes sent
    bool waitForWindow();
    void RawSend(ByteView output);
    void KCPDoReceive(std::span<uint8_t> datagram);
    void queueMessages();

    std::atomic<bool> mDropPackage{true};
    std::unique_ptr<engine::Kcp> mKCP; // null if `bUDP` was true at the last connect
    engine::Bytes key;
    engine::Bytes mKcpReceiveBuffer; // used by the receiving thread
    engine::Bytes encrypted;         // the datagram that is being sent
};

}
