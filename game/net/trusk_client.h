#pragma once

#include "engine/reflect/describe.h"
#include "game/net/trusk_network_base.h"

namespace Varnholt::Framework {

// The half that sends: messages wait for a thread that takes them all at once.
class TruskSender : public TruskNetworkBase {
public:
    using TruskNetworkBase::TruskNetworkBase;

    void SendMessage(ByteArray msgObj) override; // before the line is up too; it goes out then
    void StartAllThread() override;
    void StopAllThread() override;
    void Dispose() override;

protected:
    void connect(const char* announcement);
    void findServer();                           // before each connection
    void end() { TruskSender::StopAllThread(); } // the destructor of each client: its threads use it

    // For the thread.
    virtual void sendOne(const ByteArray& message) = 0;
    void sendDatagram(engine::ByteView datagram);

    LostCodes sendCodes{-2, -1, -2};
    std::atomic<bool> mSendWork{false};

private:
    void SendThread();

    std::thread mSendThread;
    TruskSemaphore mSendSemaphore;
    MessageQueue mSendMsgQueue;
};

// What a script may replace for one kind of client alone.
template <class Client> class TruskClient : public TruskSender {
public:
    using TruskSender::TruskSender;

    void SendMessage(ByteArray msgObj) override {
        HOTFIX_STATIC(Client, void, SendMessage, self(), msgObj);
        TruskSender::SendMessage(std::move(msgObj));
    }
    void StartAllThread() override {
        HOTFIX_STATIC(Client, void, StartAllThread, self());
        TruskSender::StartAllThread();
    }
    void StopAllThread() override {
        HOTFIX_STATIC(Client, void, StopAllThread, self());
        TruskSender::StopAllThread();
    }
    void Dispose() override {
        HOTFIX_STATIC(Client, void, Dispose, self());
        TruskSender::Dispose();
    }
    void DoClose() override {
        HOTFIX_STATIC(Client, void, DoClose, self());
        TruskSender::DoClose();
    }

private:
    Client* self() { return static_cast<Client*>(this); }
};

}
