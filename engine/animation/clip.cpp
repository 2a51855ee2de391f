#include "engine/animation/clip.h"

#include "engine/animation/animated_tree.h"
#include "engine/animation/reader.h"
#include "engine/content/preload.h"

#include <algorithm>
#include <cmath>

namespace engine {

size_t Channel::width() const {
    switch (kind) {
    case Kind::Position:
    case Kind::Scale:
    case Kind::Angles: return 3;
    case Kind::Rotation: return 4;
    case Kind::BlendShape: return 1;
    case Kind::Field: return times.empty() ? 1 : values.size() / times.size() / (between == Between::Smooth ? 3 : 1);
    }
    return 1;
}

static Vector4 smooth(const float* a, const float* b, size_t width, float t, float seconds) {
    float t2 = t * t, t3 = t2 * t;
    Vector4 result(0);
    for (size_t i = 0; i < width; ++i) {
        float from = a[width + i], out = a[2 * width + i] * seconds, in = b[i] * seconds, to = b[width + i];
        result[int(i)] =
            (2 * t3 - 3 * t2 + 1) * from + (t3 - 2 * t2 + t) * out + (3 * t2 - 2 * t3) * to + (t3 - t2) * in;
    }
    return result;
}

Vector4 Channel::at(float time) const {
    size_t width = this->width(), stride = between == Between::Smooth ? 3 * width : width;
    auto key = [&](size_t index) { return &values[index * stride]; };
    auto value = [&](size_t index) {
        Vector4 result(0);
        const float* from = key(index) + (between == Between::Smooth ? width : 0);
        for (size_t i = 0; i < width; ++i) result[int(i)] = from[i];
        return result;
    };
    if (times.empty() || width > 4 || values.size() < times.size() * stride)
        return Vector4(0); // incomplete: a script has set only some of the fields
    size_t next = size_t(std::upper_bound(times.begin(), times.end(), time) - times.begin());
    if (next == 0) return value(0);
    if (next == times.size() || between == Between::Step) return value(next - 1);
    float seconds = times[next] - times[next - 1], t = (time - times[next - 1]) / seconds;
    if (between == Between::Smooth) return smooth(key(next - 1), key(next), width, t, seconds);
    Vector4 a = value(next - 1), b = value(next);
    if (kind != Kind::Rotation) return a + (b - a) * t;
    // Interpolates along the shortest path, at constant speed.
    Quaternion q = slerp(Quaternion(a.w, a.x, a.y, a.z), Quaternion(b.w, b.x, b.y, b.z), t);
    return {q.x, q.y, q.z, q.w};
}

float Clip::wrapped(double time) const {
    if (length <= 0 || !std::isfinite(time)) return 0;
    if (!loops) return float(std::clamp(time, 0.0, double(length)));
    return float(time - std::floor(time / length) * length);
}

void Clip::sample(SceneObject& object, float time) const {
    AnimatedTree tree(object);
    tree.add(*this, wrapped(time), 1);
    tree.finishLayer();
    tree.write();
}

void Clip::check() const {
    for (const Channel& c : channels) {
        auto fail = [&](const char* why) {
            throw Error("the clip {0}, channel {1} {2}: {3}", name, c.path, c.field, why);
        };
        size_t width = c.width() * (c.between == Channel::Between::Smooth ? 3 : 1);
        if (c.times.empty() || width == 0 || c.width() > 4 || c.values.size() != c.times.size() * width)
            fail("the number of values does not match the number of times");
        if (!std::is_sorted(c.times.begin(), c.times.end())) fail("the times are not in order");
        for (auto* list : {&c.times, &c.values})
            if (!std::all_of(list->begin(), list->end(), [](float f) { return std::isfinite(f); }))
                fail("a time or value is not finite");
    }
}

static Keep<Asset> readClip(const AssetFile& file) {
    auto clip = make<Clip>();
    AnimationReader(file.address).readAsset(*clip, file.text());
    clip->check();
    if (clip->length <= 0)
        for (const Channel& c : clip->channels) clip->length = std::max(clip->length, c.times.back());
    return clip;
}
static AssetReader readsClips(classOf<Clip>, {".json"}, readClip);
static PreloadReader clipReader({".json"}, [](const AssetFile& file) -> Keep<Asset> {
    return file.text().find("\"channels\"") == std::string::npos ? nullptr : readClip(file);
});

}

DESCRIBE_ENUM(engine::Channel::Kind, Position, Rotation, Scale, Angles, BlendShape, Field);
DESCRIBE_ENUM(engine::Channel::Between, Linear, Step, Smooth);
DESCRIBE(engine::Channel, engine::Record) { FIELDS(path, kind, component, field, between, times, values); }
DESCRIBE(engine::ClipEvent, engine::Record) { FIELDS(time, call, value); }
DESCRIBE(engine::Clip, engine::Asset) {
    FIELDS(length, loops, channels, events);
    method<&Self::sample>("Sample");
    constructor<>();
}
