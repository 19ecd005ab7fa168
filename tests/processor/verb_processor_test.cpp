/*
 * Runs handlers registered under a verb's name or number and switches controls on or off to match.
 * Names get their numbers from 1 upwards when they are first asked for or added, and stay with
 * them. Handler returns a number that shows which one ran and with what parameter; Control
 * remembers the last state it was given.
 */
#include "processor/verb_processor.h"

#include <gtest/gtest.h>

namespace Processor {
namespace {

struct Handler : VerbHandler {
  explicit Handler(int result) : result(result) {}
  int execute(const String& parameter) override { return result + parameter.length(); }
  int result;
};

struct Control : VerbControl {
  int enable(bool on) override { return enabled = on; }
  int check(bool) override { return 0; }
  int setThirdState(bool) override { return 0; }
  int show(bool) override { return 0; }
  int setText(const char16_t*) override { return 0; }
  // Neither on nor off, so a missing call to enable() shows.
  int enabled = -1;
};

TEST(VerbProcessor, RunsHandlersAndThenTheDelegate) {
  const auto verbs = makeCounted<VerbProcessorImpl>();
  EXPECT_EQ(verbs->getVerbId("unknown"), 1U);
  EXPECT_EQ(verbs->addVerb("open", std::make_unique<Handler>(10)), 2U);
  EXPECT_EQ(verbs->addVerb("open", std::make_unique<Handler>(20)), 2U);
  // Both handlers stand under one number, and the later one's answer counts: 20 + 2 for "ab".
  EXPECT_EQ(verbs->execute("open", u"ab"), 22);
  EXPECT_EQ(verbs->execute(1, u""), 0);
  EXPECT_EQ(verbs->execute(0, u""), 0);
  EXPECT_EQ(verbs->execute(99, u""), 0);

  Control control;
  verbs->update(2, control);
  EXPECT_EQ(control.enabled, 1);
  for (const unsigned verb : {0U, 1U, 99U}) {
    control.enabled = -1;
    verbs->update(verb, control);
    EXPECT_EQ(control.enabled, 0);
  }

  const auto delegate = makeCounted<VerbProcessorImpl>();
  delegate->addVerb("unknown", std::make_unique<Handler>(30));
  verbs->setDelegate(delegate);
  EXPECT_EQ(verbs->execute(1, u""), 30);
  // With a delegate, its answer replaces the 20 of the own handler, and it has no handler for
  // "open".
  EXPECT_EQ(verbs->execute("open", u""), 0);
  verbs->update("open", control);
  EXPECT_EQ(control.enabled, 0);
}

}  // namespace
}  // namespace Processor
