// Directories whose paths are written as Windows writes them.
#pragma once

#include "common/text.h"
#include "platform/windows/directory.h"

/// Its path ends with a separator: "C:\Windows\".
class windows_dir : public rio_dir {
 public:
  /// Resolves a name against the path, as text only. The result is absolute and ends with a backslash; false when the
  /// name can't stand for a file. The stream flag allows a ":" inside a name.
  bool fullPath(Common::WString& out, const char16_t* name, bool stream = false) const;

  Dir openDirById(const file_identifier* id) override;
  Dir openParentDir(const char16_t*& path) override;
  const char16_t* path() override { return path_.c_str(); }

 protected:
  Common::WString path_;
};

/// A single name that Windows accepts for a file, or with the drive flag a drive such as "C:".
bool isValidFileName(const char16_t* name, bool drive = false);
