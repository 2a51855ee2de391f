#pragma once

namespace engine {

// The system gives memory page by page, to whoever first writes there, and a frame that makes a mesh would wait for
// hundreds of them. So the heap grows in large steps and keeps what it has, and the pool fetches each new step's pages.
void keepMemory();      // at a program's start
void growMemory();      // some frames before much is made
void fetchMoreMemory(); // once a frame

}
