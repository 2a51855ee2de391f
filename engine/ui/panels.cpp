#include "engine/ui/panels.h"

#include "engine/graphics/camera.h"
#include "engine/ui/layout.h"
#include "engine/ui/panel_place.h"
#include "engine/ui/prerender_letters.h"
#include "engine/ui/selectable.h"

#include <algorithm>

namespace engine {

Panels::Panels(World& world) : world(world) {
    world.at(Stage::Layout, [this] { layOut(); });
    world.at(
        Stage::Draw, [this] { prepare(); }, -100); // before the drawing itself
    world.part<DrawSources>().add(*this);
}

Panels::~Panels() {
    if (auto* sources = world.findPart<DrawSources>()) sources->remove(*this);
}

const std::vector<Ref<Canvas>>& Panels::canvases() {
    if (!std::exchange(canvasesChanged, false)) return activeCanvases;
    activeCanvases.clear();
    world.each<Canvas>([this](Canvas& canvas) {
        if (canvas.isActive()) activeCanvases.push_back(canvas);
    });
    return activeCanvases;
}

void Panels::layOut() {
    for (size_t i = 0; i < canvases().size(); ++i) // by index, because one canvas may enable another
        if (Ref<Canvas> canvas = activeCanvases[i]; canvas && canvas->isActive()) canvas->placeOnScreen();
    relayoutChanged(world);
    measureChanged();
    prerenderNextLetters();
    // A layout may change the sizes of other objects, which are laid out in the next round.
    for (int round = 0; round < 8 && !waiting.empty(); ++round) {
        auto now = std::exchange(waiting, {});
        waitingSet.clear();
        for (auto& object : now)
            if (object && object->isActive()) relayoutNow(*object);
    }
}

// --- finding the drawing of an object

static Component* drawingRoot(const SceneObject& object) {
    Canvas* canvas = Canvas::above(object);
    if (!canvas) return object.get<Graphic>();
    while (!canvas->drawsItself()) canvas = Canvas::above(*canvas->object().parent());
    return canvas;
}

CanvasDrawing* Panels::drawingOf(const SceneObject& object) {
    Component* root = drawingRoot(object);
    auto found = byRoot.find(root);
    return root && found != byRoot.end() && found->second->root == root ? found->second : nullptr;
}

CanvasDrawing& Panels::drawingWithRoot(Component& root) {
    CanvasDrawing*& known = byRoot[&root];
    if (!known || known->root != &root) { // the old entry may belong to a destroyed component at the same address
        known = drawings.emplace_back(make<CanvasDrawing>(root)).get();
        known->number = ++drawingsSoFar;
    }
    if (!std::exchange(known->isShown, true)) shown.push_back(known);
    return *known;
}

void Panels::changed(const SceneObject& object) {
    if (Component* root = drawingRoot(object)) object.world().part<Panels>().drawingWithRoot(*root).isChanged = true;
}

void Panels::redrawn(Graphic& graphic) {
    Component* root = drawingRoot(graphic.object());
    if (!root) return;
    auto& waiting = graphic.world().part<Panels>().drawingWithRoot(*root).redrawn;
    if (waiting.empty() || waiting.back() != &graphic) waiting.push_back(&graphic);
}

void Panels::refreshGroupedControls() {
    std::vector<CanvasGroup*> changed;
    world.each<CanvasGroup>([&](CanvasGroup& group) {
        bool now = group.interactable || !group.isActive();
        if (std::exchange(group.wasInteractable, now) != now) changed.push_back(&group);
    });
    for (CanvasGroup* group : changed)
        for (auto* control : group->object().allInChildren<Selectable>()) control->refreshState();
}

void Panels::prepare() {
    refreshGroupedControls();
    world.each<Selectable>([](Selectable& control) { control.refreshColors(); });
    float passed = world.clock.unscaledFrameTime;
    std::erase_if(fading, [&](Ref<Graphic>& graphic) { return !graphic || !graphic->stepFade(passed); });
    for (auto& canvas : canvases())
        if (canvas && canvas->isActive() && canvas->drawsItself()) drawingWithRoot(*canvas);
    std::ranges::sort(shown, {}, &CanvasDrawing::number);
    auto isGone = [](CanvasDrawing* drawing) { // destroyed, or part of another canvas now
        return !drawing->root || (drawing->root->isActive() && drawingRoot(drawing->root->object()) != drawing->root);
    };
    bool anyGone = false;
    for (CanvasDrawing* drawing : shown) anyGone |= drawing->isGone = isGone(drawing);
    if (anyGone || drawings.size() > 2 * knownDrawings + 100) removeGoneDrawings();
    for (CanvasDrawing* drawing : shown) drawing->update();
    std::erase_if(
        shown, [](CanvasDrawing* drawing) { return !(drawing->isShown = drawing->root && drawing->root->isActive()); });
}

void Panels::removeGoneDrawings() {
    std::erase_if(shown, [](CanvasDrawing* drawing) { return drawing->isGone; });
    std::erase_if(drawings, [](auto& drawing) { return drawing->isGone || !drawing->root; });
    knownDrawings = drawings.size();
    byRoot.clear();
    for (auto& drawing : drawings) byRoot[drawing->root.get()] = drawing.get();
}

const std::vector<PanelPlace>& Panels::placesFor(const Camera& camera) {
    const SceneObject& object = camera.object();
    Vector3 eye = object.position(), ahead = object.forward();
    if (camera.orthographic) eye -= ahead * 1e4f;
    places.clear();
    for (const CanvasDrawing* drawing : shown) {
        if (!drawing->root || !drawing->mesh || drawing->isOverlay()) continue;
        places.push_back(PanelPlace::of(*drawing));
        // The distance along the view direction, so that a sign is drawn in front of the board that it intersects.
        places.back().distance = std::max(0.001f, dot(places.back().middle - object.position(), ahead));
        places.back().setCone(eye);
    }
    bringForward(places,
                 [&](const PanelPlace& a, const PanelPlace& b) { return a.mayOverlap(b) && a.isInFrontOf(b, eye); });
    return places;
}

void Panels::draw(Camera& camera, DrawList& list) {
    for (const PanelPlace& place : placesFor(camera)) place.drawing->draw(list, place.distance);
}

void Panels::drawScreen(DrawList& list, Vector2) {
    std::vector<CanvasDrawing*> overlays;
    for (CanvasDrawing* drawing : shown)
        if (drawing->isOverlay()) overlays.push_back(drawing);
    std::stable_sort(overlays.begin(), overlays.end(),
                     [](auto* a, auto* b) { return a->sortingOrder() < b->sortingOrder(); });
    for (CanvasDrawing* drawing : overlays) drawing->draw(list, 0);
}

// --- collecting the graphics of a canvas

bool CanvasDrawing::isOverlay() const {
    Canvas* canvas = this->canvas();
    if (!canvas) return false;
    Canvas& top = canvas->root();
    return top.renderMode == CanvasMode::Overlay || (top.renderMode == CanvasMode::Camera && !top.worldCamera);
}

int CanvasDrawing::sortingOrder() const {
    Canvas* canvas = this->canvas();
    return canvas ? canvas->sortingOrder : 0;
}

CanvasDrawing::Watched CanvasDrawing::watch(Component& c) {
    if (auto* group = dynamic_cast<CanvasGroup*>(&c))
        return {c, {group->alpha, group->blocksRaycasts, group->ignoreParentGroups, 0}, Vector4(0)};
    if (auto* canvas = dynamic_cast<Canvas*>(&c)) return {c, Vector4(canvas->overrideSorting), Vector4(0)};
    if (auto* shape = dynamic_cast<Mask*>(&c)) return {c, Vector4(shape->showMaskGraphic), Vector4(0)};
    auto& mask = static_cast<RectMask&>(c);
    return {c, mask.padding, {mask.softness, 0, 0}};
}

bool CanvasDrawing::isStale() const {
    if (isChanged) return true;
    for (const Item& item : items)
        if (!item.graphic || item.graphic->object().transformVersion() != item.transformVersion ||
            item.graphic->maskable != item.isMaskable)
            return true;
    for (const Watched& w : watched) {
        if (!w.component) return true;
        Watched now = watch(*w.component);
        if (now.values != w.values || now.more != w.more) return true;
    }
    return false;
}

void CanvasDrawing::update() {
    if (!root) return;
    auto redrawn = std::exchange(this->redrawn, {});
    for (auto& graphic : redrawn) // a mask's picture also clips other graphics
        isChanged = isChanged || (graphic && graphic->object().get<Mask>());
    bool fits = !isStale() || gather();
    for (auto& graphic : redrawn) fits = fits && (!graphic || patch(*graphic));
    if (isChanged) gather(); // a redrawn graphic was not among the items
    if (!fits) buildMesh();
}

bool CanvasDrawing::gather() {
    std::vector<Item> former;
    former.swap(items);
    auto formerClips = std::move(clips);
    clips.clear();
    watched.clear();
    if (root->isActive()) {
        if (canvas()) {
            collect(root->object(), fromGroupsAbove());
        } else {
            add(static_cast<Graphic&>(*root), {});
        }
    }
    // A canvas that moves as a whole keeps its mesh.
    bool same = !isChanged && formerClips == clips &&
                std::equal(items.begin(), items.end(), former.begin(), former.end(),
                           [](auto& a, auto& b) { return a.looksLike(b); });
    isChanged = false;
    for (size_t i = 0; same && i < items.size(); ++i)
        items[i].firstPart = former[i].firstPart, items[i].endPart = former[i].endPart;
    return same;
}

// Combines the canvas groups above the root, because they also affect a nested canvas with its own drawing.
CanvasDrawing::Inherited CanvasDrawing::fromGroupsAbove() {
    Inherited from;
    for (SceneObject* o = root->object().parent(); o; o = o->parent()) {
        auto* group = o->get<CanvasGroup>();
        if (!group || !group->isActive()) continue;
        from.alpha *= group->alpha;
        from.receivesRaycasts &= group->blocksRaycasts;
        watched.push_back(watch(*group));
        if (group->ignoreParentGroups) break;
    }
    return from;
}

void CanvasDrawing::add(Graphic& graphic, const Inherited& from) {
    Item item;
    item.graphic = graphic;
    item.matrix = from.matrix;
    item.alpha = from.alpha;
    item.receivesRaycasts = from.receivesRaycasts;
    item.isMaskable = graphic.maskable;
    item.clip = graphic.maskable ? from.clip : -1;
    (void)graphic.object().matrix(); // the version counts a change only after the matrix was read
    item.transformVersion = graphic.object().transformVersion();
    const Matrix& m = item.matrix;
    item.isFlat = m[0][2] == 0 && m[1][2] == 0 && m[3][2] == 0;
    Rect r = graphic.rectangle().rect();
    Bounds bounds = Bounds::between({r.x, r.y, 0}, {r.x + r.width, r.y + r.height, 0}).transformed(m);
    item.bounds = {bounds.min().x, bounds.min().y, 2 * bounds.extents.x, 2 * bounds.extents.y};
    items.push_back(item);
}

// Replaces `dynamic_cast`, which is too slow for canvases that are collected again in every frame.
template <class T> static T* as(Component& component, const Class& type) {
    return type.isA(classOf<T>()) ? static_cast<T*>(&component) : nullptr;
}

void CanvasDrawing::collect(SceneObject& object, Inherited from) {
    if (!object.isActive()) return;
    Graphic* graphic = nullptr;
    RectMask* mask = nullptr;
    Mask* shape = nullptr;
    for (Component* c : object.components()) {
        const Class& type = classOf(*c);
        if (auto* canvas = as<Canvas>(*c, type)) {
            if (c == root) continue;
            watched.push_back(watch(*c));
            if (!c->isActive() || canvas->drawsItself()) return;
        } else if (!c->isActive()) {
            continue;
        } else if (auto* g = as<Graphic>(*c, type)) {
            graphic = g;
        } else if (auto* group = as<CanvasGroup>(*c, type)) {
            from.alpha = (group->ignoreParentGroups ? 1 : from.alpha) * group->alpha;
            from.receivesRaycasts = (group->ignoreParentGroups || from.receivesRaycasts) && group->blocksRaycasts;
            watched.push_back(watch(*c));
        } else if (auto* m = as<RectMask>(*c, type)) {
            mask = m;
            watched.push_back(watch(*c));
        } else if (auto* s = as<Mask>(*c, type)) {
            shape = s;
            watched.push_back(watch(*c));
        }
    }
    if (graphic) {
        Inherited own = from;
        if (shape && !shape->showMaskGraphic) own.alpha = 0; // pointers still hit it
        add(*graphic, own);
    }
    if (auto* rectangle = mask || shape ? object.get<Rectangle>() : nullptr)
        from.clip = clipFor(*rectangle, from.matrix, mask, shape ? graphic : nullptr, from.clip);
    Inherited below = from;
    for (size_t i = 0; i < object.children().size(); ++i) {
        SceneObject& child = *object.children()[i];
        below.matrix = from.matrix * placement(child.localPosition(), child.localRotation(), child.localScale());
        collect(child, below);
    }
}

// Reads the shape from the graphic's mesh: a plain sprite, or one with borders.
MaskShape MaskShape::of(Graphic& graphic) {
    MaskShape shape{graphic.rectangle().rect()};
    auto& meshes = graphic.meshes();
    if (meshes.size() != 1 || !meshes[0].texture || meshes[0].isText || meshes[0].vertices.empty()) return shape;
    shape.texture = meshes[0].texture;
    for (int axis : {0, 1}) {
        std::map<float, float> edges; // texture coordinates by position on the mask
        for (const UiVertex& v : meshes[0].vertices) edges[v.position[axis]] = v.uv[axis];
        auto [start, from] = *edges.begin();
        auto [end, to] = *edges.rbegin();
        (axis == 0 ? shape.place.x : shape.place.y) = start;
        (axis == 0 ? shape.place.width : shape.place.height) = end - start;
        (axis == 0 ? shape.uv.x : shape.uv.y) = from;
        (axis == 0 ? shape.uv.width : shape.uv.height) = to - from;
        if (edges.size() != 4 || to == from) continue;
        auto low = std::next(edges.begin()), high = std::next(low);
        shape.border[axis] = (low->first - start) / (end - start);
        shape.border[axis + 2] = (end - high->first) / (end - start);
        shape.uvBorder[axis] = (low->second - from) / (to - from);
        shape.uvBorder[axis + 2] = (to - high->second) / (to - from);
    }
    return shape;
}

int CanvasDrawing::clipFor(const Rectangle& rectangle, const Matrix& matrix, const RectMask* mask, Graphic* picture,
                           int outer) {
    Vector4 padding = mask ? mask->padding : Vector4(0);
    Rect r = rectangle.rect();
    r = {r.x + padding.x, r.y + padding.y, std::max(0.0f, r.width - padding.x - padding.z),
         std::max(0.0f, r.height - padding.y - padding.w)};
    Clip clip;
    if (outer >= 0) clip = clips[size_t(outer)];
    Bounds bounds = Bounds::between({r.x, r.y, 0}, {r.x + r.width, r.y + r.height, 0}).transformed(matrix);
    Vector2 low(bounds.min()), high(bounds.max());
    if (outer >= 0) {
        low = glm::max(low, Vector2(clip.rect.x, clip.rect.y));
        high = glm::min(high, Vector2(clip.rect.x + clip.rect.width, clip.rect.y + clip.rect.height));
    }
    high = glm::max(high, low);
    clip.rect = {low.x, low.y, high.x - low.x, high.y - low.y};
    if (mask) clip.softness = glm::max(mask->softness, clip.softness);

    bool isTurned = std::abs(matrix[0][1]) > 1e-4f * std::abs(matrix[0][0]) ||
                    std::abs(matrix[1][0]) > 1e-4f * std::abs(matrix[1][1]);
    MaskShape shape = picture ? MaskShape::of(*picture) : MaskShape{r};
    if (isTurned || shape.texture) {
        clip.hasShape = true;
        clip.shape = shape;
        glm::mat2 sides(Vector2(matrix[0]) * shape.place.width, Vector2(matrix[1]) * shape.place.height);
        if (std::abs(glm::determinant(sides)) > 1e-12f) {
            sides = glm::inverse(sides);
            Vector2 corner(transformPoint(matrix, {shape.place.x, shape.place.y, 0}));
            clip.toShape = Matrix(Vector4(sides[0], 0, 0), Vector4(sides[1], 0, 0), {0, 0, 1, 0},
                                  Vector4(-(sides * corner), 0, 1));
        }
    }
    clips.push_back(clip);
    return int(clips.size()) - 1;
}

// --- the mesh

static const Property pictureProperty("_MainTex"), fontProperty("_FontTex"), clipProperty("_ClipRect"),
    softnessProperty("_ClipSoftness"), shapeProperty("_MaskTex"), shapeX("_MaskX"), shapeY("_MaskY"),
    shapeUv("_MaskUv"), shapeBorder("_MaskBorder"), shapeUvBorder("_MaskUvBorder");

static void setShape(PropertyBlock& block, const MaskShape& shape, const Matrix& to) {
    block.setTexture(shapeProperty, shape.texture ? shape.texture.get() : &Texture::white());
    block.setVector(shapeX, {to[0][0], to[1][0], to[3][0], 1});
    block.setVector(shapeY, {to[0][1], to[1][1], to[3][1], 0});
    block.setVector(shapeUv, {shape.uv.x, shape.uv.y, shape.uv.width, shape.uv.height});
    block.setVector(shapeBorder, shape.border);
    block.setVector(shapeUvBorder, shape.uvBorder);
}

Material& Panels::material() {
    if (!common) common = Material::of("UI");
    return *common;
}

Material& Graphic::ownMaterial() {
    if (!theMaterial) setMaterial(world().part<Panels>().material().copy());
    return *theMaterial;
}

// The vertex arrays of a mesh, which hold the graphics one after another.
struct Vertices {
    std::vector<Vector3> positions;
    std::vector<Color> colors;
    std::vector<Vector2> uv, kinds;

