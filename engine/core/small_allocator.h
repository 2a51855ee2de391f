#pragma once

#include <cstddef>

namespace engine {

// An allocator for small objects that are created and destroyed all the time; main thread only. It keeps free lists of
// blocks of equal size, which is faster than the heap.
void* allocateSmall(size_t size);                                // allocates a block; throws std::bad_alloc
void freeSmall(void* place, size_t size);                        // frees a block of this size
void* reallocateSmall(void* place, size_t size, size_t newSize); // like std::realloc; a new size of 0 frees the block

}
