/*
 * Reads an XML document into a tree of nodes and gives access to their attributes. xml_node::load
 * first turns the whole file into UTF-16 text with uniform line ends, then a Parser walks through
 * it once by recursive descent. Its steps share a single position, which moves forward as they
 * take text. When a step fails, the position tells where, and load turns it into a line and
 * column. Names are kept as UTF-8, texts and attribute values as wide strings.
 */
#include "common/xml.h"

#include <algorithm>
#include <array>

#include "common/number.h"

namespace {

using Common::WString;
using Common::WStringView;

constexpr std::size_t maxDocumentSize = 64 << 20;
// Each level of nesting is one more call of parseElement on the stack, so this bounds the stack
// use. The root has depth 1: 256 nested elements pass, the 257th fails.
constexpr int maxDepth = 256;

/// The document as text, with "\n" for every end of line. False when it can't be read or isn't text.
bool readDocument(WString& out, i_file& file) {
  std::string bytes;
  std::array<char, 16384> block;
  // The append in the loop header runs after each block, and the break at the end of the file
  // skips it. A file that is too large stops the loop within one block of the limit.
  for (std::size_t done = 0; bytes.size() <= maxDocumentSize; bytes.append(block.data(), done)) {
    file.read(block.data(), block.size(), done);
    if (done == 0) break;
  }
  if (file.hasError() || bytes.size() > maxDocumentSize) return false;

  // The byte order mark decides the encoding: without one, the text is taken as UTF-8. The bytes
  // 3C 00 after FF FE give 0x3C | 0 << 8, which is "<".
  const bool isLittleEndian = bytes.starts_with("\xFF\xFE");
  if (isLittleEndian || bytes.starts_with("\xFE\xFF")) {
    for (std::size_t i = 2; i + 1 < bytes.size(); i += 2) {
      const auto first = static_cast<unsigned char>(bytes[i]), second = static_cast<unsigned char>(bytes[i + 1]);
      out += static_cast<char16_t>(isLittleEndian ? first | second << 8 : first << 8 | second);
    }
  } else {
    if (bytes.starts_with("\xEF\xBB\xBF")) bytes.erase(0, 3);
    // A zero byte means that this isn't plain UTF-8, as with UTF-16 that lacks its mark.
    if (bytes.find('\0') != std::string::npos || !Common::utf8ToWide(out, bytes.data(), bytes.size())) return false;
  }

  // Compacts in place: length, the place to write, never passes i. "a\r\nb\rc" becomes "a\nb\nc".
  std::size_t length = 0;
  for (std::size_t i = 0; i < out.size(); ++i) {
    if (out[i] == u'\r' && i + 1 < out.size() && out[i + 1] == u'\n') continue;
    out[length++] = out[i] == u'\r' ? u'\n' : out[i];
  }
  out.resize(length);
  return true;
}

/// Reads a document from its start to its end. Every step answers false at the first fault, with the place after it.
class Parser {
 public:
  explicit Parser(WStringView text) : text_(text) {}

  bool parseDocument(std::unique_ptr<xml_node>& root) {
    if (!skipOutsideRoot() || !parseElement(root, nullptr, 1)) return false;
    return skipOutsideRoot() && atEnd();
  }

  void place(unsigned& line, unsigned& column) const {
    const WStringView before = text_.substr(0, position_);
    line = static_cast<unsigned>(std::count(before.begin(), before.end(), u'\n') + 1);
    column = static_cast<unsigned>(before.size() - (before.rfind(u'\n') + 1) + 1);  // npos + 1 is 0
  }

 private:
  bool atEnd() const { return position_ == text_.size(); }
  bool startsWith(WStringView wanted) const { return text_.substr(position_).starts_with(wanted); }
  bool take(WStringView wanted) {
    if (!startsWith(wanted)) return false;
    position_ += wanted.size();
    return true;
  }
  /// Takes everything up to the wanted text and that text itself.
  bool takeThrough(WStringView wanted, WStringView* before = nullptr) {
    // The position stays put when the wanted text is missing, so an unclosed comment is reported
    // just after its opening sign.
    const std::size_t found = text_.find(wanted, position_);
    if (found == WStringView::npos) return false;
    if (before) *before = text_.substr(position_, found - position_);
    position_ = found + wanted.size();
    return true;
  }
  bool skipBlanks() {
    const std::size_t start = position_;
    while (!atEnd() && WStringView(u" \t\n").find(text_[position_]) != WStringView::npos) ++position_;
    return position_ != start;
  }

