#pragma once

#include <functional>
#include <set>
#include <string>
#include <vector>

namespace engine {

// Access to the application's activity on an Android device. Errors on the device are thrown as exceptions.
class AndroidBridge {
public:
    virtual ~AndroidBridge() = default;
    // Calls a method of the activity.
    virtual void call(const std::string& method, const std::vector<std::string>& texts) = 0;
    virtual bool isInstalled(const std::string& package) = 0;                   // the package can be launched
    virtual void view(const std::string& link, const std::string& package) = 0; // opens the link in this application

    // Delivers a message from the device to the scene object with this name: calls the operation of its component on
    // the main thread, with the text as argument. Usable from any thread.
    static void deliver(std::string object, std::string operation, std::string text);
};

// A simulated device, for tests.
class ScriptedAndroid : public AndroidBridge {
public:
    struct Call {
        std::string method;
        std::vector<std::string> texts;
        bool operator==(const Call&) const = default;
    };
    std::vector<Call> calls; // calls of `view` have the method "view"
    std::set<std::string> installed;
    std::function<void(const Call&)> answer; // called for each call; may deliver messages or throw

    void call(const std::string& method, const std::vector<std::string>& texts) override;
    bool isInstalled(const std::string& package) override { return installed.contains(package); }
    void view(const std::string& link, const std::string& package) override { call("view", {link, package}); }
};

}
