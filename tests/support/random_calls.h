#pragma once

#include <cstdint>

// Calls whatever is described with whatever a script might pass, `rounds` times each. Runs in a process of its own
// (see random_calls_test.cpp), since some operations delete folders or quit the game.
int makeRandomCalls(uint64_t seed, int rounds);
