#pragma once

#include "engine/core/event.h"
#include "engine/scene/time_stop.h"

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
    double revenue = 0; // estimated revenue of the ad
    std::string text() const;
};
struct AdEvent {
    AdFormat format = AdFormat::Banner;
    AdNews what = AdNews::Loaded;
    std::string unit;
    int show = 0; // the number that `AdService::show` returned; 0 for events of loading
    AdInfo info, formerInfo;
    std::string error, creativeId, reward;
};
struct AdStart {
    bool succeeded = true;
    std::string country = "";
    std::string geography = "Unknown"; // whether the player's country requires consent: Unknown, Consent, Other
    bool isTest = false;
};

// The service that provides ads: world.part<AdService>(). It raises its events in a later frame, never inside the call.
// By default, and always on a desktop, it is simulated: it records requests and behaves as the fields below specify.
class AdService {
public:
    explicit AdService(World& world);

    Event<const AdStart&> onStarted;
    Event<const AdEvent&> onNews; // of all ad units

    void start();
    void setHasUserConsent(bool consents);
    void setDoNotSell(bool forbidden);
    void setTestDevices(const std::vector<std::string>& ids);
    void openDebugger();

    void createBanner(const std::string& unit, Color background); // creates a hidden banner at the lower edge
    void showBanner(const std::string& unit);
    void hideBanner(const std::string& unit);
    void destroyBanner(const std::string& unit);

    // Ads that fill the view. Only one is shown at a time.
    void load(AdFormat format, const std::string& unit);
    bool isReady(AdFormat format, const std::string& unit) const { return ready.contains({format, unit}); }
    int show(AdFormat format, const std::string& unit); // returns the `AdEvent::show` of its events

    // --- behaviour of the simulation
    bool answers = true; // false: raises no events
    bool startSucceeds = true;
    float startTime = 0.2f, loadTime = 0.5f; // seconds
    float retryTime = 20; // seconds until a failed load is repeated; doubles with each failure, up to 32 times as long
    float length = 5;     // duration of an ad, seconds
    std::function<std::string(AdFormat, const std::string&)> loadError; // returns why a load fails; empty: it succeeds
    std::string adTemplate;     // template that displays an ad; if empty, ads are invisible and end by themselves
    std::string bannerTemplate; // template for banners, which follow the camera
    std::vector<std::string> requests; // for example "load Rewarded coins"

    // --- the ad that is shown
    struct Showing {
        int number = 0;
        AdFormat format = AdFormat::Interstitial;
        std::string unit;
        double since = 0;
        bool isRewarded = false;
        Ref<SceneObject> panel; // displays the ad
    };
    const std::optional<Showing>& currentAd() const { return showing; }
    float secondsLeft() const;
    void click();
    void close(); // the player closes the ad; a reward is given only after its full duration

private:
    struct Answer {
        double due;
        std::function<void()> give;
    };
    void later(float seconds, std::function<void()> give);
    void tell(AdFormat format, AdNews what, const std::string& unit, int show = 0, const std::string& text = {});
    void fetch(AdFormat format, const std::string& unit, int search, int failures);
    void begin(const Showing& wanted);
    void giveReward();
    void update();

    World& world;
    std::vector<Answer> pending;
    std::map<std::pair<AdFormat, std::string>, bool> ready;
    std::map<std::pair<AdFormat, std::string>, int> searches; // number of calls of `load` for each unit
    struct Banner {
        Color background{1, 1, 1, 1};
        Ref<SceneObject> object; // null while hidden
    };
    std::map<std::string, Banner> banners;
    std::optional<Showing> showing;
    int shows = 0;
};

class Camera;
class Label;
// A simple panel that displays a simulated ad. The game is paused while the panel is open.
class AdPanel : public Component {
public:
    Ref<Label> title;      // shows the kind of ad
    Ref<Label> rest;       // shows the remaining seconds
    float distance = 1.6f; // metres in front of the player's eyes

    bool HasEnded();
    void Click();
    void Close();

    void onEnable() override { timeStop.emplace(world()); }
    void onStart() override;
    void onFrame() override;
    void onDisable() override { timeStop.reset(); }

private:
    void comeIntoView();
    void fillScreen(const Camera& eyes);

    bool isPlaced = false;
    Vector3 usualScale{1};
    std::optional<TimeStop> timeStop;
};

}
