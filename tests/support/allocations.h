#pragma once

#include <cstddef>

// How often this thread took memory since the program began; the difference around a piece of code is what it cost.
size_t allocations();
