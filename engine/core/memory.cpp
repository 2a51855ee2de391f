#include "engine/core/memory.h"

#include "engine/core/thread.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <utility>

#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>

namespace engine {

static constexpr int megabyte = 1 << 20;
static uintptr_t mappedEnd = 0; // the pages of the heap are mapped up to this address; 0 until `keepMemory` is called

static uintptr_t heapEnd() { return reinterpret_cast<uintptr_t>(sbrk(0)); }

void keepMemory() {
    mallopt(M_ARENA_MAX, 2);                  // threads share two arenas and so reuse each other's freed memory
    mallopt(M_MMAP_THRESHOLD, 32 * megabyte); // smaller blocks are taken from the heap
    mallopt(M_TOP_PAD, 16 * megabyte);
    mallopt(M_TRIM_THRESHOLD, 128 * megabyte); // free memory to keep
    mappedEnd = heapEnd();
}

void growMemory() {
    constexpr size_t wanted = 8 * megabyte, page = 4096;
    std::shared_ptr<void> block(mappedEnd ? std::malloc(wanted) : nullptr, std::free);
    if (!block) return;
    runInPool([block] {
        for (size_t at = 0; at < wanted; at += page) static_cast<volatile char*>(block.get())[at] = 0;
    });
}

void mapNewMemory() {
    uintptr_t end = heapEnd();
    if (!mappedEnd || end == mappedEnd) return;
    uintptr_t begin = std::exchange(mappedEnd, end);
    if (end < begin) return; // the heap has shrunk
    runInPool([begin, end] {
        constexpr uintptr_t step = megabyte / 4; // small, because other threads that need memory wait for each call
        for (uintptr_t at = begin; at < end; at += step)
            madvise(reinterpret_cast<void*>(at), std::min(step, end - at), MADV_POPULATE_WRITE);
    });
}

}
