#pragma once

#include <functional>
#include <set>
#include <string>
#include <vector>

namespace engine {

// The application's activity on an Android device. What fails there comes as an exception.
class AndroidBridge {
public:
    virtual ~AndroidBridge() = default;
    virtual void call(const std::string& method, const std::vector<std::string>& texts) = 0; // of the activity
    virtual bool isInstalled(const std::string& package) = 0;                   // the package can be launched
    virtual void view(const std::string& link, const std::string& package) = 0; // in the application of that package

    // The other way: a message for the object of this name, from any thread. Its components' operation is called on the
    // main thread with the text.
    static void deliver(std::string object, std::string operation, std::string text);
};

// Stands in for the device, in tests and wherever there is none.
class ScriptedAndroid : public AndroidBridge {
public:
    struct Call {
        std::string method;
        std::vector<std::string> texts;
        bool operator==(const Call&) const = default;
    };
    std::vector<Call> calls; // "view" for links that were shown
    std::set<std::string> installed;
    std::function<void(const Call&)> answer; // may deliver messages, or throw

    void call(const std::string& method, const std::vector<std::string>& texts) override;
    bool isInstalled(const std::string& package) override { return installed.contains(package); }
    void view(const std::string& link, const std::string& package) override { call("view", {link, package}); }
};

}
