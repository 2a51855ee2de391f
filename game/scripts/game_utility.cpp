#include "game/scripts/game_utility.h"

#include "engine/scene/time_stop.h"
#include "game/base/logger.h"
#include "game/render/switch_material_invisible.h"

#include <numeric>

using namespace engine;
using Varnholt::Logger;

#define HOTFIX_HERE(Result, operation, ...) HOTFIX_STATIC(GameUtility, Result, operation, __VA_ARGS__)

// --- transforms and values

Vector3 GameUtility::GetPosition(SceneObject& transform) {
    HOTFIX_HERE(Vector3, GetPosition, transform);
    return transform.position();
}

void GameUtility::SetPosition(SceneObject& transform, const Vector3& position) {
    HOTFIX_HERE(void, SetPosition, transform, position);
    transform.setPosition(position);
}

Quaternion GameUtility::GetRotation(SceneObject& transform) {
    HOTFIX_HERE(Quaternion, GetRotation, transform);
    return transform.rotation();
}

void GameUtility::SetRotation(SceneObject& transform, const Quaternion& rotation) {
    HOTFIX_HERE(void, SetRotation, transform, rotation);
    transform.setRotation(rotation);
}

Vector3 GameUtility::GetLocalPosition(SceneObject& transform, Ref<SceneObject> parent) {
    HOTFIX_HERE(Vector3, GetLocalPosition, transform, parent);
    return parent ? parent->toLocal(transform.position()) : transform.localPosition();
}

void GameUtility::SetLocalPosition(SceneObject& transform, const Vector3& localPosition) {
    HOTFIX_HERE(void, SetLocalPosition, transform, localPosition);
    transform.setLocalPosition(localPosition);
}

Quaternion GameUtility::GetLocalRotation(SceneObject& transform, Ref<SceneObject> parent) {
    HOTFIX_HERE(Quaternion, GetLocalRotation, transform, parent);
    return parent ? inverse(parent->rotation()) * transform.rotation() : transform.localRotation();
}

void GameUtility::SetLocalRotation(SceneObject& transform, const Quaternion& localRotation) {
    HOTFIX_HERE(void, SetLocalRotation, transform, localRotation);
    transform.setLocalRotation(localRotation);
}

Vector3 GameUtility::GetLocalScale(SceneObject& transform) {
    HOTFIX_HERE(Vector3, GetLocalScale, transform);
    return transform.localScale();
}

void GameUtility::SetLocalScale(SceneObject& transform, const Vector3& localScale) {
    HOTFIX_HERE(void, SetLocalScale, transform, localScale);
    transform.setLocalScale(localScale);
}

Vector3 GameUtility::GetEulerAngles(SceneObject& transform) {
    HOTFIX_HERE(Vector3, GetEulerAngles, transform);
    return transform.eulerAngles();
}

void GameUtility::SetEulerAngles(SceneObject& transform, const Vector3& eulerAngles) {
    HOTFIX_HERE(void, SetEulerAngles, transform, eulerAngles);
    transform.setEulerAngles(eulerAngles);
}

Vector3 GameUtility::GetLocalEulerAngles(SceneObject& transform, Ref<SceneObject> parent) {
    HOTFIX_HERE(Vector3, GetLocalEulerAngles, transform, parent);
    return QuaternionToEulerAngles(GetLocalRotation(transform, parent));
}

Vector3 GameUtility::QuaternionToEulerAngles(const Quaternion& quaternion) {
    HOTFIX_HERE(Vector3, QuaternionToEulerAngles, quaternion);
    return eulerAngles(quaternion);
}

Vector3 GameUtility::CreateVector3(float x, float y, float z) {
    HOTFIX_HERE(Vector3, CreateVector3, x, y, z);
    return {x, y, z};
}

Vector2 GameUtility::CreateVector2(float x, float y) {
    HOTFIX_HERE(Vector2, CreateVector2, x, y);
    return {x, y};
}

Quaternion GameUtility::CreateQuaternionEuler(float x, float y, float z) {
    HOTFIX_HERE(Quaternion, CreateQuaternionEuler, x, y, z);
    return euler(x, y, z);
}

float GameUtility::DistanceBetweenPoints(const Vector3& point1, const Vector3& point2) {
    HOTFIX_HERE(float, DistanceBetweenPoints, point1, point2);
    return distance(point1, point2);
}

double GameUtility::GetCSTime() {
    HOTFIX_HERE(double, GetCSTime, *this);
    return World::current().clock.time;
}

