#pragma once

#include "game/net/trusk_client.h"

namespace Varnholt::Framework {

// A TCP connection to the game server.
class TruskTcpNetwork : public TruskClient<TruskTcpNetwork> {
public:
    TruskTcpNetwork(int maxBytesOnceSent, int maxReceiveBuffer);
    ~TruskTcpNetwork() override { end(); }

    void Connect();
    void DoConnect() override;
    void DoReceive(CustomDataStruct::StreamBuffer& stream, int& length) override;

protected:
    void sendOne(const ByteArray& message) override;
};

}
