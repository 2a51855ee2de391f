#pragma once

#include "game/net/byte_array.h"

#include <condition_variable>
#include <mutex>

namespace Varnholt::Framework {

class IMessageQueue {
public:
    virtual ~IMessageQueue() = default;
    virtual void Add(ByteArray o) = 0;
    virtual void MoveTo(std::vector<ByteArray>& destination) = 0; // appends all messages in order
    virtual bool Empty() const = 0;
};

// Passes messages from one thread to another.
class MessageQueue : public IMessageQueue {
public:
    static constexpr size_t defaultCapacity = 500; // number of messages that need no further allocation
    explicit MessageQueue(size_t capacity = defaultCapacity) { mMessageList.reserve(capacity); }
    void Add(ByteArray o) override;
    void MoveTo(std::vector<ByteArray>& destination) override;
    bool Empty() const override;
    bool isFlooded() const; // true: callers should add no more for now, although more messages are accepted
    void Dispose();         // returns the messages to `StreamBufferPool`; the queue stays usable

private:
    mutable std::mutex mMutex;
    std::vector<ByteArray> mMessageList;
    size_t bytes = 0;
};

void recycle(std::vector<ByteArray>& messages); // returns the messages to `StreamBufferPool`, and empties the list

// A counting semaphore for a single waiting thread.
class TruskSemaphore {
public:
    void WaitResource(int count = 1);
    void ProduceResource(int count = 1);

private:
    int mResource = 0;
    std::mutex mMutex;
    std::condition_variable produced;
};

}
