#pragma once

#include "game/sculpt/plastrel_model.h"

// Simple meshes around the origin. Resolutions outside their limits are clamped.
struct PlastrelGeometry_Plane {
    static engine::Keep<engine::Mesh> GetPrimitive(int resolution, float length, float width,
                                                   const std::string& meshName);
};

struct PlastrelGeometry_Cube {
    static engine::Keep<engine::Mesh> GetPrimitive(int resolution, float length, float width, float height,
                                                   const std::string& meshName);
};

// `slicesMax` and `verticalMax` are the angles that the sphere covers, in degrees.
struct PlastrelGeometry_Sphere {
    static engine::Keep<engine::Mesh> GetPrimitive(int segments, int stack, float radius, int slicesMax,
                                                   int verticalMax, const std::string& meshName);
};

struct PlastrelGeometry_Torus {
    static engine::Keep<engine::Mesh> GetPrimitive(int segments, int stack, float radius, float thickness,
                                                   const std::string& meshName);
};

struct PlastrelGeometry_Cone {
    static engine::Keep<engine::Mesh> GetPrimitive(int resolution, float height, float topRadius, float botRadius,
                                                   const std::string& meshName);
};

// Gives its object a simple mesh, such as a sphere. Recreates the mesh when a setting changes, until the object becomes
// sculptable.
class Plastrel_ProceduralPrimitives : public engine::Component {
public:
    enum class PrimitiveType { Plane, Cube, Sphere, Torus, Cone };
    PrimitiveType primitiveType = PrimitiveType::Plane;
    bool updateEveryFrame = true;
    engine::Ref<Plastrel_Model> model;
    float priv_planeLength = 1, priv_planeWidth = 1;
    int priv_planeRes = 8;
    float priv_cubeLength = 1, priv_cubeWidth = 1, priv_cubeHeight = 1;
    int priv_cubeRes = 8;
    float priv_sphereRadius = 1;
    int priv_sphereSegments = 32, priv_sphereStack = 32, priv_sphereHorizSlice = 360, priv_sphereVertSlice = 180;
    float priv_torusThickness = 0.3f, priv_torusRadius = 1;
    int priv_torusSegments = 24, priv_torusStack = 24;
    float priv_coneHeight = 1, priv_coneTopRadius = 0.1f, priv_coneBotRadius = 0.7f;
    int priv_coneResolution = 18;
    engine::Ref<engine::MeshFilter> meshComponent;

    void ProceduralPrimitives_Generate(PrimitiveType shape);
    static engine::SceneObject& generate();    // creates an object with a plane
    void setModel(Plastrel_Model& sculptable); // for a model that starts; it reads the mesh afterwards

    void onCreate() override;
    void onFrame() override;

private:
    std::array<float, 21> values() const;
    std::optional<std::array<float, 21>> shown;
};
