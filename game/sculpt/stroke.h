#pragma once

#include "engine/graphics/skin_pose.h"
#include "game/sculpt/sculpting_assets.h"
#include "game/sculpt/shape_bounds.h"

enum class BrushState { None, Raise, Lower, Revert, Grab, Noise, Smooth, Stylize, SetHeight, Heightmap, Collider };
enum class BoundShape { Sphere, Box, Capsule };
enum class SculptType { VertexNormal, VertexDirection, SurfaceNormal, CustomDirection, CustomObjectForwardDirection };
enum class VertextNormalType { VertexNormal, VertexOrigin, VertexBake };
enum class RadiusType { Expontential, Linear };
enum class SmoothingType { LaplacianFilter, HCFilter };
enum class NoiseDirections { XYZ, XZ, XY, YZ, Z, Y, X, Centrical, VertexNormal };

struct AdditionalParams : engine::Counted {
    BrushState brushState = BrushState::Raise;
    SculptType sculptType = SculptType::SurfaceNormal; // direction in which Raise and Lower move vertices
    VertextNormalType vertexNormalType = VertextNormalType::VertexNormal;
    engine::Ref<engine::SceneObject> customDirObj; // its forward axis becomes `customDirObjVec`
    engine::Vector3 customDirObjVec{0}, customDir{0};
    RadiusType radiusType = RadiusType::Expontential; // how the brush fades towards its rim
    float targetHeight = 1;                           // height above the model's origin
    engine::Vector3 grabOrigin{0}, grabDirection{0};
    NoiseDirections noiseDirections = NoiseDirections::VertexNormal;
    SmoothingType smoothingType = SmoothingType::LaplacianFilter;
    engine::Keep<Plastrel_HeightmapBrushSrc> heightmapBrush;
    bool heightmapHorizontalBrush = true;
    float heightmapYRotationOffset = 0; // degrees
    bool distanceLimit = false;
    float distanceLimitUnits = 1; // maximum distance of a vertex from its position at rest
    engine::Ref<engine::SceneObject> goBrush;
    int brushShapeLayer = 128;
};

// One stroke: its brush, position and model. The worker gets its own copy.
class SculptingInputData : public engine::Counted {
public:
    SculptingInputData() = default;
    SculptingInputData(const SculptingInputData& other) { *this = other; }
    SculptingInputData& operator=(const SculptingInputData& other); // also copies `addParams`

    bool keepRefreshing = false; // true while the brush is held
    bool autoCloseSeams = true;
    float radius = 0.2f, intensity = 0.15f;
    engine::Vector3 worldPoint{0}, normalVector{0}, brushWorldEuler{0};
    engine::Vector3 mirrorWorldPoint{0}, mirrorNormalVector{0}, mirrorBrushWorldEuler{0};
    engine::Ref<Plastrel_Model> modelInput;
    TransformModelData modelTransformData;
    engine::Keep<AdditionalParams> addParams = engine::make<AdditionalParams>();
    bool shapeBrushEnabled = false;
    engine::Ref<engine::SceneObject> shapeBrush;
    engine::Keep<ShapeBoundBase> shapeBound;
    BoundShape boundShape = BoundShape::Sphere;
    bool enableMirror = false;
    engine::Vector3 surfaceNormal{0}, surfaceOffset{0};
    bool isCustomHit = false; // true: the stroke is a blow that bruises
    bool storedDeformationLimit = false;

    // --- measurements of a blow
    double totalStopwatch = 0; // start of the blow, seconds
    int64_t timeToKdtOnCustomHitSculpting = 0, timeToKdPassData = 0, timeInKdPassData = 0, timeThreadWaiting = 0; // ms
    int64_t timeThreadProcessing = 0, timeFinishOperation = 0;
    int processedVertexCount = 0, affectedVertexCount = 0;
    float maxColorIncrease = 0, avgDeformation = 0;

    bool isLimited = false;                       // true: a collider limits the brush; set on the main thread
    bool isHealing = false;                       // true: the stroke reverts the effect of others
    bool hasMoved = false;                        // true: a pass of a stroke with a volume has moved vertices
    std::shared_ptr<const engine::SkinPose> pose; // pose of the skin at the time of the stroke
    bool isPosed = false;                         // true: the model's `bakeVertices` are in `pose`
    void takePose();                              // stores the current pose; main thread only
};
