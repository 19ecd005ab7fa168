// Threads that act for another user, and folders of other computers. This system has neither; here it is told that it
// has.
#include "platform/windows/thread_impersonation.h"

#include <gmock/gmock.h>

#include "platform/linux/linux_layer.h"
#include "platform/windows/network_connections.h"

namespace {

using Windows::ThreadImpersonationScope;
using Windows::ThreadToken;

// Keeps the pretended thread token in user, where 0 means that the thread acts for nobody else.
class OtherSystem : public LinuxLayer {
 public:
  // Two names spell one computer differently, and srv2 begins with srv, so neither an exact
  // comparison nor a mere prefix picks the right shares.
  std::vector<Common::WString> WNetEnumResourceW() override { return {u"\\\\Srv\\a", u"\\\\srv2\\b", u"\\\\SRV\\c"}; }
  std::uint32_t WNetCancelConnection2W(const Common::WString& remoteName, bool) override {
    // The last letter names the share, so the cancelled ones can be read in order from one string.
    cancelled += Common::toUtf8(remoteName.substr(remoteName.size() - 1));
    return 0;
  }
  std::uint32_t OpenThreadToken(ThreadToken& token) override {
    token = user;
    // Without a token the answer is openStatus: noToken by default, while any other status is a
    // real failure that the scope must throw.
    return user ? 0 : openStatus;
  }
  std::uint32_t RevertToSelf() override {
    user = 0;
    return 0;
  }
  std::uint32_t ImpersonateLoggedOnUser(ThreadToken token) override {
    if (token == refused) return 5;
    user = token;
    return 0;
  }

  std::string cancelled;
  ThreadToken user = 0, refused = 99;
  std::uint32_t openStatus = Windows::noToken;
};

TEST(ThreadImpersonation, EndsAsItBegan) {
  OtherSystem system;
  const Windows::LayerNT::Replace guard(system);
  for (const ThreadToken before : {0, 7}) {
    system.user = before;
    {
      const ThreadImpersonationScope scope;
      EXPECT_EQ(system.user, 0u);
    }
    {
      const ThreadImpersonationScope scope(8);
      EXPECT_EQ(system.user, 8u);
    }
    // Token 99 is refused with status 5. The constructor throws, so no destructor runs, and the
    // earlier token must be in place all the same.
    EXPECT_THROW(ThreadImpersonationScope(system.refused), Common::Error);
    EXPECT_EQ(system.user, before);
  }
  system.user = 0;
  system.openStatus = 5;
  EXPECT_THROW(ThreadImpersonationScope(), Common::Error);
}

TEST(NetworkConnections, AreDroppedByComputer) {
  OtherSystem system;
  const Windows::LayerNT::Replace guard(system);
  Windows::cancelNetworkConnections(true, u"srv");
  EXPECT_EQ(system.cancelled, "ac");
  // An empty name takes the shares of every computer. Their letters follow the earlier "ac".
  Windows::cancelNetworkConnections(true, u"");
  EXPECT_EQ(system.cancelled, "acabc");
}

}  // namespace
