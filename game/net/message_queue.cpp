/*
 * Hands messages from thread to thread: a mutex guards each queue's list and byte count, and a
 * separate semaphore lets a thread sleep until enough units are produced.
 */
#include "game/net/message_queue.h"

#include "game/net/stream_buffer.h"

using namespace engine;

namespace Varnholt::Framework {

void recycle(std::vector<ByteArray>& messages) {
    for (ByteArray& message : messages) CustomDataStruct::StreamBufferPool::RecycleBuffer(std::move(message));
    messages.clear();
}

void MessageQueue::Add(ByteArray o) {
    std::lock_guard lock(mMutex);
    // Counted before the move, which leaves `o` without its bytes.
    bytes += o.size();
    mMessageList.push_back(std::move(o));
}

void MessageQueue::MoveTo(std::vector<ByteArray>& destination) {
    std::lock_guard lock(mMutex);
    std::move(mMessageList.begin(), mMessageList.end(), std::back_inserter(destination));
    mMessageList.clear();
    bytes = 0;
}

bool MessageQueue::Empty() const {
    std::lock_guard lock(mMutex);
    return mMessageList.empty();
}

bool MessageQueue::isFlooded() const {
    constexpr size_t messageLimit = 4000, byteLimit = 16 << 20; // as much as a single frame can process
    std::lock_guard lock(mMutex);
    return mMessageList.size() >= messageLimit || bytes >= byteLimit;
}

void MessageQueue::Dispose() {
    std::lock_guard lock(mMutex);
    recycle(mMessageList);
    bytes = 0;
}

void TruskSemaphore::WaitResource(int count) {
    std::unique_lock lock(mMutex);
    // The condition is checked before sleeping, so units produced earlier aren't lost, and a
    // wake-up without enough units waits again.
    produced.wait(lock, [&] { return mResource >= count; });
    mResource -= count;
}

void TruskSemaphore::ProduceResource(int count) {
    {
        std::lock_guard lock(mMutex);
        mResource += count;
    }
    // Notified after unlocking, so the woken thread needn't wait for this one to release the
    // mutex.
    produced.notify_one();
}

}
