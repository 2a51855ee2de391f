#pragma once

namespace engine {

// The system maps each page of memory at the first write to it, so a frame that creates a mesh would wait for hundreds
// of page faults. To avoid this, the heap grows in large steps, keeps freed memory, and a pool thread maps new pages in
// advance.
void keepMemory();   // call at the program's start
void growMemory();   // call some frames before large allocations
void mapNewMemory(); // call once a frame

}
