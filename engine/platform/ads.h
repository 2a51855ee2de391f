#pragma once

#include "engine/core/event.h"
#include "engine/scene/standstill.h"

#include <map>
#include <optional>

namespace engine {

enum class AdFormat { Banner, Interstitial, Rewarded };
enum class AdNews {
    Loaded,
    LoadFailed,
    Displayed,
    DisplayFailed,
    Hidden,
    Clicked,
    RevenuePaid,
    Expanded,
    Collapsed,
    ExpiredReloaded,
    CreativeId,
    Rewarded
};

struct AdInfo {
    std::string network, placement, unit;
    double revenue = 0; // what the ad is thought to earn
    std::string text() const;
};
struct AdEvent {
    AdFormat format = AdFormat::Banner;
    AdNews what = AdNews::Loaded;
    std::string unit;
    int show = 0; // the call of `show` that it belongs to; 0: none
    AdInfo info, formerInfo;
    std::string error, creativeId, reward;
};
struct AdStart {
    bool succeeded = true;
    std::string country = "",
                geography = "Unknown"; // whether the player's country asks for consent: Unknown, Consent, Other
    bool isTest = false;
};

// The vendor's service that brings ads: world.part<AdService>(). All answers come in a later frame, never inside the
// call. A fresh one is scripted: it remembers what it was asked, and does what the fields below say. On a desktop that
// is all there is.
class AdService {
public:
    explicit AdService(World& world);

    Event<const AdStart&> onStarted;
    Event<const AdEvent&> onNews; // of every unit, whoever asked for it

    void start();
    void setHasUserConsent(bool consents);
    void setDoNotSell(bool forbidden);
    void setTestDevices(const std::vector<std::string>& ids);
    void openDebugger();

    void createBanner(const std::string& unit, Color background); // at the lower edge; hidden
    void showBanner(const std::string& unit);
    void hideBanner(const std::string& unit);
    void destroyBanner(const std::string& unit);

    // Those that fill the view. One is shown at a time.
    void load(AdFormat format, const std::string& unit);
    bool isReady(AdFormat format, const std::string& unit) const { return ready.contains({format, unit}); }
    int show(AdFormat format, const std::string& unit); // the number that its news carry

    // --- the script
    bool answers = true; // else nothing is ever heard of it
    bool startsWell = true;
    float startTime = 0.2f, loadTime = 0.5f; // seconds
    float retryTime = 20;                    // until it looks again for a unit that had no ad; each time twice as long
    float length = 5;                        // seconds until an ad was seen to its end
    std::function<std::string(AdFormat, const std::string&)> fault; // why a load fails, or nothing
    std::string panel;              // a template that shows ads to the player; without one they pass by themselves
    std::string strip;              // and one for banners, which goes along with the eyes
    std::vector<std::string> asked; // "load Rewarded coins"

    // --- the ad that is shown
    struct Showing {
        int number = 0;
        AdFormat format = AdFormat::Interstitial;
        std::string unit;
        double since = 0;
        bool isPaid = false;    // its reward
        Ref<SceneObject> panel; // on which the player sees it
    };
    const std::optional<Showing>& present() const { return showing; }
    float secondsLeft() const;
    void click();
    void close(); // the player has enough; a reward is paid at the end, and not before

private:
    struct Answer {
        double due;
        std::function<void()> give;
    };
    void later(float seconds, std::function<void()> give);
    void tell(AdFormat format, AdNews what, const std::string& unit, int show = 0, const std::string& text = {});
    void fetch(AdFormat format, const std::string& unit, int search, int failures);
    void begin(const Showing& wanted);
    void pay();
    void update();

    World& world;
    std::vector<Answer> pending;
    std::map<std::pair<AdFormat, std::string>, bool> ready;
    std::map<std::pair<AdFormat, std::string>, int> searches; // how often each was asked for
    struct Banner {
        Color background{1, 1, 1, 1};
        Ref<SceneObject> strip; // while it is seen
    };
    std::map<std::string, Banner> banners;
    std::optional<Showing> showing;
    int shows = 0;
};

class Camera;
class Label;
// The plain panel on which a scripted ad is seen. The game waits behind it.
class AdPanel : public Component {
public:
    Ref<Label> title, rest; // what it is, and how long it still takes
    float distance = 1.6f;  // metres ahead of the eyes

    void Click();
    void Close();

    void onEnable() override { standstill.emplace(world()); }
    void onStart() override;
    void onFrame() override;
    void onDisable() override { standstill.reset(); }

private:
    void comeIntoView();
    void fillScreen(const Camera& eyes);

    bool isPlaced = false;
    Vector3 usualScale{1};
    std::optional<Standstill> standstill;
};

}
