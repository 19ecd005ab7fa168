// Makes the C++ source of the message catalogue from files with lines of a number, a tab and a text.
//
// In a text, \n is a line feed, \t a tab and \\ a backslash. Empty lines and lines that begin with # are left out.
// A number given twice with different texts, or one past the catalogue's end, is refused.

#include <array>
#include <cstdlib>
#include <fstream>
#include <iostream>
#include <string>

namespace {

constexpr std::size_t catalogueSize = 3976;

struct Text {
  std::string value;
  std::string place;  // empty: no text
};

[[noreturn]] void fail(const std::string& place, const std::string& reason) {
  std::cerr << place << ": " << reason << '\n';
  std::exit(1);
}

void readFile(const char* path, std::array<Text, catalogueSize>& texts) {
  std::ifstream file(path);
  if (!file) fail(path, "cannot be read");
  std::string line;
  for (int number = 1; std::getline(file, line); ++number) {
    const std::string place = std::string(path) + ":" + std::to_string(number);
    if (line.empty() || line[0] == '#') continue;
    const std::size_t tab = line.find('\t');
    if (tab == 0 || tab == std::string::npos || line.find_first_not_of("0123456789") != tab || tab > 5) {
      fail(place, "a line is a number, a tab and a text");
    }
    const auto index = static_cast<std::size_t>(std::stoul(line.substr(0, tab)));
    if (index >= catalogueSize) fail(place, "the last number is " + std::to_string(catalogueSize - 1));
    Text& text = texts[index];
    const std::string value = line.substr(tab + 1);
    if (!text.place.empty() && text.value != value) fail(place, "another text has this number: " + text.place);
    text = {value, place};
  }
}

/// The text as a C++ literal. Its escapes are those of the source files.
std::string literal(const Text& text) {
  std::string out = "u\"";
  for (std::size_t i = 0; i < text.value.size(); ++i) {
    const char c = text.value[i];
    if (c == '"') {
      out += "\\\"";
    } else if (c != '\\') {
      out += c;
    } else if (++i < text.value.size() && (text.value[i] == 'n' || text.value[i] == 't' || text.value[i] == '\\')) {
      out += c;
      out += text.value[i];
    } else {
      fail(text.place, "unknown escape");
    }
  }
  return out + '"';
}

}  // namespace

int main(int argc, char** argv) {
  std::array<Text, catalogueSize> texts;
  for (int i = 2; i < argc; ++i) readFile(argv[i], texts);

  std::ofstream out(argv[1]);
  out << "// Made from the files in texts/.\n#include <cstddef>\n\n"
      << "extern const char16_t* const catalogueData[];\n"
      << "const char16_t* const catalogueData[" << catalogueSize << "] = {\n";
  for (const Text& text : texts) out << literal(text) << ",\n";
  out << "};\n";
  return out.flush() ? 0 : 1;
}
