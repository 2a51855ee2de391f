/*
 * Splits messages into numbered segments, repeats those that aren't confirmed and puts received
 * ones back in order. A segment to send moves from `queued` to `inFlight` and, once confirmed, to
 * `unused`; a received one passes through `outOfOrder` and `ready` until `receive` joins the
 * fragments. `update` or `flush` runs a round that packs confirmations, window probes and data
 * into the shared `datagram` and hands it to `output` when it is full or the round ends. `input`
 * learns windows, round trips and confirmations, which decide what the next round may send. Public
 * functions lock `mutex`, which isn't recursive; the private ones rely on the caller holding it.
 */
#include "engine/net/kcp.h"

#include <algorithm>
#include <chrono>

namespace engine {

// Times and segment numbers wrap around at 2^32, so they are compared by their difference.
static int32_t between(uint32_t from, uint32_t to) { return int32_t(to - from); }

static uint32_t machineTime() {
    using namespace std::chrono;
    // Keeps the low 32 bits, so the value wraps about every 49.7 days. `between` copes with that:
    // from 0xFFFFFFF0 to 0x10 is 32 ms.
    return uint32_t(duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count());
}

constexpr uint32_t maxTimeout = 60000;       // ms
constexpr uint32_t maxTimeoutNoDelay = 1000; // ms with `noDelay`, so that a restored connection is used soon
constexpr uint32_t firstProbe = 7000, longestProbe = 120000; // ms
// `fragment` is one byte and counts down to 0. A message of 255 segments begins with fragment 254
// and holds at most 255 * 1376 = 350880 bytes.
constexpr size_t maxFragments = 255;

Kcp::Kcp(uint32_t conversation, Output output, Clock clock)
    : conversation(conversation), output(std::move(output)), clock(clock ? std::move(clock) : Clock(machineTime)) {
    datagram.reserve(datagramSize);
    toConfirm.reserve(receiveWindow * 4);
}

void Kcp::setNoDelay(bool enabled, int milliseconds, int resend, bool withoutCongestionControl) {
    std::lock_guard lock(mutex);
    noDelay = enabled;
    // Takes effect with the next measurement, because `timeout` keeps its present value until
    // `measure` runs.
    minTimeout = enabled ? 30 : 100;
    interval = uint32_t(std::clamp(milliseconds, 10, 5000));
    resendAfter = uint32_t(std::max(0, resend));
    controlsCongestion = !withoutCongestionControl;
}
void Kcp::setWindows(int send, int receive) {
    std::lock_guard lock(mutex);
    constexpr int limit = UINT16_MAX; // the protocol has 16 bits for a window's size
    if (send > 0) sendWindow = size_t(std::min(send, limit));
    // May become smaller than what `ready` already holds; `freeWindow` then reports 0 until enough
    // is taken out.
    if (receive > 0) receiveWindow = size_t(std::min(receive, limit));
}

Kcp::Load Kcp::load() const {
    std::lock_guard lock(mutex);
    return {queued.size() + inFlight.size(), sendWindow, remoteWindow};
}

Kcp::Segment& Kcp::addTo(Segments& list) {
    if (unused.empty()) return list.emplace_back();
    list.splice(list.end(), unused, unused.begin());
    Segment& segment = list.back();
    // Saves the buffer before the other fields are reset, so that its capacity is used again
    // instead of being allocated anew.
    Bytes room = std::move(segment.data);
    room.clear();
    segment = Segment{};
    segment.data = std::move(room);
    return segment;
}
// Only relinks the node. The iterator then belongs to `unused`, so a loop must advance it before
// the call.
void Kcp::recycle(Segments& list, Segments::iterator which) { unused.splice(unused.end(), list, which); }

// --- sending

bool Kcp::send(ByteView message) {
    std::lock_guard lock(mutex);
    // Rounds up: 1376 bytes need one segment, 1377 need two. An empty message still takes one, so
    // that it arrives as a message.
    size_t count = std::max<size_t>(1, (message.size() + segmentSize - 1) / segmentSize);
    // The receiver hands out only complete messages, so the segments of one message must fit into
    // its window together. The widest window seen counts, since the current one may be small just
    // because unread messages wait there.
    if (count > std::min(maxFragments, widestRemoteWindow)) return false;
    for (size_t i = 0; i < count; ++i) {
        ByteView part = message.subspan(i * segmentSize, std::min(segmentSize, message.size() - i * segmentSize));
        Segment& segment = addTo(queued);
        // Three segments get 2, 1 and 0; the 0 marks the end of the message for the receiver.
        segment.fragment = uint8_t(count - 1 - i);
        segment.data.assign(part.begin(), part.end());
    }
    return true;
}

// Each call sends another question while the window is unknown, so calling again makes up for a
// lost question or answer. It doesn't wait for the next round.
bool Kcp::learnWindow() {
    std::lock_guard lock(mutex);
    if (!isWindowKnown) {
        datagram.clear();
        write({.command = Command::AskWindow});
        outputDatagram();
    }
    return isWindowKnown;
}

// Queued segments have no number yet, so removing them leaves no gap that the other end would wait
// for.
bool Kcp::dropOldest() {
    std::lock_guard lock(mutex);
    // Keep the rest of a message that is partly sent; otherwise the other end would append the next message to its
    // beginning.
    auto first = queued.begin();
    // If the fragments 4 and 3 of a message are in flight, `stillToFollow` is 3 and the search
    // begins after 2, 1 and 0.
    std::advance(first, std::min(stillToFollow, queued.size()));
    auto last = std::find_if(first, queued.end(), [](const Segment& segment) { return !segment.fragment; });
    if (last == queued.end() || std::next(last) == queued.end()) return false; // never drop the newest message
    for (auto end = std::next(last); first != end;) recycle(queued, first++);
    return true;
}

// Counts only what waits for `receive`: with a window of 32 and 10 segments ready, it is 22.
// Segments behind a gap don't reduce it.
uint16_t Kcp::freeWindow() const { return uint16_t(receiveWindow > ready.size() ? receiveWindow - ready.size() : 0); }
size_t Kcp::maxInFlight() const {
    size_t window = std::min(sendWindow, remoteWindow);
    return controlsCongestion ? std::min(window, congestionWindow) : window;
}

void Kcp::flush() {
    std::lock_guard lock(mutex);
    flushNow();
}
void Kcp::update() {
    std::lock_guard lock(mutex);
    int32_t late = between(nextRound, now());
    if (hasBegun && late < 0) return;
    // After a pause longer than an interval the schedule starts again from now, instead of running
    // the missed rounds in a burst. With an interval of 100 and a round due at 1000, an update at
    // 1030 plans 1100, and one at 1250 plans 1350.
    bool wasAsleep = !hasBegun || late > int32_t(interval);
    hasBegun = true;
    nextRound = (wasAsleep ? now() : nextRound) + interval;
    flushNow();
}

// Confirmations come first so that they share a datagram with data. `fillWindow` must precede
// `sendDue`, which looks only at segments in flight.
void Kcp::flushNow() {
    datagram.clear(); // it isn't empty if the last call of `output` failed
    confirmReceived();
    probeWindow();
    fillWindow();
    sendDue();
    outputDatagram();
}

void Kcp::confirmReceived() {
    Segment answer{.command = Command::Confirm};
    for (auto& [number, time] : toConfirm) {
        answer.number = number;
        // Returns the sender's own timestamp, from which it measures the round trip without
        // comparing two clocks.
        answer.time = time;
        write(answer);
    }
    // Cleared only after the writing, so if `output` throws on the way, the next round repeats the
    // confirmations.
    toConfirm.clear();
}

// Asks the other end from time to time whether it can receive again, because its own notification may get lost.
void Kcp::probeWindow() {
    if (remoteWindow) {
        probeWait = 0;
    } else if (!probeWait) {
        probeWait = firstProbe;
        probeAt = now() + probeWait;
    } else if (between(probeAt, now()) >= 0) {
        // The first question goes out after 7 s, the next ones 10.5 s and 15.75 s later, up to 120
        // s apart. An open window resets the wait.
        probeWait = std::min(probeWait + probeWait / 2, longestProbe);
        probeAt = now() + probeWait;
        write({.command = Command::AskWindow});
    }
    if (mustTellWindow) write({.command = Command::TellWindow});
    mustTellWindow = false;
}

void Kcp::fillWindow() {
    // Limits the range of numbers, not the count of segments. With 10 as the oldest unconfirmed
    // and a limit of 4, it stops before 14 even if 11 to 13 are confirmed.
    while (!queued.empty() && between(oldestUnconfirmed + uint32_t(maxInFlight()), nextToSend) < 0) {
        inFlight.splice(inFlight.end(), queued, queued.begin());
        inFlight.back().number = nextToSend++;
        stillToFollow = inFlight.back().fragment;
    }
}

// Sends a segment for one of three reasons: it is new, its time has run out, or enough later ones
// were confirmed. Only the second raises the segment's own timeout.
void Kcp::sendDue() {
    bool wasLost = false, wasOvertaken = false;
    for (Segment& segment : inFlight) {
        if (!segment.sent) {
            segment.timeout = timeout;
            segment.resendAt = now() + timeout + (noDelay ? 0 : timeout / 8);
        } else if (between(segment.resendAt, now()) >= 0) {
            wasLost = true;
            // Starting from 200 ms, the delay becomes 400 and 800, or 300 and 450 with `noDelay`.
            segment.timeout += noDelay ? segment.timeout / 2 : std::max(segment.timeout, timeout);
            // With `noDelay` the limit rises to `timeout` if that is above a second; otherwise
            // slow connections would get repetitions before an answer could arrive.
            segment.timeout = std::min(segment.timeout, noDelay ? std::max(maxTimeoutNoDelay, timeout) : maxTimeout);
            segment.resendAt = now() + segment.timeout;
        } else if (resendAfter && segment.overtaken >= resendAfter) {
            wasOvertaken = true;
            segment.resendAt = now() + segment.timeout;
        } else {
            continue;
        }
        segment.overtaken = 0;
        ++segment.sent;
        // The time of this transmission, not of the first: `overtake` compares it to ignore
        // confirmations of segments sent earlier.
        segment.time = now();
        write(segment, segment.data);
    }
    if (wasOvertaken) {
        // With the numbers 20 to 39 in flight, `slowStart` becomes 10 and the window 10 plus
        // `resendAfter`.
        slowStart = std::max<size_t>(2, (nextToSend - oldestUnconfirmed) / 2);
        congestionWindow = slowStart + resendAfter;
    }
    // Comes second so that an expired timeout, the stronger sign of congestion, has the last word
    // and reduces the window to 1.
    if (wasLost) {
        slowStart = std::max<size_t>(2, congestionWindow / 2);
        congestionWindow = 1;
    }
}

template <class T> static void append(Bytes& to, T value) {
    // Lowest byte first, whatever the machine's byte order: 0x1234 becomes 34 12.
    for (size_t i = 0; i < sizeof(T); ++i) to.push_back(uint8_t(uint64_t(value) >> 8 * i));
}
// The fields add up to `headerSize` and must keep the order in which `input` reads them. Each
// header carries the current window and `nextToReceive`, so any segment also confirms what arrived
// before. A full segment fits exactly: 24 + 1376 = 1400.
void Kcp::write(const Segment& header, ByteView data) {
    if (datagram.size() + headerSize + data.size() > datagramSize) outputDatagram();
    append(datagram, conversation);
    append(datagram, uint8_t(header.command));
    append(datagram, header.fragment);
    append(datagram, freeWindow());
    append(datagram, header.time);
    append(datagram, header.number);
    append(datagram, nextToReceive);
    append(datagram, uint32_t(data.size()));
    datagram.insert(datagram.end(), data.begin(), data.end());
}
void Kcp::outputDatagram() {
    if (!datagram.empty()) output(datagram);
    datagram.clear();
}

// --- receiving

template <class T> static T readNumber(ByteView& from) {
    uint64_t value = 0;
    for (size_t i = 0; i < sizeof(T); ++i) value |= uint64_t(from[i]) << 8 * i;
    from = from.subspan(sizeof(T));
    return T(value);
}

bool Kcp::input(ByteView bytes, bool answersAtOnce) {
    std::lock_guard lock(mutex);
    if (bytes.size() < headerSize) return false;
    bool isMissing = false;
    uint32_t before = oldestUnconfirmed;
    while (bytes.size() >= headerSize) {
        if (readNumber<uint32_t>(bytes) != conversation) return false;
        Segment segment;
        segment.command = Command(readNumber<uint8_t>(bytes));
        segment.fragment = readNumber<uint8_t>(bytes);
        segment.window = readNumber<uint16_t>(bytes);
        segment.time = readNumber<uint32_t>(bytes);
        segment.number = readNumber<uint32_t>(bytes);
        segment.expected = readNumber<uint32_t>(bytes);
        auto length = readNumber<uint32_t>(bytes);
        bool isKnown = segment.command >= Command::Push && segment.command <= Command::TellWindow;
        // Checked before the data is cut out, because a view must not reach beyond the datagram.
        if (!isKnown || length > bytes.size()) return false;

        remoteWindow = segment.window;
        isWindowKnown = true;
        widestRemoteWindow = std::max(widestRemoteWindow, remoteWindow);
        confirmedBefore(segment.expected);
        if (segment.command == Command::Confirm) {
            measure(between(segment.time, now()));
            confirmed(segment.number);
            isMissing |= overtake(segment.number, segment.time);
        } else if (segment.command == Command::Push) {
            take(segment, bytes.first(length));
        } else if (segment.command == Command::AskWindow) {
            mustTellWindow = true;
        }
        bytes = bytes.subspan(length);
    }
    bool hasAdvanced = between(before, oldestUnconfirmed) > 0;
    if (hasAdvanced && controlsCongestion && congestionWindow < remoteWindow) {
        // At first the window grows by one segment per confirmation, later by one per round trip.
        constexpr size_t step = segmentSize;
        // Below `slowStart` one advancing datagram is enough for another segment. Above it, a
        // window of 10 adds 137 bytes each time and grows at the eleventh.
        if (congestionWindow < slowStart) congestionBytes += step;
        else congestionBytes += std::max<size_t>(1, step / congestionWindow);
        if (congestionBytes >= step) ++congestionWindow, congestionBytes = 0;
    }
    // Repeats the missing segment now instead of in the next round. `flushNow` also writes the
    // pending confirmations, so the other branch isn't needed then.
    if (isMissing) {
        flushNow();
    } else if (answersAtOnce ? !toConfirm.empty() : toConfirm.size() >= receiveWindow) {
        datagram.clear();
        confirmReceived();
        outputDatagram();
    }
    return true;
}

void Kcp::confirmed(uint32_t number) {
    auto found = std::find_if(inFlight.begin(), inFlight.end(), [&](const Segment& s) { return s.number == number; });
    if (found != inFlight.end()) recycle(inFlight, found);
    // `inFlight` is sorted by number, so its front is the oldest. If it is empty, everything sent
    // has been confirmed.
    oldestUnconfirmed = inFlight.empty() ? nextToSend : inFlight.front().number;
}
void Kcp::confirmedBefore(uint32_t number) {
    if (between(nextToSend, number) > 0) return; // invalid: this number was never sent
    while (!inFlight.empty() && between(inFlight.front().number, number) > 0) recycle(inFlight, inFlight.begin());
    oldestUnconfirmed = inFlight.empty() ? nextToSend : inFlight.front().number;
}

void Kcp::measure(int roundTrip) {
    if (roundTrip < 0 || roundTrip > int(maxTimeout)) return; // invalid: the returned time was not sent by this end
    if (!averageTrip) {
        averageTrip = std::max(1, roundTrip);
        tripVariation = roundTrip / 2;
    } else {
        // Moves the variation by a quarter and the average by an eighth. From 100 and 20, a trip
        // of 180 gives a variation of (60 + 80) / 4 = 35 and an average of 110; with an interval
        // of 100, the timeout is 110 + 140 = 250. The average stays at least 1 because 0 means not
        // measured.
        tripVariation = (3 * tripVariation + std::abs(roundTrip - averageTrip)) / 4;
        averageTrip = std::max(1, (7 * averageTrip + roundTrip) / 8);
    }
    timeout =
        std::clamp(uint32_t(averageTrip) + std::max(interval, uint32_t(4 * tripVariation)), minTimeout, maxTimeout);
}

// Called when a segment was confirmed: earlier ones that are still in flight may be lost. Returns true when one of them
// has to be sent again.
bool Kcp::overtake(uint32_t number, uint32_t itsTime) {
    bool isMissing = false;
    for (Segment& segment : inFlight) {
        if (between(segment.number, number) <= 0) break;
        // Counts only confirmations of segments sent no earlier than this one's last transmission.
        // Equality makes it report a loss once, not again with each further confirmation;
        // `sendDue` resets the count.
        if (between(segment.time, itsTime) >= 0) isMissing |= ++segment.overtaken == resendAfter;
    }
    return isMissing;
}

void Kcp::take(const Segment& segment, ByteView data) {
    // Beyond the receive window; the sender will repeat it.
    if (between(nextToReceive + uint32_t(receiveWindow), segment.number) >= 0) return;
    if (segment.fragment >= receiveWindow) return;       // its message is longer than the window
    toConfirm.push_back({segment.number, segment.time}); // also for a duplicate: the first confirmation may be lost
    if (between(nextToReceive, segment.number) < 0) return;
    auto after = outOfOrder.end();
    // Searches from the back, where a new segment usually belongs. If 5 and 8 are held and 7
    // arrives, `after` ends at 8 and 7 is put before it.
    while (after != outOfOrder.begin() && between(std::prev(after)->number, segment.number) <= 0) {
        --after;
        if (after->number == segment.number) return;
    }
    Segment& kept = addTo(outOfOrder);
    kept.fragment = segment.fragment;
    kept.number = segment.number;
    kept.data.assign(data.begin(), data.end());
    outOfOrder.splice(after, outOfOrder, std::prev(outOfOrder.end()));
    putInOrder();
}

// Stops when `ready` is full, so `receive` must call it again after making room. `nextToReceive`
// then stays, which also limits the numbers that `take` accepts.
void Kcp::putInOrder() {
    while (!outOfOrder.empty() && outOfOrder.front().number == nextToReceive && ready.size() < receiveWindow) {
        ready.splice(ready.end(), outOfOrder, outOfOrder.begin());
        ++nextToReceive;
    }
}

// An empty message has size 0, so only a negative result means that none is complete.
int Kcp::sizeOfNext() const {
    size_t size = 0;
    for (const Segment& segment : ready) {
        size += segment.data.size();
        if (!segment.fragment) return int(size);
    }
    return -1;
}
int Kcp::nextSize() const {
    std::lock_guard lock(mutex);
    return sizeOfNext();
}

bool Kcp::receive(Bytes& message) {
    std::lock_guard lock(mutex);
    message.clear();
    if (sizeOfNext() < 0) return false;
    bool wasFull = ready.size() >= receiveWindow;
    for (bool isLast = false; !isLast;) {
        Segment& part = ready.front();
        message.insert(message.end(), part.data.begin(), part.data.end());
        isLast = !part.fragment;
        recycle(ready, ready.begin());
    }
    putInOrder();
    // The other end may have stopped at a window of 0. This is checked after `putInOrder`, which
    // may have filled the room again.
    if (wasFull && ready.size() < receiveWindow) mustTellWindow = true;
    return true;
}

}