// --- objects and components

bool GameUtility::IsNull(const Value& target) {
    HOTFIX_HERE(bool, IsNull, target);
    return target.isNone();
}

void GameUtility::Destroy(Ref<Object> target) {
    HOTFIX_HERE(void, Destroy, target);
    if (auto* object = dynamic_cast<SceneObject*>(target.get())) object->destroyNow();
    else if (auto* component = dynamic_cast<Component*>(target.get())) SceneObject::destroyNow(*component);
    else if (auto* asset = dynamic_cast<Counted*>(target.get())) asset->destroy();
}

Component* GameUtility::FindObjectOfType(const Class& type) {
    HOTFIX_HERE(Component*, FindObjectOfType, type);
    return World::current().first(type);
}

SceneObject* GameUtility::GetTopmostParent(Ref<SceneObject> transform) {
    HOTFIX_HERE(SceneObject*, GetTopmostParent, transform);
    return transform ? &transform->root() : nullptr;
}

SceneObject* GameUtility::FindGameObjectInParents(Ref<SceneObject> go, const std::string& name) {
    HOTFIX_HERE(SceneObject*, FindGameObjectInParents, go, name);
    SceneObject* at = go;
    while (at && at->name() != name) at = at->parent();
    return at;
}

static SceneObject* searchBelow(SceneObject& parent, const std::string& name) {
    if (SceneObject* direct = parent.child(name)) return direct;
    for (SceneObject* child : parent.children())
        if (SceneObject* found = searchBelow(*child, name)) return found;
    return nullptr;
}

SceneObject* GameUtility::RecursiveSearchChildren(Ref<SceneObject> parent, const std::string& childName) {
    HOTFIX_HERE(SceneObject*, RecursiveSearchChildren, parent, childName);
    if (!parent) Logger::Warning(std::string("RecursiveSearchChildren: parent is null"));
    else if (childName.empty()) Logger::Warning(std::string("RecursiveSearchChildren: childName is null or empty"));
    else return searchBelow(*parent, childName);
    return nullptr;
}

void GameUtility::SetGameObjectLayer(Ref<SceneObject> go, int layer, bool includeChildren) {
    HOTFIX_HERE(void, SetGameObjectLayer, go, layer, includeChildren);
    if (!go) return;
    if (includeChildren) go->setLayerOfTree(layer);
    else go->setLayer(layer);
}

LayerRecord GameUtility::RecordLayers(Ref<SceneObject> root) {
    HOTFIX_HERE(LayerRecord, RecordLayers, root);
    LayerRecord layers;
    if (root) root->visit([&](SceneObject& object) { layers[object] = object.layer(); });
    return layers;
}

void GameUtility::RestoreLayers(const LayerRecord& layers) {
    HOTFIX_HERE(void, RestoreLayers, layers);
    for (auto& [object, layer] : layers)
        if (object) object->setLayer(layer);
}

void GameUtility::RemoveComponentIfExits(Ref<SceneObject> obj, const Class& type) {
    HOTFIX_HERE(void, RemoveComponentIfExits, obj, type);
    if (Component* found = obj ? obj->get(type) : nullptr) SceneObject::destroy(*found);
}

void GameUtility::RemoveComponentsIfExits(Ref<SceneObject> obj, const Class& type) {
    HOTFIX_HERE(void, RemoveComponentsIfExits, obj, type);
    if (!obj) return;
    for (Component* found : obj->all(type)) SceneObject::destroy(*found);
}

void GameUtility::RemoveComponentImmediateIfExists(Ref<SceneObject> obj, const Class& type) {
    HOTFIX_HERE(void, RemoveComponentImmediateIfExists, obj, type);
    if (Component* found = obj ? obj->get(type) : nullptr) SceneObject::destroyNow(*found);
}

void GameUtility::RemoveComponentsImmediateIfExists(Ref<SceneObject> obj, const Class& type) {
    HOTFIX_HERE(void, RemoveComponentsImmediateIfExists, obj, type);
    while (Component* found = obj ? obj->get(type) : nullptr) SceneObject::destroyNow(*found);
}

void GameUtility::OnRangeSliderValueChangeCallBack(Ref<RangeSlider> slider,
                                                   std::function<void(float, float, int)> callback) {
    HOTFIX_HERE(void, OnRangeSliderValueChangeCallBack, slider, callback);
    if (slider && callback) slider->onValueChanged.add(std::move(callback));
}

// --- physics

