#pragma once

#include "engine/database/database.h"

// The records in the save file's tables. Scripts use them under these names.
namespace dao {

struct MainPlayer {
    int Id = 0, Coin = 0, Reputation = 0;
    int64_t LastLoginAt = 0; // Unix seconds
    bool FinishPosHint = false, IsVip = false;
    int DonateCount = 0, PenaltyCount = 0;
    bool DiscordReward = false, CabinetTabOwned1 = false, CabinetTabOwned2 = false;
};
struct TaskStatistic {
    int Id = 0, Progress = 0;
};
struct SignEvent {
    int Id = 0, Coin = 0;
    bool IsPenalty = false;
    int NpcType = 0;
    bool IsDead = false;
    int WaitPatientCount = 0;
    bool Finish = false;
};
struct UnlockItem {
    int ItemId = 0;
    bool Unlock = false;
};
struct CabinetGridDayLimit {
    int Id = 0, DayLimit = 0;
};
struct AchievementType {
    int Id = 0;
    int64_t Value = 0, CreateAt = 0, UpdateAt = 0;
};
struct AchievementList {
    int Id = 0, TypeId = 0;
    int64_t CreateAt = 0;
    bool IsCheck = false;
};
struct NpcAttachItem { // an entry of a list with limited length; later entries have larger ids
    int Id = 0, ItemId = 0;
};

void makeTables(engine::Database& database); // creates all tables, and adds columns that an older file lacks

}
