#pragma once

#include <cstddef>

// Number of heap allocations of this thread so far. Tests compare it before and after a piece of code.
size_t allocations();