// Calls the script that replaces a ray function, if there is one. The script returns the hit as additional results.
static bool rayByScript(HotfixSlot& slot, std::initializer_list<Value> arguments,
                        std::initializer_list<Value*> results) {
    if (!hotfixApplies(slot)) return false;
    Value given[3];
    Keep<Function> function = slot.function;
    WithinHotfix within(slot, nullptr);
    function->invoke(arguments.begin(), arguments.size(), given, results.size());
    for (size_t i = 0; i < results.size(); ++i) *results.begin()[i] = given[i];
    return true;
}

bool GameUtility::RayCastUtil(const Vector3& origin, const Vector3& direction, Hit& hitInfo, float maxDistance,
                              int64_t layerMask, Triggers queryTriggerInteraction) {
    HotfixSlot& slot = HotfixPoint<GameUtility, "RayCastUtil">::slot;
    Value isHit, hit;
    if (rayByScript(slot, {origin, direction, maxDistance, layerMask, int(queryTriggerInteraction)}, {&isHit, &hit})) {
        hitInfo = hit ? TypeOf<Hit>::from(hit) : Hit();
        return isHit.flag();
    }
    hitInfo = ::physics().ray(origin, direction, maxDistance, uint32_t(layerMask), queryTriggerInteraction);
    return bool(hitInfo);
}

bool GameUtility::Raycast(const Vector3& start, const Vector3& end, int64_t layerMask, Vector3& hitPoint,
                          Ref<SceneObject>& hitObject) {
    HotfixSlot& slot = HotfixPoint<GameUtility, "Raycast">::slot;
    Value isHit, point, object;
    if (rayByScript(slot, {start, end, layerMask}, {&isHit, &point, &object})) {
        hitPoint = Vector3(point.vector());
        hitObject = object.as<SceneObject>();
        return isHit.flag();
    }
    Hit hit = ::physics().line(start, end, uint32_t(layerMask));
    hitPoint = hit ? hit.point : Vector3(0);
    hitObject = hit.object();
    return bool(hit);
}

static std::vector<Collider*> collidersOf(const Ref<SceneObject>& object) {
    return object ? object->allInChildren<Collider>(true) : std::vector<Collider*>();
}

void GameUtility::IgnoreCollision(Ref<SceneObject> gameObject1, Ref<SceneObject> gameObject2, bool ignore,
                                  bool IncludingTrigger) {
    HOTFIX_HERE(void, IgnoreCollision, gameObject1, gameObject2, ignore, IncludingTrigger);
    auto others = collidersOf(gameObject2);
    for (Collider* one : collidersOf(gameObject1))
        for (Collider* other : others)
            if (IncludingTrigger || !(one->isTrigger() || other->isTrigger())) one->ignoreForScripts(*other, ignore);
}

void GameUtility::IgnoreCollision(Ref<SceneObject> gameObject, Ref<Collider> collider, bool ignore,
                                  bool IncludingTrigger) {
    HOTFIX_HERE(void, IgnoreCollision, gameObject, collider, ignore, IncludingTrigger);
    if (!collider) return;
    for (Collider* one : collidersOf(gameObject))
        if (IncludingTrigger || !one->isTrigger()) one->ignoreForScripts(*collider, ignore);
}

void GameUtility::IgnoreCollision2(Ref<SceneObject> gameObject1, Ref<SceneObject> gameObject2, bool ignore,
                                   bool IncludingTrigger) {
    HOTFIX_HERE(void, IgnoreCollision2, gameObject1, gameObject2, ignore, IncludingTrigger);
    if (!gameObject1 || !gameObject2) return;
    for (Collider* one : gameObject1->all<Collider>())
        for (Collider* other : gameObject2->all<Collider>())
            if (IncludingTrigger || !(one->isTrigger() && other->isTrigger())) one->ignoreForScripts(*other, ignore);
}

void GameUtility::IgnoreSelfCollision(Ref<SceneObject> gameObject, bool ignore, bool IncludingTrigger) {
    HOTFIX_HERE(void, IgnoreSelfCollision, gameObject, ignore, IncludingTrigger);
    if (!gameObject) return;
    auto all = gameObject->allInChildren<Collider>();
    for (size_t i = 0; i < all.size(); ++i)
        for (size_t j = i + 1; j < all.size(); ++j)
            if (IncludingTrigger || !(all[i]->isTrigger() || all[j]->isTrigger()))
                all[i]->ignoreForScripts(*all[j], ignore);
}

