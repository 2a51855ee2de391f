#pragma once

#include <algorithm>
#include <vector>

namespace engine {

// What is young ends first, and a scene may hold very much of it.
template <class T> void eraseFromBack(std::vector<T*>& list, const T* gone) {
    auto found = std::find(list.rbegin(), list.rend(), gone);
    if (found != list.rend()) list.erase(std::next(found).base());
}

// At the end, unless it is there already.
template <class List, class T> void addOnce(List& list, const T& one) {
    if (std::find(list.begin(), list.end(), one) == list.end()) list.push_back(one);
}

}
