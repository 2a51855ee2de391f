#pragma once

#include "engine/core/surface.h"
#include "engine/physics/body.h"

namespace engine {

struct ColliderState;

// How a surface rubs and bounces.
class PhysicsMaterial : public Asset {
public:
    enum class Combine { Average, Minimum, Multiply, Maximum }; // the later one of two materials decides
    float friction = 0.6f;                                      // while sliding
    float staticFriction = 0.6f;                                // while at rest
    float bounciness = 0;                                       // 0 to 1
    Combine frictionCombine = Combine::Average, bounceCombine = Combine::Average;
};

// A solid form, or, as a trigger, a region that notices who is in it. It belongs to the nearest body at or above it;
// without one it stands still.
class Collider : public Component {
public:
    Collider();
    ~Collider() override;

    bool isTrigger() const { return trigger; }
    void setTrigger(bool trigger);
    const Keep<PhysicsMaterial>& material() const { return theMaterial; }
    void setMaterial(const Keep<PhysicsMaterial>& material); // none: the usual one
    Body* body() const;                                      // none when it belongs to none
    Bounds bounds() const;                                   // in the world
    Vector3 closestPoint(const Vector3& point) const;        // the point itself when it is inside
    // Until restored, or until one of them is destroyed; switching them off and on changes nothing.
    void ignore(Collider& other, bool ignore = true);
    bool ignores(const Collider& other) const;

    void onCreate() override;
    void onEnable() override;
    void onDisable() override;
    void onDestroy() override;
    void onTreeChange() override;

protected:
    void changeShape(); // after its measures changed
    std::unique_ptr<ColliderState> state;

private:
    DESCRIBED;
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
    float height() const { return theHeight; } // with both caps
    void setHeight(float height);
    int direction() const { return axis; } // 0 to 2: along x, y or z
    void setDirection(int axis);

private:
    DESCRIBED;
    Vector3 theCenter{0};
    float theRadius = 0.5f, theHeight = 2;
    int axis = 1;
};

// On a body that physics moves it is the hull of its mesh, whatever `convex` says.
class MeshCollider : public Collider {
public:
    const Keep<Surface>& mesh() const { return theMesh; }
    void setMesh(const Keep<Surface>& mesh); // also after its points changed
    bool isConvex() const { return convex; }
    void setConvex(bool convex);

private:
    DESCRIBED;
    Keep<Surface> theMesh;
    bool convex = false;
};

}
