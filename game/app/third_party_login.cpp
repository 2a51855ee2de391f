/*
 * Answers questions about the player's account with plain defaults, which scripts replace. In
 * nearly every method of `ThirdPartyLoginMono` the hot fix line comes first, so that a script's
 * version takes the place of the code below it. The methods that clear data write zeros to the
 * stored settings or pass the call on to `DataManager`.
 */
#include "game/app/third_party_login.h"

#include "engine/platform/platform.h"
#include "game/base/logger.h"
#include "game/save/data_manager.h"

using namespace engine;
using Varnholt::Logger;

void HeadsetPlatformAuth::OpenShopUrl(const std::string& url) { world().part<Platform>().openLink(url); }

int ThirdPartyLoginMono::GetPlatform() {
    HOTFIX(int, GetPlatform);
    // The numbers are written out, so reordering the enum would not change what callers receive:
    // Steam is 1, the headset's platform 2 and everything else 0.
    return thirdParty == ThirdParty::Steam ? 1 : thirdParty == ThirdParty::HeadsetPlatform ? 2 : 0;
}

// Without a script's replacement the result is empty on every platform, even if
// `HeadsetPlatformAuth` holds an ID.
std::string ThirdPartyLoginMono::GetUserID() {
    HOTFIX(std::string, GetUserID);
    Logger::Log(std::string("UserID...."));
    return {};
}

std::string ThirdPartyLoginMono::GetUserName() {
    HOTFIX(std::string, GetUserName);
    // `HeadsetPlatformAuth` is only asked on its own platform; elsewhere the name is empty.
    std::string name = thirdParty == ThirdParty::HeadsetPlatform ? HeadsetPlatformAuth::Instance().GetUserName() : "";
    Logger::Log("userName...." + name);
    return name;
}

std::string ThirdPartyLoginMono::GetAccessToken() {
    HOTFIX(std::string, GetAccessToken);
    // Logs only that the token was asked for. A replacement must not log the token itself either.
    Logger::Log(std::string("accessToken...."));
    return {};
}

std::string ThirdPartyLoginMono::GetUserProof() {
    HOTFIX(std::string, GetUserProof);
    return {};
}

std::string ThirdPartyLoginMono::GetPlatformLanguage() {
    HOTFIX(std::string, GetPlatformLanguage);
    Logger::Log(std::string("language...."));
    return {};
}

// Does nothing by itself; it does not clear the proof that `HeadsetPlatformAuth` holds.
void ThirdPartyLoginMono::ChangeUserProof() { HOTFIX(void, ChangeUserProof); }
// `onFrame` calls this every frame, so a script's replacement should be quick.
void ThirdPartyLoginMono::Update() { HOTFIX(void, Update); }

// Keeps the key and sets it to 0, so a later reader finds 0 and not its own default. Saving at
// once means that the change doesn't depend on a later save. `SetManager` clears the same three
// keys.
static void forget(StoredSettings& settings, const char* key) {
    settings.set(key, int64_t(0));
    settings.save();
}

void ThirdPartyLoginMono::ClearLoginCache() {
    HOTFIX(void, ClearLoginCache);
    forget(*world().settings, "CacheLogin");
}

void ThirdPartyLoginMono::ClearIpadShake() {
    HOTFIX(void, ClearIpadShake);
    forget(*world().settings, "IpadShake");
}

void ThirdPartyLoginMono::ClearScoringCache() {
    HOTFIX(void, ClearScoringCache);
    forget(*world().settings, "Scoring");
}

void ThirdPartyLoginMono::ClearNpcAttachData() {
    HOTFIX(void, ClearNpcAttachData);
    DataManager::ClearNpcAttachData();
}

std::string ThirdPartyLoginMono::TransferLanguage(const std::string& name) {
    // A static method has no object, so the class is named here.
    HOTFIX_STATIC(ThirdPartyLoginMono, std::string, TransferLanguage, name);
    // The names are those that Steam uses for languages, such as "koreana" and "schinese". Built
    // once, on the first call.
    static const std::map<std::string, const char*> codes =
        {
            {"arabic", "ar"},      {"brazilian", "pt-BR"}, {"bulgarian", "bg"},  {"czech", "cs"},
            {"danish", "da"},      {"dutch", "nl"},        {"english", "en"},    {"finnish", "fi"},
            {"french", "fr"},      {"german", "de"},       {"greek", "el"},      {"hungarian", "hu"},
            {"italian", "it"},     {"japanese", "ja"},     {"koreana", "ko"},    {"latam", "es-419"},
            {"norwegian", "no"},   {"polish", "pl"},       {"portuguese", "pt"}, {"romanian", "ro"},
            {"russian", "ru"},     {"schinese", "zh-CN"},  {"spanish", "es"},    {"swedish", "sv"},
            {"tchinese", "zh-TW"}, {"thai", "th"},         {"turkish", "tr"},    {"ukrainian", "uk"},
            {"vietnamese", "vn"}, // not "vi": the servers expect this code
        };
    // The match is exact and case-sensitive: "latam" gives "es-419", but "German" gives an empty
    // string, so callers need a fallback of their own.
    auto found = codes.find(name);
    return found == codes.end() ? "" : found->second;
}

DESCRIBE(HeadsetPlatformAuth, Varnholt::Framework::ServiceBase) {
    PROPERTIES(Instance);
    FIELDS(userId, accessToken, userProof, userName);
    METHODS(GetUserID, GetAccessToken, GetUserProof, GetUserName, ChangeUserProof, OpenShopUrl);
}

DESCRIBE_ENUM(ThirdPartyLoginMono::ThirdParty, None, Steam, HeadsetPlatform);
DESCRIBE(ThirdPartyLoginMono, Varnholt::Framework::ServiceBase) {
    PROPERTIES(Instance);
    FIELDS(thirdParty);
    METHODS(GetPlatform, GetUserID, GetUserName, GetAccessToken, GetUserProof, GetPlatformLanguage, ChangeUserProof,
            Update, ClearLoginCache, ClearIpadShake, ClearScoringCache, ClearNpcAttachData, TransferLanguage);
}
