/*
 * Turns a step of an animation sequence into a tween. A table has one entry for each kind of step,
 * with functions that read and write the property as a `Vector4`, so the rest of the code needs no
 * case for each type. `animatedBy` looks up the entry and checks that the target has the property;
 * reading, showing and tween creation all go through it and do nothing for a target that doesn't
 * fit. `CreateTween` works out start, end and duration, then copies the step's settings to the
 * tween.
 */
#include "game/ui/sequence_animation.h"

#include "engine/ui/slider.h"
#include "game/ui/ui_extension.h"

#include <cmath>

using namespace engine;

namespace {

// The property that a kind of step animates.
struct AnimatedProperty {
    int componentCount; // of the value
    bool snaps;
    bool (*matches)(const Ref<Object>& target);
    // Both functions use the cast target unchecked, so call them only after `matches` has accepted
    // it.
    std::function<Vector4(Object&)> get;
    std::function<void(Object&, const Vector4&)> set;
};

template <class T> T* targetAs(Object* object) { return dynamic_cast<T*>(object); }

template <> SceneObject* targetAs(Object* object) { // a rectangle has the position of its object
    auto* rectangle = dynamic_cast<Rectangle*>(object);
    return rectangle ? &rectangle->object() : dynamic_cast<SceneObject*>(object);
}

Vector4 toVector4(float x) { return {x, 0, 0, 0}; }
Vector4 toVector4(const Vector2& v) { return {v, 0, 0}; }
Vector4 toVector4(const Vector3& v) { return {v, 0}; }
Vector4 toVector4(const Color& c) { return {c.r, c.g, c.b, c.a}; }

template <class T, class Get, class Set> AnimatedProperty animated(int componentCount, bool snaps, Get get, Set set) {
    return {componentCount, snaps, [](const Ref<Object>& target) { return targetAs<T>(target) != nullptr; },
            [get](Object& o) { return toVector4(get(*targetAs<T>(&o))); },
            [set](Object& o, const Vector4& v) { set(*targetAs<T>(&o), v); }};
}

// Adds four entries in a fixed order: the whole vector, then x, y and z.
void addVectorAndAxes(std::vector<AnimatedProperty>& list, bool snaps, Vector3 (*get)(SceneObject&),
                      void (*set)(SceneObject&, const Vector3&)) {
    list.push_back(
        animated<SceneObject>(3, snaps, get, [set](SceneObject& o, const Vector4& v) { set(o, Vector3(v)); }));
    for (int axis = 0; axis < 3; ++axis)
        list.push_back(animated<SceneObject>(
            1, snaps, [=](SceneObject& o) { return get(o)[axis]; },
            [=](SceneObject& o, const Vector4& v) {
                // The other two axes keep their present values, so tweens for x and y can run side
                // by side. A single value arrives in `v.x`, whatever the axis.
                Vector3 place = get(o);
                place[axis] = v.x;
                set(o, place);
            }));
}

std::vector<AnimatedProperty> allAnimated() { // in the order of `AnimationKind`
    std::vector<AnimatedProperty> list;
    addVectorAndAxes(
        list, true, [](SceneObject& o) { return o.position(); },
        [](SceneObject& o, const Vector3& v) { o.setPosition(v); });
    addVectorAndAxes(
        list, true, [](SceneObject& o) { return o.localPosition(); },
        [](SceneObject& o, const Vector3& v) { o.setLocalPosition(v); });
    addVectorAndAxes(
        list, false, [](SceneObject& o) { return o.localScale(); },
        [](SceneObject& o, const Vector3& v) { o.setLocalScale(v); });
    auto add = [&]<class T>(T*, int componentCount, bool snaps, auto get, auto set) {
        list.push_back(animated<T>(componentCount, snaps, get, set));
    };
    // These null pointers only tell `add` the type; they are never read.
    SceneObject* object = nullptr;
    Rectangle* rectangle = nullptr;
    Graphic* graphic = nullptr;
    LayoutElement* element = nullptr;
    // The three calls above have added twelve entries, so this one has index 12, the place of
    // `Rotate` in the enumeration. Inserting or moving an entry shifts the meaning of the ones
    // after it.
    add(
        object, 3, false, [](auto& o) { return o.eulerAngles(); },
        [](auto& o, auto& v) { o.setEulerAngles(Vector3(v)); });
    add(
        object, 3, false, [](auto& o) { return o.localEulerAngles(); },
        [](auto& o, auto& v) { o.setLocalEulerAngles(Vector3(v)); });
    add(
        rectangle, 2, true, [](auto& r) { return r.anchoredPosition(); },
        [](auto& r, auto& v) { r.setAnchoredPosition(Vector2(v)); });
    add(
        rectangle, 1, true, [](auto& r) { return r.anchoredPosition().x; },
        [](auto& r, auto& v) { UIExtension::SetAnchoredPositionX(r, v.x); });
    add(
        rectangle, 1, true, [](auto& r) { return r.anchoredPosition().y; },
        [](auto& r, auto& v) { UIExtension::SetAnchoredPositionY(r, v.x); });
    add(
        rectangle, 1, true, [](auto& r) { return r.anchoredPosition3D().z; },
        [](auto& r, auto& v) { UIExtension::SetAnchoredPosition3DZ(r, v.x); });
    add(
        rectangle, 3, true, [](auto& r) { return r.anchoredPosition3D(); },
        [](auto& r, auto& v) { r.setAnchoredPosition3D(Vector3(v)); });
    add(
        graphic, 4, false, [](auto& g) { return g.color(); },
        [](auto& g, auto& v) {
            g.setColor({v.x, v.y, v.z, v.w});
        });
    add(
        graphic, 1, false, [](auto& g) { return g.color().a; },
        [](auto& g, auto& v) { UIExtension::SetColorAlpha(g, v.x); });
    add(
        static_cast<CanvasGroup*>(nullptr), 1, false, [](auto& g) { return g.alpha; },
        [](auto& g, auto& v) { g.alpha = v.x; });
    add(
        static_cast<Image*>(nullptr), 1, false, [](auto& i) { return i.fillAmount(); },
        [](auto& i, auto& v) { i.setFillAmount(v.x); });
    add(element, 2, true, UIExtension::GetFlexibleSize,
        [](auto& e, auto& v) { UIExtension::SetFlexibleSize(e, Vector2(v)); });
    add(element, 2, true, UIExtension::GetMinSize, [](auto& e, auto& v) { UIExtension::SetMinSize(e, Vector2(v)); });
    add(element, 2, true, UIExtension::GetPreferredSize,
        [](auto& e, auto& v) { UIExtension::SetPreferredSize(e, Vector2(v)); });
    add(
        rectangle, 2, true, [](auto& r) { return r.sizeDelta(); },
        [](auto& r, auto& v) { r.setSizeDelta(Vector2(v)); });
    add(
        static_cast<Slider*>(nullptr), 1, true, [](auto& s) { return s.value(); },
        [](auto& s, auto& v) { s.setValue(v.x); });
    return list;
}

const AnimatedProperty* animatedBy(AnimationKind kind, const Ref<Object>& target) {
    // Built once and not changed afterwards, so tweens can keep pointers to its entries.
    static const std::vector<AnimatedProperty> all = allAnimated();
    bool isKnown = int(kind) >= 0 && size_t(kind) < all.size();
    return isKnown && target && all[size_t(kind)].matches(target) ? &all[size_t(kind)] : nullptr;
}

// Clears what the property doesn't use: for one component, {5, 7, 0, 0} becomes {5, 0, 0, 0}.
// Otherwise the 7 would count in the distance of a step with a speed.
Vector4 firstComponents(Vector4 value, int count) {
    for (int i = count; i < 4; ++i) value[i] = 0;
    return value;
}

}

