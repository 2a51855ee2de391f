#include "game/net/trusk_kcp_network.h"

#include "game/net/frames.h"
#include "game/net/pelm_aes.h"

using namespace engine;
using namespace CustomDataStruct;

namespace Varnholt::Framework {

// The format of a datagram with KCP: this mark, the checksum of the rest, the encrypted rest.
constexpr uint8_t mark = 0x55;
constexpr size_t markSize = 1, headSize = markSize + checkSize;
constexpr float updateInterval = 0.01f; // seconds
// In segments. The longest message has to fit, also from a server with short segments; otherwise the server would
// repeat it indefinitely, and no later message would arrive.
constexpr int minReceiveWindow = 128;

TruskKcpNetwork::TruskKcpNetwork(int maxBytesOnceSent, int maxReceiveBuffer, bool writeDelay, bool ackNoDelay)
    : TruskClient(maxBytesOnceSent, maxReceiveBuffer), WriteDelay(writeDelay), AckNoDelay(ackNoDelay) {
    mKcpReceiveBuffer.reserve(2048);
    encrypted.reserve(headSize + Kcp::datagramSize);
}

void TruskKcpNetwork::Connect() {
    HOTFIX(void, Connect);
    connect("TruskKcpNetwork connect to server.");
}

void TruskKcpNetwork::DoConnect() {
    HOTFIX(void, DoConnect);
    resolveServer();
    mStatus = SOCKSTAT::CONNECTING;
    mKCP = nullptr;
    if (!bUDP) {
        key = PelmAES::savedKey();
        mKCP =
            std::make_unique<Kcp>(uint32_t(chance().range(1, INT32_MAX)), [this](ByteView output) { RawSend(output); });
        mKCP->setNoDelay(true, 20, 2, true);
        mKCP->setWindows(0, minReceiveWindow);
    }
    auto connect = [host = mIp, port = mPort](std::stop_token) {
        return std::make_shared<UdpSocket>(UdpSocket::connect(host, port));
    };
    const char* success = "TruskKcpNetwork connect to server success.";
    if (isAddress(mIp)) completeConnection(connect({}), success);
    else connectInBackground(connect, success);
}

void TruskKcpNetwork::AdjustWindowSize(int sndWnd, int rcvWnd) {
    HOTFIX(void, AdjustWindowSize, sndWnd, rcvWnd);
    if (mKCP) mKCP->setWindows(sndWnd, rcvWnd > 0 ? std::max(rcvWnd, minReceiveWindow) : 0);
}

// --- sending

int TruskKcpNetwork::Send(const ByteArray& data, int index, int length) {
    ByteView message = data.part(index, int64_t(index) + length);
    if (!mKCP) {
        sendDatagram(message);
        return length;
    }
    if (mKCP->load().isFull()) return 0; // the server hasn't acknowledged anything for a while; the message is lost
    if (!mKCP->send(message) && !(waitForWindow() && mKCP->send(message))) {
        logWarning("a message of {0} bytes is too long for the server", length);
        return 0;
    }
    bool isFull = mKCP->load().isFull();
    if (isFull && mDropPackage) mKCP->dropOldest();
    if (isFull || !WriteDelay) mKCP->flush();
    return length;
}

// Waits until the server has told how long its messages may be. Returns false if it doesn't answer.
bool TruskKcpNetwork::waitForWindow() {
    constexpr int attempts = 30; // one every 100 ms
    for (int i = 0; i < attempts && mSendWork; ++i) {
        if (mKCP->learnWindow()) return true;
        for (int ms = 0; ms < 100 && mSendWork; ++ms) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return false;
}

void TruskKcpNetwork::RawSend(ByteView output) {
    encrypted.assign(headSize, mark);
    encrypted.insert(encrypted.end(), output.begin(), output.end());
    auto rest = std::span(encrypted).subspan(headSize);
    rc4(rest, key);
    write16(std::span(encrypted).subspan(markSize), crc16(rest));
    static_cast<UdpSocket&>(*mClientSocket).send(encrypted); // if the socket is full, KCP sends it again later
}

// --- receiving

void TruskKcpNetwork::ReceiveThread() {
    try {
        Bytes datagram(longestDatagram);
        while (mReceiveWork) {
            size_t got = read(datagram, mKCP ? updateInterval : Socket::forever);
            if (got) KCPDoReceive(std::span(datagram).first(got));
            if (mKCP) mKCP->update();
        }
    } catch (...) {
        reportLost({-4, -3, -4});
    }
    endThread();
}

void TruskKcpNetwork::KCPDoReceive(std::span<uint8_t> datagram) {
    if (!mKCP) return mReceiveMsgQueue.Add(StreamBufferPool::copyOf(datagram));
    if (datagram.size() <= headSize) return;
    auto rest = datagram.subspan(headSize);
    if (crc16(rest) != read16(datagram.subspan(markSize))) return;
    rc4(rest, key);
    if (mKCP->input(rest, AckNoDelay)) queueMessages();
}

void TruskKcpNetwork::queueMessages() {
    while (mKCP->receive(mKcpReceiveBuffer)) {
        if (mKcpReceiveBuffer.size() < lengthSize) continue; // invalid message
        mReceiveMsgQueue.Add(StreamBufferPool::copyOf(ByteView(mKcpReceiveBuffer).subspan(lengthSize)));
    }
}

}

using namespace Varnholt::Framework;
DESCRIBE(Varnholt::Framework::TruskKcpNetwork, TruskSender) {
    constructor<int, int, bool, bool>();
    FIELDS(bUDP);
    property<&Self::dropPackage, &Self::setDropPackage>("dropPackage");
    METHODS(Connect, AdjustWindowSize);
}
