#include "gui/dialogs/running_programs.h"

#include <QIcon>
#include <QPixmap>
#include <QStandardPaths>
#include <algorithm>
#include <filesystem>
#include <fstream>

#include "common/escape_markup.h"
#include "common/folder_entries.h"
#include "platform/toolkit/fx_desktop_windows.h"
#include "platform/windows/layer.h"
#include "texts/disk_questions.h"

namespace {

constexpr std::size_t longestTitle = 260;

struct MenuEntry {
  std::string name, icon;
};

/// The entries of the desktop's menu by the file names of their programs.
using Menu = std::map<std::string, MenuEntry>;

void addMenuEntry(Menu& menu, const std::filesystem::path& path) {
  std::map<std::string, std::string> values;
  std::ifstream file(path);
  bool isEntry = false;
  for (std::string line; std::getline(file, line);) {
    if (line.starts_with('[')) isEntry = line == "[Desktop Entry]";
    const std::size_t equals = line.find('=');
    if (isEntry && equals != line.npos) values.emplace(line.substr(0, equals), line.substr(equals + 1));
  }
  if (values["NoDisplay"] == "true" || values["Name"].empty()) return;
  const std::string command = values["Exec"].substr(0, values["Exec"].find(' '));
  menu.emplace(std::filesystem::path(command).filename(), MenuEntry{values["Name"], values["Icon"]});
}

Menu readMenu() {
  Menu menu;
  for (const QString& folder : QStandardPaths::standardLocations(QStandardPaths::ApplicationsLocation)) {
    std::vector<std::filesystem::path> files = Common::folderEntries(folder.toStdString());
    std::ranges::sort(files);  // the same order each time
    for (const auto& file : files) {
      if (file.extension() == ".desktop") addMenuEntry(menu, file);
    }
  }
  return menu;
}

std::unique_ptr<FXIcon> makeSmallIcon(const QIcon& icon) {
  constexpr int size = 16, sharpness = 2;  // for screens of twice the pixels too
  const QImage pixels = icon.pixmap(QSize(size, size), sharpness).toImage();
  return pixels.isNull() ? nullptr : std::make_unique<FXIcon>(pixels);
}

QIcon findMenuIcon(const std::string& name) {
  const QString asked = QString::fromStdString(name);
  return name.starts_with('/') ? QIcon(asked) : QIcon::fromTheme(asked);
}

}  // namespace

bool enableDebugPrivilege() { return Windows::LayerNT::instance().enablePrivilege("SeDebugPrivilege"); }

void describeProcesses(std::vector<ProcessEntry>& entries, bool withIcons) {
  constexpr std::uint32_t unknownProcess = 0xFFFFFFFF;
  const Menu menu = readMenu();
  const std::vector<FXDesktopWindow> windows = fxDesktopWindows();
  for (ProcessEntry& entry : entries) {
    entry.name = withoutControls(Windows::LayerNT::instance().processName(entry.processId));
    if (const auto found = menu.find(Common::toUtf8(entry.name)); found != menu.end()) {
      entry.name = Common::fromUtf8(found->second.name);
      if (withIcons) entry.icon = makeSmallIcon(findMenuIcon(found->second.icon));
    }
    const auto window = std::ranges::find(windows, entry.processId, &FXDesktopWindow::processId);
    if (window != windows.end()) {
      entry.name = withoutControls(window->title.substr(0, longestTitle));
      auto icon = withIcons ? makeSmallIcon(QPixmap::fromImage(window->icon)) : nullptr;
      if (icon) entry.icon = std::move(icon);
    }
    if (entry.processId == unknownProcess) entry.name = catalogueTexts[Text::someProgram];
    if (entry.name.empty()) entry.name = FXWString::format(u"%u", entry.processId);
    if (withIcons && !entry.icon) entry.icon = FXIcon::load("program");
  }
}
