/*
 * Serves small blocks from free lists, one per multiple of 16 bytes, and passes larger ones to the
 * heap. Blocks carry no header, so callers must hand back the size they asked for. The lists have
 * no lock.
 */
#include "engine/core/shelves.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>
#include <utility>

namespace engine {

namespace {
#if defined(__SANITIZE_ADDRESS__)
constexpr size_t largest = 0; // use the heap for everything, because the sanitizer checks only its blocks
#else
constexpr size_t largest = 2048;
#endif

struct Shelf { // a free list of blocks of one size; their memory never returns to the heap
    struct Free {
        Free* next;
    };
    Free* free = nullptr;
    void fill(size_t size) {
        // Size 16 gives 1024, cut to 256 blocks; size 2048 gives 8, raised to 16.
        size_t count = std::clamp<size_t>(16384 / size, 16, 256);
        auto* block = static_cast<std::byte*>(std::malloc(size * count));
        // Runs backwards so that the lowest address is handed out first. If malloc failed, the
        // list stays empty.
        for (size_t i = block ? count : 0; i-- > 0;) free = new (block + i * size) Free{free};
    }
};
Shelf shelves[largest / 16 + 1];

// Rounds up: 16 gives shelf 1, 17 gives shelf 2.
size_t shelfFor(size_t size) { return (size + 15) / 16; }

void* tryTake(size_t size) {
    if (size > largest) return std::malloc(size);
    Shelf& shelf = shelves[shelfFor(size)];
    if (!shelf.free) shelf.fill(shelfFor(size) * 16);
    return shelf.free ? std::exchange(shelf.free, shelf.free->next) : nullptr;
}
}

void* allocateSmall(size_t size) {
    if (void* place = tryTake(size)) return place;
    throw std::bad_alloc();
}
void freeSmall(void* place, size_t size) {
    if (size > largest) return std::free(place);
    Shelf& shelf = shelves[shelfFor(size)];
    shelf.free = new (place) Shelf::Free{shelf.free};
}
// Returns null if memory runs out, leaving the old block valid, but also after freeing it when
// `newSize` is 0.
void* reallocateSmall(void* place, size_t size, size_t newSize) {
    if (place && size > largest && newSize > largest) return std::realloc(place, newSize);
    void* made = newSize ? tryTake(newSize) : nullptr;
    if (newSize && !made) return nullptr;
    if (place && made) std::memcpy(made, place, std::min(size, newSize));
    if (place) freeSmall(place, size);
    return made;
}

}
