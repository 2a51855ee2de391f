/*
 * Asks the monitor manager for scans of the scene's materials and presents the results as log
 * lines and as a small box in the top right corner of the screen. At the start OnReport is
 * subscribed to the manager's event before the first scan is requested, and it is removed again on
 * destruction. The newest report is kept in lastReport, which is set both from a scan's return
 * value and by the event. The box and the lookups by material read from there and never start a
 * scan themselves.
 */
#include "game/render/material_monitor.h"

#include "engine/graphics/camera.h"
#include "engine/ui/on_screen.h"

using namespace engine;

namespace MaterialMonitor::Examples {

// Logs each report, and shows its totals on the screen.
class MaterialMonitorExample : public Component {
public:
    bool enableAutoMonitoring = false;
    float monitorInterval = 30;
    // showOnlyProblems adds a line for each material with an issue after the totals. It has no
    // effect while showReportInConsole is off, because OnReport returns before it gets there.
    bool showReportInConsole = true, showOnlyProblems = false;
    Ref<MaterialMonitorManager> manager;
    Keep<MaterialMonitorReport> lastReport;

    void onStart() override {
        manager = MaterialMonitorManager::Instance();
        if (!manager) return;
        manager->OnReportGenerated.add(*this, &MaterialMonitorExample::OnReport);
        if (enableAutoMonitoring) {
            // The values are handed over once, so later changes of these fields do not reach the
            // manager. With the flag off, the manager keeps the setting it has.
            manager->SetAutoMonitoring(true, monitorInterval);
            logInfo("[MaterialMonitor] 已启用自动监控，间隔 {0} 秒", monitorInterval);
        }
        ScanScene();
    }

    void onDestroy() override {
        // The handler is bound to this component, so it must not stay in the event after the
        // component is gone. The manager may have been destroyed first.
        if (manager) manager->OnReportGenerated.remove(*this, &MaterialMonitorExample::OnReport);
    }

    void ScanScene() {
        if (!manager) return;
        lastReport = manager->ScanCurrentScene();
        logInfo("[MaterialMonitor] 场景扫描完成");
    }

    Keep<MaterialMonitorReport> GetLastReport() const { return lastReport; }
    Keep<MaterialUsageData> GetMaterialUsage(Material* material) const {
        if (lastReport)
            for (auto& usage : lastReport->materialUsages)
                if (usage->material == material) return usage;
        return nullptr;
    }

    // False can also mean that there is no report yet or that the material is not in it.
    bool HasMaterialIssues(Material* material) const {
        auto usage = GetMaterialUsage(material);
        return usage && usage->issueType != MaterialIssueType::None;
    }

    void OnReport(Keep<MaterialMonitorReport> report) {
        // Stored before the console check, so that the box is up to date even when logging is off.
        lastReport = report;
        if (!showReportInConsole) return;
        logInfo("=== 材质监控报告 ===");
        logInfo("场景: {0}", report->sceneName);
        logInfo("扫描时间: {0}", Word::time(report->scanTime));
        logInfo("材质总数: {0}", report->totalMaterials);
        logInfo("渲染器总数: {0}", report->totalRenderers);
        logInfo("总内存使用: {0}", MaterialUsageData::FormatBytes(report->totalMemoryUsage));
        logInfo("问题总数: {0}", report->issueCount);
        if (report->issueCount > 0) listIssues(*report);
        if (showOnlyProblems)
            for (auto& usage : report->materialUsages) sayProblem(*usage);
    }

    void onGui() override {
        if (!lastReport) return;
        auto& screen = world().part<OnScreen>();
        // On a screen 1920 wide, left is 1680: the box spans 1670 to 1910 and the text 1680 to
        // 1900, a margin of 10 on each side.
        float left = screenSize().x - 240;
        screen.box({left - 10, 10, 240, 120}, "材质监控");
        auto say = [&](float y, std::string text, const Color& color = {1, 1, 1, 1}) {
            screen.show({{left, y, 220, 20}, std::move(text), color});
        };
        say(35, format("材质: {0}", lastReport->totalMaterials));
        say(55, format("渲染器: {0}", lastReport->totalRenderers));
        say(75, "内存: " + MaterialUsageData::FormatBytes(lastReport->totalMemoryUsage));
        if (lastReport->issueCount == 0) say(95, "状态: 正常", {0, 1, 0, 1});
        else say(95, format("问题: {0}", lastReport->issueCount), {1, 0, 0, 1});
    }

private:
    void listIssues(const MaterialMonitorReport& report) {
        const MaterialStatistics& all = report.statistics;
        logWarning("发现 {0} 个问题:", report.issueCount);
        // Kinds with a count of zero are left out.
        if (all.criticalIssues) logError("  严重问题: {0}", all.criticalIssues);
        if (all.warnings) logWarning("  警告: {0}", all.warnings);
        if (all.performanceIssues) logWarning("  性能问题: {0}", all.performanceIssues);
        if (all.optimizationSuggestions) logInfo("  优化建议: {0}", all.optimizationSuggestions);
    }

    void sayProblem(const MaterialUsageData& usage) {
        if (usage.issueType == MaterialIssueType::None) return;
        std::string text = "材质问题 - " + usage.materialName + ": " + usage.issueDescription;
        // The text is passed as an argument and not as the format, so braces in a material's name
        // are not taken for placeholders. Warning and Performance share the last branch.
        if (usage.issueType == MaterialIssueType::Critical) logError("{0}", text);
        else if (usage.issueType == MaterialIssueType::Optimization) logInfo("{0}", text);
        else logWarning("{0}", text);
    }
};

}

DESCRIBE(MaterialMonitor::Examples::MaterialMonitorExample, Component) {
    FIELDS(enableAutoMonitoring, monitorInterval, showReportInConsole, showOnlyProblems, manager);
    METHODS(ScanScene, GetLastReport, GetMaterialUsage, HasMaterialIssues);
}
