#include "engine/net/kcp.h"

#include <algorithm>
#include <chrono>

namespace engine {

// All times and numbers run over after 2^32; what counts is how far apart they are.
static int32_t between(uint32_t from, uint32_t to) { return int32_t(to - from); }

static uint32_t machineTime() {
    using namespace std::chrono;
    return uint32_t(duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count());
}

constexpr uint32_t longestPatience = 60000; // ms
constexpr uint32_t longestPause = 1000;     // ms in a hurry: a line that was gone is used soon after it is back
constexpr uint32_t firstProbe = 7000, longestProbe = 120000; // ms
constexpr size_t mostFragments = 255;

Kcp::Kcp(uint32_t conversation, Output output, Clock clock)
    : conversation(conversation), output(std::move(output)), clock(clock ? std::move(clock) : Clock(machineTime)) {
    datagram.reserve(datagramSize);
    toConfirm.reserve(receiveWindow * 4);
}

void Kcp::setNoDelay(bool inAHurry, int milliseconds, int resend, bool withoutCongestionControl) {
    std::lock_guard lock(mutex);
    hurries = inAHurry;
    leastPatience = inAHurry ? 30 : 100;
    interval = uint32_t(std::clamp(milliseconds, 10, 5000));
    resendAfter = uint32_t(std::max(0, resend));
    controlsCongestion = !withoutCongestionControl;
}
void Kcp::setWindows(int send, int receive) {
    std::lock_guard lock(mutex);
    constexpr int most = UINT16_MAX; // it is told in 16 bits
    if (send > 0) sendWindow = size_t(std::min(send, most));
    if (receive > 0) receiveWindow = size_t(std::min(receive, most));
}

Kcp::Load Kcp::load() const {
    std::lock_guard lock(mutex);
    return {queued.size() + onTheWay.size(), sendWindow, remoteWindow};
}

Kcp::Segment& Kcp::added(Segments& list) {
    if (spares.empty()) return list.emplace_back();
    list.splice(list.end(), spares, spares.begin());
    Segment& segment = list.back();
    Bytes room = std::move(segment.data);
    room.clear();
    segment = Segment{};
    segment.data = std::move(room);
    return segment;
}
void Kcp::spare(Segments& list, Segments::iterator which) { spares.splice(spares.end(), list, which); }

// --- sending

bool Kcp::send(ByteView message) {
    std::lock_guard lock(mutex);
    size_t count = std::max<size_t>(1, (message.size() + segmentSize - 1) / segmentSize);
    if (count > std::min(mostFragments, widestRemoteWindow)) return false;
    for (size_t i = 0; i < count; ++i) {
        ByteView part = message.subspan(i * segmentSize, std::min(segmentSize, message.size() - i * segmentSize));
        Segment& segment = added(queued);
        segment.fragment = uint8_t(count - 1 - i);
        segment.data.assign(part.begin(), part.end());
    }
    return true;
}

bool Kcp::dropOldest() {
    std::lock_guard lock(mutex);
    // The rest of a message that has begun to go out stays, or the other end would join it to the next one.
    auto first = queued.begin();
    std::advance(first, std::min(stillToFollow, queued.size()));
    auto last = std::find_if(first, queued.end(), [](const Segment& segment) { return !segment.fragment; });
    if (last == queued.end() || std::next(last) == queued.end())
        return false; // the newest is the one that the others make room for
    for (auto end = std::next(last); first != end;) spare(queued, first++);
    return true;
}

uint16_t Kcp::room() const { return uint16_t(receiveWindow > ready.size() ? receiveWindow - ready.size() : 0); }
size_t Kcp::mostOnTheWay() const {
    size_t most = std::min(sendWindow, remoteWindow);
    return controlsCongestion ? std::min(most, congestionWindow) : most;
}

void Kcp::flush() {
    std::lock_guard lock(mutex);
    flushNow();
}
void Kcp::update() {
    std::lock_guard lock(mutex);
    int32_t late = between(nextRound, now());
    if (hasBegun && late < 0) return;
    bool wasAsleep = !hasBegun || late > int32_t(interval);
    hasBegun = true;
    nextRound = (wasAsleep ? now() : nextRound) + interval;
    flushNow();
}

void Kcp::flushNow() {
    datagram.clear(); // if the last output failed half-way
    confirmReceived();
    probeWindow();
    startWaiting();
    sendDue();
    putOut();
}

void Kcp::confirmReceived() {
    Segment answer{.command = Command::Confirm};
    for (auto& [number, time] : toConfirm) {
        answer.number = number;
        answer.time = time;
        write(answer);
    }
    toConfirm.clear();
}

// While the other end has no room, it is asked from time to time: its word that it has some again may get lost.
void Kcp::probeWindow() {
    if (remoteWindow) {
        probeWait = 0;
    } else if (!probeWait) {
        probeWait = firstProbe;
        probeAt = now() + probeWait;
    } else if (between(probeAt, now()) >= 0) {
        probeWait = std::min(probeWait + probeWait / 2, longestProbe);
        probeAt = now() + probeWait;
        write({.command = Command::AskWindow});
    }
    if (mustTellWindow) write({.command = Command::TellWindow});
    mustTellWindow = false;
}

void Kcp::startWaiting() {
    while (!queued.empty() && between(oldestUnconfirmed + uint32_t(mostOnTheWay()), nextToSend) < 0) {
        onTheWay.splice(onTheWay.end(), queued, queued.begin());
        onTheWay.back().number = nextToSend++;
        stillToFollow = onTheWay.back().fragment;
    }
}

void Kcp::sendDue() {
    bool wasLost = false, wasOvertaken = false;
    for (Segment& segment : onTheWay) {
        if (!segment.sent) {
            segment.patience = patience;
            segment.again = now() + patience + (hurries ? 0 : patience / 8);
        } else if (between(segment.again, now()) >= 0) {
            wasLost = true;
            segment.patience += hurries ? segment.patience / 2 : std::max(segment.patience, patience);
            segment.patience = std::min(segment.patience, hurries ? std::max(longestPause, patience) : longestPatience);
            segment.again = now() + segment.patience;
        } else if (resendAfter && segment.overtaken >= resendAfter) {
            wasOvertaken = true;
            segment.again = now() + segment.patience;
        } else {
            continue;
        }
        segment.overtaken = 0;
        ++segment.sent;
        segment.time = now();
        write(segment, segment.data);
    }
    if (wasOvertaken) {
        slowStart = std::max<size_t>(2, (nextToSend - oldestUnconfirmed) / 2);
        congestionWindow = slowStart + resendAfter;
    }
    if (wasLost) {
        slowStart = std::max<size_t>(2, congestionWindow / 2);
        congestionWindow = 1;
    }
}

template <class T> static void append(Bytes& to, T value) {
    for (size_t i = 0; i < sizeof(T); ++i) to.push_back(uint8_t(uint64_t(value) >> 8 * i));
}
void Kcp::write(const Segment& header, ByteView data) {
    if (datagram.size() + headerSize + data.size() > datagramSize) putOut();
    append(datagram, conversation);
    append(datagram, uint8_t(header.command));
    append(datagram, header.fragment);
    append(datagram, room());
    append(datagram, header.time);
    append(datagram, header.number);
    append(datagram, nextToReceive);
    append(datagram, uint32_t(data.size()));
    datagram.insert(datagram.end(), data.begin(), data.end());
}
void Kcp::putOut() {
    if (!datagram.empty()) output(datagram);
    datagram.clear();
}

// --- receiving

template <class T> static T cut(ByteView& from) {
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
        if (cut<uint32_t>(bytes) != conversation) return false;
        Segment segment;
        segment.command = Command(cut<uint8_t>(bytes));
        segment.fragment = cut<uint8_t>(bytes);
        segment.window = cut<uint16_t>(bytes);
        segment.time = cut<uint32_t>(bytes);
        segment.number = cut<uint32_t>(bytes);
        segment.expected = cut<uint32_t>(bytes);
        auto length = cut<uint32_t>(bytes);
        bool isKnown = segment.command >= Command::Push && segment.command <= Command::TellWindow;
        if (!isKnown || length > bytes.size()) return false;

        remoteWindow = segment.window;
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
        // One more for each confirmation at first, later one more for each round trip.
        constexpr size_t step = segmentSize;
        if (congestionWindow < slowStart) congestionBytes += step;
        else congestionBytes += std::max<size_t>(1, step / congestionWindow);
        if (congestionBytes >= step) ++congestionWindow, congestionBytes = 0;
    }
    if (isMissing) {
        flushNow();
    } else if (answersAtOnce ? !toConfirm.empty() : toConfirm.size() >= receiveWindow) {
        datagram.clear();
        confirmReceived();
        putOut();
    }
    return true;
}

