/*
 * Expands patterns by recursive descent, straight into the output. appendPattern copies plain text
 * up to a brace and finds its partner, appendField resolves the argument's number, and appendValue
 * words the value by its type; the wording of a bool goes back through appendPattern with the same
 * arguments. A field that is refused has appended nothing, and appendPattern then keeps its brace
 * as text. Values go to the output alone and aren't scanned again.
 */
#include "processor/message_format.h"

#include <algorithm>
#include <span>

#include "processor/error_format.h"
#include "processor/number_format.h"
#include "processor/size_format.h"

namespace Processor {
namespace {

using Common::WStringView;
using Arguments = std::span<const Variant>;

void append(icu::UnicodeString& out, WStringView text) {
  out.append(text.data(), static_cast<std::int32_t>(text.size()));
}

/// The place of the first of these characters that no braces enclose; npos when there is none.
std::size_t findOutsideBraces(WStringView text, WStringView wanted) {
  int depth = 0;
  for (std::size_t i = 0; i < text.size(); ++i) {
    // Tested before the depth changes, so a closing brace at depth 0 can itself be the match: in
    // "0,bool,({1})}" the search for one gives 12, not 10.
    if (depth == 0 && wanted.find(text[i]) != WStringView::npos) return i;
    if (text[i] == u'{') ++depth;
    if (text[i] == u'}') --depth;
  }
  return WStringView::npos;
}

/// Cuts off what stands before the first separator outside braces.
WStringView takeField(WStringView& rest, char16_t separator) {
  const std::size_t end = findOutsideBraces(rest, WStringView(&separator, 1));
  const WStringView field = rest.substr(0, end);
  // Without a separator the whole rest is the field and nothing is left, so a missing type or
  // style reads as empty.
  rest = end == WStringView::npos ? WStringView() : rest.substr(end + 1);
  return field;
}

void appendPattern(icu::UnicodeString& out, WStringView pattern, Arguments arguments);

bool appendNumberValue(icu::UnicodeString& out, const Variant& value, WStringView style) {
  // plainNumber also stands for an unknown style here; the next line tells the two apart by the
  // style itself.
  const unsigned number = style.empty() ? languageNumber : style == u"hex" ? hexNumber : plainNumber;
  if (number == plainNumber && style != u"plain") return false;
  if (value.text())
    out.append(*value.text());
  else
    appendNumber(out, number, value.number(), value.isNegative());
  return true;
}

bool appendError(icu::UnicodeString& out, const Variant& value, WStringView style) {
  // A value that holds no error is treated as a default one, not refused.
  const Common::Error error = value.error() ? *value.error() : Common::Error();
  if (style == u"message") {
    out.append(errorMessage(error));
  } else if (style == u"description") {
    out.append(errorDescription(error));
  } else if (style == u"advice") {
    out.append(describeError(error).advice);
  } else if (style == u"code") {
    append(out, u"0x");
    appendNumber(out, hexNumber, describeError(error).code);
  } else if (style.empty()) {
    String text;
    ErrorFormat::create()->format(text, error);
    out.append(text);
  } else {
    return false;
  }
  return true;
}

/// False, with nothing appended, when there is no such type or style.
bool appendValue(icu::UnicodeString& out, const Variant& value, WStringView type, WStringView style,
                 Arguments arguments) {
  if (type.empty() || type == u"string") {
    if (value.text())
      out.append(*value.text());
    else if (value.error())
      return appendError(out, value, {});
    else if (value.type() != Variant::TEmpty)
      appendNumberValue(out, value, type.empty() ? u"" : u"plain");
  } else if (type == u"number") {
    return appendNumberValue(out, value, style);
  } else if (type == u"bool") {
    // What remains in style is the wording for no, empty when there is no bar: "{0,bool,: }" gives
    // a colon and a space, or nothing.
    const WStringView yes = takeField(style, u'|');
    appendPattern(out, value.isTrue() ? yes : style, arguments);
  } else if (type == u"size") {
    if (value.text()) {
      out.append(*value.text());
    } else {
      const auto format = SizeFormat::create();
      const auto bytes = static_cast<double>(value.number());
      String text;
      format->format(text, bytes, format->chooseUnit(bytes, bytesUnit));
      out.append(text);
    }
  } else if (type == u"error") {
    return appendError(out, value, style);
  } else {
    return false;
  }
  return true;
}

/// The text between a field's braces. False when it names no argument or no type.
bool appendField(icu::UnicodeString& out, WStringView field, Arguments arguments) {
  const WStringView number = takeField(field, u',');
  // Three digits keep the index at 999 or less, so it can't overflow.
  if (number.empty() || number.size() > 3) return false;
  std::size_t index = 0;
  for (const char16_t digit : number) {
    if (digit < u'0' || digit > u'9') return false;
    index = index * 10 + (digit - u'0');
  }
  if (index >= arguments.size()) return false;
  const WStringView type = takeField(field, u',');
  // The style is all that is left, so commas in it survive: "0,bool,a,b" has the style "a,b".
  return appendValue(out, arguments[index], type, field, arguments);
}

void appendPattern(icu::UnicodeString& out, WStringView pattern, Arguments arguments) {
  while (true) {
    const std::size_t open = pattern.find(u'{');
    append(out, pattern.substr(0, open));
    if (open == WStringView::npos) return;
    pattern.remove_prefix(open + 1);
    const std::size_t close = findOutsideBraces(pattern, u"}");
    if (close != WStringView::npos && appendField(out, pattern.substr(0, close), arguments)) {
      pattern.remove_prefix(close + 1);
    } else {
      // Only the brace is copied and the scan goes on right behind it, so fields further in still
      // count: with the text A as argument 0, "{x {0}}" becomes "{x A}".
      out.append(u'{');
    }
  }
}

class MessageFormatter final : public MessageFormat {
 public:
  bool format(String& out, WStringView pattern, const Variant* arguments, std::size_t count) override {
    // The result is built apart and then assigned, so a pattern or argument that is out itself
    // stays intact while it is read.
    out = formatMessage(pattern, arguments, count);
    return true;
  }
};

}  // namespace

std::unique_ptr<MessageFormat> MessageFormat::create() { return std::make_unique<MessageFormatter>(); }

String formatMessage(WStringView pattern, const Variant* arguments, std::size_t count) {
  String out;
  appendPattern(out, pattern, Arguments(arguments, count));
  return out;
}

String formatMessage(WStringView pattern, std::initializer_list<Variant> arguments) {
  return formatMessage(pattern, arguments.begin(), arguments.size());
}

String formatMessageArg(WStringView pattern, const Variant& argument) { return formatMessage(pattern, &argument, 1); }

}  // namespace Processor
