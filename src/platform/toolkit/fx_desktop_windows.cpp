/*
 * Lists the main windows of the programs on an X11 desktop from the properties they set on the X
 * server. fxDesktopWindows() borrows Qt's connection, reads the stacking list from the root
 * window, and asks each window for its owner, process, machine, title and icon. The X class turns
 * a property into a vector and treats a missing one as empty, so the filters need only test for
 * emptiness. Every read waits for the server's answers.
 */
#include "platform/toolkit/fx_desktop_windows.h"

#include <xcb/xcb.h>

#include <QGuiApplication>
#include <QSysInfo>
#include <cstdlib>
#include <memory>
#include <string>

namespace {

// Replies from xcb are allocated with malloc() and belong to the caller.
struct Free {
  void operator()(void* memory) const { std::free(memory); }
};
template <class T>
using Reply = std::unique_ptr<T, Free>;

/// Properties are what their program made of them: a missing one, or one of another kind, is empty.
class X {
 public:
  explicit X(xcb_connection_t* connection) : connection_(connection) {}

  xcb_window_t root() const { return xcb_setup_roots_iterator(xcb_get_setup(connection_)).data->root; }

  template <class T>
  std::vector<T> read(xcb_window_t window, std::string_view name) const {
    // The protocol counts this length in units of four bytes, so the limit is 1 MiB.
    constexpr std::uint32_t mostWords = 1 << 18;  // some icons are large
    const Reply<xcb_get_property_reply_t> reply(xcb_get_property_reply(
        connection_, xcb_get_property(connection_, false, window, atom(name), XCB_ATOM_ANY, 0, mostWords), nullptr));
    // The format is the number of bits in an item, so 32 bit values are accepted only from a
    // property stored that way.
    if (!reply || reply->format != 8 * sizeof(T)) return {};
    const T* values = static_cast<const T*>(xcb_get_property_value(reply.get()));
    return {values, values + static_cast<std::size_t>(xcb_get_property_value_length(reply.get())) / sizeof(T)};
  }
  std::string readText(xcb_window_t window, std::string_view name) const {
    const std::vector<char> text = read<char>(window, name);
    return {text.begin(), text.end()};
  }

 private:
  xcb_atom_t atom(std::string_view name) const {
    // With true, a name the server doesn't know is not created; the answer is then XCB_ATOM_NONE.
    const Reply<xcb_intern_atom_reply_t> reply(xcb_intern_atom_reply(
        connection_, xcb_intern_atom(connection_, true, static_cast<std::uint16_t>(name.size()), name.data()),
        nullptr));
    return reply ? reply->atom : xcb_atom_t{XCB_ATOM_NONE};
  }

  xcb_connection_t* const connection_;
};

/// The smallest of the sizes that is sharp on every screen, else the largest. Each has its width and height in front.
QImage readIcon(const std::vector<std::uint32_t>& words) {
  constexpr std::uint32_t sharp = 32, largest = 1024;
  QImage best;
  for (std::size_t at = 0; at + 2 < words.size();) {
    const std::uint32_t width = words[at], height = words[at + 1];
    at += 2;
    // The limit on the sides comes before the product, which thus stays at 1024 * 1024 or less and
    // can't overflow. After a bad size the start of the next icon is unknown, so reading ends with
    // the best so far.
    if (width == 0 || height == 0 || width > largest || height > largest || words.size() - at < width * height) break;
    const auto bestWidth = static_cast<std::uint32_t>(best.width());
    // Below 32 a wider icon wins; from 32 on only a narrower one that is still at least 32. Of 16,
    // 48, 32 and 64 it takes 16, then 48, then 32, and passes over 64.
    if (bestWidth < sharp ? width > bestWidth : width >= sharp && width < bestWidth) {
      const auto* pixels = reinterpret_cast<const uchar*>(&words[at]);
      // The QImage only points into words, so copy() gives the result pixels of its own.
      best = QImage(pixels, static_cast<int>(width), static_cast<int>(height), QImage::Format_ARGB32).copy();
    }
    at += width * height;
  }
  return best;
}

}  // namespace

std::vector<FXDesktopWindow> fxDesktopWindows() {
  const auto* native = qGuiApp ? qGuiApp->nativeInterface<QNativeInterface::QX11Application>() : nullptr;
  if (!native || !native->connection()) return {};
  const X x(native->connection());
  const std::string here = QSysInfo::machineHostName().toStdString();
  const std::vector<xcb_window_t> stack = x.read<xcb_window_t>(x.root(), "_NET_CLIENT_LIST_STACKING");
  std::vector<FXDesktopWindow> found;
  // The list runs from the bottom window to the top one, so it is walked backwards.
  for (auto window = stack.rbegin(); window != stack.rend(); ++window) {
    const auto owner = x.read<xcb_window_t>(*window, "WM_TRANSIENT_FOR");
    const auto process = x.read<std::uint32_t>(*window, "_NET_WM_PID");
    // On another machine the number means another program.
    const std::string machine = x.readText(*window, "WM_CLIENT_MACHINE");
    // Windows that belong to another, such as dialogs, are left out, and so are those without a
    // process number. One that names no machine counts as local.
    if (!owner.empty() || process.empty() || (!machine.empty() && machine != here)) continue;
    const Common::WString title = Common::fromUtf8(x.readText(*window, "_NET_WM_NAME"));
    if (!title.empty()) found.push_back({process[0], title, readIcon(x.read<std::uint32_t>(*window, "_NET_WM_ICON"))});
  }
  return found;
}
