#pragma once

#include "engine/reflect/describe.h"
#include "game/net/trusk_network_base.h"

namespace Varnholt::Framework {

// The sending part of a client: messages are queued for a thread that sends them.
class TruskSender : public TruskNetworkBase {
public:
    using TruskNetworkBase::TruskNetworkBase;

    // Before the connection is established, messages wait. Once there are too many, further ones are dropped.
    void SendMessage(ByteArray msgObj) override;
    void StartAllThread() override;
    void StopAllThread() override;
    void Dispose() override;

protected:
    void connect(const char* announcement);
    void resolveServer(); // call it before each connection
    // Call it in the destructor of each client, because the threads use the client.
    void end() { TruskSender::StopAllThread(); }

    // --- for the sending thread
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

// Lets scripts replace these methods for each class of clients separately.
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
