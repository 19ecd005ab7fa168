// Message maps: who gets a message, and classes by their name.
#include "platform/toolkit/fx_object.h"

#include <gtest/gtest.h>

#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_window.h"

namespace {

class Base : public FXObject {
  FXDECLARE(Base)

 public:
  // The handlers return different numbers, so the answer alone tells which one ran.
  long onAny(FXObject*, FXSelector, void*) { return 1; }
  long onOther(FXObject*, FXSelector, void*) { return 2; }
};
constexpr FXMapEntry baseMap[] = {fxMap<&Base::onAny>(SEL_COMMAND, 10, 20), fxMap<&Base::onOther>(SEL_UPDATE, 5)};
FXIMPLEMENT(Base, FXObject, baseMap)

class Derived : public Base {
  FXDECLARE(Derived)

 public:
  // Adding the data to 100 shows that it arrives: 7 gives 107.
  long onSome(FXObject*, FXSelector, void* data) { return 100 + fxValue(data); }
};
// Both entries cover 12 and 13, where the first one wins; 14 and 15 are left to the second.
constexpr FXMapEntry derivedMap[] = {fxMap<&Derived::onSome>(SEL_COMMAND, 12, 13),
                                     fxMap<&Derived::onOther>(SEL_COMMAND, 12, 15)};
FXIMPLEMENT(Derived, Base, derivedMap)

TEST(FXObject, FirstEntryOfTheNearestClassGetsTheMessage) {
  Derived object;
  // 16 is missing from the derived map and falls to the base's range, which answers 1. 9 and 21
  // lie just outside 10 to 20, and a fitting identifier under the wrong type doesn't count either:
  // these give 0.
  const struct {
    unsigned type, id;
    long answer;
  } cases[] = {
      {SEL_COMMAND, 12, 107}, {SEL_COMMAND, 13, 107}, {SEL_COMMAND, 14, 2}, {SEL_COMMAND, 16, 1},
      {SEL_COMMAND, 21, 0},   {SEL_COMMAND, 9, 0},    {SEL_UPDATE, 5, 2},   {SEL_UPDATE, 12, 0},
  };
  for (const auto& [type, id, answer] : cases) {
    EXPECT_EQ(object.handle(nullptr, fxSelector(type, id), fxData(7)), answer) << type << ":" << id;
  }
}

// Lookup by name finds a class through its metaclass and gives null for an unknown name.
// Membership goes upwards only: a Derived is a Base, not the reverse.
TEST(FXObject, ClassesAreMadeByName) {
  const std::unique_ptr<FXObject> object = FXMetaClass::find("Derived")->make();
  EXPECT_TRUE(object->isMemberOf(Base::metaClass));
  EXPECT_FALSE(Base().isMemberOf(Derived::metaClass));
  EXPECT_EQ(FXMetaClass::find("None"), nullptr);
}

}  // namespace
