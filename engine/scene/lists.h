#pragma once

#include <algorithm>
#include <vector>

namespace engine {

// What is young ends first, and a scene may hold very much of it.
template <class T> void eraseFromBack(std::vector<T*>& list, const T* gone) {
    auto found = std::find(list.rbegin(), list.rend(), gone);
    if (found != list.rend()) list.erase(std::next(found).base());
}

}
