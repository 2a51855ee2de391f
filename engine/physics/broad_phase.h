#pragma once

#include <BulletCollision/BroadphaseCollision/btDbvtBroadphase.h>

#include <vector>

namespace engine {

// Finds overlapping bounding boxes with Bullet's two trees, one for moving and one for resting objects. Bullet inserts
// each box beside its nearest neighbour, so objects that are created in a row would form a list instead of a tree, and
// inserting and removing would become slow. This class rebuilds subtrees that are too deep.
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
    std::vector<btDbvtNode*> leaves, forks; // kept to reuse their memory
};

}
