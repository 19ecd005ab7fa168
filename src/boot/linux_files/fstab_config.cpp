/*
 * Keeps fstab as a list of lines, each with the line end it came with, so that lines nobody edits
 * are written back unchanged. A second list gives the place of each entry in the first, and is
 * rebuilt when a line is inserted. Edits change only these lines in memory; save joins them and
 * hands the whole text to the EditedFile. After a failed read both lists start empty, and save
 * returns that failure instead of writing.
 */
#include "boot/linux_files/fstab_config.h"

#include <algorithm>
#include <boost/algorithm/string/replace.hpp>

#include "boot/grub_config/line_reader.h"
#include "boot/linux_mapping/retarget_errors.h"
#include "common/error_codes.h"
#include "common/number.h"
#include "texts/linux_files.h"

namespace RestoreAnywhere {
namespace {

using Common::Error;

constexpr std::string_view changeIdMarker = "# Bootability restore: Change id = ";
constexpr std::string_view whiteSpace = " \t\n\v\f\r";
constexpr std::size_t fewestFields = 3, mostFields = 6, longestEntry = 64 << 10;
constexpr std::ptrdiff_t mostLines = 100'000;

/// Pieces of the line. None unless it is an entry.
std::vector<std::string_view> splitFstabLine(std::string_view line) {
  if (line.size() > longestEntry) return {};
  std::vector<std::string_view> fields;
  // A "#" at the start of a field ends the line, while one inside a field belongs to it:
  // "/dev/sda1 / ext4 # root" has three fields. A seventh field makes the line no entry. For the
  // last field find_first_of may return npos, and substr then cuts the length to what is left.
  for (std::size_t at = 0; (at = line.find_first_not_of(whiteSpace, at)) != line.npos && line[at] != '#';) {
    if (fields.size() == mostFields) return {};
    fields.push_back(line.substr(at, line.find_first_of(whiteSpace, at) - at));
    at += fields.back().size();
  }
  return fields.size() < fewestFields ? std::vector<std::string_view>() : fields;
}

// A field that isn't there counts as 0, so lines of three to five fields pass.
std::uint32_t numberOfField(const std::vector<std::string_view>& fields, std::size_t index) {
  std::uint64_t number = 0;
  if (index < fields.size() && !Common::parseNumber(number, std::string(fields[index]).c_str())) {
    throw FstabInvalidFileFormatError(
        makeError(RetargetError::fstabLineInvalid, Text::fstabLineInvalid)
            .setCause(makeError(RetargetError::fstabFieldInvalid, Text::fstabFieldInvalid)));
  }
  return static_cast<std::uint32_t>(number);
}

FstabEntry fstabEntryOfLine(std::string_view line) {
  const std::vector<std::string_view> fields = splitFstabLine(line);
  if (fields.empty())
    throw FstabInvalidFileFormatError(makeError(RetargetError::fstabLineInvalid, Text::fstabLineInvalid));
  // A missing fourth field becomes "defaults". Left empty, it would make formatFstabLine write two
  // blanks in a row, and the fifth field would then be read as the options.
  return {.spec = std::string(fields[0]),
          .file = boost::replace_all_copy(std::string(fields[1]), "\\040", " "),
          .vfstype = std::string(fields[2]),
          .mntops = fields.size() > 3 ? std::string(fields[3]) : "defaults",
          .freq = numberOfField(fields, 4),
          .passno = numberOfField(fields, 5)};
}

class FstabConfigImpl final : public FstabConfig {
 public:
  explicit FstabConfigImpl(std::unique_ptr<EditedFile> file) : file_(std::move(file)) {
    std::string text;
    readError_ = file_->read(text);
    if (std::ranges::count(text, '\n') > mostLines)
      readError_ = Common::ErrorRecord::create(Common::ErrorCode::fileCorrupt);
    if (readError_.failed()) return;
    const auto source = makeBufferFile(text.data(), text.size());
    for (Line line; readTextLine(*source, line.text, &line.end) != noTextLine;) lines_.push_back(line);
    buildFstabEntryIndex();
  }

  const Error& readError() const override { return readError_; }
  std::uint32_t entryCount() const override { return static_cast<std::uint32_t>(entryLines_.size()); }
  FstabEntry entry(std::uint32_t number) const override {
    return fstabEntryOfLine(lines_[entryLines_.at(number)].text);
  }

  void setSpec(std::uint32_t number, const std::string& spec) override {
    std::string& text = lines_[entryLines_.at(number)].text;
    // A line had at least three fields when it was indexed, so both searches find a place, and the
    // blanks around the first field stay.
    const std::size_t first = text.find_first_not_of(whiteSpace);
    text.replace(first, text.find_first_of(whiteSpace, first) - first, spec);
  }
  void setEntry(std::uint32_t number, const FstabEntry& entry) override {
    lines_[entryLines_.at(number)].text = formatFstabLine(entry);
  }
  void addEntry(const FstabEntry& entry) override { insertLine(lines_.size(), formatFstabLine(entry)); }
  void autoSaveLine(std::uint32_t number) override {
    const std::size_t line = entryLines_.at(number);
    insertLine(line, "# " + lines_[line].text + " # [auto saved line]");
  }

  Error save() override {
    std::string text;
    for (const Line& line : lines_) text += line.text + line.end;
    return readError_.failed() ? readError_ : file_->replace(text);
  }

  std::string changeId() const override {
    const std::size_t line = findMarkerLine();
    if (line == lines_.size()) return {};
    const std::string& text = lines_[line].text;
    // The marker holds one "=" with a blank behind it, so the id starts two places on, and may
    // contain "=" itself.
    return text.substr(text.find('=') + 2);
  }

  void setChangeId(const std::string& id) override {
    const std::string text = std::string(changeIdMarker) + id;
    if (const std::size_t line = findMarkerLine(); line < lines_.size()) {
      lines_[line].text = text;
    } else {
      insertLine(entryLines_.empty() ? lines_.size() : entryLines_.front(), text);
    }
  }

 private:
  struct Line {
    std::string text, end;
  };

  void buildFstabEntryIndex() {
    entryLines_.clear();
    for (std::size_t i = 0; i < lines_.size(); ++i) {
      if (!splitFstabLine(lines_[i].text).empty()) entryLines_.push_back(i);
    }
  }

  void insertLine(std::size_t position, std::string text) {
    // The file's last line may have no line end, and an appended line would run on in it.
    if (position > 0 && lines_[position - 1].end.empty()) lines_[position - 1].end = "\n";
    lines_.insert(lines_.begin() + static_cast<std::ptrdiff_t>(position), {std::move(text), "\n"});
    buildFstabEntryIndex();
  }

  std::size_t findMarkerLine() const {
    const auto isMarker = [](const Line& line) { return line.text.starts_with(changeIdMarker); };
    return std::ranges::find_if(lines_, isMarker) - lines_.begin();
  }

  std::unique_ptr<EditedFile> file_;
  Error readError_;
  std::vector<Line> lines_;
  std::vector<std::size_t> entryLines_;
};

}  // namespace

std::unique_ptr<FstabConfig> FstabConfig::create(std::unique_ptr<EditedFile> file) {
  return std::make_unique<FstabConfigImpl>(std::move(file));
}

std::string formatFstabLine(const FstabEntry& entry) {
  return entry.spec + ' ' + boost::replace_all_copy(entry.file, " ", "\\040") + ' ' + entry.vfstype + ' ' +
         entry.mntops + ' ' + std::to_string(entry.freq) + ' ' + std::to_string(entry.passno) + ' ';
}

}  // namespace RestoreAnywhere
