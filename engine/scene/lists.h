#pragma once

#include <algorithm>
#include <vector>

namespace engine {

// Searches from the back, because new objects are usually removed first and a scene may hold very many.
template <class T> void eraseFromBack(std::vector<T*>& list, const T* gone) {
    auto found = std::find(list.rbegin(), list.rend(), gone);
    if (found != list.rend()) list.erase(std::next(found).base());
}

// Appends an entry unless the list already contains it.
template <class List, class T> void addOnce(List& list, const T& one) {
    if (std::find(list.begin(), list.end(), one) == list.end()) list.push_back(one);
}

}
