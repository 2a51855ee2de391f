/*
 * Collects achievements and shows them in list rows, on the pages of the clinic's boards and on a
 * separate panel. UpdateIllness hands an entry to a book, which rejects known ids, sorts and
 * renumbers; the new count then goes to the list view, whose callback has the book fill a row
 * through SetData. The boards share one book and keep two flags in the world's settings: whether
 * the page is unlocked and whether the mark is on. onCreate reads these flags before onStart
 * applies them.
 */
#include "game/ui/achievements.h"

#include "game/scripts/observer.h"

#include <algorithm>
#include <chrono>

using namespace engine;

// --- a row

void AchievementItem::onCreate() {
    // Must happen before the first SetData, which replaces the sprites.
    if (f_icon) f_own = f_icon->sprite();
    if (s_icon) s_own = s_icon->sprite();
}

Sprite* AchievementItem::iconOf(int typeId, Sprite* own) const {
    switch (typeId) {
    case 1001: return completehealingcount_sprite;
    case 1002: return completedhealingcount_sprite;
    case 1003: return notcompletillnesscount_sprite;
    case 1004: return dyingcount_sprite;
    default: return own; // the row's original icon, because a reused row may show another one
    }
}

void AchievementItem::SetData(const std::string& text, int count, const std::string& title, bool isRed, int order,
                              int typeId, const std::string& displayTime) {
    std::string number = (isRed ? "<color=#00FF00>#" : "<color=#FF0000>#") + std::to_string(count) + "</size></color>";
    // Orders start at 1, so the newest entry has the first look, the second entry the other, and
    // so on. Both objects are switched each time, because a reused row may still show the other
    // look.
    bool isFirst = order % 2 != 0;
    if (firstitem) firstitem->setActive(isFirst);
    if (seconditem) seconditem->setActive(!isFirst);
    auto write = [](const Ref<Label>& label, const std::string& words) {
        if (label) label->setText(words);
    };
    // With the title "{1} healed" and a count of 12, the label shows 12 in colour, followed by
    // "healed".
    write(isFirst ? f_tagtext : s_tagtext, replaceAll(title, "{1}", number));
    write(isFirst ? f_infotext : s_infotext, text);
    write(isFirst ? f_daytext : s_daytext, displayTime);
    if (f_icon) f_icon->setSprite(iconOf(typeId, f_own));
    if (s_icon) s_icon->setSprite(iconOf(typeId, s_own));
}

void AchievementItem::SetRed(bool isRed) {
    if (f_tagtext) f_tagtext->setColor(isRed ? Color{1, 0, 0, 1} : Color{1, 1, 1, 1});
}

// A known id leaves the stored entry as it is, even if the new text or time differs. Entries with
// equal times keep their sequence because the sort is stable. All orders are rewritten, since one
// insertion shifts those behind it: adding time 40 to 50 and 30 gives 50, 40, 30 with orders 1, 2,
// 3.
bool AchievementBook::add(AchievementInfo info) {
    if (std::any_of(list.begin(), list.end(), [&](auto& known) { return known.id == info.id; })) return false;
    list.push_back(std::move(info));
    std::stable_sort(list.begin(), list.end(), [](auto& a, auto& b) { return a.time > b.time; });
    for (size_t i = 0; i < list.size(); ++i) list[i].order = int(i) + 1;
    return true;
}

// The index counts from 0, unlike the order. Null means that there is no row for it.
SceneObject* AchievementBook::row(ListView& view, int index) const {
    if (index < 0 || size_t(index) >= list.size()) return nullptr;
    SceneObject* object = view.NewItem("ItemAchievement");
    auto* item = object->get<AchievementItem>();
    if (!item) {
        // The object was already created, so it has to be removed before giving up on the row.
        object->destroy();
        return nullptr;
    }
    const AchievementInfo& info = list[size_t(index)];
    item->SetData(info.text, info.count, info.title, info.isRed, info.order, info.typeId, info.display_time);
    return object;
}

// --- the page of the clinic's board

void AchievementController::onCreate() {
    // Starts with no rows; onStart sets the real count. The callback needs no pointer to this
    // board because the book is static.
    if (IllnessListView) IllnessListView->Init(0, [](ListView* view, int index) { return book->row(*view, index); });
    hasShownFirstTime = world().settings->whole("HasShownFirstAchievement") == 1; // read before a script can change it
    hasNewAchievement = world().settings->whole("HasNewAchievement") == 1;
}

void AchievementController::onStart() {
    showPage();
    RefreshNewImageStatus();
    // The achievements are shared, so another board may already have added some.
    if (IllnessListView) IllnessListView->SetCount(int(book->list.size()));
}

// Flags arrive here as 0 or 1, and onCreate takes only exactly 1 as set.
void AchievementController::store(const char* key, int64_t value) {
    world().settings->set(key, value);
    world().settings->saveSoon();
}

