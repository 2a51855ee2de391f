#pragma once

#include "engine/net/socket.h"
#include "game/net/message_queue.h"
#include "game/net/stream_buffer.h"

#include <atomic>
#include <future>

namespace Varnholt::Framework {

class TruskNetworkBase;

enum class SOCKSTAT { CLOSED, CONNECTING, CONNECTED };

// What scripts hear of a connection: 0 once it is there, else why it is not or no longer is.
using NetworkHandler = std::function<void(TruskNetworkBase*, int result, const std::string& message)>;

struct TruskNetworkEvt {
    engine::Ref<TruskNetworkBase> sender;
    int result;
    std::string msg;
    std::shared_ptr<const NetworkHandler> evtHandle; // as it was when this happened
    unsigned line;                                   // how many there had been before the one that this is of
};

// A line to a game server. Threads of its own send and receive; scripts hear of it only in `UpdateNetwork`, once a
// frame. What is not said to be for the threads is for the main thread alone.
class TruskNetworkBase : public engine::Counted {
public:
    TruskNetworkBase(int maxBytesOnceSent, int maxReceiveBuffer);
    ~TruskNetworkBase() override;

    NetworkHandler OnConnect() const { return read(mOnConnect); }
    void setOnConnect(NetworkHandler handler) { write(mOnConnect, std::move(handler)); }
    NetworkHandler OnClosed() const { return read(mOnClosed); }
    void setOnClosed(NetworkHandler handler) { write(mOnClosed, std::move(handler)); }
    engine::Callback<void(const ByteArray& message)> ReceivePkgHandle; // the array is used again afterwards

    void SetHostPort(const std::string& ip, int port);
    bool IsConnect(); // the line may have come up since the last frame
    engine::Socket* ClientSocket() const { return mClientSocket.get(); }

    virtual void Dispose() { Close(); }
    virtual void DoConnect() = 0;
    virtual void OnConnected();
    virtual void StartAllThread();
    virtual void StopAllThread();
    virtual void DoClose();
    virtual void Close();
    virtual void DoReceive(CustomDataStruct::StreamBuffer& stream,
                           int& length) = 0; // takes whole messages off its front
    virtual void ReceiveThread();
    virtual void UpdateNetwork();
    virtual void SendMessage(ByteArray) {}

protected:
    using SocketPointer = std::shared_ptr<engine::Socket>;

    // Connects on another thread and comes up in a later frame; `success` is logged then.
    void connectInBackground(std::function<SocketPointer(std::stop_token)> connect, const char* success);
    void comeUp(SocketPointer socket, const char* success);
    void reportNoConnection(); // while handling the failure

    // For the threads.
    size_t read(std::span<uint8_t> into, float seconds = engine::Socket::forever); // 0 when woken, or after that time
    struct LostCodes {
        int socketError, closedSocket, other;
    };
    void reportLost(const LostCodes& codes); // while handling the failure that ends the thread
    void endThread();
    void ReportSocketConnected(int result, const std::string& msg) { report(mOnConnect, result, msg, closedTimes); }
    void ReportSocketClosed(int result, const std::string& msg) { report(mOnClosed, result, msg, closedTimes); }
    void AddNetworkEvt(TruskNetworkEvt evt);

    int mMaxBytesOnceSent, mMaxReceiveBuffer; // bytes
    SocketPointer mClientSocket;              // changes only while no thread uses it
    std::string mIp;
    int mPort = 0;
    std::atomic<SOCKSTAT> mStatus{SOCKSTAT::CLOSED};
    std::thread mReceiveThread;
    std::atomic<bool> mReceiveWork{false};
    MessageQueue mReceiveMsgQueue;
    engine::WakeUp mStopping; // rung while the threads have to end

private:
    using Handler = std::shared_ptr<const NetworkHandler>;
    NetworkHandler read(const Handler& handler) const;
    void write(Handler& handler, NetworkHandler to);
    void report(const Handler& handler, int result, const std::string& msg, unsigned line);

    void finishConnecting();
    void UpdatePacket();
    void UpdateEvt();

    Handler mOnConnect, mOnClosed; // under the lock of the events
    std::vector<TruskNetworkEvt> mNetworkEvtList;
    mutable std::mutex mNetworkEvtLock;
    std::vector<ByteArray> mTempMsgList;
    bool isPumping = false;
    unsigned closedTimes = 0;        // changes only while no thread runs
    std::atomic<bool> isLost{false}; // one of the threads has said so

    std::future<SocketPointer> mConnecting;
    std::stop_source mGivenUp;
    const char* mSuccess = "";
};

}
