/*
 * Holds shader parameters of different types, converts them to and from text, applies them to a
 * material and prepares them for storage. The text form is kind;value;name, written by ToString
 * and read by FromString. For storage, OnBeforeSerialize wraps each property in a PropertyHolder,
 * which has one typed slot per class and remembers the class name. OnAfterDeserialize uses that
 * name to pick the slot and refill shaderProperties.
 */
#include "game/dressup/dress_property.h"

using namespace engine;

namespace Vestiary {

// --- as text: always with a decimal point, whatever the locale

static std::string digits(float value) { return numberText(double(value), 4); }

// Throws instead of returning 0, so that a damaged text isn't taken for a real value.
static double number(const std::string& text) {
    double value = 0;
    if (!parseNumber(text, value)) throw Error("{0} is no number", text);
    return value;
}

std::string DressFloatProperty::ToString() const { return "Float;" + digits(Value) + ";" + name; }
std::string DressIntProperty::ToString() const { return "Int;" + std::to_string(Value) + ";" + name + "***"; }

std::string DressColorProperty::ToString() const {
    std::string text = "Color;#";
    // Each part becomes two hex digits, and values outside 0 to 1 are clamped. For example, (1,
    // 0.5, 0, 1) gives #FF8000FF, as 127.5 is rounded to the even 128.
    for (float part : {Value.r, Value.g, Value.b, Value.a})
        text += format("{0:X2}", int(roundEven(clamp01(part) * 255)));
    return text + ";" + name;
}

std::string DressVectorProperty::ToString() const {
    // Commas separate the four numbers, because FromString splits the whole text at semicolons
    // first.
    return "Vector;" + digits(Value.x) + "," + digits(Value.y) + "," + digits(Value.z) + "," + digits(Value.w) + ";" +
           name;
}

// Returns null for an unknown kind, but throws if a number can't be read or a vector is too short.
Keep<DressProperty> DressProperty::FromString(const std::string& text) {
    std::vector<std::string> parts = split(text, ';');
    // Empty pieces don't count, so "Float;2;" has two parts. It is then filled up, and the
    // property is named "0".
    std::erase(parts, "");
    // Two zeros are enough even for a lone kind: "Float" becomes the value 0 with the name "0".
    if (parts.size() < 3) parts.insert(parts.end(), 2, "0");
    const std::string &kind = parts[0], &value = parts[1];
    Keep<DressProperty> made;
    if (kind == "Float") {
        auto one = make<DressFloatProperty>();
        one->Value = float(number(value));
        made = one;
    } else if (kind == "Int") {
        auto one = make<DressIntProperty>();
        one->Value = TypeOf<int>::from(Value(number(value)));
        made = one;
    } else if (kind == "Vector") {
        auto pieces = split(value, ',');
        // Further pieces after the fourth are ignored.
        if (pieces.size() < 4) throw Error("{0} has fewer than four parts", value);
        auto one = make<DressVectorProperty>();
        one->Value = Vector4(number(pieces[0]), number(pieces[1]), number(pieces[2]), number(pieces[3]));
        made = one;
    } else if (kind == "Color") {
        auto one = make<DressColorProperty>();
        // Unlike a bad number, an unreadable colour is no error and becomes transparent black.
        if (!parseColor(value, one->Value)) one->Value = {0, 0, 0, 0};
        made = one;
    } else {
        // For these kinds only the name is taken from the text. The second part is skipped, and
        // Value stays as the new object has it.
        static const std::pair<const char*, const Class& (*)()> others[] = {
            {"VectorArray", classOf<DressVectorArrayProperty>},
            {"Texture", classOf<DressTextureProperty>},
            {"FloatArray", classOf<DressFloatArrayProperty>},
            {"Matrix", classOf<DressMatrixProperty>},
            {"MatrixArray", classOf<DressMatrixArrayProperty>},
            {"ComputeBuffer", classOf<DressComputeBufferProperty>},
            {"ConstantComputeBuffer", classOf<DressConstantComputeBufferProperty>}};
        for (auto& [word, type] : others)
            if (kind == word) made = static_cast<DressProperty*>(type().create());
    }
    if (made) made->name = parts[2];
    return made;
}

// --- applying to a material

static std::vector<Matrix> matrices(const std::vector<Vector4>& columns) {
    // Four vectors make one matrix, and an incomplete group at the end is dropped. Vector 6
    // becomes column 2 of matrix 1.
    std::vector<Matrix> list(columns.size() / 4);
    for (size_t i = 0; i < list.size() * 4; ++i) list[i / 4][int(i % 4)] = columns[i];
    return list;
}

void DressMatrixProperty::Apply(Material& material) const {
    auto list = matrices(Value);
    // Only the first matrix counts. With fewer than four vectors, the material gets a matrix of
    // zeros, not the identity.
    material.setMatrix(name, list.empty() ? Matrix(0) : list.front());
}

void DressMatrixArrayProperty::Apply(Material& material) const { material.setMatrices(name, matrices(Value)); }

// Passes on a copy of the chosen range, so later changes to Value reach the material only with the
// next Apply.
void DressConstantComputeBufferProperty::Apply(Material& material) const {
    if (!Value) return material.setBuffer(name, nullptr);
    const Bytes& all = Value->data();
    // The range is cut to the data: with 100 bytes, offset 80 and size 40 give the last 20 bytes.
    // Negative numbers count as 0.
    size_t first = std::min(size_t(std::max(offset, 0)), all.size()),
           last = std::min(first + size_t(std::max(size, 0)), all.size());
    auto part = make<GpuBuffer>(last - first);
    std::copy(all.begin() + ptrdiff_t(first), all.begin() + ptrdiff_t(last), part->write().begin());
    material.setBuffer(name, part);
}

Keep<DressProperty> DressConstantComputeBufferProperty::Clone() const {
    // The base method doesn't know offset and size, so they are added here. The cast relies on it
    // returning an object of this same class.
    auto copy = DressValue::Clone();
    auto& own = static_cast<DressConstantComputeBufferProperty&>(*copy);
    own.offset = offset, own.size = size;
    return copy;
}

// --- storing

template <class Call> bool PropertyHolder::anyField(Call&& call) {
    // Tries the slots in this order and stops at the first for which the call returns true. The
    // slots differ in type, so the call must be generic.
    return call(p1) || call(p2) || call(p3) || call(p4) || call(p5) || call(p6) || call(p7) || call(p8) || call(p9) ||
           call(p10) || call(p11);
}

DressProperty* PropertyHolder::property() const {
    DressProperty* held = nullptr;
    const_cast<PropertyHolder*>(this)->anyField([&]<class T>(Keep<T>& slot) {
        // The stored class name decides, not which slot is filled. An empty or unknown name gives
        // null.
        if (propertType != classOf<T>().shortName()) return false;
        held = slot.get();
        return true;
    });
    return held;
}

void PropertyHolder::setProperty(DressProperty* property) {
    propertType = property ? std::string(classOf(*property).shortName()) : "";
    // Fills the first slot whose type fits. Other slots keep their former contents, which
    // property() ignores because propertType no longer names them. For null, the casts fail and
    // only the name is cleared.
    anyField([&]<class T>(Keep<T>& slot) {
        auto* own = dynamic_cast<T*>(property);
        if (own) slot = own;
        return own != nullptr;
    });
}

// A new class listed here also needs a slot in PropertyHolder; without one, only its class name
// would be stored and it would come back as null.
const std::vector<const Class*>& DressMaterialPropertyBlock::availableTypes() {
    static const std::vector<const Class*> types{&classOf<DressFloatProperty>(),
                                                 &classOf<DressIntProperty>(),
                                                 &classOf<DressColorProperty>(),
                                                 &classOf<DressVectorProperty>(),
                                                 &classOf<DressVectorArrayProperty>(),
                                                 &classOf<DressTextureProperty>(),
                                                 &classOf<DressFloatArrayProperty>(),
                                                 &classOf<DressMatrixProperty>(),
                                                 &classOf<DressMatrixArrayProperty>(),
                                                 &classOf<DressComputeBufferProperty>(),
                                                 &classOf<DressConstantComputeBufferProperty>()};
    return types;
}

std::vector<std::string> DressMaterialPropertyBlock::PropertyTypeStrings() {
    std::vector<std::string> names;
    for (const Class* type : availableTypes()) names.push_back(type->name);
    return names;
}

Keep<DressProperty> DressMaterialPropertyBlock::AddProperty(const Class& propertyType,
                                                            const std::string& propertyName) {
    // Both checks must precede the creation, because the cast below is unchecked and a class may
    // have no `create`.
    if (!propertyType.isA(classOf<DressProperty>()) || !propertyType.create)
        throw Error("{0} is no property of a material", propertyType.name);
    Keep<DressProperty> made(static_cast<DressProperty*>(propertyType.create()));
    made->name = propertyName;
    // The list and the caller share one object, so a Value set on the result takes effect here
    // too. Names aren't compared, so the same name can occur twice.
    shaderProperties.push_back(made);
    return made;
}

void DressMaterialPropertyBlock::OnBeforeSerialize() {
    // Rebuilt from scratch each time. Null entries are skipped, so positions can differ from those
    // in shaderProperties.
    serializedProperties.clear();
    for (auto& property : shaderProperties)
        if (property) serializedProperties.emplace_back(property.get());
}

void DressMaterialPropertyBlock::setStored(const std::vector<PropertyHolder>& properties) {
    serializedProperties = std::vector(properties);
    // Keeps the two lists in step when the stored one is replaced.
    OnAfterDeserialize();
}

void DressMaterialPropertyBlock::OnAfterDeserialize() {
    shaderProperties.clear();
    // A holder with an unknown class name adds a null entry, so readers of the list must expect
    // null.
    for (auto& holder : serializedProperties) shaderProperties.push_back(holder.property());
}

}