void AchievementController::showPage() {
    // Until the first achievement the page can't be turned to, and its tabs are hidden.
    if (collider_scroll) collider_scroll->setEnabled(hasShownFirstTime);
    for (auto& tab : {Left_imgar, Right_imgar})
        if (tab) tab->setActive(hasShownFirstTime);
}

void AchievementController::unlock() {
    hasShownFirstTime = true;
    store("HasShownFirstAchievement", 1);
    showPage();
}

void AchievementController::RefreshNewImageStatus() {
    // Returns before storing if there is no mark object, which is why setNew stores the flag
    // itself.
    if (!New_image) return;
    New_image->setActive(hasNewAchievement);
    store("HasNewAchievement", hasNewAchievement);
}

void AchievementController::setNew(bool isNew) {
    hasNewAchievement = isNew;
    store("HasNewAchievement", isNew);
    RefreshNewImageStatus();
}

void AchievementController::SetNewtag() {
    // While the player is looking at the page, new entries need no mark.
    if (!isCurrentlyViewingAchievements) setNew(true);
}

void AchievementController::UpdateIllness(int id, const std::string& text, int count, int64_t time,
                                          const std::string& title, bool isRed, int typeId,
                                          const std::string& displayTime) {
    // A duplicate ends here, without unlocking or refreshing. The mark is not touched either way;
    // that is left to SetNewtag.
    if (!book->add({id, text, count, time, title, isRed, 0, typeId, displayTime})) return;
    if (!hasShownFirstTime) unlock();
    refresh();
}

void AchievementController::refresh() {
    if (IllnessListView) IllnessListView->SetCount(int(book->list.size()));
    // Dispatched last, so that observers find the list already updated.
    Observer::Instance().Dispatch(90009);
}

// The current time in steps of 100 ns since the year 1. The highest bit marks it as local time.
static std::string currentTimestamp() {
    using namespace std::chrono;
    // One second after the start of 1970 is 10,000,000 steps, to which the steps from year 1 to
    // 1970 are added. Setting the highest bit makes the signed number negative, so the text begins
    // with a minus sign. The bit is set on an unsigned value because it is the sign bit.
    int64_t sinceTheEpoch = duration_cast<nanoseconds>(system_clock::now().time_since_epoch()).count() / 100;
    constexpr int64_t epoch = 621355968000000000;
    return std::to_string(int64_t(uint64_t(sinceTheEpoch + epoch) | uint64_t(1) << 63));
}

void AchievementController::OnStartViewingAchievements() {
    // Set first, so that a SetNewtag call from a listener during the refresh doesn't bring the
    // mark back.
    isCurrentlyViewingAchievements = true;
    if (hasNewAchievement) {
        setNew(false);
        // Written only if there was something new, so a visit without news keeps the earlier time.
        world().settings->set("LastViewedAchievementTime", currentTimestamp());
        world().settings->saveSoon();
    }
    RefreshNewImageStatus();
    refresh();
}

void AchievementController::OnStopViewingAchievements() {
    isCurrentlyViewingAchievements = false;
    RefreshNewImageStatus();
}

// --- the plain list

void AchievementPanel::onCreate() {
    if (achievementListView)
        achievementListView->Init(int(book.list.size()),
                                  [this](ListView* view, int index) { return book.row(*view, index); });
}

void AchievementPanel::UpdateIllness(int id, const std::string& text, int count, int64_t time, const std::string& title,
                                     bool isRed, int typeId, const std::string& displayTime) {
    // The entry is added even without a list view. The 0 is a placeholder for the order, which add
    // assigns.
    if (book.add({id, text, count, time, title, isRed, 0, typeId, displayTime}) && achievementListView)
        achievementListView->SetCount(int(book.list.size()));
}

DESCRIBE(AchievementInfo, Record) { FIELDS(id, text, count, time, title, isRed, order, typeId, display_time); }

DESCRIBE(AchievementItem, Component) {
    FIELDS(firstitem, seconditem, f_icon, f_tagtext, f_infotext, f_daytext, s_icon, s_tagtext, s_infotext, s_daytext,
           completehealingcount_sprite, completedhealingcount_sprite, notcompletillnesscount_sprite, dyingcount_sprite);
    METHODS(SetData, SetRed);
}

DESCRIBE(AchievementController, Component) {
    FIELDS(IllnessListView, collider_scroll, Left_imgar, Right_imgar, New_image);
    // Hands out a copy, so changing the result doesn't affect the book.
    PROPERTIES(achievementInfoList);
    METHODS(UpdateIllness, SetNewtag, OnStartViewingAchievements, OnStopViewingAchievements, HasNewAchievement,
            IsViewingAchievements, RefreshNewImageStatus);
}

DESCRIBE(AchievementPanel, Component) {
    FIELDS(achievementListView);
    METHODS(UpdateIllness);
}
