#pragma once

#include "engine/physics/collider.h"
#include "engine/ui/image.h"
#include "engine/ui/label.h"
#include "engine/ui/list_view.h"

struct AchievementInfo {
    int id = 0;
    std::string text;
    int count = 0;    // in the title, at its "{1}"
    int64_t time = 0; // the larger, the newer
    std::string title;
    bool isRed = false; // the count's colour, see `SetData`
    int order = 0;      // from 1 on, the newest first
    int typeId = 0;     // which icon: 1001 to 1004
    std::string display_time;
};

// One row, in one of two looks that take turns.
class AchievementItem : public engine::Component {
public:
    engine::Ref<engine::SceneObject> firstitem, seconditem;
    engine::Ref<engine::Image> f_icon, s_icon;
    engine::Ref<engine::Label> f_tagtext, f_infotext, f_daytext, s_tagtext, s_infotext, s_daytext;
    engine::Keep<engine::Sprite> completehealingcount_sprite, completedhealingcount_sprite,
        notcompletillnesscount_sprite, dyingcount_sprite;

    void SetData(const std::string& text, int count, const std::string& title, bool isRed, int order, int typeId,
                 const std::string& displayTime);
    void SetRed(bool isRed);
    void onCreate() override;

private:
    engine::Sprite* iconOf(int typeId, engine::Sprite* own) const;
    engine::Keep<engine::Sprite> f_own, s_own; // the row's, for kinds that have none
};

// Each achievement once, the newest first.
class AchievementBook {
public:
    std::vector<AchievementInfo> list;
    bool add(AchievementInfo info); // false for one that is known
    engine::SceneObject* row(engine::ListView& view, int index) const;
};

// The page of the clinic's board that lists what the player has achieved. It is there from the first achievement on,
// and carries a mark until the player has looked at a new one.
class AchievementController : public engine::Component {
public:
    engine::Ref<engine::ListView> IllnessListView;                       // with a row template "ItemAchievement"
    engine::Ref<engine::Collider> collider_scroll;                       // for the finger that turns the page
    engine::Ref<engine::SceneObject> Left_imgar, Right_imgar, New_image; // the pages' tabs, and the mark

    void UpdateIllness(int id, const std::string& text, int count, int64_t time, const std::string& title, bool isRed,
                       int typeId, const std::string& displayTime);
    void SetNewtag();
    void OnStartViewingAchievements();
    void OnStopViewingAchievements();
    bool HasNewAchievement() const { return hasNewAchievement; }
    bool IsViewingAchievements() const { return isCurrentlyViewingAchievements; }
    void RefreshNewImageStatus();
    static std::vector<AchievementInfo> achievementInfoList() { return book->list; }

    void onCreate() override;
    void onStart() override;

private:
    void store(const char* key, int64_t value);
    void showPage();
    void unlock();
    void setNew(bool isNew);
    void refresh();
    static inline engine::PerWorld<AchievementBook> book; // for all boards, and for the whole run
    bool hasShownFirstTime = false, hasNewAchievement = false, isCurrentlyViewingAchievements = false;
};

// The plain list, with achievements of its own.
class AchievementPanel : public engine::Component {
public:
    engine::Ref<engine::ListView> achievementListView;
    void UpdateIllness(int id, const std::string& text, int count, int64_t time, const std::string& title, bool isRed,
                       int typeId, const std::string& displayTime);
    void onCreate() override;

private:
    AchievementBook book;
};