  /// Comments and instructions, such as the XML declaration. A document type isn't taken: it could define entities.
  bool skipOutsideRoot() {
    while (true) {
      skipBlanks();
      if (!startsWith(u"<!--") && !startsWith(u"<?")) return true;
      if (!skipMarkup()) return false;
    }
  }
  bool skipMarkup() { return take(u"<!--") ? takeThrough(u"-->") : take(u"<?") && takeThrough(u"?>"); }

  bool parseName(std::string& name) {
    // A name is whatever comes before one of these signs or the end of the text; its characters
    // aren't checked further. An empty name fails.
    const std::size_t end = std::min(text_.find_first_of(u" \t\n/>=<&\"'", position_), text_.size());
    if (end == position_) return false;
    name = Common::toUtf8(text_.substr(position_, end - position_));
    position_ = end;
    return true;
  }

  /// Text up to the end sign, which stays, with its references resolved.
  bool parseText(WString& out, char16_t end) {
    while (!atEnd() && text_[position_] != end) {
      // Matters for attribute values, which may not hold a bare "<". For element text that is the
      // end sign, so the loop has stopped before this test.
      if (text_[position_] == u'<') return false;
      if (text_[position_] == u'&') {
        if (!parseReference(out)) return false;
      } else {
        out += text_[position_++];
      }
    }
    // Running out of text before the end sign is a fault for both callers.
    return !atEnd();
  }

  bool parseReference(WString& out) {
    const std::size_t start = position_;
    WStringView name;
    // The limit on the name keeps a stray "&" from pairing with a ";" far away. On failure the
    // position goes back to the "&", so that this is the place reported.
    if (!take(u"&") || !takeThrough(u";", &name) || name.size() > 10) {
      position_ = start;
      return false;
    }
    // Just the five names that XML defines itself; without a document type there can be no others.
    constexpr std::pair<WStringView, char16_t> signs[] = {
        {u"lt", u'<'}, {u"gt", u'>'}, {u"amp", u'&'}, {u"quot", u'"'}, {u"apos", u'\''}};
    for (const auto& [sign, unit] : signs) {
      if (name == sign) return out += unit, true;
    }
    std::uint64_t code = 0;
    const bool isHex = name.starts_with(u"#x");
    // Refused are zero, values past the end of Unicode and the surrogate range, whose halves
    // aren't characters by themselves. "#x41" is read as 41 in base 16 and gives "A".
    if (name.starts_with(u'#') &&
        Common::parseNumberW(code, WString(name.substr(isHex ? 2 : 1)).c_str(), isHex ? 16 : 10) && code != 0 &&
        code <= 0x10FFFF && (code < 0xD800 || code > 0xDFFF)) {
      // Above 0xFFFF a surrogate pair is needed. For 0x1F600 the first unit is 0xD7C0 + 0x7D =
      // 0xD83D and the second 0xDC00 | 0x200 = 0xDE00.
      if (code > 0xFFFF) out += static_cast<char16_t>(0xD7C0 + (code >> 10));
      out += static_cast<char16_t>(code > 0xFFFF ? 0xDC00 | (code & 0x3FF) : code);
      return true;
    }
    position_ = start;
    return false;
  }

  bool parseAttributes(xml_node& node) {
    // Each attribute needs a blank before it. In a="1"b="2" the loop ends after the first, and
    // parseElement then fails for want of ">".
    while (skipBlanks() && !startsWith(u">") && !startsWith(u"/>")) {
      std::string name;
      if (!parseName(name)) return false;
      skipBlanks();
      if (!take(u"=")) return false;
      skipBlanks();
      // With neither quote present this picks the double one, and the take below fails.
      const char16_t quote = startsWith(u"'") ? u'\'' : u'"';
      WString value;
      if (!take(WStringView(&quote, 1)) || !parseText(value, quote)) return false;
      ++position_;
      // A repeated attribute is a fault. When the name is new, the value serves as its own
      // fallback and so comes back unchanged.
      if (node.getAttributeWide(value, name.c_str(), value)) return false;
      node.setAttributeWide(name.c_str(), value);
    }
    return true;
  }

