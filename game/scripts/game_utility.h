#pragma once

#include "engine/animation/spline.h"
#include "engine/graphics/renderer.h"
#include "engine/physics/physics.h"
#include "engine/ui/slider.h"

// The layers that objects had when `RecordLayers` was called, for `RestoreLayers`.
using LayerRecord = std::unordered_map<engine::Ref<engine::SceneObject>, int, engine::SameObject<engine::SceneObject>,
                                       engine::SameObject<engine::SceneObject>>;

// Helper functions for the game and its scripts. Scripts may replace each of them. `Ref` parameters may be null.
class GameUtility {
public:
    using SceneObject = engine::SceneObject;
    using Vector3 = engine::Vector3;
    using Quaternion = engine::Quaternion;
    template <class T> using Ref = engine::Ref<T>;
    template <class T> using Keep = engine::Keep<T>;
    template <class T> using Maybe = std::optional<T>;
    using Texts = std::vector<std::string>;

    // --- files; functions whose names begin with "Safe" log failures, and then return false or null
    static bool SafeWriteAllBytes(const std::string& outFile, const Maybe<std::string>& outBytes);
    static bool SafeWriteAllLines(const std::string& outFile, const Maybe<Texts>& outLines);
    static bool SafeWriteAllText(const std::string& outFile, const std::string& text);
    static Maybe<std::string> SafeReadAllBytes(const std::string& inFile);
    static Maybe<Texts> SafeReadAllLines(const std::string& inFile);
    static Maybe<std::string> SafeReadAllText(const std::string& inFile); // without a byte order mark
    static bool SafeClearDir(const std::string& folderPath);
    static bool SafeDeleteDir(const std::string& folderPath);
    static bool SafeDeleteFile(const std::string& filePath);
    static bool SafeRenameFile(const std::string& sourceFileName, const std::string& destFileName);
    static bool SafeCopyFile(const std::string& fromFile, const std::string& toFile);

    static void DeleteDirectory(const std::string& dirPath);
    static void CheckFileAndCreateDirWhenNeeded(const std::string& filePath);
    static void CheckDirAndCreateWhenNeeded(const std::string& folderPath);
    // Returns the files below the folder, at any depth: those with one of the extensions, such as ".lua" (in lower
    // case), or with `exclude` all others.
    static Maybe<Texts> GetSpecifyFilesInFolder(const std::string& path, const Maybe<Texts>& extensions = {},
                                                bool exclude = false);
    // The pattern is for names, such as "*.png" or "page?.txt".
    static Maybe<Texts> GetSpecifyFilesInFolder(const std::string& path, const std::string& pattern);
    static Maybe<Texts> GetAllFilesInFolder(const std::string& path);
    static Texts GetAllDirsInFolder(const std::string& path);
    static std::string GetFileExtension(const std::string& path);
    static std::string FormatToEnginePath(const std::string& path);
    static std::string FormatToSysFilePath(const std::string& path);
    static Maybe<std::string> FullPathToAssetPath(const std::string& full_path);
    static Maybe<std::string> GetMD5Hash(const std::string& input);
    static Maybe<std::string> GetFileMD5Hash(const std::string& filename);

    // --- transforms and values, for scripts
    static Vector3 GetPosition(SceneObject& transform);
    static void SetPosition(SceneObject& transform, const Vector3& position);
    static Quaternion GetRotation(SceneObject& transform);
    static void SetRotation(SceneObject& transform, const Quaternion& rotation);
    static Vector3 GetLocalPosition(SceneObject& transform, Ref<SceneObject> parent = {});
    static void SetLocalPosition(SceneObject& transform, const Vector3& localPosition);
    static Quaternion GetLocalRotation(SceneObject& transform, Ref<SceneObject> parent = {});
    static void SetLocalRotation(SceneObject& transform, const Quaternion& localRotation);
    static Vector3 GetLocalScale(SceneObject& transform);
    static void SetLocalScale(SceneObject& transform, const Vector3& localScale);
    static Vector3 GetEulerAngles(SceneObject& transform);
    static void SetEulerAngles(SceneObject& transform, const Vector3& eulerAngles);
    static Vector3 GetLocalEulerAngles(SceneObject& transform, Ref<SceneObject> parent = {});
    static Vector3 QuaternionToEulerAngles(const Quaternion& quaternion);
    static Vector3 CreateVector3(float x, float y, float z);
    static engine::Vector2 CreateVector2(float x, float y);
    static Quaternion CreateQuaternionEuler(float x, float y, float z);
    static float DistanceBetweenPoints(const Vector3& point1, const Vector3& point2);
    double GetCSTime(); // game time in seconds

