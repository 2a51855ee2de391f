#pragma once

#include "engine/ui/image.h"
#include "engine/ui/label.h"
#include "engine/ui/list_view.h"
#include "game/scripts/script_events.h"

#include <set>

enum class IllnessState { Init, New, Cure, Best };

struct IllnessInfo {
    int Id = 0;
    IllnessState State = IllnessState::Init;
    int Coin = 0, Reputation = 0;
    bool isUntreated() const { return State == IllnessState::Init || State == IllnessState::New; }
};
struct IllnessInfoComparer { // untreated illnesses come first
    bool operator()(const IllnessInfo& a, const IllnessInfo& b) const {
        return std::pair(a.State, a.Id) < std::pair(b.State, b.Id);
    }
};

// A row of the clinic's board.
class IllnessItem : public engine::Component {
public:
    engine::Ref<engine::Image> Background, IllIcon, StateIcon;
    engine::Ref<engine::Label> NameText, BestCureTipText, CoinText, ReputationText;
    void SetData(const std::string& illName, engine::Sprite* illIcon, int coin, int reputation, bool bestCure,
                 engine::Sprite* stateIcon, engine::Sprite* background);
};

// The clinic's board. It shows the patient's illnesses with their rewards, the totals, and how close the patient is to
// death. Scripts fill it.
class ClincInfoManager : public engine::Component {
public:
    engine::Ref<engine::Rectangle> infoRect;         // the part that unfolds
    engine::Ref<engine::Rectangle> unfoldButtonRect; // its parent is the arrow that turns
    engine::Ref<engine::Rectangle> itemRect;         // has the height of a row
    engine::Ref<engine::ListView> illnessListView;   // the list; its row template is "Item"
    engine::Ref<engine::Label> untreatedText, totalCoinText, totalReputationText;
    engine::Ref<engine::Rectangle> deathPointer;
    engine::Keep<engine::Sprite> illStateInit, illStateNew, illStateCure, illStateBest;
    engine::Keep<engine::Sprite> illItemBackSick, illItemBackCure, illItemBackBest;
    engine::Ref<engine::SceneObject> achievementNewTag;

    void AddIllness(int illId, const std::string& illName, const std::string& icon);
    void UpdateIllness(int id, int state, int coin, int reputation);
    void RemoveIllness(int id);
    void ClearIllnessList();
    void UpdateDeath(float value);
    std::string GetIllnessName(int id) const;
    engine::Sprite* GetIllnessIcon(int id) const;
    void OnUnfoldButtonClick();

    void onCreate() override;
    void onFrame() override { events.listen(); }
    void onDestroy() override { events.stop(); }

private:
    engine::SceneObject* row(int index);
    void showTotals();
    void pointAt(float degrees);
    void measure();
    bool eraseIllness(int id);

    float foldedHeight = 0, unfoldedHeight = 0;
    bool isMeasured = false, isFolded = true, isViewingAchievements = false;
    std::map<IllnessState, engine::Keep<engine::Sprite>> stateIcons, rowBackgrounds;
    std::set<IllnessInfo, IllnessInfoComparer> sortedIllnesses;
    std::map<int, IllnessInfo> illnessesById;
    std::map<int, std::string> illnessNames;
    std::map<int, engine::Keep<engine::Sprite>> illnessIcons;
    ScriptEvents events;
};
