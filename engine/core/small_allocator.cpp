/*
 * Serves sizes up to `largest` from free lists in steps of 16 bytes, and larger ones from the
 * heap. Blocks don't record their size, so a caller must pass the size it asked for, which picks
 * the list or the heap.
 */
#include "engine/core/small_allocator.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>
#include <utility>

namespace engine {

namespace {
#if defined(__SANITIZE_ADDRESS__)
constexpr size_t largest = 0; // use the heap for everything, because the sanitizer checks only heap blocks
#else
constexpr size_t largest = 2048;
#endif

struct FreeList { // blocks of one size; their memory never returns to the heap
    struct Free {
        Free* next;
    };
    Free* free = nullptr;
    void fill(size_t size) {
        // Blocks of 16 bytes are made 256 at a time (4 KiB), blocks of 2048 bytes 16 at a time (32
        // KiB).
        size_t count = std::clamp<size_t>(16384 / size, 16, 256);
        auto* block = static_cast<std::byte*>(std::malloc(size * count));
        // Goes backwards so that blocks are handed out by rising address. If malloc failed, the
        // list stays empty.
        for (size_t i = block ? count : 0; i-- > 0;) free = new (block + i * size) Free{free};
    }
};
FreeList freeLists[largest / 16 + 1];

// Rounds up: 16 gives class 1, 17 gives class 2.
size_t sizeClass(size_t size) { return (size + 15) / 16; }

void* tryTake(size_t size) {
    if (size > largest) return std::malloc(size);
    FreeList& list = freeLists[sizeClass(size)];
    if (!list.free) list.fill(sizeClass(size) * 16);
    return list.free ? std::exchange(list.free, list.free->next) : nullptr;
}
}

void* allocateSmall(size_t size) {
    if (void* place = tryTake(size)) return place;
    throw std::bad_alloc();
}
void freeSmall(void* place, size_t size) {
    if (size > largest) return std::free(place);
    FreeList& list = freeLists[sizeClass(size)];
    list.free = new (place) FreeList::Free{list.free};
}
void* reallocateSmall(void* place, size_t size, size_t newSize) {
    if (place && size > largest && newSize > largest) return std::realloc(place, newSize);
    void* made = newSize ? tryTake(newSize) : nullptr;
    // As with realloc, the old block stays valid when memory runs out.
    if (newSize && !made) return nullptr;
    if (place && made) std::memcpy(made, place, std::min(size, newSize));
    if (place) freeSmall(place, size);
    return made;
}

}
