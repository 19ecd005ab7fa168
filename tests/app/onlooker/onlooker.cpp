// Sits in the program that a test walks through, and tells the test what the user sees. Qt loads it when
// QT_QPA_GENERIC_PLUGINS names it; the program knows nothing of it. Test and onlooker talk over standard input.
#include <unistd.h>
#include <QAccessible>
#include <QApplication>
#include <QGenericPlugin>
#include <QKeyEvent>
#include <QPixmap>
#include <QScreen>
#include <QSocketNotifier>
#include <QTimer>
#include <QWidget>

#include <chrono>
#include <fstream>

namespace {

/// What this thread has done so far.
struct Moment {
  std::chrono::nanoseconds now = std::chrono::steady_clock::now().time_since_epoch();
  std::chrono::nanoseconds worked{}, waited{};  // with a processor, and for one

  Moment() {
    std::int64_t ran = 0, queued = 0;
    std::ifstream("/proc/thread-self/schedstat") >> ran >> queued;
    worked = std::chrono::nanoseconds(ran);
    waited = std::chrono::nanoseconds(queued);
  }
};

/// A line for each thing in view: whether it can be used, its centre, its text.
void describe(QAccessibleInterface* thing, QString& lines) {
  const QAccessible::State state = thing->state();
  if (state.invisible || state.invalid) return;
  const QString text = thing->text(QAccessible::Name) + u' ' + thing->text(QAccessible::Value);
  const QPoint centre = thing->rect().center();
  lines += QStringLiteral("%1\t%2\t%3\t%4\n")
               .arg(QLatin1String(state.disabled ? "off" : "on"))
               .arg(centre.x())
               .arg(centre.y())
               .arg(text.simplified());
  for (int i = 0; i < thing->childCount(); ++i) {
    if (QAccessibleInterface* child = thing->child(i)) describe(child, lines);
  }
}

/// Whether somebody who types into the window now is heard. The program's own filters come before this one.
class Ear : public QObject {
 public:
  bool hears(QWidget* window) {
    heard_ = false;
    window->installEventFilter(this);
    QKeyEvent key(QEvent::KeyRelease, 0, Qt::NoModifier);
    QCoreApplication::sendEvent(window, &key);
    window->removeEventFilter(this);
    return heard_;
  }

 private:
  bool eventFilter(QObject*, QEvent*) override { return heard_ = true; }

  bool heard_ = false;
};

class Onlooker : public QObject {
 public:
  Onlooker() : questions_(STDIN_FILENO, QSocketNotifier::Read) {
    connect(&questions_, &QSocketNotifier::activated, this, [this] { answer(); });
    connect(&pulse_, &QTimer::timeout, this, [this] { measure(); });
    pulse_.start(10);
  }

 private:
  /// The windows stand still for as long as the pulse is late. What a busy machine takes from them isn't their fault.
  void measure() {
    const Moment moment;
    worked_ = std::max(worked_, moment.worked - last_.worked);
    slept_ = std::max(slept_, moment.now - last_.now - (moment.worked - last_.worked) - (moment.waited - last_.waited));
    last_ = moment;
  }

  void answer() {
    char question[4096];
    const ssize_t length = read(STDIN_FILENO, question, sizeof question);
    if (length <= 0) return questions_.setEnabled(false);
    const QString picture = QString::fromUtf8(question, length).trimmed();
    if (!picture.isEmpty()) QGuiApplication::primaryScreen()->grabWindow(0).save(picture);

    measure();
    QString lines = QStringLiteral("%1\t%2\n").arg(worked_.count() / 1'000'000).arg(slept_.count() / 1'000'000);
    worked_ = slept_ = {};
    QWidget* window = QApplication::activeWindow();
    if (window && Ear().hears(window)) describe(QAccessible::queryAccessibleInterface(window), lines);
    const QByteArray all = (lines + u'\n').toUtf8();
    for (qsizetype sent = 0; sent < all.size();) {
      const ssize_t more = write(STDIN_FILENO, all.data() + sent, static_cast<std::size_t>(all.size() - sent));
      if (more <= 0) return;
      sent += more;
    }
  }

  QSocketNotifier questions_;
  QTimer pulse_;
  Moment last_;
  std::chrono::nanoseconds worked_{}, slept_{};  // the longest between two beats
};

class OnlookerPlugin : public QGenericPlugin {
  Q_OBJECT
  Q_PLUGIN_METADATA(IID QGenericPluginFactoryInterface_iid FILE "onlooker.json")

 public:
  QObject* create(const QString&, const QString&) override { return new Onlooker; }
};

}  // namespace

#include "onlooker.moc"
