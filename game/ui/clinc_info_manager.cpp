/*
 * Shows a patient's illnesses as a list with totals, together with a death gauge and a tag for new
 * achievements. AddIllness fills a catalogue of names and icons by id. UpdateIllness and the
 * removing methods change the patient's entries, then update the list and the totals. The list
 * view asks `row` for an index, and `row` joins that entry with its catalogue data. The entries
 * are held twice, in sorted order and by id, and both containers must change together.
 */
#include "game/ui/clinc_info_manager.h"

#include "engine/content/content.h"
#include "game/base/logger.h"

using namespace engine;
using Varnholt::Logger;

void IllnessItem::SetData(const std::string& illName, Sprite* illIcon, int coin, int reputation, bool bestCure,
                          Sprite* stateIcon, Sprite* background) {
    auto write = [](const Ref<Label>& label, const std::string& text) {
        if (label) label->setText(text);
    };
    auto show = [](const Ref<Image>& image, Sprite* sprite) {
        if (!image) return;
        image->setSprite(sprite);
        image->setEnabled(sprite); // without a sprite the image would be a white square
    };
    write(NameText, illName);
    write(CoinText, std::to_string(coin));
    write(ReputationText, std::to_string(reputation));
    if (BestCureTipText) BestCureTipText->setEnabled(bestCure);
    show(IllIcon, illIcon);
    show(StateIcon, stateIcon);
    show(Background, background);
}

void ClincInfoManager::onCreate() {
    using enum IllnessState;
    // Filled before the list view is initialised, because `row` reads both tables.
    stateIcons = {{Init, illStateInit}, {New, illStateNew}, {Cure, illStateCure}, {Best, illStateBest}};
    rowBackgrounds = {
        {Init, illItemBackSick}, {New, illItemBackSick}, {Cure, illItemBackCure}, {Best, illItemBackBest}};
    measure();
    // Also shows illnesses that scripts added before the board was active for the first time.
    if (illnessListView)
        illnessListView->Init(int(sortedIllnesses.size()), [this](ListView*, int index) { return row(index); });

    events.on(*this, 94005, [this] { // a new achievement
        if (achievementNewTag && !isViewingAchievements) achievementNewTag->setActive(true);
    });
    events.on(*this, 94007, [this] { // the achievement page was opened
        isViewingAchievements = true;
        if (achievementNewTag) achievementNewTag->setActive(false);
    });
    // From here on a new achievement shows the tag again.
    events.on(*this, 94008, [this] { isViewingAchievements = false; });
    events.listen();
}

// --- the catalogue of illnesses

void ClincInfoManager::AddIllness(int illId, const std::string& illName, const std::string& icon) {
    // The first entry for an id wins; a repeated one changes neither name nor icon.
    if (!illnessNames.emplace(illId, illName).second) return;
    if (icon.empty()) return Logger::LogError("illness {0} icon is empty", illId);
    Keep<Loading> loading = content().begin<Sprite>(icon);
    auto take = [this, illId, icon](Loading* done) {
        if (done->status != LoadStatus::Succeeded) return Logger::LogError("Asset 加载失败: " + icon);
        illnessIcons[illId] = Keep<Sprite>(static_cast<Sprite*>(done->result()));
        // The row may have been drawn before its icon arrived; a refresh is needed only if the
        // patient has this illness.
        if (illnessesById.contains(illId) && illnessListView) illnessListView->Refresh();
    };
    // A load that has already finished is taken directly instead of waiting for onDone.
    if (loading->isDone()) take(loading);
    else loading->onDone.add(*this, take);
}

std::string ClincInfoManager::GetIllnessName(int id) const {
    auto found = illnessNames.find(id);
    return found == illnessNames.end() ? "" : found->second;
}

Sprite* ClincInfoManager::GetIllnessIcon(int id) const {
    auto found = illnessIcons.find(id);
    return found == illnessIcons.end() ? nullptr : found->second.get();
}

// --- the patient's illnesses

bool ClincInfoManager::eraseIllness(int id) {
    auto found = illnessesById.find(id);
    if (found == illnessesById.end()) return false;
    // The stored copy holds the values under which the entry was sorted; changed ones might not
    // find it. It has to be used before the next line destroys it.
    sortedIllnesses.erase(found->second);
    illnessesById.erase(found);
    return true;
}