  bool parseElement(std::unique_ptr<xml_node>& out, xml_node* parent, int depth) {
    std::string name;
    if (depth > maxDepth || !take(u"<") || !parseName(name)) return false;
    out = std::make_unique<xml_node>(name);
    out->parent = parent;
    if (!parseAttributes(*out)) return false;
    if (take(u"/>")) return true;
    if (!take(u">")) return false;

    // Texts and children alternate: <a>x<b/>y</a> gives the texts "x" and "y" around the child b.
    // Comments and CDATA start no new text, so what stands on both sides of them is joined into
    // one.
    while (parseText(out->texts.back(), u'<')) {
      WStringView verbatim;
      if (take(u"</")) {
        std::string closed;
        if (!parseName(closed) || closed != name) return false;
        skipBlanks();
        return take(u">");
      }
      if (startsWith(u"<!--") || startsWith(u"<?")) {
        if (!skipMarkup()) return false;
      } else if (take(u"<![CDATA[")) {
        if (!takeThrough(u"]]>", &verbatim)) return false;
        out->texts.back() += verbatim;
      } else {
        // The empty place is filled by the nested call, which adds to the child's own lists and
        // leaves this one alone. The new text after it keeps texts one longer than children.
        out->children.emplace_back();
        if (!parseElement(out->children.back(), out.get(), depth + 1)) return false;
        out->texts.emplace_back();
      }
    }
    // Reached when the text ends inside the element or holds a bad reference.
    return false;
  }

  WStringView text_;
  std::size_t position_ = 0;
};

template <class Attributes>
auto findAttribute(Attributes& attributes, std::string_view name) {
  return std::find_if(attributes.begin(), attributes.end(), [&](const auto& each) { return each.first == name; });
}

}  // namespace

bool xml_node::load(std::unique_ptr<xml_node>& root, i_file& file, unsigned& line, unsigned& column) {
  // Remains the answer when the file can't be read or decoded, since no parser exists then to give
  // a place.
  line = column = 1;
  root.reset();
  WString text;
  if (!readDocument(text, file)) return false;
  Parser parser(text);
  if (parser.parseDocument(root)) return true;
  parser.place(line, column);
  // Drops the part of the tree that was built before the fault.
  root.reset();
  return false;
}

xml_node* xml_node::findChild(const char* childName) {
  const auto found =
      std::find_if(children.begin(), children.end(), [&](const auto& child) { return child->name == childName; });
  return found == children.end() ? nullptr : found->get();
}

xml_node& xml_node::addChild(std::string childName) {
  children.push_back(std::make_unique<xml_node>(std::move(childName)));
  children.back()->parent = this;
  texts.emplace_back();
  // The reference stays good when more children are added, because the list holds pointers and the
  // nodes themselves don't move.
  return *children.back();
}

std::string xml_node::getAttribute(const char* attribute, std::string fallback) const {
  const auto found = findAttribute(attributes, attribute);
  return found == attributes.end() ? fallback : Common::toUtf8(found->second);
}

bool xml_node::getAttributeWide(WString& out, const char* attribute, WStringView fallback) const {
  const auto found = findAttribute(attributes, attribute);
  out = found == attributes.end() ? WString(fallback) : found->second;
  return found != attributes.end();
}

std::uint64_t xml_node::getAttributeUInt(const char* attribute, std::uint64_t fallback) const {
  const auto found = findAttribute(attributes, attribute);
  std::uint64_t value = 0;
  // The fallback also stands in for a value that isn't a number.
  return found != attributes.end() && Common::parseNumberW(value, found->second.c_str()) ? value : fallback;
}

void xml_node::setAttributeUInt(const char* attribute, std::uint64_t value) {
  setAttributeWide(attribute, Common::decimalText(value));
}

void xml_node::setAttributeWide(const char* attribute, WStringView value) {
  const auto found = findAttribute(attributes, attribute);
  if (found != attributes.end())
    found->second = value;
  else
    attributes.emplace_back(attribute, value);
}
