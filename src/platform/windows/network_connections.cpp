#include "platform/windows/network_connections.h"

#include "platform/windows/layer.h"

namespace Windows {

void cancelNetworkConnections(bool force, const Common::WString& server) {
  LayerNT& layer = LayerNT::instance();
  Common::WString start = server.empty() ? Common::WString() : u"\\\\" + server + u"\\";
  Common::toUpper(start);
  for (const Common::WString& remoteName : layer.WNetEnumResourceW()) {
    Common::WString upper = remoteName;
    Common::toUpper(upper);
    if (upper.starts_with(start)) layer.WNetCancelConnection2W(remoteName, force);
  }
}

}  // namespace Windows
