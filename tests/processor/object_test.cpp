/*
 * Checks what counted objects promise: which interfaces they answer for, when they are destroyed,
 * and that threads can share one singleton. Item and ColouredItem are small objects with several
 * interfaces, and Counted tells how many of its heirs are alive. That count is common to all
 * tests, so each relies on the ones before it having brought it back to 0.
 */
#include <gtest/gtest.h>

#include "processor/browser.h"
#include "processor/singleton.h"

namespace Processor {
namespace {

std::atomic<int> alive{0};
struct Counted {
  Counted() { ++alive; }
  // Copies are counted too, as clone() makes its object by copying and the destructor will count
  // it down.
  Counted(const Counted&) { ++alive; }
  ~Counted() { --alive; }
};

class Item : public Implement<BrowserItem, TextInterface>, Counted {
 public:
  explicit Item(int number) : number_(number) {}
  // A ColouredItem is also cloned as a plain Item, so its copy has no colour.
  CountedPtr<BrowserItem> clone() override { return makeCounted<Item>(*this); }
  // Compares through the other object's text and needs no knowledge of its class; one that offers
  // no text is unrelated. The single digit holds for numbers from 0 to 9 only.
  std::uint32_t compareTree(Interface* other) override {
    const auto text = query<TextInterface>(other);
    String number;
    return text && text->getText(0, number, 0) && number == String(std::u16string(1, u'0' + number_)) ? same
                                                                                                      : unrelated;
  }
  bool getText(std::uint32_t, String& out, std::uint32_t) override {
    out = std::u16string(1, u'0' + number_);
    return true;
  }

 private:
  const int number_;
};

class ColouredItem final : public Item, public virtual ColorInterface {
 public:
  using Item::Item;
  std::uint32_t getColor() override { return 3; }
  // The base knows only the interfaces listed in its Implement, so the added one is looked up
  // first and the rest is left to the base.
  InterfaceRef queryInterface(std::uint32_t id) override {
    const InterfaceRef own = findInterface<ColorInterface>(this, id);
    return own ? own : Item::queryInterface(id);
  }
};

TEST(Object, AnswersForItsInterfacesAndThoseTheyExtend) {
  {
    const auto item = makeCounted<ColouredItem>(1);
    EXPECT_TRUE(query<BrowserItem>(item));
    // Item doesn't list this interface itself: BrowserItem extends it.
    EXPECT_TRUE(query<CompareTree>(item));
    EXPECT_TRUE(query<TextInterface>(item));
    EXPECT_EQ(query<ColorInterface>(item)->getColor(), 3U);
    EXPECT_FALSE(query<IconInterface>(item));
    // Asking an empty reference gives an empty one and doesn't throw.
    EXPECT_FALSE(query<IconInterface>(CountedPtr<Interface>()));

    const CountedPtr<BrowserItem> copy = item->clone();
    EXPECT_TRUE(query<Compare>(item)->isEqual(copy.get()));
    EXPECT_FALSE(item->isEqual(makeCounted<Item>(2).get()));

    std::vector<std::uint32_t> bases;
    // Returning false lets the enumeration go on, so both bases are collected, the nearest first.
    item->getMetaClass().enumerateBases(item.get(), [&](const InterfaceRef& base) {
      bases.push_back(base.metaClass()->getId());
      return false;
    });
    EXPECT_EQ(bases, (std::vector<std::uint32_t>{CompareTree::interfaceId, Compare::interfaceId}));
  }
  EXPECT_EQ(alive, 0);
}

TEST(Object, CountsReferences) {
  CountedPtr<Item> item = makeCounted<Item>(1);
  CountedPtr<Interface> other = item;
  // share() adds a reference to a bare pointer. When item lets go, other still holds the object,
  // so one stays alive.
  item = CountedPtr<Item>::share(item.get());
  item = nullptr;
  EXPECT_EQ(alive, 1);
  CountedPtr<Interface> moved = std::move(other);
  EXPECT_FALSE(other);
  moved = nullptr;
  EXPECT_EQ(alive, 0);
  try {
    // Item is empty by now. Calling through it must throw an error that can be caught, not crash.
    item->clone();
    FAIL() << "An empty reference was used.";
  } catch (const Common::Error& error) {
    EXPECT_EQ(error.code(), 0x10001U);
  }
}

TEST(Object, ManyThreadsShareOneSingleton) {
  struct Service : RefObject, Counted {
    std::atomic<int> users{0};
  };
  EXPECT_FALSE(Singleton<Service>::instance(false));
  {
    std::vector<std::unique_ptr<Common::Thread>> threads;
    // Every round gives its references back, so the object may end and be made anew while other
    // threads ask for it. The threads are joined at the end of the block, before the count is
    // read.
    for (int i = 0; i < 4; ++i) {
      threads.push_back(Common::startThread([] {
        for (int round = 0; round < 2000; ++round) {
          const CountedPtr<Service> service = Singleton<Service>::instance(true);
          ++service->users;
          const CountedPtr<const RefObject> another = service;
        }
      }));
    }
  }
  EXPECT_EQ(alive, 0);

  const CountedPtr<Service> first = Singleton<Service>::instance(false);
  EXPECT_EQ(first, Singleton<Service>::instance(false));
  Singleton<Service>::shutdown();
  EXPECT_NE(first.get(), Singleton<Service>::instance(false).get());
}

}  // namespace
}  // namespace Processor
