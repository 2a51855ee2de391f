#pragma once

#include <cstddef>

namespace engine {

// An allocator for small objects that are created and destroyed all the time; main thread only. It keeps free lists of
// blocks of equal size, which is faster than the heap.
void* takePlace(size_t size);                                // allocates a block; throws std::bad_alloc
void givePlace(void* place, size_t size);                    // frees a block of this size
void* changePlace(void* place, size_t size, size_t newSize); // like std::realloc; a new size of 0 frees the block

}
