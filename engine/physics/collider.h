#pragma once

#include "engine/core/surface.h"
#include "engine/physics/body.h"

namespace engine {

struct ColliderState;

// Friction and bounciness of a surface.
class PhysicsMaterial : public Asset {
public:
    // If the modes of two materials differ, the one listed later applies.
    enum class Combine { Average, Minimum, Multiply, Maximum };
    float friction = 0.6f;       // while sliding
    float staticFriction = 0.6f; // while at rest
    float bounciness = 0;        // 0 to 1
    Combine frictionCombine = Combine::Average, bounceCombine = Combine::Average;
};

// A solid shape or, as a trigger, a region that reports the objects inside it. It belongs to the nearest body on its
// object or above; without one it is static.
class Collider : public Component {
public:
    Collider();
    ~Collider() override;

    bool isTrigger() const { return trigger; }
    void setTrigger(bool trigger);
    const Keep<PhysicsMaterial>& material() const { return theMaterial; }
    void setMaterial(const Keep<PhysicsMaterial>& material); // null: the default material
    Body* body() const;                                      // null for a static collider
    Bounds bounds() const;                                   // in the world's space
    Vector3 closestPoint(const Vector3& point) const;        // returns a point inside the collider unchanged
    // Disables collisions between the two colliders until one of them is destroyed, even if they are disabled in
    // between. `IgnoredCollisions` does the same for a limited time.
    void ignore(Collider& other) { countIgnored(other, 1); }
    // Changes what scripts have set for the two colliders. It doesn't affect the collisions that other code ignores.
    void ignoreForScripts(Collider& other, bool ignore);
    bool ignores(const Collider& other) const; // for any reason

    void onCreate() override;
    void onEnable() override;
    void onDisable() override;
    void onDestroy() override;
    void onTreeChange() override;

protected:
    void changeShape(); // call after the dimensions changed
    std::unique_ptr<ColliderState> state;

private:
    DESCRIBED;
    friend class IgnoredCollisions;
    void countIgnored(Collider& other, int change);
    bool trigger = false;
    Keep<PhysicsMaterial> theMaterial;
};

class BoxCollider : public Collider {
public:
    const Vector3& center() const { return theCenter; }
    void setCenter(const Vector3& center);
    const Vector3& size() const { return theSize; }
    void setSize(const Vector3& size);

private:
    DESCRIBED;
    Vector3 theCenter{0}, theSize{1};
};

class SphereCollider : public Collider {
public:
    const Vector3& center() const { return theCenter; }
    void setCenter(const Vector3& center);
    float radius() const { return theRadius; }
    void setRadius(float radius);

private:
    DESCRIBED;
    Vector3 theCenter{0};
    float theRadius = 0.5f;
};

class CapsuleCollider : public Collider {
public:
    const Vector3& center() const { return theCenter; }
    void setCenter(const Vector3& center);
    float radius() const { return theRadius; }
    void setRadius(float radius);
    float height() const { return theHeight; } // including both end caps
    void setHeight(float height);
    int direction() const { return axis; } // 0 to 2: along x, y or z
    void setDirection(int axis);

private:
    DESCRIBED;
    Vector3 theCenter{0};
    float theRadius = 0.5f, theHeight = 2;
    int axis = 1;
};

// A collider in the shape of a mesh. On a dynamic body it is always the mesh's convex hull, even without `convex`.
class MeshCollider : public Collider {
public:
    const Keep<Surface>& mesh() const { return theMesh; }
    void setMesh(const Keep<Surface>& mesh); // call this again after the points of the mesh changed
    bool isConvex() const { return convex; }
    void setConvex(bool convex);

private:
    DESCRIBED;
    Keep<Surface> theMesh;
    bool convex = false;
};

}
