#include "engine/platform/ads.h"

#include "engine/content/content.h"
#include "engine/graphics/camera.h"
#include "engine/input/input.h"
#include "engine/scene/template.h"
#include "engine/ui/image.h"
#include "engine/ui/label.h"

namespace engine {

static const char* nameOf(AdFormat format) {
    return format == AdFormat::Banner ? "Banner" : format == AdFormat::Interstitial ? "Interstitial" : "Rewarded";
}
std::string AdInfo::text() const { return format("{0}, {1}, {2}, {3}", network, placement, unit, revenue); }

AdService::AdService(World& world) : world(world) {
    world.at(Stage::Input, [this] { update(); });
}

// Requests made in a callback are answered in a later frame.
void AdService::update() {
    giveReward();
    bool isInView = showing && showing->panel && showing->panel->isActive();
    if (showing && !isInView && (secondsLeft() <= 0 || !adTemplate.empty())) close(); // also if its panel was destroyed
    double now = world.clock.unscaledTime;
    auto due = std::stable_partition(pending.begin(), pending.end(), [&](const Answer& a) { return a.due > now; });
    std::vector<Answer> answers(std::make_move_iterator(due), std::make_move_iterator(pending.end()));
    pending.erase(due, pending.end());
    std::stable_sort(answers.begin(), answers.end(), [](const Answer& a, const Answer& b) { return a.due < b.due; });
    for (Answer& a : answers) a.give();
}
void AdService::later(float seconds, std::function<void()> give) {
    if (answers) pending.push_back({world.clock.unscaledTime + seconds, std::move(give)});
}
void AdService::tell(AdFormat format, AdNews what, const std::string& unit, int show, const std::string& text) {
    AdEvent news{.format = format, .what = what, .unit = unit, .show = show, .info = {"desktop", "", unit, 0}};
    if (what == AdNews::Rewarded) news.reward = text;
    else news.error = text;
    onNews.raise(news);
}

void AdService::start() {
    requests.push_back("start");
    later(startTime, [this] { onStarted.raise({.succeeded = startSucceeds, .isTest = true}); });
}
void AdService::setHasUserConsent(bool consents) { requests.push_back(consents ? "consent" : "no consent"); }
void AdService::setDoNotSell(bool forbidden) { requests.push_back(forbidden ? "do not sell" : "may sell"); }
void AdService::setTestDevices(const std::vector<std::string>& ids) {
    requests.push_back(format("{0} test devices", ids.size()));
}
void AdService::openDebugger() { requests.push_back("debugger"); }

void AdService::createBanner(const std::string& unit, Color background) {
    requests.push_back("create Banner " + unit);
    banners[unit].background = background;
    later(loadTime, [this, unit] {
        std::string why = loadError ? loadError(AdFormat::Banner, unit) : "";
        tell(AdFormat::Banner, why.empty() ? AdNews::Loaded : AdNews::LoadFailed, unit, 0, why);
    });
}

void AdService::showBanner(const std::string& unit) {
    requests.push_back("show Banner " + unit);
    Banner& banner = banners[unit];
    Camera* eyes = Camera::main();
    if (bannerTemplate.empty() || !eyes || banner.object) return;
    guarded("a banner", [&] {
        auto& back = content().load<Template>(bannerTemplate)->instantiate<Image>(world, &eyes->object());
        back.setColor(banner.background);
        banner.object = back.object();
    });
}
void AdService::hideBanner(const std::string& unit) {
    requests.push_back("hide Banner " + unit);
    if (auto shown = std::exchange(banners[unit].object, nullptr)) shown->destroy();
}
void AdService::destroyBanner(const std::string& unit) {
    hideBanner(unit);
    requests.back() = "destroy Banner " + unit;
    banners.erase(unit);
}

void AdService::load(AdFormat format, const std::string& unit) {
    requests.push_back(engine::format("load {0} {1}", nameOf(format), unit));
    fetch(format, unit, ++searches[{format, unit}], 0);
}
// Loads an ad. After a failure, tries again at growing intervals, because callers don't repeat their request. Reports
// only the first failure.
void AdService::fetch(AdFormat format, const std::string& unit, int search, int failures) {
    later(loadTime, [=, this] {
        std::string why = loadError ? loadError(format, unit) : "";
        if (why.empty()) {
            ready[{format, unit}] = true;
            return tell(format, AdNews::Loaded, unit);
        }
        later(retryTime * float(1 << std::min(failures, 5)), [=, this] {
            if (searches[{format, unit}] == search) fetch(format, unit, search, failures + 1);
        });
        if (!failures) tell(format, AdNews::LoadFailed, unit, 0, why);
    });
}
int AdService::show(AdFormat format, const std::string& unit) {
    requests.push_back(engine::format("show {0} {1}", nameOf(format), unit));
    later(0, [this, wanted = Showing{++shows, format, unit}] { begin(wanted); });
    return shows;
}

void AdService::begin(const Showing& wanted) {
    std::string why = showing ? "another ad is shown" : !isReady(wanted.format, wanted.unit) ? "no ad is ready" : "";
    if (!why.empty()) return tell(wanted.format, AdNews::DisplayFailed, wanted.unit, wanted.number, why);
    ready.erase({wanted.format, wanted.unit});
    showing = wanted;
    showing->since = world.clock.unscaledTime;
    if (!adTemplate.empty()) {
        bool isShown = guarded("an ad's panel", [&] {
            showing->panel = content().load<Template>(adTemplate)->instantiate(world);
            showing->panel->survivesScenes = true;
        });
        if (!isShown) {
            showing.reset();
            return tell(wanted.format, AdNews::DisplayFailed, wanted.unit, wanted.number,
                        "there is no panel to show it on");
        }
    }
    tell(wanted.format, AdNews::Displayed, wanted.unit, wanted.number);
    tell(wanted.format, AdNews::RevenuePaid, wanted.unit, wanted.number);
}

float AdService::secondsLeft() const {
    return showing ? std::max(0.0f, float(showing->since + length - world.clock.unscaledTime)) : 0;
}
void AdService::click() {
    if (showing) tell(showing->format, AdNews::Clicked, showing->unit, showing->number);
}
void AdService::giveReward() {
    if (!showing || showing->format != AdFormat::Rewarded || secondsLeft() > 0 ||
        std::exchange(showing->isRewarded, true))
        return;
    tell(showing->format, AdNews::Rewarded, showing->unit, showing->number, "1 reward");
}
void AdService::close() {
    giveReward();
    if (!showing) return; // the callback for the reward may have closed it
    Showing ended = *std::exchange(showing, std::nullopt);
    if (ended.panel) ended.panel->destroy();
    tell(ended.format, AdNews::Hidden, ended.unit, ended.number);
}

// --- the panel

static AdService& service(Component& panel) { return panel.world().part<AdService>(); }

void AdPanel::onStart() {
    auto& shown = service(*this).currentAd();
    if (!shown) return object().destroy();
    usualScale = object().localScale();
    if (title) title->setText(shown->format == AdFormat::Rewarded ? "Ad" : "Ad break");
    comeIntoView();
}

// Keeps the panel near a player who was moved, because the game is paused until they close it.
void AdPanel::comeIntoView() {
    Camera* eyes = Camera::main();
    if (eyes && !world().part<Input>().device(InputDevice::Head)) return fillScreen(*eyes);
    if (!eyes) return;
    // Scripts may have moved the panel in front of a wall, which makes it smaller.
    float limit = 2 * distance * object().localScale().x / usualScale.x;
    if (isPlaced && length(eyes->object().position() - object().position()) < limit) return;
    isPlaced = true;
    object().setLocalScale(usualScale);
    Vector3 ahead = eyes->object().forward();
    ahead = normalized(Vector3(ahead.x, 0, ahead.z));
    if (ahead == Vector3(0)) ahead = Vector3(0, 0, 1);
    object().setPosition(eyes->object().position() + ahead * distance);
    object().setRotation(lookRotation(ahead));
}

// Puts the panel in front of the camera, also when the player looks at the floor, so that it can always be closed.
void AdPanel::fillScreen(const Camera& eyes) {
    constexpr float away = 0.35f; // metres; nearer than the hands in the view
    constexpr float part = 0.9f;  // fraction of the view that the panel fills
    Vector2 size = object().getOrAdd<Rectangle>().size();
    float height = 2 * away * std::tan(eyes.fieldOfView * toRadians / 2);
    object().setLocalScale(Vector3(part * height * std::min(eyes.aspect() / size.x, 1 / size.y)));
    object().setPose({eyes.object().position() + eyes.object().forward() * away, eyes.object().rotation()});
    isPlaced = false; // so that it moves when a headset is put on
}

void AdPanel::onFrame() {
    AdService& ads = service(*this);
    if (!ads.currentAd()) return;
    comeIntoView();
    int left = int(std::ceil(ads.secondsLeft()));
    if (rest) rest->setText(left > 0 ? format("{0} s", left) : "<b>×</b>");
}
bool AdPanel::HasEnded() { return service(*this).secondsLeft() <= 0; }
void AdPanel::Click() { service(*this).click(); }
void AdPanel::Close() { service(*this).close(); }

}

using namespace engine;
DESCRIBE(engine::AdPanel, Component) {
    FIELDS(title, rest, distance);
    METHODS(HasEnded, Click, Close);
}