    void resize(size_t count) { positions.resize(count), colors.resize(count), uv.resize(count), kinds.resize(count); }
    void write(size_t at, size_t room, const UiMesh& part, const Matrix& matrix, const Color& tint, float alpha) {
        float kind = !part.texture ? 2.0f : part.isText ? 1.0f : 0.0f;
        for (const UiVertex& v : part.vertices) {
            positions[at] = transformPoint(matrix, v.position);
            colors[at] = {v.color.r * tint.r, v.color.g * tint.g, v.color.b * tint.b, v.color.a * tint.a * alpha};
            uv[at] = v.uv;
            kinds[at++] = {kind, v.weight};
        }
        // Unused vertices repeat the last one, so that their triangles have no area.
        for (size_t i = part.vertices.size(); i < room; ++i, ++at) {
            positions[at] = positions[at - 1];
            colors[at] = colors[at - 1];
            kinds[at] = kinds[at - 1];
        }
    }
};

// Replaces a graphic's vertices in the mesh. Returns false if there isn't enough room or its texture has changed.
bool CanvasDrawing::patch(Graphic& graphic) {
    auto item = std::find_if(items.begin(), items.end(), [&](const Item& one) { return one.graphic == &graphic; });
    if (item == items.end()) isChanged = true;
    if (item == items.end() || !mesh) return false;
    auto& meshes = graphic.meshes();
    uint32_t next = item->firstPart;
    for (const UiMesh& part : meshes) {
        if (part.indices.empty()) continue;
        if (next == item->endPart) return false;
        const Part& known = parts[next++];
        bool hasRoom = part.isText ? part.vertices.size() <= known.room : part.vertices.size() == known.room;
        if (known.texture != part.texture || known.isText != part.isText || !hasRoom) return false;
        const uint32_t* indices = mesh->indices().data() + mesh->submesh(known.batch).firstIndex + known.firstIndex;
        for (size_t i = 0; i < part.indices.size(); ++i)
            if (indices[i] != known.firstVertex + part.indices[i]) return false;
    }
    if (next != item->endPart) return false;

    // Writes only changed values, because a write sends the array to the GPU again.
    auto put = [](auto& list, size_t at, const auto& now) {
        if (!std::equal(now.begin(), now.end(), list.begin() + ptrdiff_t(at)))
            std::copy(now.begin(), now.end(), list.write().begin() + ptrdiff_t(at));
    };
    Vertices vertices;
    next = item->firstPart;
    for (const UiMesh& part : meshes) {
        if (part.indices.empty()) continue;
        const Part& known = parts[next++];
        vertices.resize(known.room);
        vertices.write(0, known.room, part, graphic.material() ? Matrix(1) : item->matrix, graphic.tint, item->alpha);
        put(mesh->vertices, known.firstVertex, vertices.positions);
        put(mesh->colors, known.firstVertex, vertices.colors);
        put(mesh->uv[0], known.firstVertex, vertices.uv);
        put(mesh->uv[1], known.firstVertex, vertices.kinds);
        for (const Vector3& position : vertices.positions) mesh->bounds.include(position);
    }
    return true;
}

// What the graphics of a batch have in common, while the batch is built.
struct OpenBatch {
    Material* material = nullptr;
    int clip = -1;
    bool isOwn = false; // the material is the graphic's own
    Texture *picture = nullptr, *font = nullptr;

