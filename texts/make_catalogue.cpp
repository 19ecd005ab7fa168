// make_catalogue FOLDER FILE...: makes the source of the message catalogue, and a header of names for each file.
// README.md describes the files.

#include <cstdint>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <map>
#include <set>
#include <sstream>
#include <string>

namespace {

namespace fs = std::filesystem;

// The first number that is no longer allowed as a fixed one.
constexpr std::uint32_t fixedNumbers = 3976;

// literal is finished C++ source, quotes included. place is the file and row, kept so that a later
// clash can name both lines.
struct Line {
  std::uint32_t number;
  std::string name;
  std::string literal;
  std::string place;
};

// Ends the program at once. The catalogue's source is written last, so a faulty text leaves the
// old one in place, though headers made before it may be new.
[[noreturn]] void fail(const std::string& place, const std::string& reason) {
  std::cerr << place << ": " << reason << '\n';
  std::exit(1);
}

/// Depends on the name alone, so that a new text changes no other text's number. Far above the fixed ones; fits an int.
std::uint32_t numberOfName(const std::string& name) {
  std::uint32_t hash = 0x811C9DC5;  // FNV-1a
  for (const char c : name) hash = (hash ^ static_cast<unsigned char>(c)) * 0x01000193;
  // Keeps 30 bits of the hash and sets the bit above them, which gives 0x40000000 to 0x7FFFFFFF.
  // For "a" the hash 0xE40C292C becomes 0x79030A4B. Two names can meet in one number; add() then
  // stops the run.
  return 0x40000000 | hash >> 2;
}

std::uint32_t fixedNumber(const std::string& digits, const std::string& place) {
  // The length is tested before std::stoul, so that it can't overflow or throw. "3975" passes,
  // "3976" fails, and "0012" is 12.
  if (digits.empty() || digits.size() > 4 || digits.find_first_not_of("0123456789") != std::string::npos ||
      std::stoul(digits) >= fixedNumbers) {
    fail(place, "a line begins with \"-\" or a number below " + std::to_string(fixedNumbers));
  }
  return static_cast<std::uint32_t>(std::stoul(digits));
}

// The name becomes a C++ constant, so only ASCII letters and digits are allowed, with a small
// letter first.
bool isName(const std::string& name) {
  return !name.empty() && name[0] >= 'a' && name[0] <= 'z' &&
         name.find_first_not_of("abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789") == std::string::npos;
}

/// The text as a C++ literal. Its escapes are those of the source files.
std::string literalOf(const std::string& text, const std::string& place) {
  std::string out = "u\"";
  for (std::size_t i = 0; i < text.size(); ++i) {
    const char c = text[i];
    if (c == '"') {
      out += "\\\"";
    } else if (c != '\\') {
      // Bytes of UTF-8 pass unchanged.
      out += c;
    } else if (++i < text.size() && (text[i] == 'n' || text[i] == 't' || text[i] == '\\')) {
      out += c;
      out += text[i];
    } else {
      fail(place, "unknown escape");
    }
  }
  return out + '"';
}

Line parse(const std::string& line, const std::string& place) {
  std::istringstream fields(line);
  std::string number, name, text;
  // The last field takes the rest of the line, so a text may contain tabs. An empty text fails
  // here, because nothing is left to read.
  if (!std::getline(fields, number, '\t') || !std::getline(fields, name, '\t') || !std::getline(fields, text)) {
    fail(place, "a line is a number or \"-\", a tab, a name, a tab and a text");
  }
  if (!isName(name)) fail(place, "a name is written likeThis");
  return {number == "-" ? numberOfName(name) : fixedNumber(number, place), name, literalOf(text, place), place};
}

// Gathers the lines of all files, as names and numbers must be unique across them: every header
// puts its constants into the same namespace.
class Catalogue {
 public:
  /// Gives the file's header.
  std::string addFile(const fs::path& path) {
    std::ifstream file(path);
    if (!file) fail(path.string(), "cannot be read");
    std::ostringstream header;
    header << "// Made from texts/" << path.filename().string() << ".\n#pragma once\n\n"
           << "#include \"common/catalogue.h\"\n\nnamespace Text {\n";
    std::string source;
    // Comments and empty lines count as rows, so that messages name the row an editor shows.
    for (int row = 1; std::getline(file, source); ++row) {
      if (source.empty() || source[0] == '#') continue;
      const Line line = parse(source, path.string() + ":" + std::to_string(row));
      add(line);
      header << "inline constexpr TextId " << line.name << " = " << line.number << ";\n";
    }
    header << "}  // namespace Text\n";
    return header.str();
  }

  std::string source() const {
    std::ostringstream out;
    out << "// Made from the files in texts/.\n#include \"common/catalogue.h\"\n\n"
        << "static constexpr MessageCatalogue::Entry sorted[] = {\n";
    // The map is ordered by number, so the table comes out sorted, whatever the order of the
    // files.
    for (const auto& [number, line] : lines_) out << "{" << number << ", " << line.literal << "},\n";
    out << "};\n\nstd::span<const MessageCatalogue::Entry> MessageCatalogue::entries() { return sorted; }\n";
    return out.str();
  }

 private:
  void add(const Line& line) {
    // Names come first: a repeated name with "-" would also repeat its number, and the message
    // would be less exact.
    if (const auto [other, isNew] = placeOfName_.emplace(line.name, line.place); !isNew) {
      fail(line.place, "another text has this name: " + other->second);
    }
    if (const auto [other, isNew] = lines_.emplace(line.number, line); !isNew) {
      fail(line.place, "another text has this number, or a name that gives it: " + other->second.place);
    }
  }

  std::map<std::uint32_t, Line> lines_;
  std::map<std::string, std::string> placeOfName_;
};

void write(const fs::path& path, const std::string& content) {
  // Without the flush, a full disk would show only when the stream closes, after the test.
  if (!(std::ofstream(path) << content << std::flush)) fail(path.string(), "cannot be written");
}

/// A header that keeps its date rebuilds nothing.
void writeIfChanged(const fs::path& path, const std::string& content) {
  std::ostringstream old;
  // A file that doesn't exist reads as empty and differs from the content, which always has its
  // first lines, so it is written.
  old << std::ifstream(path).rdbuf();
  if (old.str() != content) write(path, content);
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 2) fail("usage", "make_catalogue FOLDER FILE...");
  const fs::path folder = argv[1], headerFolder = folder / "include" / "texts";
  fs::create_directories(headerFolder);

  Catalogue catalogue;
  // Starts with everything in the folder; each header made is taken out, and what remains is
  // deleted. So nothing else may be kept there.
  std::set<fs::path> stale{fs::directory_iterator(headerFolder), fs::directory_iterator()};
  for (int i = 2; i < argc; ++i) {
    // Only the file's own name counts, so two files that differ just in folder or extension would
    // share a header.
    const fs::path header = headerFolder / fs::path(argv[i]).filename().replace_extension(".h");
    writeIfChanged(header, catalogue.addFile(argv[i]));
    stale.erase(header);
  }
  for (const fs::path& header : stale) fs::remove(header);
  // Needs the lines of all files, so it comes after the loop.
  write(folder / "catalogue_texts.cpp", catalogue.source());
}
