/*
 * Lists an ad provider's events by type, so that code can loop over them, and combines the
 * player's consent with the age restriction before the ad service gets it. The lists hold pointers
 * to members rather than events, so one list serves any `AdEvents` object. `AdConsent` remembers
 * both values and works out the result again when either changes.
 */
#include "game/ads/ads_provider.h"

using namespace engine;

namespace Varnholt::Framework {

// A new `Unit` event has to be entered here as well as in the struct, because the compiler doesn't
// notice a missing one. `OnProviderInitialized` can't be listed, as it passes a bool.
const std::vector<AdEvents::Unit AdEvents::*> AdEvents::units{&AdEvents::OnBannerAdLoaded,
                                                              &AdEvents::OnBannerAdLoadFailed,
                                                              &AdEvents::OnBannerAdClicked,
                                                              &AdEvents::OnBannerAdRevenuePaid,
                                                              &AdEvents::OnBannerAdExpanded,
                                                              &AdEvents::OnBannerAdCollapsed,
                                                              &AdEvents::OnInterstitialAdLoaded,
                                                              &AdEvents::OnInterstitialAdLoadFailed,
                                                              &AdEvents::OnInterstitialAdDisplayed,
                                                              &AdEvents::OnInterstitialAdDisplayFailed,
                                                              &AdEvents::OnInterstitialAdHidden,
                                                              &AdEvents::OnInterstitialAdClicked,
                                                              &AdEvents::OnInterstitialAdRevenuePaid,
                                                              &AdEvents::OnInterstitialExpiredAdReloaded,
                                                              &AdEvents::OnRewardedAdLoaded,
                                                              &AdEvents::OnRewardedAdLoadFailed,
                                                              &AdEvents::OnRewardedAdDisplayed,
                                                              &AdEvents::OnRewardedAdDisplayFailed,
                                                              &AdEvents::OnRewardedAdHidden,
                                                              &AdEvents::OnRewardedAdClicked,
                                                              &AdEvents::OnRewardedAdRevenuePaid,
                                                              &AdEvents::OnRewardedAdReceivedReward};
const std::vector<AdEvents::Creative AdEvents::*> AdEvents::creatives{
    &AdEvents::OnBannerAdReviewCreativeIdGenerated, &AdEvents::OnInterstitialAdReviewCreativeIdGenerated};

}

static AdService& service() { return World::current().part<AdService>(); }

void AdConsent::SetHasUserConsent(bool consents) {
    // Keeps the player's own answer, not the combined value, so that it can be used again once a
    // restriction ends.
    hasConsent = consents;
    service().setHasUserConsent(consents && !isRestricted);
}

void AdConsent::SetIsAgeRestrictedUser(bool restricted) {
    isRestricted = restricted;
    service().setDoNotSell(restricted);
    // For example, consent true and then restricted true passes on false; restricted false then
    // passes on the stored true. If no answer was ever given, lifting the restriction passes on no
    // consent.
    if (restricted) service().setHasUserConsent(false);
    else if (hasConsent) service().setHasUserConsent(*hasConsent);
}
