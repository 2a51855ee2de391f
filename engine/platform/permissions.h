#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

namespace engine {

// The permissions and system constants of an Android device.
class Permissions {
public:
    virtual ~Permissions() = default;
    virtual bool isGranted(const std::string& permission) = 0;
    virtual void request(const std::string& permission) = 0; // the user decides later
    // Reads a static field of a system class.
    virtual std::string constant(const std::string& type, const std::string& name) = 0;
};

class ScriptedPermissions : public Permissions {
public:
    std::set<std::string> granted;
    std::vector<std::string> requests;
    std::map<std::string, std::string> constants{
        {"android.os.Build$VERSION.SDK_INT", "31"},
        {"android.Manifest$permission.BLUETOOTH_CONNECT", "android.permission.BLUETOOTH_CONNECT"}};

    bool isGranted(const std::string& permission) override { return granted.contains(permission); }
    void request(const std::string& permission) override { requests.push_back(permission); }
    std::string constant(const std::string& type, const std::string& name) override {
        return constants.at(type + "." + name);
    }
};

// world.part<DevicePermissions>(). `android` is null on other systems, which ask the user themselves.
struct DevicePermissions {
    std::shared_ptr<Permissions> android;
};

}
