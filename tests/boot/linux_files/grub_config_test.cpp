// The model of boot menus: what it reads, and what it writes back.
#include <gmock/gmock.h>

#include "boot/grub_config/common_factory.h"
#include "boot/grub_config/config.h"

using namespace Grub;

namespace {

// A failed EXPECT doesn't stop the test: after an error the caller goes on with whatever pointer
// loadFromText has left.
ConfigPtr load(const std::string& text) {
  ConfigPtr config;
  EXPECT_EQ(Config::loadFromText(text, config).code(), 0u) << text;
  return config;
}

std::string sourceOf(Config& config) {
  std::string source;
  EXPECT_EQ(config.toSource(source).code(), 0u);
  return source;
}

// Unlike sourceOf, this doesn't give the bytes as they were read: line endings are made alike, and
// an entry left open gets its end.
std::string textOf(Config& config) {
  std::string text;
  EXPECT_EQ(config.toText(text).code(), 0u);
  return text;
}

/// A letter for each item: command, text or entry.
std::string kindsOf(EntryList& list) {
  std::string kinds;
  // The type is the index into the letters, so this counts on 0, 1 and 2 being command, text and
  // entry.
  for (const EntryPtr& item : list) kinds += "cte"[item->type()];
  return kinds;
}

// The config must have an entry, as the result of find is dereferenced without a look at end().
MenuEntry& firstEntry(Config& config) {
  return dynamic_cast<MenuEntry&>(**std::ranges::find(config, KindMenuEntry, &StringEntry::type));
}

// Throwing ends the test before an iterator without a command behind it is used. The reference is
// to the item in the list, so a change through it shows in the list's source.
Command& commandOf(EntryList& list, KeywordId token) {
  EntryList::iterator found;
  if (list.findCommand(token, found).failed()) throw std::runtime_error("no such command");
  return dynamic_cast<Command&>(**found);
}

// In the case "ctee", delay=5 is a command, prompt is a text, and each image line begins an entry;
// the label goes into the first of them.
TEST(GrubConfig, FindsDialectAndEntriesAndKeepsEveryByte) {
  const struct {
    std::string text;
    Dialect dialect;
    const char* kinds;
  } cases[] = {
      {"", Legacy, ""},
      {"timeout=5\nhiddenmenu\ncolor cyan/blue\n# title x\n=odd line", Elilo, "ctctt"},
      {"default 0\r\ntitle\tOne \nroot (hd0,0)\r\ntitle Two\n\nkernel /k ro\n\n\n# end", Legacy, "ceett"},
      {"title One\n" + std::string(10000, 'x') + "\nkernel /a\rb" + '\0' + "c ro\n", Legacy, "e"},
      {"delay=5\nprompt\nimage = /k\n\tlabel=l\nimage=/without-label\n", Elilo, "ctee"},
      {"title x\nmenuentry \"Bob's\"  --class a {\n  linux /k ro\n \t} # done\nset\nset pager\n", Grub2, "tett"},
      {"menuentry 'Reboot' { reboot }\nmenuentry Plain {\n}\nmenuentry 'L'\n{\n}\n", Grub2, "ttte"},
      {"menuentry 'L' {\necho '}' \\} ${a} # }\nfunction f {\n}\necho \"\n}\"\n}\nsubmenu 's' {\nmenuentry 'M' {\n}\n}",
       Grub2, "etet"},
      {"menuentry 'open' {\nlinux /k ro", Grub2, "e"},
  };
  for (const auto& each : cases) {
    const ConfigPtr config = load(each.text);
    EXPECT_EQ(config->dialect(), each.dialect) << each.text;
    EXPECT_EQ(kindsOf(*config), each.kinds) << each.text;
    textOf(*config);  // closes what is open
    // This comes after textOf to show that closing an entry for the plain text leaves the source
    // alone: the case that ends inside 'open' comes back without a brace.
    EXPECT_EQ(sourceOf(*config), each.text);
  }
}

// A single \r\n is enough to give every line that ending: "a\r\nb\nc" becomes "a\r\nb\r\nc".
TEST(GrubConfig, ItsPlainTextHasOneLineEndingAndClosedEntries) {
  const std::pair<const char*, const char*> cases[] = {
      {"a\nb\n", "a\nb"},
      {"a\r\nb\nc", "a\r\nb\r\nc"},
      {"title  One\nroot (hd0,0)\ntitle Two\n", "title  One\nroot (hd0,0)\n\ntitle Two\n"},
      {"menuentry \"L\" {\n linux /k", "menuentry \"L\" {\n linux /k\n}\n"},
  };
  for (const auto& [text, plain] : cases) EXPECT_EQ(textOf(*load(text)), plain);
}

// setArguments makes a new line, without the old indent and blanks; editArguments changes only the
// arguments. So Elilo's "timeout = 50" becomes "delay=9" or "timeout = 9". Where k is dropped from
// "kernel  e  k\tel", the blanks in front of it go too, and the tab before el stays.
TEST(GrubConfig, ACommandIsWrittenAnewOrEditedInItsLine) {
  const struct {
    const char* line;
    KeywordId token;
    Arguments arguments;
    const char *anew, *edited;
  } cases[] = {
      {"timeout=5\ntitle t", KeywordTimeout, {"10"}, "timeout 10\ntitle t", "timeout=10\ntitle t"},
      {"\trootnoverify\t(hd0,0) ", KeywordRoot, {"(hd0,1)"}, "root (hd0,1)", "\trootnoverify\t(hd0,1) "},
      {"kernel  e  k\tel", KeywordKernel, {"e", "el"}, "kernel e el", "kernel  e\tel"},
      {"kernel /k", KeywordKernel, {"/k", "ro"}, "kernel /k ro", "kernel /k ro"},
      {"timeout = 50\nimage=k", KeywordTimeout, {"9"}, "delay=9\nimage=k", "timeout = 9\nimage=k"},
      {"  set root='hd0,1'", KeywordRoot, {"(hd0,2)"}, "set root=(hd0,2)", "  set root=(hd0,2)"},
      {"linux16\t/k ro", KeywordKernel, {"/k", "rw"}, "linux16 /k rw", "linux16\t/k rw"},
  };
  for (const auto& each : cases) {
    const ConfigPtr anew = load(each.line), edited = load(each.line);
    commandOf(*anew, each.token).setArguments(each.arguments);
    commandOf(*edited, each.token).editArguments(each.arguments);
    EXPECT_EQ(sourceOf(*anew), each.anew);
    EXPECT_EQ(sourceOf(*edited), each.edited);
  }
}

TEST(GrubConfig, ListsTakeClonesOfWhatIsMade) {
  const std::pair<Dialect, const char*> cases[] = {{Legacy, "title T \nroot (hd0,1)\nkernel /k ro\n"},
                                                   {Grub2, "menuentry \"T\" {\nset root=(hd0,1)\nlinux /k ro\n}\n"}};
  for (const auto& [dialect, text] : cases) {
    ConfigImpl config;
    std::string nothing;
    // Without a dialect there are no names to write commands with, so the text has to wait for
    // setDialect.
    EXPECT_EQ(config.toText(nothing).code(), ConfigError::noFactory);
    config.setDialect(dialect);
    const auto entry = makeQuotedMenuEntry("T");
    // The empty argument ends the list: "dropped" isn't in the expected text.
    appendEntry(*entry, makeCommand(KeywordRoot, "(hd0,1)", "", "dropped"));
    appendEntry(*entry, makeCommand(KeywordKernel, "/k", "ro"));
    appendEntry(config, entry);
    // The config took a clone of the entry, so a change to the one made here must not reach it.
    commandOf(*entry, KeywordRoot).setArgument("changed later");
    // Erasing at the end has to leave the list as it is.
    config.erase(config.end());
    EXPECT_EQ(textOf(config), text);
    // Asked a second time, toText must not add another blank line or brace.
    EXPECT_EQ(textOf(config), text);
  }
}

TEST(GrubConfig, NamesComeFromTheDialectsTables) {
  const ConfigPtr elilo = load("timeout=50\nimage=/k\nappend = \"a b\"\n");
  EntryList::iterator found;
  // The line says timeout, but it is found only under delay, the name in Elilo's table.
  EXPECT_EQ(elilo->findCommand("timeout", found).code(), ConfigError::notFound);
  EXPECT_EQ(elilo->findCommand("delay", found).code(), 0u);
  ASSERT_EQ(firstEntry(*elilo).findCommand("append", found).code(), 0u);
  const auto& append = dynamic_cast<Command&>(**found);
  std::string value;
  append.getArgument(value);
  EXPECT_EQ(value, "\"a b\"");
  // A command whose keyword isn't resolved can still be found by the name in its line, and its
  // value keeps the quotes.
  EXPECT_EQ(append.entryToken(), KeywordUnresolved);

  const ConfigPtr grub2 = load("set default=0\nmenuentry 'L' {\nlinux /k ro\n}");
  EXPECT_EQ(grub2->findCommandById(KeywordDefault, found).code(), ConfigError::notFound);
  // The kernel has two arguments, /k and ro, so there isn't a single one to give.
  EXPECT_EQ(commandOf(firstEntry(*grub2), KeywordKernel).getArgument(value).code(), ConfigError::notOneArgument);
  EXPECT_EQ(grub2->setDialect(static_cast<Dialect>(3)).code(), ConfigError::unknownDialect);
}

TEST(GrubConfig, WhatCantBeReadWholeIsAnError) {
  ConfigPtr config;
  EXPECT_TRUE(Config::loadFromText(std::string(1 << 20, '\n'), config).failed());
  const auto broken = makeBufferFile("title x\n", 8);
  char tooMuch[9];
  // The file has 8 bytes and 9 are asked for, so load gets a file on which a read has already gone
  // wrong.
  broken->readAll(tooMuch, sizeof tooMuch);
  EXPECT_TRUE(Config::load(*broken, config).failed());
}

TEST(GrubConfig, EntriesWithinEntriesHaveAnEnd) {
  std::string text;
  // None of the entries is closed. Reading must neither run out of stack at such a depth nor lose
  // a byte.
  for (int i = 0; i < 5000; ++i) text += "menuentry 'deeper' {\n";
  EXPECT_EQ(sourceOf(*load(text)), text);
}

}  // namespace
