#pragma once

#include "game/net/byte_array.h"

#include <condition_variable>
#include <mutex>

namespace Varnholt::Framework {

class IMessageQueue {
public:
    virtual ~IMessageQueue() = default;
    virtual void Add(ByteArray o) = 0;
    virtual void MoveTo(std::vector<ByteArray>& destination) = 0; // in order, behind what it has
    virtual bool Empty() const = 0;
};

// Messages on their way from one thread to another.
class MessageQueue : public IMessageQueue {
public:
    static constexpr size_t usualMost = 500; // messages that wait without more memory
    explicit MessageQueue(size_t capacity = usualMost) { mMessageList.reserve(capacity); }
    void Add(ByteArray o) override;
    void MoveTo(std::vector<ByteArray>& destination) override;
    bool Empty() const override;
    bool isFlooded() const; // it still takes more, but whoever fills it should wait
    void Dispose();         // what waits goes back to the pool; it may be used again, and disposed of again

private:
    mutable std::mutex mMutex;
    std::vector<ByteArray> mMessageList;
    size_t bytes = 0;
};

void recycle(std::vector<ByteArray>& messages); // gives them back to the pool, and empties the list

// Counts what there is to do, for the one thread that waits for it.
class TruskSemaphore {
public:
    void WaitResource(int count = 1);
    void ProduceResource(int count = 1);

private:
    int mResource = 0;
    std::mutex mResourceObj;
    std::condition_variable produced;
};

}
