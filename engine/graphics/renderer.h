#pragma once

#include "engine/graphics/material.h"
#include "engine/graphics/mesh.h"
#include "engine/scene/object.h"

namespace engine {

class Camera;

// Which mesh an object has, shown or not.
class MeshFilter : public Component {
public:
    Keep<Mesh> sharedMesh;
    Mesh* mesh(); // a copy of its own, made on first access
    void setMesh(Mesh* mesh) { sharedMesh = mesh, own = mesh; }

private:
    Keep<Mesh> own;
};

enum class ShadowMode { Off, On, TwoSided, ShadowsOnly };
enum class MotionVectors { Camera, Object, None };

// Shows something with materials, one a submesh.
class Renderer : public Component {
public:
    // Shared materials are seen by all who use them. `materials` gives this renderer copies of its own, made on first
    // access. Both are lists to read and to write back.
    const std::vector<Keep<Material>>& sharedMaterials() const { return slots; }
    void setSharedMaterials(std::vector<Keep<Material>> materials);
    Material* sharedMaterial(int slot = 0) const {
        return slot >= 0 && size_t(slot) < slots.size() ? slots[size_t(slot)].get() : nullptr;
    }
    void setSharedMaterial(Material* material, int slot = 0);
    std::vector<Keep<Material>> materials();
    void setMaterials(std::vector<Keep<Material>> materials) { setSharedMaterials(std::move(materials)); }
    Material* material(int slot = 0); // its own copy

    // Values laid over the materials: of one slot, or of all (-1).
    const PropertyBlock& block(int slot = -1) const;
    PropertyBlock& writeBlock(int slot = -1);
    void setBlock(const PropertyBlock& block, int slot = -1) { writeBlock(slot) = block; }
    void clearBlock(int slot = -1);
    const PropertyBlock* blockOrNone(int slot) const;

    ShadowMode shadows = ShadowMode::On;
    bool receiveShadows = true;
    uint32_t renderingLayers = 1; // decals and lights look for a common bit
    int sortingOrder = 0;         // among transparent things of one queue: higher ones lie in front
    int priority = 0;
    MotionVectors motionVectors = MotionVectors::Object; // kept for content
    bool occludedWhenDynamic = true, lightProbes = true; // kept for content

    virtual Mesh* shownMesh(const Camera* /*seenBy*/ = nullptr) { return nullptr; } // none: nothing to draw
    virtual Matrix shownMatrix() { return object().matrix(); }
    virtual bool isMirrored() {
        return glm::determinant(glm::mat3(shownMatrix())) < 0;
    }                                                                        // its triangles turn the other way
    virtual Bounds bounds();                                                 // in the world
    virtual Material& usualMaterial() const { return Material::standard(); } // where a slot has none
    bool isVisible() const;                                                  // a camera saw it in the last frame
    uint64_t lastSeen = 0;                                                   // a frame
    uint64_t hiddenFrom = 0; // the view that shows another level of detail

private:
    DESCRIBED;
    std::vector<Keep<Material>> slots;
    std::vector<Ref<Material>> owned;  // those of `slots` that are copies
    std::vector<PropertyBlock> blocks; // [0] for all, then one a slot
};

// Shows the mesh of the MeshFilter beside it.
class MeshRenderer : public Renderer {
public:
    Mesh* sharedMesh() const;
    void setSharedMesh(Mesh* mesh); // gives the object a MeshFilter when it has none
    Mesh* shownMesh(const Camera* = nullptr) override;

private:
    mutable Ref<MeshFilter> filter;
};

// A mesh that follows bones and blend shapes.
class SkinnedMeshRenderer : public Renderer {
public:
    Keep<Mesh> sharedMesh;
    std::vector<Ref<SceneObject>> bones; // as the mesh's bind poses count them
    Ref<SceneObject> rootBone;
    Bounds localBounds; // around the root bone; empty: the mesh's own, widened
    int quality = 0;    // kept for content: every vertex follows all its bones
    bool updateWhenOffscreen = false;
    bool skinnedMotionVectors = true; // kept for content

    float blendShapeWeight(int index) const { return size_t(index) < weights.size() ? weights[size_t(index)] : 0; }
    void setBlendShapeWeight(int index, float weight);
    // The present shape in the space of this object (without its scale, unless asked for).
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
    std::vector<Vector3> shapedVertices, shapedNormals; // with blend shapes, where any counts
    std::vector<Bounds> boneBounds;                     // of what hangs on each bone, in its own space
    uint32_t shapedVersion = 0, shownVersion = 0, boundsVersion = 0;
    bool shapesChanged = true, isFaulty = false;
    Ref<Mesh> shownOf;
    std::array<uint32_t, 10> copied{}; // versions of the lists that `shown` has copies of
};

}
