#include "gui/dialogs/running_programs.h"

#include <QIcon>
#include <QPixmap>
#include <QStandardPaths>
#include <filesystem>
#include <fstream>
#include <set>

#include "common/escape_markup.h"
#include "platform/windows/layer.h"

namespace {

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
    std::error_code missing;
    std::set<std::filesystem::path> files;  // in the same order each time
    for (const auto& file : std::filesystem::directory_iterator(folder.toStdString(), missing)) {
      if (file.path().extension() == ".desktop") files.insert(file.path());
    }
    for (const auto& file : files) addMenuEntry(menu, file);
  }
  return menu;
}

std::unique_ptr<FXIcon> loadMenuIcon(const std::string& name) {
  constexpr int size = 16, sharpness = 2;  // for screens of twice the pixels too
  const QString asked = QString::fromStdString(name);
  const QIcon icon = name.starts_with('/') ? QIcon(asked) : QIcon::fromTheme(asked);
  const QImage pixels = icon.pixmap(QSize(size, size), sharpness).toImage();
  return pixels.isNull() ? nullptr : std::make_unique<FXIcon>(pixels);
}

}  // namespace

void describeProcesses(std::vector<ProcessEntry>& entries) {
  const Menu menu = readMenu();
  for (ProcessEntry& entry : entries) {
    entry.name = withoutControls(Windows::LayerNT::instance().processName(entry.processId));
    if (const auto found = menu.find(Common::toUtf8(entry.name)); found != menu.end()) {
      entry.name = Common::fromUtf8(found->second.name);
      entry.icon = loadMenuIcon(found->second.icon);
    }
    if (entry.name.empty()) entry.name = FXWString::format(u"%u", entry.processId);
    if (!entry.icon) entry.icon = FXIcon::load("program");
  }
}
