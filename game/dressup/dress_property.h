/*
 * Holds shader values by name and type, so that a set of them can be copied, stored and written to
 * a material. Code that works with the base class calls Apply and Clone without knowing the
 * value's type; a template supplies the value and the copy, and the concrete classes choose the
 * material setter. PropertyHolder gives a property of whichever class a typed field for storage,
 * and DressMaterialPropertyBlock keeps the list in use beside its stored form.
 */
#pragma once

#include "engine/graphics/material.h"

namespace Vestiary {

// A shader property that an item of clothing sets on its material.
class DressProperty : public engine::Counted {
public:
    std::string name; // name of the shader property
    // The text is a kind, a semicolon and the name. The array, matrix, texture and buffer classes
    // below add no value to it: a texture property named _MainTex gives Texture;_MainTex, so its
    // texture cannot be found again from the text alone.
    virtual std::string ToString() const { return "property;" + name; }
    // Const, so applying leaves the property as it is, and one property can serve several
    // materials.
    virtual void Apply(engine::Material& material) const = 0;
    virtual engine::Keep<DressProperty> Clone() const = 0;
    static engine::Keep<DressProperty> FromString(const std::string& text); // null for an unknown kind
};

// A shader property with a value of one type.
template <class Self, class T> class DressValue : public DressProperty {
public:
    // Value-initialised, so a new number starts at 0 and a new array is empty.
    T Value{};
    engine::Keep<DressProperty> Clone() const override {
        // Self is the concrete class, so the copy keeps its real type and its own Apply and
        // ToString. Just name and Value are carried over: a class with further fields needs its
        // own override, which DressConstantComputeBufferProperty declares for its range.
        auto copy = engine::make<Self>();
        copy->name = name;
        copy->Value = Value;
        return copy;
    }
};

class DressFloatProperty : public DressValue<DressFloatProperty, float> {
public:
    std::string ToString() const override;
    void Apply(engine::Material& material) const override { material.setFloat(name, Value); }
};
class DressIntProperty : public DressValue<DressIntProperty, int> {
public:
    std::string ToString() const override;
    void Apply(engine::Material& material) const override { material.setInt(name, Value); }
};
class DressColorProperty : public DressValue<DressColorProperty, engine::Color> {
public:
    std::string ToString() const override;
    void Apply(engine::Material& material) const override { material.setColor(name, Value); }
};
class DressVectorProperty : public DressValue<DressVectorProperty, engine::Vector4> {
public:
    std::string ToString() const override;
    void Apply(engine::Material& material) const override { material.setVector(name, Value); }
    void SetValue(const engine::Vector4& value) { Value = value; }
    // The missing component becomes 0: (1, 2, 3) is stored as (1, 2, 3, 0).
    void SetValue(const engine::Vector3& value) { Value = {value, 0}; }
    void SetValue(const engine::Vector2& value) { Value = {value, 0, 0}; }
};
class DressVectorArrayProperty : public DressValue<DressVectorArrayProperty, std::vector<engine::Vector4>> {
public:
    std::string ToString() const override { return "VectorArray;" + name; }
    void Apply(engine::Material& material) const override { material.setVectors(name, Value); }
};
class DressTextureProperty : public DressValue<DressTextureProperty, engine::Keep<engine::Texture>> {
public:
    std::string ToString() const override { return "Texture;" + name; }
    void Apply(engine::Material& material) const override { material.setTexture(name, Value); }
};
class DressFloatArrayProperty : public DressValue<DressFloatArrayProperty, std::vector<float>> {
public:
    std::string ToString() const override { return "FloatArray;" + name; }
    void Apply(engine::Material& material) const override { material.setFloats(name, Value); }
};
// A shader property with a matrix. The value holds its four columns.
class DressMatrixProperty : public DressValue<DressMatrixProperty, std::vector<engine::Vector4>> {
public:
    std::string ToString() const override { return "Matrix;" + name; }
    void Apply(engine::Material& material) const override;
};
class DressMatrixArrayProperty : public DressValue<DressMatrixArrayProperty, std::vector<engine::Vector4>> {
public:
    std::string ToString() const override { return "MatrixArray;" + name; }
    void Apply(engine::Material& material) const override;
};
class DressComputeBufferProperty : public DressValue<DressComputeBufferProperty, engine::Keep<engine::GpuBuffer>> {
public:
    std::string ToString() const override { return "ComputeBuffer;" + name; }
    void Apply(engine::Material& material) const override { material.setBuffer(name, Value); }
};
class DressConstantComputeBufferProperty
    : public DressValue<DressConstantComputeBufferProperty, engine::Keep<engine::GpuBuffer>> {
public:
    int offset = 0, size = 0; // range of the buffer that the shader sees, in bytes
    std::string ToString() const override { return "ConstantComputeBuffer;" + name; }
    void Apply(engine::Material& material) const override;
    engine::Keep<DressProperty> Clone() const override;
};

// Stores a property of any class: one field for each class, and the name of the class that is in use.
struct PropertyHolder {
    PropertyHolder() = default;
    explicit PropertyHolder(DressProperty* property) { setProperty(property); }

    // A new property class needs a field of its own here, because a holder has no field of the
    // base type that could take it.
    engine::Keep<DressFloatProperty> p11;
    engine::Keep<DressColorProperty> p10;
    engine::Keep<DressVectorProperty> p9;
    engine::Keep<DressVectorArrayProperty> p8;
    engine::Keep<DressTextureProperty> p7;
    engine::Keep<DressFloatArrayProperty> p6;
    engine::Keep<DressIntProperty> p5;
    engine::Keep<DressMatrixProperty> p4;
    engine::Keep<DressMatrixArrayProperty> p3;
    engine::Keep<DressComputeBufferProperty> p2;
    engine::Keep<DressConstantComputeBufferProperty> p1;
    std::string propertType;

    DressProperty* property() const;
    void setProperty(DressProperty* property);

private:
    template <class Call> bool anyField(Call&& call);
};

// Shader properties that belong to an overlay's colour.
class DressMaterialPropertyBlock : public engine::Counted {
public:
    bool alwaysUpdate = false;
    std::vector<PropertyHolder> serializedProperties;          // the stored form of shaderProperties
    std::vector<engine::Keep<DressProperty>> shaderProperties; // the properties in use

    static const std::vector<const engine::Class*>& availableTypes();
    static std::vector<std::string> PropertyTypeStrings();
    void Validate() {}
    // Takes the property as given and doesn't look for one of the same name, so a name can occur
    // twice. The stored form is not updated here.
    void AddProperty(engine::Keep<DressProperty> property) { shaderProperties.push_back(std::move(property)); }
    engine::Keep<DressProperty> AddProperty(const engine::Class& propertyType, const std::string& propertyName);
    template <class T> engine::Keep<T> AddProperty(const std::string& propertyName) {
        // The cast back to T is unchecked, so it relies on the overload above returning an object
        // of the class it was asked for, or null. The temporary Keep lives until the returned one
        // has been built from the raw pointer.
        return static_cast<T*>(AddProperty(engine::classOf<T>(), propertyName).get());
    }
    const std::vector<PropertyHolder>& stored() const { return serializedProperties; }
    void setStored(const std::vector<PropertyHolder>& properties); // for loading content; also fills shaderProperties
    void OnBeforeSerialize();
    void OnAfterDeserialize();
};

}
