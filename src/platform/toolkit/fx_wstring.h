// The text of windows and controls: UTF-16 units, like every wide text of the program.
#pragma once

#include <unicode/unistr.h>

#include <QString>
#include <concepts>
#include <cstdint>
#include <string>
#include <string_view>

#include "common/text.h"

/// A Common::WString with the operations that windows need besides. Conversions keep every unit, NULs and lone
/// surrogates too.
class FXWString : public Common::WString {
 public:
  FXWString() = default;
  FXWString(const char16_t* textOrNull) : Common::WString(textOrNull ? textOrNull : u"") {}
  FXWString(const char16_t* text, std::size_t length) : Common::WString(text, length) {}
  FXWString(std::size_t count, char16_t unit) : Common::WString(count, unit) {}
  FXWString(Common::WStringView text) : Common::WString(text) {}
  FXWString(const Common::WString& text) : Common::WString(text) {}
  FXWString(Common::WString&& text) noexcept : Common::WString(std::move(text)) {}
  FXWString(const QString& text) : Common::WString(text.toStdU16String()) {}
  /// Takes a Processor::String as well.
  FXWString(const icu::UnicodeString& text)
      : Common::WString(text.getBuffer(), static_cast<std::size_t>(text.length())) {}

  QString toQString() const { return QString(reinterpret_cast<const QChar*>(data()), static_cast<qsizetype>(size())); }

  /// Both answer -1, 0 or 1; the order is that of the units, without regard to case in the second.
  static int compare(Common::WStringView a, Common::WStringView b);
  static int caseCompare(Common::WStringView a, Common::WStringView b);

  /// The part with this number, counted from 0, of a text cut at every delimiter; empty when there are not so many.
  FXWString extractPart(std::size_t part, char16_t delimiter = u'\t') const;

  /// The number that the text begins with, 0 when it begins with none. A minus sign and too many digits wrap around:
  /// "-3" gives 4294967293, from which widths in the mark-up get their negative values.
  std::uint32_t getUnsignedValue() const;

  /// printf's pattern. The arguments carry their types, so that a wrong or missing one prints wrongly at worst.
  /// %d %i %u %x %X %o %c %s %f %e %g %% with flags, width and precision; length letters are read and not needed.
  template <class... Args>
  static FXWString format(Common::WStringView pattern, const Args&... args) {
    const Argument list[] = {Argument(args)..., Argument()};
    return formatArguments(pattern, list, sizeof...(args));
  }

 private:
  struct Argument {
    enum class Kind { none, integer, real, text } kind = Kind::none;
    std::int64_t value = 0;  // with its sign
    std::uint64_t bits = 0;  // no more of them than the argument's own type has
    double real = 0;
    Common::WStringView text;

    Argument() = default;
    template <std::integral T>
    explicit Argument(T number)
        : kind(Kind::integer),
          value(static_cast<std::int64_t>(number)),
          bits(static_cast<std::make_unsigned_t<std::conditional_t<std::same_as<T, bool>, int, T>>>(number)) {}
    explicit Argument(double number) : kind(Kind::real), real(number) {}
    explicit Argument(Common::WStringView units) : kind(Kind::text), text(units) {}
    explicit Argument(const char16_t* units) : kind(Kind::text), text(units ? units : u"") {}
  };
  static FXWString formatArguments(Common::WStringView pattern, const Argument* arguments, std::size_t count);
};

/// The number that a text begins with, 0 when it begins with none. The decimal sign is always a full stop.
double FXDoubleVal(const FXWString& text);