void GameUtility::IgnoreLayerCollision(int layer1, int layer2, bool ignore) {
    HOTFIX_HERE(void, IgnoreLayerCollision, layer1, layer2, ignore);
    ::physics().ignoreLayers(layer1, layer2, ignore);
}

void GameUtility::PausePhysics(bool pause) {
    HOTFIX_HERE(void, PausePhysics, pause);
    World& world = World::current();
    std::optional<bool>& previousMode = *originSimulationMode;
    if (pause) {
        if (!previousMode) previousMode = world.simulatesByItself; // a second pause must keep the original value
        world.simulatesByItself = false;
        world.simulate(0.003f);
    } else if (previousMode) {
        world.simulatesByItself = *std::exchange(previousMode, std::nullopt);
    }
}

void GameUtility::PauseGame() {
    HOTFIX_STATIC(GameUtility, void, PauseGame);
    World::current().part<TimeStops>().pause();
}

void GameUtility::ResumeGame() {
    HOTFIX_STATIC(GameUtility, void, ResumeGame);
    World::current().part<TimeStops>().resume();
}

// --- materials

void GameUtility::MakeShaderInvisible(Ref<SceneObject> m_go, Ref<Shader> m_shader) {
    HOTFIX_HERE(void, MakeShaderInvisible, m_go, m_shader);
    if (m_go && m_shader) SwitchMaterialInvisible::MakeRendererInVisible(*m_go, *m_shader);
}

void GameUtility::MakeShaderInvisible(Ref<SceneObject> m_go, const std::string& keyword) {
    HOTFIX_HERE(void, MakeShaderInvisible, m_go, keyword);
    if (m_go) SwitchMaterialInvisible::MakeRendererInVisible(*m_go, keyword);
}

std::optional<std::vector<Keep<Material>>> GameUtility::CloneMaterials(Ref<Renderer> renderer) {
    HOTFIX_HERE(std::optional<std::vector<Keep<Material>>>, CloneMaterials, renderer);
    if (!renderer || renderer->sharedMaterials().empty()) return {};
    std::vector<Keep<Material>> copies;
    for (auto& material : renderer->sharedMaterials()) copies.push_back(CloneMaterial(material));
    return copies;
}

Keep<Material> GameUtility::CloneMaterial(Ref<Material> material) {
    HOTFIX_HERE(Keep<Material>, CloneMaterial, material);
    return material ? material->copy() : nullptr;
}

std::optional<PropertyBlock> GameUtility::GetMaterialPropertyBlock(Ref<Renderer> renderer, int index) {
    HOTFIX_HERE(std::optional<PropertyBlock>, GetMaterialPropertyBlock, renderer, index);
    if (!renderer) return {};
    return renderer->block(index);
}

void GameUtility::SetMaterialPropertyBlock(Ref<Renderer> renderer, const std::optional<PropertyBlock>& propertyBlock,
                                           int index) {
    HOTFIX_HERE(void, SetMaterialPropertyBlock, renderer, propertyBlock, index);
    if (renderer && propertyBlock) renderer->setBlock(*propertyBlock, index);
}

// --- comparing and converting

bool GameUtility::IsColorApproximatelyEqual(const Color& a, const Color& b) {
    HOTFIX_HERE(bool, IsColorApproximatelyEqual, a, b);
    return nearlyEqual(a.r, b.r) && nearlyEqual(a.g, b.g) && nearlyEqual(a.b, b.b);
}

bool GameUtility::IsVectorsApproximatelyEqual(const Vector3& a, const Vector3& b) {
    HOTFIX_HERE(bool, IsVectorsApproximatelyEqual, a, b);
    return distance(a, b) < 0.001f;
}

Color GameUtility::HexToColor(const std::string& hex) {
    HOTFIX_HERE(Color, HexToColor, hex);
    std::string digits = replaceAll(hex, "#", "");
    if (digits.size() == 6) digits += "FF";
    Color color;
    return parseColor("#" + digits, color) ? color : Color{1, 1, 1, 1};
}

void GameUtility::ModifyKnotPosition(Ref<SplineContainer> spline, int knotIndex, const Vector3& pos) {
    HOTFIX_HERE(void, ModifyKnotPosition, spline, knotIndex, pos);
    if (!spline || knotIndex < 0 || knotIndex >= spline->spline.count()) return;
    SplineKnot knot = spline->spline.knots[size_t(knotIndex)];
    knot.position = pos;
    spline->spline.setKnot(knotIndex, knot, Tangent::Out);
}

