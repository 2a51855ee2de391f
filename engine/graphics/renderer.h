#pragma once

#include "engine/graphics/material.h"
#include "engine/graphics/mesh.h"
#include "engine/scene/object.h"

namespace engine {

class Camera;

// Holds the mesh of an object, whether it is shown or not.
class MeshFilter : public Component {
public:
    Keep<Mesh> sharedMesh;
    Mesh* mesh(); // this object's own copy, made on first access
    void setMesh(Mesh* mesh) { sharedMesh = mesh, own = mesh; }

private:
    Keep<Mesh> own;
};

enum class ShadowMode { Off, On, TwoSided, ShadowsOnly };
enum class MotionVectors { Camera, Object, None };

// Draws a mesh, with one material for each submesh.
class Renderer : public Component {
public:
    // A change to a shared material shows on all renderers that use it. `materials` gives this renderer copies of its
    // own, made on first access. To replace a material, write the whole list back.
    const std::vector<Keep<Material>>& sharedMaterials() const { return slots; }
    void setSharedMaterials(std::vector<Keep<Material>> materials);
    Material* sharedMaterial(int slot = 0) const {
        return slot >= 0 && size_t(slot) < slots.size() ? slots[size_t(slot)].get() : nullptr;
    }
    void setSharedMaterial(Material* material, int slot = 0);
    std::vector<Keep<Material>> materials();
    void setMaterials(std::vector<Keep<Material>> materials) { setSharedMaterials(std::move(materials)); }
    Material* material(int slot = 0); // this renderer's own copy

    // Values that override those of the materials: of one slot, or of all slots (-1).
    const PropertyBlock& block(int slot = -1) const;
    PropertyBlock& writeBlock(int slot = -1);
    void setBlock(const PropertyBlock& block, int slot = -1) { writeBlock(slot) = block; }
    void clearBlock(int slot = -1);
    const PropertyBlock* findBlock(int slot) const;

    ShadowMode shadows = ShadowMode::On;
    bool receiveShadows = true;
    uint32_t renderingLayers = 1; // bit mask; decals and lights affect renderers with which they share a bit
    int sortingOrder = 0;         // within a transparent queue; higher values are drawn in front
    int priority = 0;             // no effect; accepted for existing content
    MotionVectors motionVectors = MotionVectors::Object; // no effect; accepted for existing content
    bool occludedWhenDynamic = true, lightProbes = true; // no effect; accepted for existing content

    virtual Mesh* shownMesh(const Camera* /*seenBy*/ = nullptr) { return nullptr; } // null: nothing to draw
    virtual Matrix shownMatrix() { return object().matrix(); }
    // True if the winding of its triangles is reversed.
    virtual bool isMirrored() { return glm::determinant(glm::mat3(shownMatrix())) < 0; }
    virtual Bounds bounds();                                                   // in world space
    virtual Material& defaultMaterial() const { return Material::standard(); } // for slots without one
    bool isVisible() const;                                                    // a camera saw it in the last frame
    uint64_t lastSeen = 0;                                                     // frame number
    uint64_t hiddenInView = 0; // number of the view in which another level of detail replaces it

private:
    DESCRIBED;
    std::vector<Keep<Material>> slots;
    std::vector<Ref<Material>> owned;  // the copies among `slots`
    std::vector<PropertyBlock> blocks; // [0] for all slots, then one for each slot
};

// Draws the mesh of the `MeshFilter` on the same object.
class MeshRenderer : public Renderer {
public:
    Mesh* sharedMesh() const;
    void setSharedMesh(Mesh* mesh); // adds a `MeshFilter` if the object has none
    Mesh* shownMesh(const Camera* = nullptr) override;

private:
    mutable Ref<MeshFilter> filter;
};

// Draws a mesh that is deformed by bones and blend shapes.
class SkinnedMeshRenderer : public Renderer {
public:
    Keep<Mesh> sharedMesh;
    std::vector<Ref<SceneObject>> bones; // in the order of the mesh's bind poses
    Ref<SceneObject> rootBone;
    Bounds localBounds; // in the root bone's space; zero extents: computed from the bones
    int quality = 0;    // no effect: each vertex always follows all its bones
    bool updateWhenOffscreen = false, skinnedMotionVectors = true; // no effect; accepted for existing content

    float blendShapeWeight(int index) const { return size_t(index) < weights.size() ? weights[size_t(index)] : 0; }
    void setBlendShapeWeight(int index, float weight);
    // Writes the current shape into a mesh, in this object's space. Without `useScale`, that space ignores the object's
    // scale.
    void bake(Mesh& into, bool useScale = false);

    Mesh* shownMesh(const Camera* = nullptr) override; // in world space, computed once for all cameras and shadows
    Matrix shownMatrix() override { return isFaulty ? object().matrix() : Matrix(1); }
    bool isMirrored() override { return !pose.empty() && glm::determinant(glm::mat3(pose[0])) < 0; }
    Bounds bounds() override;

private:
    DESCRIBED;
    void takePose(std::vector<Matrix>& into, const Matrix& toTarget);
    void applyShapes();
    void measureBones();
    void deform(Mesh& into, const std::vector<Matrix>& pose);
    std::vector<float> weights; // 0 to 100
    Keep<Mesh> shown;
    std::vector<Matrix> pose, shownPose;
    std::vector<Vector3> shapedVertices, shapedNormals; // with blend shapes applied; empty while all weights are 0
    std::vector<Bounds> boneBounds; // for each bone, around the vertices that it moves; in mesh space
    uint32_t shapedVersion = 0, shownVersion = 0, boundsVersion = 0;
    bool shapesChanged = true, isFaulty = false;
    Ref<Mesh> shownOf;
    std::array<uint32_t, 10> copied{}; // versions of the lists that were copied to `shown`
};

}