    // --- objects and components
    static bool IsNull(const engine::Value& target);
    static void Destroy(Ref<engine::Object> target); // destroys it immediately
    static engine::Component* FindObjectOfType(const engine::Class& type);
    static SceneObject* GetTopmostParent(Ref<SceneObject> transform);
    // Searches the object itself, and then its parents.
    static SceneObject* FindGameObjectInParents(Ref<SceneObject> go, const std::string& name);
    // Searches below the parent. The name may be a path, such as "a/b". Direct children come before deeper ones.
    static SceneObject* RecursiveSearchChildren(Ref<SceneObject> parent, const std::string& childName);
    static void SetGameObjectLayer(Ref<SceneObject> go, int layer, bool includeChildren = true);
    static LayerRecord RecordLayers(Ref<SceneObject> root);
    static void RestoreLayers(const LayerRecord& layers);
    static void RemoveComponentIfExits(Ref<SceneObject> obj, const engine::Class& type);
    static void RemoveComponentsIfExits(Ref<SceneObject> obj, const engine::Class& type);
    static void RemoveComponentImmediateIfExists(Ref<SceneObject> obj, const engine::Class& type);
    static void RemoveComponentsImmediateIfExists(Ref<SceneObject> obj, const engine::Class& type);
    template <class T> static void RemoveComponentIfExists(Ref<SceneObject> obj) {
        RemoveComponentIfExits(obj, engine::classOf<T>());
    }
    template <class T> static void RemoveComponentsIfExists(Ref<SceneObject> obj) {
        RemoveComponentsIfExits(obj, engine::classOf<T>());
    }
    template <class T> static void RemoveComponentImmediateIfExists(Ref<SceneObject> obj) {
        RemoveComponentImmediateIfExists(obj, engine::classOf<T>());
    }
    template <class T> static void RemoveComponentsImmediateIfExists(Ref<SceneObject> obj) {
        RemoveComponentsImmediateIfExists(obj, engine::classOf<T>());
    }
    static void OnRangeSliderValueChangeCallBack(Ref<engine::RangeSlider> slider,
                                                 std::function<void(float, float, int)> callback);

    // --- physics; layer masks may be signed or unsigned
    static bool RayCastUtil(const Vector3& origin, const Vector3& direction, engine::Hit& hitInfo, float maxDistance,
                            int64_t layerMask, engine::Triggers queryTriggerInteraction = engine::Triggers::Default);
    static bool Raycast(const Vector3& start, const Vector3& end, int64_t layerMask, Vector3& hitPoint,
                        Ref<SceneObject>& hitObject);
    // Applies to all colliders of the objects and their children. Skips pairs with a trigger unless `IncludingTrigger`.
    static void IgnoreCollision(Ref<SceneObject> gameObject1, Ref<SceneObject> gameObject2, bool ignore,
                                bool IncludingTrigger = false);
    static void IgnoreCollision(Ref<SceneObject> gameObject, Ref<engine::Collider> collider, bool ignore,
                                bool IncludingTrigger = false);
    // Applies to the objects' own colliders only. Skips pairs of two triggers unless `IncludingTrigger`.
    static void IgnoreCollision2(Ref<SceneObject> gameObject1, Ref<SceneObject> gameObject2, bool ignore,
                                 bool IncludingTrigger = true);
    static void IgnoreSelfCollision(Ref<SceneObject> gameObject, bool ignore, bool IncludingTrigger = false);
    static void IgnoreLayerCollision(int layer1, int layer2, bool ignore);
    static void PausePhysics(bool pause);
    static void PauseGame();
    static void ResumeGame();
    // The value of `World::simulatesByItself` before physics was paused; null while it isn't paused.
    static inline engine::PerWorld<std::optional<bool>> originSimulationMode;

    // --- materials
    static void MakeShaderInvisible(Ref<SceneObject> m_go, Ref<engine::Shader> m_shader);
    static void MakeShaderInvisible(Ref<SceneObject> m_go, const std::string& keyword);
    static Maybe<std::vector<Keep<engine::Material>>> CloneMaterials(Ref<engine::Renderer> renderer);
    static Keep<engine::Material> CloneMaterial(Ref<engine::Material> material);
    static Maybe<engine::PropertyBlock> GetMaterialPropertyBlock(Ref<engine::Renderer> renderer, int index = 0);
    static void SetMaterialPropertyBlock(Ref<engine::Renderer> renderer,
                                         const Maybe<engine::PropertyBlock>& propertyBlock, int index = 0);

    // --- comparing and converting; all but `ModifyKnotPosition` can be called from any thread
    static bool IsColorApproximatelyEqual(const engine::Color& a, const engine::Color& b); // ignores alpha
    static bool IsVectorsApproximatelyEqual(const Vector3& a, const Vector3& b); // less than a millimetre apart
    static engine::Color HexToColor(const std::string& hex);                     // white if the text is invalid
    static void ModifyKnotPosition(Ref<engine::SplineContainer> spline, int knotIndex, const Vector3& pos);
};

struct HierarchyExtension {
    // Searches the object itself, and then its children depth-first.
    static engine::SceneObject* FindChildRecursive(engine::Ref<engine::SceneObject> parent, std::string_view name);
};
struct EnumerableExtension {
    static float Sum(const std::vector<float>& source);
};
