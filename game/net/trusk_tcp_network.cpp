#include "game/net/trusk_tcp_network.h"

#include "game/net/frames.h"

using namespace engine;

namespace Varnholt::Framework {

TruskTcpNetwork::TruskTcpNetwork(int maxBytesOnceSent, int maxReceiveBuffer)
    : TruskClient(maxBytesOnceSent, maxReceiveBuffer) {
    sendCodes.socketError = -7;
}

void TruskTcpNetwork::Connect() {
    HOTFIX(void, Connect);
    connect("TruskTcpNetwork connect to server.");
}

void TruskTcpNetwork::DoConnect() {
    HOTFIX(void, DoConnect);
    resolveServer();
    mStatus = SOCKSTAT::CONNECTING;
    constexpr float timeout = 3600; // seconds; the system gives up earlier
    connectInBackground(
        [host = mIp, port = mPort](std::stop_token stop) {
            return std::make_shared<TcpSocket>(TcpSocket::connect(host, port, timeout, stop));
        },
        "TruskTcpNetwork connect to server success.");
}

void TruskTcpNetwork::sendOne(const ByteArray& message) {
    auto& socket = static_cast<TcpSocket&>(*mClientSocket);
    for (ByteView rest = message; !rest.empty() && mSendWork;) {
        rest = rest.subspan(socket.sendSome(rest));
        if (!rest.empty()) socket.waitToSend(mStopping);
    }
}

void TruskTcpNetwork::DoReceive(CustomDataStruct::StreamBuffer& stream, int& length) {
    HOTFIX(void, DoReceive, stream, length);
    try {
        splitFrames(stream, length, mReceiveMsgQueue);
    } catch (const std::exception& failure) {
        logError("Tcp receive package err : {0}\n {1}", failure.what(), thrownFrom());
    }
}

}

using namespace Varnholt::Framework;
DESCRIBE(Varnholt::Framework::TruskTcpNetwork, TruskSender) {
    constructor<int, int>();
    METHODS(Connect);
}
