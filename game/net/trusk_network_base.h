#pragma once

#include "engine/net/socket.h"
#include "game/net/message_queue.h"
#include "game/net/stream_buffer.h"

#include <atomic>
#include <future>

namespace Varnholt::Framework {

class TruskNetworkBase;

enum class SOCKSTAT { CLOSED, CONNECTING, CONNECTED };

// Notified when a connection is established, with `result` 0, and when it fails or ends, with an error code.
using NetworkHandler = std::function<void(TruskNetworkBase*, int result, const std::string& message)>;

struct TruskNetworkEvt {
    engine::Ref<TruskNetworkBase> sender;
    int result;
    std::string msg;
    std::shared_ptr<const NetworkHandler> evtHandle; // the handler at the time of the event
    unsigned connectionNumber;                       // the value of `closedCount` during the event's connection
};

// A connection to a game server. Its own threads send and receive; scripts are notified in `UpdateNetwork`, once per
// frame. Members are for the main thread, except for those under "for the threads".
class TruskNetworkBase : public engine::Counted {
public:
    TruskNetworkBase(int maxBytesOnceSent, int maxReceiveBuffer);
    ~TruskNetworkBase() override;

    NetworkHandler OnConnect() const { return read(mOnConnect); }
    void setOnConnect(NetworkHandler handler) { write(mOnConnect, std::move(handler)); }
    NetworkHandler OnClosed() const { return read(mOnClosed); }
    void setOnClosed(NetworkHandler handler) { write(mOnClosed, std::move(handler)); }
    engine::Callback<void(const ByteArray& message)> ReceivePkgHandle; // the array is reused after the call

    void SetHostPort(const std::string& ip, int port);
    bool IsConnect(); // also true if the connection was established since the last frame
    engine::Socket* ClientSocket() const { return mClientSocket.get(); }

    virtual void Dispose() { Close(); }
    virtual void DoConnect() = 0;
    virtual void OnConnected();
    virtual void StartAllThread();
    virtual void StopAllThread();
    virtual void DoClose();
    virtual void Close();
    // On the receiving thread: moves complete messages from the front of the stream to the queue, and updates `length`.
    virtual void DoReceive(CustomDataStruct::StreamBuffer& stream, int& length) = 0;
    virtual void ReceiveThread();
    virtual void UpdateNetwork();
    virtual void SendMessage(ByteArray) {}

protected:
    using SocketPointer = std::shared_ptr<engine::Socket>;

    // Connects on another thread. A later frame completes the connection and logs `success`.
    void connectInBackground(std::function<SocketPointer(std::stop_token)> connect, const char* success);
    void completeConnection(SocketPointer socket, const char* success);
    void reportNoConnection(); // call it while handling the exception that prevented the connection

    // --- for the threads
    // Receives bytes and returns their number. Returns 0 after the timeout, or when the threads have to stop.
    size_t read(std::span<uint8_t> into, float seconds = engine::Socket::forever);
    struct LostCodes {
        int socketError, closedSocket, other;
    };
    void reportLost(const LostCodes& codes); // call it while handling the exception that ends the thread
    void endThread();
    void ReportSocketConnected(int result, const std::string& msg) { report(mOnConnect, result, msg, closedCount); }
    void ReportSocketClosed(int result, const std::string& msg) { report(mOnClosed, result, msg, closedCount); }
    void AddNetworkEvt(TruskNetworkEvt evt);

    int mMaxBytesOnceSent, mMaxReceiveBuffer; // bytes
    SocketPointer mClientSocket;              // changes only while no thread uses it
    std::string mIp;
    int mPort = 0;
    std::atomic<SOCKSTAT> mStatus{SOCKSTAT::CLOSED};
    std::thread mReceiveThread;
    std::atomic<bool> mReceiveWork{false};
    MessageQueue mReceiveMsgQueue;
    engine::WakeUp mStopping; // signalled while the threads have to stop

private:
    using Handler = std::shared_ptr<const NetworkHandler>;
    NetworkHandler read(const Handler& handler) const;
    void write(Handler& handler, NetworkHandler to);
    void report(const Handler& handler, int result, const std::string& msg, unsigned connectionNumber);

    void finishConnecting();
    void UpdatePacket();
    void UpdateEvt();

    Handler mOnConnect, mOnClosed; // guarded by `mNetworkEvtLock`
    std::vector<TruskNetworkEvt> mNetworkEvtList;
    mutable std::mutex mNetworkEvtLock;
    std::vector<ByteArray> mTempMsgList;
    bool isUpdating = false;         // true while `UpdateNetwork` runs
    unsigned closedCount = 0;        // number of closed connections; changes only while no thread runs
    std::atomic<bool> isLost{false}; // true once a thread has reported the lost connection

    std::future<SocketPointer> mConnecting;
    std::stop_source mGivenUp; // stops the thread that connects
    const char* mSuccess = ""; // logged when the connection is established
};

}
