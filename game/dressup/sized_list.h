#pragma once

#include <algorithm>
#include <vector>

namespace Vestiary {

// A list with a fixed capacity and a variable size. A change of size allocates nothing, and the items keep their
// values.
template <class T> class SizedList {
public:
    explicit SizedList(size_t capacity) : items(capacity) {}
    void SetActiveSize(int size) { active = size < 0 ? 0 : std::min(size_t(size), items.size()); }
    size_t size() const { return active; }
    size_t capacity() const { return items.size(); }
    T& operator[](size_t index) { return items[index]; }
    auto begin() { return items.begin(); }
    auto end() { return items.begin() + ptrdiff_t(active); }

private:
    std::vector<T> items;
    size_t active = 0;
};

}