void Kcp::confirmed(uint32_t number) {
    auto found = std::find_if(onTheWay.begin(), onTheWay.end(), [&](const Segment& s) { return s.number == number; });
    if (found != onTheWay.end()) spare(onTheWay, found);
    oldestUnconfirmed = onTheWay.empty() ? nextToSend : onTheWay.front().number;
}
void Kcp::confirmedBefore(uint32_t number) {
    if (between(nextToSend, number) > 0) return; // of what was never sent
    while (!onTheWay.empty() && between(onTheWay.front().number, number) > 0) spare(onTheWay, onTheWay.begin());
    oldestUnconfirmed = onTheWay.empty() ? nextToSend : onTheWay.front().number;
}

void Kcp::measure(int roundTrip) {
    if (roundTrip < 0 || roundTrip > int(longestPatience)) return; // no time of ours
    if (!smoothTrip) {
        smoothTrip = std::max(1, roundTrip);
        tripVariation = roundTrip / 2;
    } else {
        tripVariation = (3 * tripVariation + std::abs(roundTrip - smoothTrip)) / 4;
        smoothTrip = std::max(1, (7 * smoothTrip + roundTrip) / 8);
    }
    patience = std::clamp(uint32_t(smoothTrip) + std::max(interval, uint32_t(4 * tripVariation)), leastPatience,
                          longestPatience);
}

