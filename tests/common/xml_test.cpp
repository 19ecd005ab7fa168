/*
 * Checks a parser that builds a tree of elements from a file object. A document gives a whole tree
 * or none at all, and a refusal comes with the line and column of the fault. load puts a document
 * into a memory file; the tests then look at the tree, at refusals and at attributes changed by
 * hand.
 */
#include "common/xml.h"

#include <gtest/gtest.h>

namespace {

std::unique_ptr<xml_node> load(std::string_view document, unsigned* line = nullptr, unsigned* column = nullptr) {
  std::unique_ptr<xml_node> root;
  unsigned place[2];
  const auto file = makeBufferFile(document.data(), document.size());
  const bool good = xml_node::load(root, *file, line ? *line : place[0], column ? *column : place[1]);
  // Success and a tree must come together, so the callers need only look at the pointer.
  EXPECT_EQ(good, root != nullptr);
  return root;
}

TEST(Xml, ReadsElementsAttributesAndTexts) {
  const auto root = load(
      "\xEF\xBB\xBF<?xml version=\"1.0\"?>\r\n<!-- <x> -->\n"
      "<oses count='12' name=\"Tom &amp; J&#xFC;rgen &#x1F600;\">\r\none<os id=\"1\"/>two<!-- - --><![CDATA[<&>]]>"
      "<os\n id = '2' ><path>&lt;/&gt;</path></os >three</oses>\n<?end?>");
  ASSERT_TRUE(root);
  EXPECT_EQ(root->name, "oses");
  EXPECT_EQ(root->getAttributeUInt("count"), 12U);
  EXPECT_EQ(root->getAttribute("name"), "Tom & Jürgen 😀");
  EXPECT_EQ(root->getAttribute("none", "fallback"), "fallback");
  // Child elements part the texts, but comments and CDATA sections do not, so the section joins
  // the word two. The pair of CR and LF arrives as a single line feed.
  EXPECT_EQ(root->texts, (std::vector<Common::WString>{u"\none", u"two<&>", u"three"}));
  ASSERT_EQ(root->children.size(), 2U);
  EXPECT_EQ(root->findChild("os"), root->children[0].get());
  EXPECT_EQ(root->children[1]->getAttributeUInt("id"), 2U);
  EXPECT_EQ(root->children[1]->findChild("path")->texts[0], u"</>");
  EXPECT_EQ(root->children[1]->findChild("path")->parent, root->children[1].get());

  // UTF-16 with its byte order mark; the length is given because the text is full of NULs.
  EXPECT_EQ(load(std::string_view("\xFF\xFE<\0a\0/\0>\0", 10))->name, "a");
}

TEST(Xml, RefusesWhatItCannotTrust) {
  for (const char* document : {"",
                               "text",
                               "BXML",
                               "<a>",
                               "<a></b>",
                               "<a><b></a></b>",
                               "<a/><b/>",
                               "<a/>text",
                               "<a b=c/>",
                               "<a b='1' b='2'/>",
                               "<a b='1'c='2'/>",
                               "<a b='<'/>",
                               "<a>&unknown;</a>",
                               "<a>&#0;</a>",
                               "<a>&#xD800;</a>",
                               "<a>&#x110000;</a>",
                               "<a>& </a>",
                               "<a>\xFF</a>",
                               "<!-- <a/>",
                               "<!DOCTYPE a [<!ENTITY b SYSTEM 'file:///etc/passwd'>]><a>&b;</a>"}) {
    EXPECT_FALSE(load(document)) << document;
  }
  // The tags stay open, so a refusal is certain; what counts is that so deep a nesting does not
  // exhaust the stack.
  std::string deep;
  for (int i = 0; i < 100000; ++i) deep += "<a>";
  EXPECT_FALSE(load(deep));

  unsigned line = 0, column = 0;
  EXPECT_FALSE(load("<a>\n  <b x=1/>\n</a>", &line, &column));
  EXPECT_EQ(line, 2U);
  // Counted from 1, column 8 is the value itself, where a quote would have to stand.
  EXPECT_EQ(column, 8U);
}

TEST(Xml, ChangesAttributes) {
  xml_node node("item");
  node.setAttributeUInt("value", ~std::uint64_t{0});
  EXPECT_EQ(node.getAttribute("value"), "18446744073709551615");
  node.setAttributeWide("value", u"12 MB");
  EXPECT_EQ(node.getAttributeUInt("value", 7), 7U);
  EXPECT_EQ(node.attributes.size(), 1U);
}

}  // namespace
