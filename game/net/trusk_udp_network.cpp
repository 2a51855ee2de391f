#include "game/net/trusk_udp_network.h"

#include "game/net/frames.h"

using namespace engine;
using namespace CustomDataStruct;

namespace Varnholt::Framework {

void TruskUdpNetwork::Connect() {
    HOTFIX(void, Connect);
    connect("TruskUdpNetwork connect to server.");
}

void TruskUdpNetwork::DoConnect() {
    HOTFIX(void, DoConnect);
    resolveServer();
    if (!isAddress(mIp)) throw Error("{0} is not a numeric address", mIp); // a name lookup would block the frame
    completeConnection(std::make_shared<UdpSocket>(UdpSocket::connect(mIp, mPort)), "");
}

void TruskUdpNetwork::DoReceive(StreamBuffer& stream, int& length) {
    HOTFIX(void, DoReceive, stream, length);
    try {
        splitFrames(stream, length, mReceiveMsgQueue);
    } catch (const std::exception& failure) {
        logError("Udp receive package err : {0}\n {1}", failure.what(), thrownFrom());
    }
}

void TruskUdpNetwork::ReceiveThread() {
    Keep<StreamBuffer> stream;
    try {
        stream = StreamBufferPool::GetStream(mMaxReceiveBuffer, true, true);
        ByteArray datagram(longestDatagram);
        for (int length = 0; mReceiveWork;) {
            size_t got = read(datagram);
            if (!got) continue; // timeout, or an empty datagram
            // Whole messages don't continue an incomplete one: its rest was lost. Drop it, so that these are read.
            if (length && areWholeFrames(ByteView(datagram).first(got))) length = 0;
            // After a wrong length, the buffer would fill up with a message that never ends.
            if (got > size_t(stream->size() - length))
                throw Error("Receive from sever no enough buff size:{0}", size_t(length) + got);
            std::copy_n(datagram.begin(), got, stream->bytes().begin() + length);
            length += int(got);
            DoReceive(*stream, length);
        }
    } catch (...) {
        reportLost({-2, -1, -2});
    }
    StreamBufferPool::RecycleStream(stream);
    endThread();
}

}

using namespace Varnholt::Framework;
DESCRIBE(Varnholt::Framework::TruskUdpNetwork, TruskSender) {
    constructor<int, int>();
    METHODS(Connect);
}
