#pragma once

#include "game/save/awaitable_sql_conn.h"
#include "game/save/records.h"

// Loads and saves the player's progress, for scripts. Each operation returns at once; its task completes on the main
// thread, after the callback. A failed write is logged and its task succeeds, except that of
// `CreateDefaultPlayerAsync`. The task of a failed read fails.
class DataManager : public engine::Component {
public:
    using Done = engine::Task<void>;
    template <class T> using Rows = std::function<void(std::vector<T>)>;

    void onStart() override { InitDatabase(); }
    Done InitDatabase();

    static Done GetMainPlayerInfoAsync(std::function<void(dao::MainPlayer)> d);
    static Done SaveMainPlayerInfoAsync(std::optional<dao::MainPlayer> playerInfo);
    static engine::Task<dao::MainPlayer> CreateDefaultPlayerAsync();
    static Done ClearMainPlayerData();
    static Done AddReputationData();

    static Done GetTaskStatisticDataAsync(Rows<dao::TaskStatistic> action);
    static Done GetSignEventDataAsync(Rows<dao::SignEvent> action);
    static Done GetUnlockItemDataAsync(Rows<dao::UnlockItem> action);
    static Done GetGridDayLimitDataAsync(Rows<dao::CabinetGridDayLimit> action);
    static Done GetAchievementTypeAsync(Rows<dao::AchievementType> action);
    static Done GetAchievementListAsync(Rows<dao::AchievementList> action);
    static Done GetNpcAttachItemDataAsync(Rows<dao::NpcAttachItem> action);

    static Done SaveTaskStatisticDataAsync(std::optional<dao::TaskStatistic> taskStatistic);
    static Done SaveSignEventDataAsync(std::optional<dao::SignEvent> signEvent);
    static Done SaveUnlockItemDataAsync(std::optional<dao::UnlockItem> unlockItem);
    static Done SaveGridDayLimitDataAsync(std::optional<dao::CabinetGridDayLimit> dayLimit);
    static Done SaveAchievementTypeAsync(std::optional<dao::AchievementType> achievementType);

    static Done ClearSignEventData();
    static Done ClearUnlockItemData();
    static Done ClearNpcAttachData();

    static Done InsertAchievementListAsync(std::optional<dao::AchievementList> achievementList);
    static Done CheckAchievementAsync(int id);
    static Done SaveNpcAttachItemDataAsync(std::optional<dao::NpcAttachItem> npcAttachItem, int maxNum);
    static Done RemoveNpcAttachItemDataAsync(int item_id);
    static Done RemoveEarliestItem();
};
