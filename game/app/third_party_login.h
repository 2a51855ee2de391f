#pragma once

#include "game/base/mono_singleton.h"

// The player's account on the headset's platform. Scripts fill it in. Token and proof are never logged.
class HeadsetPlatformAuth : public Varnholt::Framework::MonoSingleton<HeadsetPlatformAuth> {
public:
    std::string userId, accessToken, userProof, userName;

    std::string GetUserID() const { return userId; }
    std::string GetAccessToken() const { return accessToken; }
    std::string GetUserProof() const { return userProof; }
    std::string GetUserName() const { return userName; }
    void ChangeUserProof() { userProof.clear(); } // each proof is valid once
    void OpenShopUrl(const std::string& url);
};

// The player's account on the current platform. Scripts may replace each method.
class ThirdPartyLoginMono : public Varnholt::Framework::MonoSingleton<ThirdPartyLoginMono> {
public:
    enum class ThirdParty { None, Steam, HeadsetPlatform };
    ThirdParty thirdParty = ThirdParty::None;

    void onStart() override { object().root().survivesScenes = true; }
    int GetPlatform();
    std::string GetUserID();
    std::string GetUserName();
    std::string GetAccessToken();
    std::string GetUserProof();
    std::string GetPlatformLanguage();
    void ChangeUserProof();
    void Update();
    void onFrame() override { Update(); }

    void ClearLoginCache();
    void ClearIpadShake();
    void ClearScoringCache();
    void ClearNpcAttachData();
    // Returns a language's code, "de" for "german"; empty for an unknown name.
    static std::string TransferLanguage(const std::string& name);
};
