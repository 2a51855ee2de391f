#pragma once

#include "engine/ui/scroll_view.h"

namespace engine {

// A vertical list of any length with objects only for the visible rows. Rows that leave the view at one end are reused
// at the other. All rows are as high as the first template. The provider creates the row for an index with `NewItem`
// and returns it, or null.
class ListView : public Component {
public:
    using Provider = Callback<SceneObject*(ListView*, int)>;
    Ref<ScrollView> scroll;                  // null: the scroll view on the same object
    std::vector<Ref<SceneObject>> templates; // identified by name; hidden when the list is created
    Padding padding;
    float spacing = 0;

    void Init(int count, Provider provider);
    void SetCount(int count, bool toStart = true);
    void Refresh(); // requests all visible rows again
    void RefreshRow(int index);
    void ScrollTo(int index); // scrolls the row to the upper edge of the view
    SceneObject* NewItem(const std::string& templateName);
    SceneObject* Row(int index) const; // null while the row isn't visible
    int Count() const { return count; }

    void onCreate() override;
    void onAfterFrame() override;

private:
    struct Shown {
        int index = 0;
        Ref<SceneObject> object;
        std::string kind;
    };
    ScrollView& view() const;
    float step() const { return rowHeight + spacing; }
    bool isShown(int index) const;
    void show(int index); // does nothing if the row is shown already
    void recycle(Shown& row);
    void showVisibleRows();

    int count = 0;
    Provider provider;
    std::vector<Shown> rows;
    std::map<std::string, std::vector<Ref<SceneObject>>> idle;
    Shown newItem; // the row that the provider has taken from `NewItem`
    float rowHeight = 0;
};

}
