// Windows path syntax: how names resolve, and which are none.

#include "support/memory_dir.h"

namespace {

using Common::WString;

TEST(WindowsPath, ResolvesNames) {
  // A single name may have 255 characters and no more.
  const WString longest(255, u'n'), tooLong(256, u'n');
  struct Case {
    const char16_t* directory;
    WString name;
    WString expected;  // empty: refused
  };
  const Case cases[] = {
      {u"C:\\a\\b\\", u"c", u"C:\\a\\b\\c\\"},
      {u"C:\\a\\b\\", u"c/d\\\\e/", u"C:\\a\\b\\c\\d\\e\\"},
      {u"C:\\a\\b\\", u"", u"C:\\a\\b\\"},
      {u"C:\\a\\b\\", u".\\..\\x", u"C:\\a\\x\\"},
      {u"C:\\a\\b\\", u"..\\..\\..\\x", u"C:\\x\\"},
      {u"C:\\a\\b\\", u"\\x", u"C:\\x\\"},
      {u"C:\\a\\b\\", u"c:x", u"C:\\a\\b\\x\\"},
      {u"C:\\a\\b\\", u"d:x", u"D:\\x\\"},
      {u"C:\\a\\b\\", u"d:/x/y", u"D:\\x\\y\\"},
      {u"C:\\a\\b\\", u"x. . \\y ", u"C:\\a\\b\\x\\y\\"},
      {u"C:\\a\\b\\", u"\\\\server\\share\\..\\x", u"\\\\server\\share\\x\\"},
      {u"C:\\a\\b\\", u"\\\\?\\c:\\x", u"C:\\x\\"},
      {u"C:\\a\\b\\", u"\\\\?\\UNC\\server\\share\\x", u"\\\\server\\share\\x\\"},
      {u"\\\\server\\share\\a\\", u"\\x", u"\\\\server\\share\\x\\"},
      {u"\\\\server\\share\\a\\", u"../../x", u"\\\\server\\share\\x\\"},
      {u"C:\\", longest, u"C:\\" + longest + u"\\"},
      {u"C:\\", tooLong, u""},
      {u"C:\\", u"\\\\server", u""},
      {u"C:\\", u"\\\\.\\PhysicalDrive0", u""},
      {u"C:\\", u"\\\\?\\x", u""},
      {u"C:\\", u"a\\...\\b", u""},
      {u"C:\\", u"ab:c", u""},
      {u"C:\\", u"a\x1F", u""},
      {u"C:\\", u"a*", u""},
      {u"C:\\", u"a|b", u""},
  };
  // The result ends with a backslash and has its drive letter in upper case. ".." stops at the
  // root, which on a server is the share. "c:x" starts from the current folder because that is on
  // C:, but "d:x" starts from the root of D:. Dots and spaces at the end of a name are dropped,
  // though "..." is refused.
  for (const Case& c : cases) {
    WString path;
    const bool resolved = MemoryDir(c.directory).fullPath(path, c.name.c_str());
    EXPECT_EQ(resolved, !c.expected.empty()) << Common::toUtf8(c.name);
    // A refused name leaves the path empty.
    EXPECT_EQ(Common::toUtf8(path), Common::toUtf8(c.expected)) << Common::toUtf8(c.name);
  }

  WString path;
  // The last argument lets a colon through, as in the name of a stream.
  EXPECT_TRUE(MemoryDir().fullPath(path, u"file:stream", true));
  EXPECT_EQ(path, u"C:\\file:stream\\");
  EXPECT_FALSE(MemoryDir().fullPath(path, nullptr));
}

TEST(WindowsPath, TellsFileNamesFromOthers) {
  for (const char16_t* name : {u"a", u".a", u"a b.c", u"\u00E4"}) EXPECT_TRUE(isValidFileName(name));
  for (const char16_t* name : {u"", u" . ", u"..", u"a/b", u"a\\b", u"C:", u"a?", u"a\n"}) {
    EXPECT_FALSE(isValidFileName(name)) << Common::toUtf8(name);
  }
  EXPECT_FALSE(isValidFileName(nullptr));
  // Here the same argument asks for a drive instead: one letter and a colon, nothing else.
  EXPECT_TRUE(isValidFileName(u"c:", true));
  for (const char16_t* name : {u"c", u"c:\\", u"1:", u"cc:"}) EXPECT_FALSE(isValidFileName(name, true));
}

TEST(WindowsPath, OpensTheParentWithinTheCallersText) {
  MemoryDir root;
  root.put("Windows/win.ini", "x");
  const char16_t* path = u"windows/WIN.INI";
  // Moves the caller's pointer on to the last name. It still points into the same text, which has
  // to live as long as it is used.
  const i_dir::Dir parent = root.openParentDir(path);
  ASSERT_TRUE(parent);
  // The path keeps the caller's spelling; the folder is found without regard to case.
  EXPECT_EQ(WString(parent->path()), u"C:\\windows\\");
  EXPECT_EQ(WString(path), u"WIN.INI");
  EXPECT_TRUE(parent->openRead(path));

  EXPECT_FALSE(root.openDir(u"missing"));
  EXPECT_EQ(root.error().code(), 0x40011u);
  EXPECT_TRUE(root.openSelf());
  // A call that succeeds clears the error of the one before.
  EXPECT_TRUE(root.error().ok());
}

}  // namespace