void ClincInfoManager::UpdateIllness(int id, int state, int coin, int reputation) {
    // Removing the old entry first lets this method both add and change; otherwise a new state
    // could leave two entries for one id in the sorted container.
    eraseIllness(id);
    IllnessInfo info{id, IllnessState(state), coin, reputation};
    sortedIllnesses.insert(info);
    illnessesById[id] = info;
    if (illnessListView) illnessListView->SetCount(int(sortedIllnesses.size()));
    showTotals();
}

void ClincInfoManager::RemoveIllness(int id) {
    if (!eraseIllness(id)) return;
    if (illnessListView) illnessListView->Refresh();
    showTotals();
}

void ClincInfoManager::ClearIllnessList() {
    sortedIllnesses.clear();
    illnessesById.clear();
    if (illnessListView) illnessListView->Refresh();
    pointAt(-90);
    showTotals();
}

SceneObject* ClincInfoManager::row(int index) {
    // The view may ask for more rows than exist, since RemoveIllness and ClearIllnessList refresh
    // it without passing a new count.
    if (index < 0 || size_t(index) >= sortedIllnesses.size()) return nullptr;
    SceneObject* object = illnessListView->NewItem("Item");
    auto* item = object->get<IllnessItem>();
    if (!item) {
        object->destroy();
        return nullptr;
    }
    const IllnessInfo& info = *std::next(sortedIllnesses.begin(), index);
    item->SetData(GetIllnessName(info.Id), GetIllnessIcon(info.Id), info.Coin, info.Reputation,
                  info.State == IllnessState::Best, stateIcons[info.State], rowBackgrounds[info.State]);
    return object;
}

void ClincInfoManager::showTotals() {
    auto write = [this](const Ref<Label>& label, auto part) {
        int sum = 0;
        for (auto& info : sortedIllnesses) sum += part(info);
        if (label) label->setText(std::to_string(sum));
    };
    // A true result counts as 1, so this sum is the number of untreated illnesses.
    write(untreatedText, [](const IllnessInfo& info) { return info.isUntreated(); });
    write(totalCoinText, [](const IllnessInfo& info) { return info.Coin; });
    write(totalReputationText, [](const IllnessInfo& info) { return info.Reputation; });
}

// --- death gauge and folding

void ClincInfoManager::UpdateDeath(float value) { pointAt(value / 0.9f * 180 - 90); }
// UpdateDeath maps 0 to -90 degrees, 0.45 to 0 and 0.9 to 90. Values aren't limited, so 1 gives
// 110. ClearIllnessList passes -90 directly, the position for 0.
void ClincInfoManager::pointAt(float degrees) {
    if (deathPointer) deathPointer->object().setLocalEulerAngles({0, 180, degrees});
}

// Also called before the first unfolding, because scripts may unfold a board that was never active.
void ClincInfoManager::measure() {
    // Without infoRect the flag stays unset, so a later call can still measure.
    if (!infoRect || std::exchange(isMeasured, true)) return;
    foldedHeight = unfoldedHeight = infoRect->size().y;
    // Makes room for two more rows at their scaled height: a board of 300 with rows of 80 at scale
    // 0.5 unfolds to 380. Measuring again while unfolded would add the rows twice.
    if (itemRect) unfoldedHeight += 2 * itemRect->size().y * itemRect->object().localScale().y;
}

void ClincInfoManager::OnUnfoldButtonClick() {
    measure();
    isFolded = !isFolded;
    if (unfoldButtonRect && unfoldButtonRect->object().parent())
        unfoldButtonRect->object().parent()->setLocalEulerAngles({0, 0, isFolded ? 0.0f : 180.0f});
    if (infoRect) infoRect->setSize(1, isFolded ? foldedHeight : unfoldedHeight);
}

DESCRIBE_ENUM(IllnessState, Init, New, Cure, Best);
DESCRIBE(IllnessItem, Component) {
    FIELDS(Background, IllIcon, StateIcon, NameText, BestCureTipText, CoinText, ReputationText);
    METHODS(SetData);
}

DESCRIBE(ClincInfoManager, Component) {
    FIELDS(infoRect, unfoldButtonRect, itemRect, illnessListView, untreatedText, totalCoinText, totalReputationText,
           deathPointer, illStateInit, illStateNew, illStateCure, illStateBest, illItemBackSick, illItemBackCure,
           illItemBackBest, achievementNewTag);
    METHODS(AddIllness, UpdateIllness, RemoveIllness, ClearIllnessList, UpdateDeath, GetIllnessName, GetIllnessIcon,
            OnUnfoldButtonClick);
}
