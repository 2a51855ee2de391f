#pragma once

#include "game/net/trusk_client.h"

namespace Varnholt::Framework {

// Datagrams to the game server: each message leaves as one, and what arrives is read like a stream.
class TruskUdpNetwork : public TruskClient<TruskUdpNetwork> {
public:
    using TruskClient::TruskClient;
    ~TruskUdpNetwork() override { end(); }

    void Connect();
    void DoConnect() override;
    void DoReceive(CustomDataStruct::StreamBuffer& stream, int& length) override;
    void ReceiveThread() override;

protected:
    void sendOne(const ByteArray& message) override { sendDatagram(message); }
};

}
