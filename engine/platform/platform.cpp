#include "engine/platform/platform.h"

#include "engine/core/files.h"
#include "engine/core/log.h"
#include "engine/input/input.h"
#include "engine/reflect/describe.h"
#include "engine/scene/world.h"

#include <ifaddrs.h>
#include <net/if.h>
#include <openssl/sha.h>
#include <SDL.h>
#include <unistd.h>

namespace engine {

static std::string firstLine(const std::filesystem::path& file, const std::string& otherwise) {
    std::string text = files::tryReadText(file).value_or("");
    text = text.substr(0, text.find('\n'));
    return text.empty() ? otherwise : text;
}

// Hashes the machine's id, because the id itself must stay private.
static std::string digestOf(const std::string& text) {
    unsigned char digest[SHA256_DIGEST_LENGTH];
    std::string salted = "varnholt:" + text;
    SHA256(reinterpret_cast<const unsigned char*>(salted.data()), salted.size(), digest);
    std::string hex;
    for (int i = 0; i < 16; ++i) hex += format("{0:X2}", digest[i]);
    return hex;
}

std::string languageOf(std::string_view locale) {
    static constexpr std::pair<std::string_view, const char*> names[] = {{"zh_TW", "ChineseTraditional"},
                                                                         {"zh_HK", "ChineseTraditional"},
                                                                         {"zh", "ChineseSimplified"},
                                                                         {"ar", "Arabic"},
                                                                         {"bg", "Bulgarian"},
                                                                         {"cs", "Czech"},
                                                                         {"da", "Danish"},
                                                                         {"de", "German"},
                                                                         {"el", "Greek"},
                                                                         {"es", "Spanish"},
                                                                         {"fi", "Finnish"},
                                                                         {"fr", "French"},
                                                                         {"he", "Hebrew"},
                                                                         {"hu", "Hungarian"},
                                                                         {"id", "Indonesian"},
                                                                         {"it", "Italian"},
                                                                         {"ja", "Japanese"},
                                                                         {"ko", "Korean"},
                                                                         {"nl", "Dutch"},
                                                                         {"nb", "Norwegian"},
                                                                         {"no", "Norwegian"},
                                                                         {"pl", "Polish"},
                                                                         {"pt", "Portuguese"},
                                                                         {"ro", "Romanian"},
                                                                         {"ru", "Russian"},
                                                                         {"sv", "Swedish"},
                                                                         {"th", "Thai"},
                                                                         {"tr", "Turkish"},
                                                                         {"uk", "Ukrainian"},
                                                                         {"vi", "Vietnamese"}};
    for (auto& [code, name] : names) {
        bool isWhole = locale.size() <= code.size() || !std::isalpha(uint8_t(locale[code.size()])); // "fil" isn't "fi"
        if (isWhole && locale.starts_with(code)) return name;
    }
    return "English";
}

// LANGUAGE lists the user's preferred languages, for example "zh_CN:en". It takes precedence over the locale's
// language, unless the locale is "C".
static std::string preferredLocale() {
    std::string locale;
    for (const char* name : {"LC_ALL", "LC_MESSAGES", "LANG"})
        if (const char* value = std::getenv(name); value && locale.empty()) locale = value;
    const char* preferred = std::getenv("LANGUAGE");
    if (!preferred || !*preferred || locale.empty() || locale == "POSIX" || locale.substr(0, locale.find('.')) == "C")
        return locale;
    return std::string(preferred).substr(0, std::string_view(preferred).find(':'));
}

static Reachability reachabilityNow() {
    ifaddrs* list = nullptr;
    if (getifaddrs(&list) != 0) return Reachability::None;
    Reachability best = Reachability::None;
    for (ifaddrs* i = list; i; i = i->ifa_next) {
        constexpr unsigned ready = IFF_UP | IFF_RUNNING;
        if (!i->ifa_addr || (i->ifa_flags & ready) != ready || (i->ifa_flags & IFF_LOOPBACK)) continue;
        if (i->ifa_addr->sa_family != AF_INET && i->ifa_addr->sa_family != AF_INET6) continue;
        std::string_view name = i->ifa_name;
        bool isCarrier = name.starts_with("wwan") || name.starts_with("rmnet") || name.starts_with("ppp");
        best = std::max(best, isCarrier ? Reachability::Carrier : Reachability::Local);
    }
    freeifaddrs(list);
    return best;
}

void Platform::useThisMachine() {
    char host[256] = "";
    gethostname(host, sizeof host - 1);
    deviceName = host;
    deviceModel = firstLine("/sys/devices/virtual/dmi/id/product_name", "Desktop");
    deviceId = digestOf(firstLine("/etc/machine-id", host));
    language = languageOf(preferredLocale());
    reachability = reachabilityNow;
    opener = [](const std::string& link) {
        if (SDL_OpenURL(link.c_str()) != 0) logWarning("the link {0} cannot be opened: {1}", link, SDL_GetError());
    };
}

void Platform::openLink(const std::string& link) {
    // Allow only web pages and stores: links come from scripts and servers and must not start programs or open local
    // files.
    std::string scheme = link.substr(0, std::min(link.find("://"), link.size()));
    for (char& c : scheme) c = char(std::tolower(static_cast<unsigned char>(c)));
    bool isKnown = scheme == "https" || scheme == "http" || scheme == "market" || scheme == "itms-apps";
    if (!isKnown) throw Error("{0} cannot be opened: it is not a link to a web page or a store", link);
    openedLinks.push_back(link);
    if (opener) opener(link);
}

}

namespace engine {
// The screen that the player looks at: the headset's while it is worn.
struct PlayerScreen {
    static float refreshRate() { return World::current().part<Platform>().refreshRate; }
    static bool isWorn() { return World::current().part<Input>().device(InputDevice::Head); }
};
}
DESCRIBE(engine::PlayerScreen, engine::Record) { PROPERTIES(refreshRate, isWorn); }
DESCRIBE_ENUM(engine::DeviceKind, Unknown, Handheld, Console, Desktop);
DESCRIBE_ENUM(engine::Reachability, None, Carrier, Local);
