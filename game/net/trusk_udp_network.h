#pragma once

#include "game/net/trusk_client.h"

namespace Varnholt::Framework {

// A UDP connection to the game server. Each message is sent as a datagram; received datagrams are read as a stream.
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
