/*
 * Keeps both trees of the base class shallow while boxes enter them or change between them. Each
 * path that puts a new leaf into a tree ends in `balance`, which measures the depth of that leaf
 * alone. If it is too deep, `balance` climbs from it, collects the leaves and inner nodes of a
 * subtree in the shared vectors `leaves` and `forks`, and `rebuild` links the same nodes anew. No
 * node is allocated or freed, so each proxy's `leaf` pointer stays valid.
 */
#include "engine/physics/broad_phase.h"

#include <algorithm>
#include <bit>

namespace engine {

btBroadphaseProxy* BroadPhase::createProxy(const btVector3& low, const btVector3& high, int type, void* user, int group,
                                           int mask, btDispatcher* dispatcher) {
    btBroadphaseProxy* made = btDbvtBroadphase::createProxy(low, high, type, user, group, mask, dispatcher);
    balance(m_sets[DYNAMIC_SET], static_cast<btDbvtProxy*>(made)->leaf);
    return made;
}

void BroadPhase::setAabb(btBroadphaseProxy* proxy, const btVector3& low, const btVector3& high,
                         btDispatcher* dispatcher) {
    auto* moved = static_cast<btDbvtProxy*>(proxy);
    // Must be read before the base call, which changes the stage when it takes the box out of the
    // resting tree.
    bool rested = moved->stage == STAGECOUNT;
    btDbvtBroadphase::setAabb(proxy, low, high, dispatcher);
    if (rested && moved->stage != STAGECOUNT) balance(m_sets[DYNAMIC_SET], moved->leaf);
}

// Moves the boxes of resting objects to their own tree, as the base class does, but keeps that tree balanced.
void BroadPhase::calculateOverlappingPairs(btDispatcher* dispatcher) {
    // Boxes that have not moved since the step before last.
    btDbvtProxy*& still = m_stageRoots[(m_stageCurrent + 1) % STAGECOUNT];
    if (still) m_needcleanup = true;
    // Empties this list before the base class advances to the same stage, so that it finds nothing
    // left to move by itself.
    while (still) {
        btDbvtProxy& proxy = *still;
        if ((still = proxy.links[1])) still->links[0] = nullptr;
        moveToFixedSet(proxy);
    }
    btDbvtBroadphase::calculateOverlappingPairs(dispatcher);
}

void BroadPhase::moveToFixedSet(btDbvtProxy& proxy) {
    btDbvtProxy*& resting = m_stageRoots[STAGECOUNT];
    proxy.links[0] = nullptr;
    proxy.links[1] = resting;
    if (resting) resting->links[0] = &proxy;
    resting = &proxy;
    proxy.stage = STAGECOUNT;
    m_sets[DYNAMIC_SET].remove(proxy.leaf);
    proxy.leaf = m_sets[FIXED_SET].insert(btDbvtVolume::FromMM(proxy.m_aabbMin, proxy.m_aabbMax), &proxy);
    m_fixedleft = m_sets[FIXED_SET].m_leaves;
    balance(m_sets[FIXED_SET], proxy.leaf);
}

// For example, 1000 leaves have a bit width of 10, which allows a depth of 28.
static int allowedDepth(size_t leaves) { return 8 + 2 * int(std::bit_width(leaves)); }

// Rebuilds the smallest subtree around the leaf that is too deep for its number of leaves.
void BroadPhase::balance(btDbvt& tree, btDbvtNode* leaf) {
    int depth = 0;
    for (btDbvtNode* node = leaf; node->parent; node = node->parent) ++depth;
    if (depth <= allowedDepth(size_t(tree.m_leaves))) return;
    leaves.assign(1, leaf);
    forks.clear();
    btDbvtNode* top = leaf;
    // In a pure list this stops 19 levels up, with 20 leaves: their bit width of 5 allows only 18.
    for (int height = 0; top->parent && height <= allowedDepth(leaves.size()); ++height) {
        // `top` itself stays in place under its parent, so n leaves need exactly n - 2 forks.
        if (height > 0) forks.push_back(top);
        btDbvtNode* parent = top->parent;
        gather(parent->childs[parent->childs[0] == top]);
        top = parent;
    }
    btDbvtNode** fork = forks.data();
    rebuild(top, leaves.data(), leaves.size(), fork);
}

void BroadPhase::gather(btDbvtNode* node) {
    if (node->isleaf()) return leaves.push_back(node);
    forks.push_back(node);
    for (btDbvtNode* child : node->childs) gather(child);
}

// Builds a balanced subtree: each side gets half of the leaves.
void BroadPhase::rebuild(btDbvtNode* top, btDbvtNode** leaf, size_t count, btDbvtNode**& fork) {
    top->volume = leaf[0]->volume;
    for (size_t i = 1; i < count; ++i) Merge(top->volume, leaf[i]->volume, top->volume);
    int axis = top->volume.Extents().maxAxis();
    size_t half = count / 2;
    // Splits by count, not by position, so neither side is empty even when all centres coincide.
    std::nth_element(leaf, leaf + half, leaf + count, [axis](btDbvtNode* a, btDbvtNode* b) {
        return a->volume.Center()[axis] < b->volume.Center()[axis];
    });
    for (int side : {0, 1}) {
        btDbvtNode** first = side ? leaf + half : leaf;
        size_t size = side ? count - half : half;
        // `fork` is a reference, so the whole recursion takes nodes from one sequence and uses
        // none twice.
        btDbvtNode* child = top->childs[side] = size == 1 ? *first : *fork++;
        child->parent = top;
        if (size > 1) rebuild(child, first, size, fork);
    }
}

}
