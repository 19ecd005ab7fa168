// Paths as the drivers know them: "/" and the names, apart by "/".
#pragma once

#include "common/text.h"

struct SplitPath {
  explicit SplitPath(Common::WStringView path) {
    const std::size_t last = path.rfind(u'/');
    parent = last == 0 || last == path.npos ? u"/" : path.substr(0, last);
    name = path.substr(last + 1);  // npos + 1 is 0
  }

  Common::WString parent;
  Common::WString name;  // empty for the root
};