// The other end has had one that was sent later: those before it may be missing. True once one of them has to go out
// again.
bool Kcp::overtake(uint32_t number, uint32_t itsTime) {
    bool isMissing = false;
    for (Segment& segment : onTheWay) {
        if (between(segment.number, number) <= 0) break;
        if (between(segment.time, itsTime) >= 0) isMissing |= ++segment.overtaken == resendAfter;
    }
    return isMissing;
}

void Kcp::take(const Segment& segment, ByteView data) {
    if (between(nextToReceive + uint32_t(receiveWindow), segment.number) >= 0) return; // no room: it comes again
    if (segment.fragment >= receiveWindow) return;       // its message could never be put together
    toConfirm.push_back({segment.number, segment.time}); // one that is here already too: its confirmation was lost
    if (between(nextToReceive, segment.number) < 0) return;
    auto after = early.end();
    while (after != early.begin() && between(std::prev(after)->number, segment.number) <= 0) {
        --after;
        if (after->number == segment.number) return;
    }
    Segment& kept = added(early);
    kept.fragment = segment.fragment;
    kept.number = segment.number;
    kept.data.assign(data.begin(), data.end());
    early.splice(after, early, std::prev(early.end()));
    putInOrder();
}
void Kcp::putInOrder() {
    while (!early.empty() && early.front().number == nextToReceive && ready.size() < receiveWindow) {
        ready.splice(ready.end(), early, early.begin());
        ++nextToReceive;
    }
}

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
        spare(ready, ready.begin());
    }
    putInOrder();
    if (wasFull && ready.size() < receiveWindow) mustTellWindow = true;
    return true;
}

}