    Texture*& textureFor(const UiMesh& part) { return part.isText ? font : picture; }
    bool fits(const UiMesh& part) {
        Texture* known = textureFor(part);
        return !part.texture || !known || known == part.texture;
    }
};

static void finish(CanvasDrawing::Batch& batch, const OpenBatch& open, const std::vector<CanvasDrawing::Clip>& clips) {
    PropertyBlock& block = batch.block;
    block.setTexture(pictureProperty, open.picture ? open.picture : &Texture::white());
    block.setTexture(fontProperty, open.font ? open.font : &Texture::white());
    CanvasDrawing::Clip clip{{-1e6f, -1e6f, 2e6f, 2e6f}};
    if (open.clip >= 0) clip = clips[size_t(open.clip)];
    Rect r = clip.rect;
    if (open.isOwn && open.clip >= 0) {
        Bounds there =
            Bounds::between({r.x, r.y, 0}, {r.x + r.width, r.y + r.height, 0}).transformed(glm::inverse(batch.matrix));
        r = {there.min().x, there.min().y, 2 * there.extents.x, 2 * there.extents.y};
    }
    block.setVector(clipProperty, {r.x, r.y, r.x + r.width, r.y + r.height});
    block.setVector(softnessProperty, {clip.softness, 0, 0});
    if (clip.hasShape) setShape(block, clip.shape, clip.toShape * batch.matrix);
}

void CanvasDrawing::buildMesh() {
    Material& common = root->world().part<Panels>().material();
    Vertices vertices;
    std::vector<std::vector<uint32_t>> triangles; // of each batch
    OpenBatch open;
    batches.clear();
    parts.clear();
    for (Item& item : items) {
        Graphic& graphic = *item.graphic;
        bool isOwn = graphic.material();
        Material* material = isOwn ? graphic.material() : &common;
        item.firstPart = item.endPart = uint32_t(parts.size());
        for (const UiMesh& part : graphic.meshes()) {
            if (part.indices.empty()) continue;
            if (batches.empty() || isOwn || open.material != material || open.clip != item.clip || !open.fits(part)) {
                if (!batches.empty()) finish(batches.back(), open, clips);
                open = {material, item.clip, isOwn};
                batches.push_back({material, {}, isOwn ? item.matrix : Matrix(1)});
                triangles.emplace_back();
            }
            if (part.texture) open.textureFor(part) = part.texture;
            auto first = uint32_t(vertices.positions.size()), used = uint32_t(part.vertices.size());
            uint32_t spareQuads = part.isText ? 2 + used / 32 : 0, room = used + 4 * spareQuads;
            std::vector<uint32_t>& list = triangles.back();
            parts.push_back({part.texture, part.isText, first, room, uint32_t(list.size()), int(batches.size()) - 1});
            item.endPart = uint32_t(parts.size());
            vertices.resize(first + room);
            vertices.write(first, room, part, isOwn ? Matrix(1) : item.matrix, graphic.tint, item.alpha);
            for (uint32_t i : part.indices) list.push_back(first + i);
            for (uint32_t quad = 0; quad < spareQuads; ++quad)
                for (uint32_t i : {0, 1, 2, 2, 3, 0}) list.push_back(first + used + 4 * quad + i);
        }
    }
    if (!batches.empty()) finish(batches.back(), open, clips);

    if (!mesh) {
        mesh = make<Mesh>();
        mesh->markDynamic();
    }
    mesh->clear();
    mesh->vertices = std::move(vertices.positions);
    mesh->colors = std::move(vertices.colors);
    mesh->uv[0] = std::move(vertices.uv);
    mesh->uv[1] = std::move(vertices.kinds);
    mesh->setSubmeshCount(int(triangles.size()));
    for (size_t i = 0; i < triangles.size(); ++i) mesh->setTriangles(triangles[i], int(i));
    mesh->recalculateBounds();
}

void CanvasDrawing::draw(DrawList& list, float distance) const {
    if (!root || !root->isActive() || !mesh) return;
    for (size_t i = 0; i < batches.size(); ++i) {
        DrawItem item;
        item.mesh = mesh;
        item.submesh = int(i);
        item.material = batches[i].material;
        item.slotBlock = &batches[i].block;
        item.matrix = root->object().matrix() * batches[i].matrix;
        item.sortingOrder = sortingOrder();
        item.layer = uint8_t(root->object().layer());
        item.distance = distance;
        item.receiveShadows = false;
        item.keepsOrder = true;
        list.add(item);
    }
}

}
