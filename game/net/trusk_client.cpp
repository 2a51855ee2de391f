/*
 * Runs the sending side of a connection: `SendMessage` queues messages, and a separate thread
 * takes them in batches and sends them. The semaphore wakes that thread both for new messages and
 * for stopping.
 */
#include "game/net/trusk_client.h"

#include "game/base/logger.h"
#include "game/net/address_family_helper.h"

using namespace engine;

namespace Varnholt::Framework {

void TruskSender::connect(const char* announcement) {
    Close();
    Logger::Log(std::string(announcement));
    try {
        DoConnect();
    } catch (...) {
        reportNoConnection();
    }
}

void TruskSender::resolveServer() {
    if (mClientSocket || mStatus == SOCKSTAT::CONNECTING) DoClose(); // a script may connect again without closing
    std::string address = AddressFamilyHelper::getIPType(mIp, std::to_string(mPort)).text;
    if (!address.empty()) mIp = address;
}

void TruskSender::SendMessage(ByteArray msgObj) {
    // While connected, nothing is dropped here, however long the queue is.
    if (mStatus != SOCKSTAT::CONNECTED && mSendMsgQueue.isFlooded())
        return logWarning("a message is dropped, because too many wait for a connection to the server");
    mSendMsgQueue.Add(std::move(msgObj));
    // Comes after `Add`, so that the woken thread finds the message.
    mSendSemaphore.ProduceResource();
}

void TruskSender::Dispose() {
    mSendMsgQueue.Dispose();
    Close();
}

void TruskSender::StartAllThread() {
    if (!mClientSocket) return;
    TruskNetworkBase::StartAllThread();
    if (mSendThread.joinable()) return;
    // Set before the thread starts, or its loop could end at once.
    mSendWork = true;
    mSendThread = std::thread([this] {
        nameThisThread("send");
        SendThread();
    });
}

void TruskSender::StopAllThread() {
    mSendWork = false;
    TruskNetworkBase::StopAllThread();
    if (mSendThread.joinable()) {
        // Wakes the thread if it sleeps in `WaitResource`; otherwise `join` could wait forever.
        // `mSendWork` must already be false.
        mSendSemaphore.ProduceResource();
        mSendThread.join();
    }
    mSendMsgQueue.Dispose();
}

void TruskSender::SendThread() {
    std::vector<ByteArray> messages;
    messages.reserve(MessageQueue::defaultCapacity);
    try {
        while (mSendWork) {
            mSendSemaphore.WaitResource();
            // Takes all waiting messages, so three may go out in one pass, followed by two passes
            // that find none.
            mSendMsgQueue.MoveTo(messages);
            for (const ByteArray& message : messages)
                if (mSendWork) sendOne(message);
            recycle(messages);
        }
    } catch (...) {
        reportLost(sendCodes);
    }
    // Recycles a batch that an exception cut short.
    recycle(messages);
    endThread();
}

void TruskSender::sendDatagram(ByteView datagram) {
    // Valid only if the client's socket is a `UdpSocket`.
    auto& socket = static_cast<UdpSocket&>(*mClientSocket);
    while (mSendWork && !socket.send(datagram)) socket.waitToSend(mStopping);
}

}

using namespace Varnholt::Framework;
DESCRIBE(Varnholt::Framework::TruskSender, TruskNetworkBase) {
    METHODS(DoConnect, Dispose, SendMessage, StartAllThread, StopAllThread);
}
