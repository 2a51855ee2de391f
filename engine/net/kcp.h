#pragma once

#include "engine/core/cipher.h"

#include <functional>
#include <list>
#include <mutex>

namespace engine {

// Messages that arrive once and in order over datagrams that get lost, doubled and overtaken: KCP, as published. One
// object is one end. Any thread may call it; somebody has to call `update` every 10 to 20 ms.
class Kcp {
public:
    using Output = std::function<void(ByteView datagram)>; // called under the lock: it must not call back
    using Clock = std::function<uint32_t()>;               // ms, from anywhere on

    // Both ends have the same conversation number; without a clock of its own it uses the machine's.
    Kcp(uint32_t conversation, Output output, Clock clock = {});

    // In a hurry: lost segments go out again after 1.5 times the wait instead of twice, and sooner the first time.
    // `interval` ms between two rounds of sending; what `resend` later ones have overtaken is sent again at once (0:
    // never); without congestion control only the windows limit what is on its way.
    void setNoDelay(bool hurries, int interval, int resend, bool withoutCongestionControl);
    void setWindows(int send, int receive); // segments; 0 leaves one as it is

    bool send(ByteView message); // false for one that the other end could never put together
    bool dropOldest();           // of the messages that wait and have not begun to go out; never the newest
    void flush();                // sends now what may go out
    void update();               // the same when a round is due

    // Whatever arrives. False for what is no datagram of this conversation.
    bool input(ByteView datagram, bool answersAtOnce);
    int nextSize() const;         // of the next complete message, -1 while there is none
    bool receive(Bytes& message); // false while there is none

    struct Load {
        size_t waiting; // segments that the other end has not confirmed
        size_t sendWindow, remoteWindow;
        bool isFull() const { return waiting >= sendWindow || waiting >= remoteWindow; }
    };
    Load load() const;

    static constexpr size_t headerSize = 24, datagramSize = 1400, segmentSize = datagramSize - headerSize;

private:
    enum class Command : uint8_t { Push = 81, Confirm = 82, AskWindow = 83, TellWindow = 84 };
    struct Segment {
        Command command = Command::Push;
        uint8_t fragment = 0;                        // how many of the same message follow
        uint16_t window = 0;                         // segments that its sender has room for
        uint32_t time = 0, number = 0, expected = 0; // `expected`: its sender has all before this one
        Bytes data;
        // Of one that is on its way:
        uint32_t again = 0, patience = 0; // when it goes out once more, and how long it waits for that, ms
        uint32_t overtaken = 0, sent = 0; // times
    };
    using Segments = std::list<Segment>; // they move between lists, so that none is made twice

    uint32_t now() const { return clock(); }
    Segment& added(Segments& list); // from the spare ones
    void spare(Segments& list, Segments::iterator which);
    uint16_t room() const;
    size_t mostOnTheWay() const;

    void flushNow();
    void confirmReceived();
    void probeWindow();
    void startWaiting();
    void sendDue();
    void write(const Segment& header, ByteView data = {});
    void putOut();

    void confirmed(uint32_t number);
    void confirmedBefore(uint32_t number);
    void measure(int roundTrip);
    bool overtake(uint32_t number, uint32_t itsTime);
    void take(const Segment& segment, ByteView data);
    void putInOrder();
    int sizeOfNext() const;

    const uint32_t conversation;
    const Output output;
    const Clock clock;
    mutable std::mutex mutex;

    Segments queued, onTheWay;     // what is sent
    Segments early, ready, spares; // what has arrived: with gaps before it, and in order
    struct Confirmation {
        uint32_t number, time;
    };
    std::vector<Confirmation> toConfirm;
    Bytes datagram; // under way to `output`

    uint32_t nextToSend = 0, nextToReceive = 0, oldestUnconfirmed = 0;
    size_t stillToFollow = 0; // fragments of the message that went out last
    size_t sendWindow = 32, receiveWindow = 32, remoteWindow = 32, widestRemoteWindow = 32;
    uint32_t nextRound = 0;
    bool hasBegun = false, mustTellWindow = false;

    uint32_t interval = 100, leastPatience = 100, patience = 200; // ms
    int smoothTrip = 0, tripVariation = 0;                        // ms; 0 before the first measurement
    bool hurries = false, controlsCongestion = true;
    uint32_t resendAfter = 0;

    uint32_t probeAt = 0, probeWait = 0; // while the other end has no room

    size_t congestionWindow = 1, slowStart = 2, congestionBytes = 0;
};

}
