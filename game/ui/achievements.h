#pragma once

#include "engine/physics/collider.h"
#include "engine/ui/image.h"
#include "engine/ui/label.h"
#include "engine/ui/list_view.h"

struct AchievementInfo {
    int id = 0;
    std::string text;
    int count = 0;    // replaces "{1}" in the title
    int64_t time = 0; // larger values are newer
    std::string title;
    bool isRed = false; // despite the name, the count is green if true, otherwise red
    int order = 0;      // position in the list, from 1; the newest comes first
    int typeId = 0;     // selects the icon, 1001 to 1004
    std::string display_time;
};

// A row of an achievement list. Odd and even rows have different looks: `firstitem` and `seconditem`.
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
    engine::Keep<engine::Sprite> f_own, s_own; // the row's original icons, for types without one
};

// A list of achievements without duplicates, from new to old.
class AchievementBook {
public:
    std::vector<AchievementInfo> list;
    bool add(AchievementInfo info); // returns false if the id is already in the list
    engine::SceneObject* row(engine::ListView& view, int index) const;
};

// The achievement page of the clinic's board. It appears with the first achievement, and shows a mark until the player
// has seen all new ones.
class AchievementController : public engine::Component {
public:
    engine::Ref<engine::ListView> IllnessListView;            // the list; its row template is "ItemAchievement"
    engine::Ref<engine::Collider> collider_scroll;            // the trigger in which a finger turns the page
    engine::Ref<engine::SceneObject> Left_imgar, Right_imgar; // tabs of the two pages
    engine::Ref<engine::SceneObject> New_image;               // the mark for new achievements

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
    static inline engine::PerWorld<AchievementBook> book; // shared by all boards, also across scenes
    bool hasShownFirstTime = false, hasNewAchievement = false, isCurrentlyViewingAchievements = false;
};

// A plain list with its own achievements, which the clinic's board doesn't share.
class AchievementPanel : public engine::Component {
public:
    engine::Ref<engine::ListView> achievementListView;
    void UpdateIllness(int id, const std::string& text, int count, int64_t time, const std::string& title, bool isRed,
                       int typeId, const std::string& displayTime);
    void onCreate() override;

private:
    AchievementBook book;
};