std::optional<Vector4> SequenceAnimation::value() const {
    const AnimatedProperty* property = animatedBy(AnimationType, Target);
    return property ? std::optional(property->get(*Target)) : std::nullopt;
}

void SequenceAnimation::show(const Vector4& value) const {
    if (const AnimatedProperty* property = animatedBy(AnimationType, Target)) property->set(*Target, value);
}

Vector4 SequenceAnimation::end() const {
    // Without a `ToTarget` that has this property, the end is `ToValue`. The other object is read
    // at the time of the call, so its later movement has no effect on a tween.
    const AnimatedProperty* other = UseToTarget ? animatedBy(AnimationType, ToTarget) : nullptr;
    return other ? other->get(*ToTarget) : ToValue;
}

float SequenceAnimation::GetEulerAnglesAngle(const Vector3& euler1, const Vector3& euler2) {
    Vector3 turn;
    // The shorter way round counts: 350 and 10 differ by 20, not 340. Differences of 3 and 4 on
    // two axes give a length of 5.
    for (int i = 0; i < 3; ++i) turn[i] = deltaAngle(euler1[i], euler2[i]);
    return std::fmod(length(turn) + 360, 360.0f);
}

Keep<Tween> SequenceAnimation::CreateTween(bool reverse, std::optional<Vector4> expected) const {
    const AnimatedProperty* property = animatedBy(AnimationType, Target);
    if (!property) return nullptr;
    // A reversed tween has to begin at the end value, so it can't start from wherever the target
    // is.
    bool hasFixedStart = UseFromValue || reverse;
    // `expected` stands in for the target's present value. In a forward tween without
    // `UseFromValue` it only affects the duration at a speed, because `from` isn't passed on.
    Vector4 from = UseFromValue ? FromValue : expected.value_or(property->get(*Target)), to = end();
    if (reverse) std::swap(from, to);
    from = firstComponents(from, property->componentCount), to = firstComponents(to, property->componentCount);

    float seconds = DurationOrSpeed;
    if (SpeedBased) {
        bool turns = AnimationType == AnimationKind::Rotate || AnimationType == AnimationKind::LocalRotate;
        float distance = turns ? GetEulerAnglesAngle(Vector3(to), Vector3(from)) : glm::length(to - from);
        // At a speed of 150, a distance of 300 takes 2 seconds. A speed of 0 or less gives a
        // duration of 0 instead of a division by zero.
        seconds = DurationOrSpeed > 0 ? distance / DurationOrSpeed : 0;
    }
    // The functions get copies of this reference and of the entry's pointer, so later changes to
    // the step don't redirect a tween.
    Ref<Object> target = Target;
    auto tween = tweens::vector([=] { return property->get(*target); },
                                [=](const Vector4& v) { property->set(*target, v); }, to, seconds);
    if (hasFixedStart) tween->from = from;
    tween->snapping = Snapping && property->snaps;
    // A component is replaced by its object, so tweens on different components of one object have
    // the same target.
    auto* component = dynamic_cast<Component*>(target.get());
    tween->target = component ? &component->object() : target.get();
    tween->loops = Loops;
    tween->loopKind = LoopType;
    tween->update = UpdateType;
    if (Delay > 0) tween->delay = Delay;
    tween->ease = Ease;
    if (CustomEase) tween->curve = EaseCurve;
    return tween;
}

// Same order as the entries in `allAnimated`, from 0 for `Move` to 27 for `Value`.
DESCRIBE_ENUM(AnimationKind, Move, MoveX, MoveY, MoveZ, LocalMove, LocalMoveX, LocalMoveY, LocalMoveZ, Scale, ScaleX,
              ScaleY, ScaleZ, Rotate, LocalRotate, AnchorPos, AnchorPosX, AnchorPosY, AnchorPosZ, AnchorPos3D, Color,
              Fade, CanvasGroupFade, FillAmount, FlexibleSize, MinSize, PreferredSize, SizeDelta, Value);
DESCRIBE_ENUM(AddType, Append, Join);
DESCRIBE(SequenceAnimation, engine::Record) {
    FIELDS(AddType, AnimationType, Target, ToValue, UseToTarget, ToTarget, UseFromValue, FromValue, SpeedBased,
           DurationOrSpeed, Delay, UpdateType, CustomEase, EaseCurve, Ease, Loops, LoopType, Snapping);
    EVENTS(OnPlay, OnUpdate, OnComplete);
    METHODS(GetEulerAnglesAngle);
}
