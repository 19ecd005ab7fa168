// What a screen reader finds in a window.
#pragma once

#include <QAccessible>
#include <QWidget>
#include <string>
#include <vector>

#include "platform/toolkit/fx_top_window.h"

struct AccessibleThing {
  QAccessible::Role role;
  std::string name;
  bool takesFocus;

  bool needsName() const { return takesFocus || isPart() || role == QAccessible::ProgressBar; }

  /// A row or block that its window paints itself.
  bool isPart() const {
    return role == QAccessible::ListItem || role == QAccessible::TreeItem || role == QAccessible::ColumnHeader ||
           role == QAccessible::MenuItem || role == QAccessible::Link;
  }
};

inline void addAccessible(QAccessibleInterface* thing, std::vector<AccessibleThing>& all) {
  if (!thing || thing->state().invisible) return;
  const std::string name = thing->text(QAccessible::Name).toStdString();
  all.push_back({thing->role(), name, static_cast<bool>(thing->state().focusable)});
  for (int i = 0; i < thing->childCount(); ++i) addAccessible(thing->child(i), all);
}

/// All that is in view, the window itself first.
inline std::vector<AccessibleThing> accessibleThings(const FXTopWindow& window) {
  std::vector<AccessibleThing> all;
  addAccessible(QAccessible::queryAccessibleInterface(window.widget()), all);
  return all;
}

/// The things that a screen reader would have to pass over in silence.
inline std::vector<std::string> namelessThings(const FXTopWindow& window) {
  std::vector<std::string> nameless;
  for (const AccessibleThing& thing : accessibleThings(window)) {
    if (thing.name.empty() && thing.needsName()) {
      nameless.push_back("a nameless thing of role " + std::to_string(thing.role));
    }
  }
  return nameless;
}