SceneObject* HierarchyExtension::FindChildRecursive(Ref<SceneObject> parent, std::string_view name) {
    if (!parent) return nullptr;
    return parent->name() == name ? parent.get() : parent->descendant(name);
}

float EnumerableExtension::Sum(const std::vector<float>& source) {
    return float(std::accumulate(source.begin(), source.end(), 0.0));
}

using MaybeTexts = std::optional<std::vector<std::string>>;
DESCRIBE(GameUtility, Record) {
    constructor<>();
    FIELDS(originSimulationMode);
    METHODS(SafeWriteAllBytes, SafeWriteAllLines, SafeWriteAllText, SafeReadAllBytes, SafeReadAllLines, SafeReadAllText,
            SafeClearDir, SafeDeleteDir, SafeDeleteFile, SafeRenameFile, SafeCopyFile, DeleteDirectory,
            CheckFileAndCreateDirWhenNeeded, CheckDirAndCreateWhenNeeded);
    method<Args<const std::string&, const MaybeTexts&, bool>::of(&Self::GetSpecifyFilesInFolder)>(
        "GetSpecifyFilesInFolder")
        .defaults(nullptr, false);
    method<Args<const std::string&, const std::string&>::of(&Self::GetSpecifyFilesInFolder)>("GetSpecifyFilesInFolder");
    METHODS(GetAllFilesInFolder, GetAllDirsInFolder, GetFileExtension, FormatToEnginePath, FormatToSysFilePath,
            FullPathToAssetPath, GetMD5Hash, GetFileMD5Hash, GetPosition, SetPosition, GetRotation, SetRotation);
    method<&Self::GetLocalPosition>("GetLocalPosition").defaults(nullptr);
    METHODS(SetLocalPosition);
    method<&Self::GetLocalRotation>("GetLocalRotation").defaults(nullptr);
    METHODS(SetLocalRotation, GetLocalScale, SetLocalScale, GetEulerAngles, SetEulerAngles);
    method<&Self::GetLocalEulerAngles>("GetLocalEulerAngles").defaults(nullptr);
    METHODS(QuaternionToEulerAngles, CreateVector3, CreateVector2, CreateQuaternionEuler, DistanceBetweenPoints,
            GetCSTime, IsNull, Destroy, FindObjectOfType, GetTopmostParent, FindGameObjectInParents,
            RecursiveSearchChildren);
    method<&Self::SetGameObjectLayer>("SetGameObjectLayer").defaults(true);
    METHODS(RecordLayers, RestoreLayers, RemoveComponentIfExits, RemoveComponentsIfExits);
    method<Args<Ref<SceneObject>, const Class&>::of(&Self::RemoveComponentImmediateIfExists)>(
        "RemoveComponentImmediateIfExists");
    method<Args<Ref<SceneObject>, const Class&>::of(&Self::RemoveComponentsImmediateIfExists)>(
        "RemoveComponentsImmediateIfExists");
    METHODS(OnRangeSliderValueChangeCallBack);
    method<&Self::RayCastUtil>("RayCastUtil").defaults(0);
    METHODS(Raycast);
    method<Args<Ref<SceneObject>, Ref<SceneObject>, bool, bool>::of(&Self::IgnoreCollision)>("IgnoreCollision")
        .defaults(false);
    method<Args<Ref<SceneObject>, Ref<Collider>, bool, bool>::of(&Self::IgnoreCollision)>("IgnoreCollision")
        .defaults(false);
    method<&Self::IgnoreCollision2>("IgnoreCollision2").defaults(true);
    method<&Self::IgnoreSelfCollision>("IgnoreSelfCollision").defaults(false);
    METHODS(IgnoreLayerCollision, PausePhysics, PauseGame, ResumeGame);
    method<Args<Ref<SceneObject>, Ref<Shader>>::of(&Self::MakeShaderInvisible)>("MakeShaderInvisible");
    method<Args<Ref<SceneObject>, const std::string&>::of(&Self::MakeShaderInvisible)>("MakeShaderInvisible");
    METHODS(CloneMaterials, CloneMaterial);
    method<&Self::GetMaterialPropertyBlock>("GetMaterialPropertyBlock").defaults(0);
    method<&Self::SetMaterialPropertyBlock>("SetMaterialPropertyBlock").defaults(0);
    METHODS(IsColorApproximatelyEqual, IsVectorsApproximatelyEqual, HexToColor, ModifyKnotPosition);
}
