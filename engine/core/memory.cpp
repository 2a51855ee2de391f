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
static uintptr_t fetched = 0; // up to here; 0: nobody wants it

static uintptr_t heapEnd() { return reinterpret_cast<uintptr_t>(sbrk(0)); }

void keepMemory() {
    mallopt(M_ARENA_MAX, 2);                  // workers share one store: what one gives back, the next one has
    mallopt(M_MMAP_THRESHOLD, 32 * megabyte); // below that a block lies in the heap
    mallopt(M_TOP_PAD, 16 * megabyte);
    mallopt(M_TRIM_THRESHOLD, 128 * megabyte); // as much may lie idle
    fetched = heapEnd();
}

void growMemory() {
    constexpr size_t wanted = 8 * megabyte, page = 4096;
    std::shared_ptr<void> block(fetched ? std::malloc(wanted) : nullptr, std::free);
    if (!block) return;
    runInPool([block] {
        for (size_t at = 0; at < wanted; at += page) static_cast<volatile char*>(block.get())[at] = 0;
    });
}

void fetchMoreMemory() {
    uintptr_t end = heapEnd();
    if (!fetched || end == fetched) return;
    uintptr_t begin = std::exchange(fetched, end);
    if (end < begin) return; // some was given back
    runInPool([begin, end] {
        constexpr uintptr_t step = megabyte / 4; // others who need memory wait for no longer than this takes
        for (uintptr_t at = begin; at < end; at += step)
            madvise(reinterpret_cast<void*>(at), std::min(step, end - at), MADV_POPULATE_WRITE);
    });
}

}
