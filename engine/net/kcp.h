#pragma once

#include "engine/core/cipher.h"

#include <functional>
#include <list>
#include <mutex>

namespace engine {

// One end of a KCP conversation: messages arrive once and in order, although their datagrams may be lost, duplicated or
// reordered. Any thread may call its functions. Call `update` every 10 to 20 ms.
class Kcp {
public:
    using Output = std::function<void(ByteView datagram)>; // called while locked, so it must not use this object
    using Clock = std::function<uint32_t()>;               // milliseconds, from any starting point

    // Both ends need the same conversation number. The default clock is the machine's.
    Kcp(uint32_t conversation, Output output, Clock clock = {});

    // `noDelay`: the timeout of a lost segment starts lower and grows by half instead of doubling. `interval`:
    // milliseconds between two rounds of sending. `resend`: a missing segment is sent again after this many later ones
    // were confirmed (0: never). Without congestion control, only the windows limit the number of segments in flight.
    void setNoDelay(bool noDelay, int interval, int resend, bool withoutCongestionControl);
    void setWindows(int send, int receive); // in segments; 0 keeps the current size

    bool send(ByteView message); // false if it is too long for the other end
    // Returns true once the other end has told its window. Until then, asks for it and returns false; `send` assumes
    // the protocol's default, which may be too small for a long message.
    bool learnWindow();
    // Drops the oldest message of which nothing is sent yet, but never the newest one. False if there is none.
    bool dropOldest();
    void flush();  // sends what the windows allow
    void update(); // flushes when the next round is due

    // Processes a received datagram. False if it doesn't belong to this conversation. `answersAtOnce`: confirms it now
    // instead of in the next round.
    bool input(ByteView datagram, bool answersAtOnce);
    int nextSize() const;         // of the next complete message; -1 if there is none
    bool receive(Bytes& message); // false if there is none

    struct Load {
        size_t waiting; // segments that the other end has not confirmed, sent or not
        size_t sendWindow, remoteWindow;
        bool isFull() const { return waiting >= sendWindow || waiting >= remoteWindow; }
    };
    Load load() const;

    static constexpr size_t headerSize = 24, datagramSize = 1400, segmentSize = datagramSize - headerSize;

private:
    enum class Command : uint8_t { Push = 81, Confirm = 82, AskWindow = 83, TellWindow = 84 };
    struct Segment {
        Command command = Command::Push;
        uint8_t fragment = 0;                        // number of segments of the same message that follow
        uint16_t window = 0;                         // number of segments that its sender can receive
        uint32_t time = 0, number = 0, expected = 0; // `expected`: the sender has received all numbers below it
        Bytes data;
        // Of a segment in flight:
        uint32_t resendAt = 0, timeout = 0; // when to send it again, and the delay until then, ms
        uint32_t overtaken = 0, sent = 0;   // counts of later segments that were confirmed, and of transmissions
    };
    using Segments = std::list<Segment>; // segments move from list to list instead of being allocated again

    uint32_t now() const { return clock(); }
    Segment& addTo(Segments& list); // adds an unused segment
    void recycle(Segments& list, Segments::iterator which);
    uint16_t freeWindow() const;
    size_t maxInFlight() const;

    void flushNow();
    void confirmReceived();
    void probeWindow();
    void fillWindow();
    void sendDue();
    void write(const Segment& header, ByteView data = {});
    void outputDatagram();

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

    Segments queued, inFlight;  // to send
    Segments outOfOrder, ready; // received segments: those after a gap, and those for `receive`
    Segments unused;
    struct Confirmation {
        uint32_t number, time;
    };
    std::vector<Confirmation> toConfirm;
    Bytes datagram; // the next one for `output`

    uint32_t nextToSend = 0, nextToReceive = 0, oldestUnconfirmed = 0;
    size_t stillToFollow = 0; // unsent segments of a message that is partly sent
    size_t sendWindow = 32, receiveWindow = 32, remoteWindow = 32, widestRemoteWindow = 32;
    uint32_t nextRound = 0;
    bool hasBegun = false, mustTellWindow = false, isWindowKnown = false;

    uint32_t interval = 100, minTimeout = 100, timeout = 200; // ms
    int averageTrip = 0, tripVariation = 0;                   // ms; 0 before the first measurement
    bool noDelay = false, controlsCongestion = true;
    uint32_t resendAfter = 0;

    uint32_t probeAt = 0, probeWait = 0; // while the other end can't receive

    size_t congestionWindow = 1, slowStart = 2, congestionBytes = 0;
};

}