using namespace Vestiary;
DESCRIBE(Vestiary::DressProperty, Object) {
    FIELDS(name);
    METHODS(ToString, Apply, Clone, FromString);
}
// For classes whose only own member to describe is Value; those with more are described separately
// below.
#define DRESS_PROPERTY(T) \
    DESCRIBE(Vestiary::T, Vestiary::DressProperty) { field<&Self::Value>("Value"); }
DRESS_PROPERTY(DressFloatProperty)
DRESS_PROPERTY(DressIntProperty)
DRESS_PROPERTY(DressColorProperty)
DRESS_PROPERTY(DressVectorArrayProperty)
DRESS_PROPERTY(DressTextureProperty)
DRESS_PROPERTY(DressFloatArrayProperty)
DRESS_PROPERTY(DressMatrixProperty)
DRESS_PROPERTY(DressMatrixArrayProperty)
DRESS_PROPERTY(DressComputeBufferProperty)
DESCRIBE(Vestiary::DressVectorProperty, Vestiary::DressProperty) {
    FIELDS(Value);
    // The three overloads share one name and differ only in the vector's size.
    method<Args<const Vector4&>::of(&Self::SetValue)>("SetValue");
    method<Args<const Vector3&>::of(&Self::SetValue)>("SetValue");
    method<Args<const Vector2&>::of(&Self::SetValue)>("SetValue");
}

DESCRIBE(Vestiary::DressConstantComputeBufferProperty, Vestiary::DressProperty) { FIELDS(Value, offset, size); }

DESCRIBE(Vestiary::PropertyHolder, Record) {
    FIELDS(p11, p10, p9, p8, p7, p6, p5, p4, p3, p2, p1, propertType);
    property<&Self::property, &Self::setProperty>("property");
}

DESCRIBE(Vestiary::DressMaterialPropertyBlock, Object) {
    constructor<>();
    FIELDS(alwaysUpdate);
    // Goes through setStored instead of the plain field, so that loading also refills
    // shaderProperties.
    property<&Self::stored, &Self::setStored>("serializedProperties");
    FIELDS(shaderProperties);
    METHODS(PropertyTypeStrings, Validate);
    // The casts choose between the overload that takes a finished property and the one that
    // creates it from a class.
    method<static_cast<void (Self::*)(Keep<DressProperty>)>(&Self::AddProperty)>("AddProperty");
    method<static_cast<Keep<DressProperty> (Self::*)(const Class&, const std::string&)>(&Self::AddProperty)>(
        "AddProperty");
    METHODS(OnBeforeSerialize, OnAfterDeserialize);
}
