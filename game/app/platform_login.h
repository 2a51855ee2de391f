#pragma once

#include "game/base/mono_singleton.h"

// What the headset's platform says of the player. Scripts fill it in; token and proof are never logged.
class HeadsetPlatformAuth : public Varnholt::Framework::MonoSingleton<HeadsetPlatformAuth> {
public:
    std::string userId, accessToken, userProof, userName;

    std::string GetUserID() const { return userId; }
    std::string GetAccessToken() const { return accessToken; }
    std::string GetUserProof() const { return userProof; }
    std::string GetUserName() const { return userName; }
    void ChangeUserProof() { userProof.clear(); } // one serves once
    void OpenShopUrl(const std::string& url);
};

// The account under which the game runs, whatever the platform. Scripts may replace each operation.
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
    static std::string TransferLanguage(const std::string& name); // "german" is "de"; empty for others
};
