/*
 * Checks what is linked into the test program: files are fetched by name and texts by key or
 * number, and a path that exists only on the machine finds nothing.
 */
#include <gtest/gtest.h>

#include "common/text.h"
#include "common/whole_file.h"
#include "texts/menus.h"

namespace {

TEST(WholeFile, GivesBackWhatWasCompiledIn) {
  std::size_t size = 1;
  const std::vector<char> bytes = Common::readWholeFile("sub/bytes.bin", &size);
  // The literal is split because the b would be read as another hex digit after FF, and its length
  // is given because it starts with a NUL.
  EXPECT_EQ(std::string(bytes.begin(), bytes.end()), std::string("\0\1\xFF"
                                                                 "bytes",
                                                                 8));
  EXPECT_EQ(size, 8U);
  EXPECT_EQ(Common::readWholeFile("hello.txt").size(), 6U);
  EXPECT_TRUE(Common::readWholeFile("/etc/passwd", &size).empty());
  EXPECT_EQ(size, 0U);
}

TEST(Catalogue, FindsTextsByNumberAndKey) {
  EXPECT_EQ(Common::toUtf8(lookupCatalogueText("TEXT_MENU_HELP")), "Help");
  EXPECT_EQ(lookupCatalogueText("TEXT_OPTIONS_DESC"), catalogueTexts[Text::optionsDescription]);
  EXPECT_EQ(lookupCatalogueText("TEXT"), nullptr);
  EXPECT_EQ(Common::WStringView(catalogueTexts[MessageCatalogue::entries().back().id + 1]), u"");
}

}  // namespace
