#include "game/net/trusk_network_base.h"

#include "engine/reflect/describe.h"
#include "game/base/logger.h"

using namespace engine;
using namespace CustomDataStruct;

namespace Varnholt::Framework {

TruskNetworkBase::TruskNetworkBase(int maxBytesOnceSent, int maxReceiveBuffer)
    : mMaxBytesOnceSent(maxBytesOnceSent), mMaxReceiveBuffer(maxReceiveBuffer) {
    mTempMsgList.reserve(MessageQueue::defaultCapacity);
}

// The destructors of derived classes have already stopped the threads.
TruskNetworkBase::~TruskNetworkBase() { mGivenUp.request_stop(); }

NetworkHandler TruskNetworkBase::read(const Handler& handler) const {
    std::lock_guard lock(mNetworkEvtLock);
    return handler ? *handler : NetworkHandler();
}

void TruskNetworkBase::write(Handler& handler, NetworkHandler to) {
    Handler replaced = to ? std::make_shared<const NetworkHandler>(std::move(to)) : nullptr;
    std::lock_guard lock(mNetworkEvtLock);
    handler.swap(replaced); // the previous handler is destroyed after the lock is released
}

void TruskNetworkBase::report(const Handler& handler, int result, const std::string& msg, unsigned connectionNumber) {
    Handler present;
    {
        std::lock_guard lock(mNetworkEvtLock);
        present = handler;
    }
    if (present) AddNetworkEvt({this, result, msg, std::move(present), connectionNumber});
}

void TruskNetworkBase::AddNetworkEvt(TruskNetworkEvt evt) {
    std::lock_guard lock(mNetworkEvtLock);
    mNetworkEvtList.push_back(std::move(evt));
}

void TruskNetworkBase::SetHostPort(const std::string& ip, int port) {
    mIp = ip;
    mPort = port;
}

bool TruskNetworkBase::IsConnect() {
    finishConnecting();
    return mStatus == SOCKSTAT::CONNECTED;
}

// --- connecting

void TruskNetworkBase::connectInBackground(std::function<SocketPointer(std::stop_token)> connect, const char* success) {
    std::packaged_task<SocketPointer(std::stop_token)> work(std::move(connect));
    mConnecting = work.get_future();
    mGivenUp = std::stop_source();
    mSuccess = success;
    // The thread is detached, because a name lookup can't be cancelled and no frame may wait for it.
    std::thread([work = std::move(work), stop = mGivenUp.get_token()]() mutable {
        nameThisThread("connect");
        work(stop);
    }).detach();
}

void TruskNetworkBase::finishConnecting() {
    if (!mConnecting.valid() || mConnecting.wait_for(std::chrono::seconds(0)) != std::future_status::ready) return;
    try {
        completeConnection(mConnecting.get(), mSuccess);
    } catch (...) {
        reportNoConnection();
    }
}

void TruskNetworkBase::completeConnection(SocketPointer socket, const char* success) {
    mClientSocket = std::move(socket);
    if (*success) Logger::Log(std::string(success));
    OnConnected();
}

void TruskNetworkBase::OnConnected() {
    isLost = false;
    mStatus = SOCKSTAT::CONNECTED;
    ReportSocketConnected(0, "Connect successfully"); // before the threads can report that the connection is lost
    StartAllThread();
}

void TruskNetworkBase::reportNoConnection() {
    mStatus = SOCKSTAT::CLOSED;
    std::exception_ptr why = std::current_exception();
    StopAllThread(); // drops the messages for this connection
    try {
        std::rethrow_exception(why);
    } catch (const ClosedSocketError& failure) {
        ReportSocketConnected(-3, failure.what());
    } catch (const std::exception& failure) {
        ReportSocketConnected(-4, failure.what());
    }
}

// --- closing

void TruskNetworkBase::Close() {
    if (!mClientSocket && !mConnecting.valid()) return;
    mStatus = SOCKSTAT::CLOSED;
    unsigned connectionNumber = closedCount;
    try {
        DoClose();
        report(mOnClosed, -5, "Disconnected!", connectionNumber);
    } catch (const std::exception& failure) {
        report(mOnClosed, -4, failure.what(), connectionNumber);
    }
}

void TruskNetworkBase::DoClose() {
    mGivenUp.request_stop();
    mConnecting = {};
    StopAllThread(); // first, because the threads use the socket
    mClientSocket = nullptr;
    ++closedCount;
}

void TruskNetworkBase::StartAllThread() {
    if (!mClientSocket || mReceiveThread.joinable()) return;
    mStopping.clear();
    mReceiveWork = true;
    mReceiveThread = std::thread([this] {
        nameThisThread("receive");
        ReceiveThread();
    });
}

void TruskNetworkBase::StopAllThread() {
    mReceiveWork = false;
    mStopping.ring();
    if (mReceiveThread.joinable()) mReceiveThread.join();
    mReceiveMsgQueue.Dispose();
}

// --- the threads

size_t TruskNetworkBase::read(std::span<uint8_t> into, float seconds) {
    if (mReceiveMsgQueue.isFlooded()) { // read more once a frame has processed the queue
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        return 0;
    }
    if (!mClientSocket->waitToReceive(mStopping, seconds)) return 0;
    Socket::Received got = mClientSocket->receive(into);
    if (got.state != Socket::State::Ended) return got.count;
    if (got.why.empty()) throw ClosedSocketError("receive from server 0 bytes,closed it");
    throw SocketError("{0}", got.why);
}

void TruskNetworkBase::ReceiveThread() {
    Keep<StreamBuffer> stream;
    try {
        stream = StreamBufferPool::GetStream(mMaxReceiveBuffer, true, true);
        for (int length = 0; mReceiveWork;) {
            size_t got = read(stream->bytes().subspan(size_t(length)));
            if (!got) continue;
            length += int(got);
            DoReceive(*stream, length);
            if (length == stream->size()) throw Error("Receive from sever no enough buff size:{0}", length);
        }
    } catch (...) {
        reportLost({-6, -3, -4});
    }
    StreamBufferPool::RecycleStream(stream);
    endThread();
}

void TruskNetworkBase::endThread() {
    SOCKSTAT expected = SOCKSTAT::CONNECTED;
    mStatus.compare_exchange_strong(expected, SOCKSTAT::CLOSED);
}

// When a connection is lost, the sending and the receiving thread both fail. Only the first one reports it.
void TruskNetworkBase::reportLost(const LostCodes& codes) {
    endThread();
    if (isLost.exchange(true)) return;
    try {
        throw;
    } catch (const SocketError& failure) {
        ReportSocketClosed(codes.socketError, failure.what());
    } catch (const ClosedSocketError& failure) {
        ReportSocketClosed(codes.closedSocket, failure.what());
    } catch (const std::exception& failure) {
        ReportSocketClosed(codes.other, failure.what());
    }
}

// --- the update in each frame

void TruskNetworkBase::UpdateNetwork() {
    if (isUpdating) return; // called by a handler
    Keep<TruskNetworkBase> whileHandlersRun(this);
    isUpdating = true;
    finishConnecting();
    UpdateEvt(); // first, so that scripts are notified of the connection before they get messages
    UpdatePacket();
    isUpdating = false;
}

void TruskNetworkBase::UpdatePacket() {
    if (mReceiveMsgQueue.Empty()) return;
    mReceiveMsgQueue.MoveTo(mTempMsgList);
    unsigned connectionNumber = closedCount;
    for (const ByteArray& message : mTempMsgList) {
        if (closedCount != connectionNumber) break; // a handler has closed the connection: drop its remaining messages
        guarded("ReceivePkgHandle", [&] { ReceivePkgHandle(message); });
    }
    recycle(mTempMsgList);
}

void TruskNetworkBase::UpdateEvt() {
    std::vector<TruskNetworkEvt> taken;
    {
        std::lock_guard lock(mNetworkEvtLock);
        taken.swap(mNetworkEvtList);
    }
    for (const TruskNetworkEvt& evt : taken) {
        if (evt.result && evt.connectionNumber == closedCount)
            UpdatePacket(); // deliver the messages that arrived before the connection was lost
        try {
            (*evt.evtHandle)(evt.sender, evt.result, evt.msg);
        } catch (...) {
            logError("Network event handler failed: {0}", message(std::current_exception()));
        }
    }
}

}

using namespace Varnholt::Framework;
DESCRIBE_ENUM(Varnholt::Framework::SOCKSTAT, CLOSED, CONNECTING, CONNECTED);
DESCRIBE(Varnholt::Framework::TruskNetworkBase, Object) {
    property<&Self::OnConnect, &Self::setOnConnect>("OnConnect");
    property<&Self::OnClosed, &Self::setOnClosed>("OnClosed");
    FIELDS(ReceivePkgHandle);
    METHODS(SetHostPort, IsConnect, UpdateNetwork, Close);
}
