#pragma once

#include <BulletCollision/BroadphaseCollision/btDbvtBroadphase.h>

#include <vector>

namespace engine {

// Finds which boxes overlap, by the library's two trees: one of what moves, one of what rests. The library hangs each
// box beside its nearest neighbour, so a row of things that is made from one end to the other would hang there like a
// chain, along which each further one walks, and each that goes. Here what has grown too deep is hung anew.
struct BroadPhase final : btDbvtBroadphase {
    using btDbvtBroadphase::btDbvtBroadphase;
    btBroadphaseProxy* createProxy(const btVector3& low, const btVector3& high, int type, void* user, int group,
                                   int mask, btDispatcher* dispatcher) override;
    void setAabb(btBroadphaseProxy* proxy, const btVector3& low, const btVector3& high,
                 btDispatcher* dispatcher) override;
    void calculateOverlappingPairs(btDispatcher* dispatcher) override;

private:
    void moveToFixedSet(btDbvtProxy& proxy);
    void balance(btDbvt& tree, btDbvtNode* leaf);
    void gather(btDbvtNode* node);
    void rebuild(btDbvtNode* top, btDbvtNode** leaf, size_t count, btDbvtNode**& fork);
    std::vector<btDbvtNode*> leaves, forks; // kept for their memory
};

}
