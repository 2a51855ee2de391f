#pragma once

#include <cstddef>

namespace engine {

// Memory for small things that come and go all the time, for the main thread. Those of one size lie side by side, and a
// place that is given back serves the next one: neither takes the heap's time.
void* takePlace(size_t size); // throws std::bad_alloc
void givePlace(void* place, size_t size);
void* changePlace(void* place, size_t size, size_t newSize); // as std::realloc; 0 gives it back

}
