/*
 * Replaces the program's global allocation functions with versions that count each request in a
 * per-thread counter and take the memory from the C heap. Since all of it comes from malloc or
 * aligned_alloc, each delete form can simply call free.
 */
#include "tests/support/allocations.h"

#include <cstdlib>
#include <new>

static thread_local size_t count;
size_t allocations() { return count; }

void* operator new(size_t size) {
    ++count;
    // malloc(0) may return null, which would look like a failure here, so an empty request takes
    // one byte.
    if (void* memory = std::malloc(size ? size : 1)) return memory;
    throw std::bad_alloc();
}
void* operator new[](size_t size) { return operator new(size); }
void* operator new(size_t size, const std::nothrow_t&) noexcept { // used by std::stable_sort
    ++count;
    return std::malloc(size ? size : 1);
}
void* operator new(size_t size, std::align_val_t alignment) {
    ++count;
    size_t step = size_t(alignment);
    // The size is rounded up to a multiple of the alignment: 40 bytes aligned to 32 become 64.
    if (void* memory = std::aligned_alloc(step, (size + step - 1) / step * step)) return memory;
    throw std::bad_alloc();
}
void* operator new[](size_t size, std::align_val_t alignment) { return operator new(size, alignment); }
void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete[](void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, size_t) noexcept { std::free(memory); }
void operator delete[](void* memory, size_t) noexcept { std::free(memory); }
void operator delete(void* memory, std::align_val_t) noexcept { std::free(memory); }
void operator delete[](void* memory, std::align_val_t) noexcept { std::free(memory); }
void operator delete(void* memory, size_t, std::align_val_t) noexcept { std::free(memory); }
void operator delete[](void* memory, size_t, std::align_val_t) noexcept { std::free(memory); }
