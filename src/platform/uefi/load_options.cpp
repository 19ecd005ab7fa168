#include "platform/uefi/load_options.h"

#include "common/catalogue.h"
#include "texts/firmware.h"

namespace Uefi {
namespace {

using boost::endian::little_uint16_buf_t;
using boost::endian::little_uint32_buf_t;
using Common::ByteView;
using Common::Error;
using Common::ErrorRecord;
using Common::WString;

/// The description and the device path follow it.
struct LoadOptionHeader {
  little_uint32_buf_t attributes;
  little_uint16_buf_t pathLength;
};
static_assert(sizeof(LoadOptionHeader) == 6);

constexpr std::size_t longestPath = 0xFFFF;

Error malformed(Common::Site site = {}) {
  return ErrorRecord::createWide(ErrorCode::nodeMissing, catalogueTexts[Text::firmwareEntryDamaged], site);
}

/// Nothing when no NUL ends it.
std::optional<WString> readText(ByteView bytes) {
  const WString text = bytes.wideText(0, bytes.size() / 2);
  const std::size_t end = text.find(u'\0');
  return end == WString::npos ? std::nullopt : std::optional(text.substr(0, end));
}

void append(std::vector<std::byte>& out, ByteView bytes) {
  out.insert(out.end(), bytes.bytes().begin(), bytes.bytes().end());
}

void appendText(std::vector<std::byte>& out, const WString& text) {
  append(out, ByteView(text.c_str(), 2 * (text.size() + 1)));
}

std::optional<FileDevicePath> readFileNode(ByteView payload) {
  std::optional<WString> path = readText(payload);
  return path ? std::optional(FileDevicePath{std::move(*path)}) : std::nullopt;
}

std::vector<std::byte> makePayload(const FileDevicePath& node) {
  std::vector<std::byte> payload;
  appendText(payload, node.path);
  return payload;
}

void appendNode(std::vector<std::byte>& out, const CommonDevicePath& node) {
  const auto length = static_cast<std::uint16_t>(sizeof(EfiDevicePath) + node.payload.size());
  const EfiDevicePath header{node.kind, little_uint16_buf_t(length)};
  append(out, ByteView(&header, sizeof header));
  append(out, ByteView(node.payload));
}

bool parseNodes(ByteView path, std::vector<CommonDevicePath>& nodes) {
  while (path.size() != 0) {
    const auto header = path.at<EfiDevicePath>(0);
    const std::size_t length = header ? header->length.value() : 0;
    if (length < sizeof(EfiDevicePath) || length > path.size()) return false;
    const ByteView payload = path.part(0, length).part(sizeof(EfiDevicePath));
    if (header->kind == hardDriveNode && payload.size() < sizeof(HardDrivePath)) return false;
    if (header->kind == filePathNode && !readFileNode(payload)) return false;
    path = path.part(length);
    if (header->kind.type == endNode.type && path.size() == 0) break;
    nodes.push_back({header->kind, {payload.bytes().begin(), payload.bytes().end()}});
  }
  return true;
}

bool samePartition(const LoadOptions& first, const LoadOptions& second) {
  Common::Guid guids[2];
  if (first.getGptSignature(guids[0]).ok() && second.getGptSignature(guids[1]).ok()) return guids[0] == guids[1];
  std::uint32_t disks[2] = {}, numbers[2] = {};
  return first.getMbrSignature(disks[0]).ok() && second.getMbrSignature(disks[1]).ok() && disks[0] == disks[1] &&
         first.getPartitionNumber(numbers[0]).ok() && second.getPartitionNumber(numbers[1]).ok() &&
         numbers[0] == numbers[1];
}

}  // namespace

Error LoadOptions::parse(ByteView& bytes) {
  const auto header = bytes.at<LoadOptionHeader>(0);
  const auto description = readText(bytes.part(sizeof(LoadOptionHeader)));
  if (!header || !description) return malformed();
  const std::size_t pathAt = sizeof(LoadOptionHeader) + 2 * (description->size() + 1);
  const ByteView path = bytes.part(pathAt, header->pathLength.value());
  std::vector<CommonDevicePath> nodes;
  if (path.size() != header->pathLength.value() || !parseNodes(path, nodes)) return malformed();

  attributes_ = header->attributes.value();
  description_ = *description;
  nodes_ = std::move(nodes);
  bytes = bytes.part(pathAt + path.size());
  return {};
}

std::size_t LoadOptions::pathLength() const {
  std::size_t length = sizeof(EfiDevicePath);  // of the end node
  for (const CommonDevicePath& node : nodes_) length += sizeof(EfiDevicePath) + node.payload.size();
  return length;
}

void LoadOptions::serialize(std::vector<std::byte>& out) const {
  const LoadOptionHeader header{little_uint32_buf_t(attributes_),
                                little_uint16_buf_t(static_cast<std::uint16_t>(pathLength()))};
  append(out, ByteView(&header, sizeof header));
  appendText(out, description_);
  for (const CommonDevicePath& node : nodes_) appendNode(out, node);
  appendNode(out, {endNode, {}});
}

Error LoadOptions::validate() const {
  Error invalid = ErrorRecord::create(ErrorCode::invalidLoadOptions);
  if (description_.empty() || pathLength() > longestPath) return invalid;
  // Entries for the network and for removable media have other nodes.
  WString path;
  if (!find(hardDriveNode) || getFilePath(path).failed()) return {};
  if (path.empty()) return invalid;
  if (Common::Guid partition; getGptSignature(partition).ok() && !partition.isZero()) return {};
  std::uint32_t disk = 0;
  const Error error = getMbrSignature(disk);
  return error.ok() ? error : invalid.setCause(error);
}

const CommonDevicePath* LoadOptions::find(NodeKind kind) const {
  const auto found = std::ranges::find(nodes_, kind, &CommonDevicePath::kind);
  return found == nodes_.end() ? nullptr : &*found;
}

CommonDevicePath& LoadOptions::findOrAdd(NodeKind kind) {
  const auto found = std::ranges::find(nodes_, kind, &CommonDevicePath::kind);
  if (found != nodes_.end()) return *found;
  // The firmware follows the nodes in their order: the partition has to come before its file.
  return *nodes_.insert(std::ranges::find(nodes_, filePathNode, &CommonDevicePath::kind), {kind, {}});
}

Error LoadOptions::getFilePath(WString& path) const {
  const CommonDevicePath* node = find(filePathNode);
  if (!node) return ErrorRecord::create(ErrorCode::nodeMissing);
  path = readFileNode(ByteView(node->payload))->path;
  return {};
}

void LoadOptions::setFilePath(Common::WStringView path) {
  findOrAdd(filePathNode).payload = makePayload({WString(path)});
}

Error LoadOptions::getHardDrive(HardDrivePath& out) const {
  const CommonDevicePath* node = find(hardDriveNode);
  if (!node) return ErrorRecord::create(ErrorCode::nodeMissing);
  out = *ByteView(node->payload).at<HardDrivePath>(0);
  return {};
}

HardDrivePath LoadOptions::hardDriveOrNew(HardDrivePath::Form form) const {
  HardDrivePath node{};
  if (getHardDrive(node).failed()) node.format = node.signatureType = form;
  return node;
}

void LoadOptions::setHardDrive(const HardDrivePath& node) {
  std::vector<std::byte>& payload = findOrAdd(hardDriveNode).payload;
  payload.resize(std::max(payload.size(), sizeof node));
  std::memcpy(payload.data(), &node, sizeof node);
}

Error LoadOptions::copyHardDrivePathFrom(const LoadOptions& other) {
  HardDrivePath node{};
  Error error = other.getHardDrive(node);
  if (error.ok()) setHardDrive(node);
  return error;
}

Error LoadOptions::getPartitionStyle(std::uint32_t& style) const {
  HardDrivePath node{};
  if (Error error = getHardDrive(node); error.failed()) return error;
  style = node.signatureType == HardDrivePath::mbr   ? PartitionStyle::mbr
          : node.signatureType == HardDrivePath::gpt ? PartitionStyle::gpt
                                                     : PartitionStyle::unknown;
  return {};
}

Error LoadOptions::getGptSignature(Common::Guid& partition) const {
  HardDrivePath node{};
  if (Error error = getHardDrive(node); error.failed()) return error;
  if (node.signatureType != HardDrivePath::gpt) return ErrorRecord::create(ErrorCode::otherPartitionStyle);
  partition = *ByteView(node.signature).at<Common::Guid>(0);
  return {};
}

Error LoadOptions::getMbrSignature(std::uint32_t& disk) const {
  HardDrivePath node{};
  if (Error error = getHardDrive(node); error.failed()) return error;
  if (node.signatureType != HardDrivePath::mbr) return ErrorRecord::create(ErrorCode::otherPartitionStyle);
  disk = ByteView(node.signature).at<little_uint32_buf_t>(0)->value();
  return {};
}

Error LoadOptions::getPartitionNumber(std::uint32_t& number) const {
  HardDrivePath node{};
  Error error = getHardDrive(node);
  if (error.ok()) number = node.partitionNumber.value();
  return error;
}

Error LoadOptions::getPartitionStart(std::uint64_t& sector) const {
  HardDrivePath node{};
  Error error = getHardDrive(node);
  if (error.ok()) sector = node.start.value();
  return error;
}

Error LoadOptions::getPartitionSize(std::uint64_t& sectors) const {
  HardDrivePath node{};
  Error error = getHardDrive(node);
  if (error.ok()) sectors = node.size.value();
  return error;
}

void LoadOptions::setMbrSignature(std::uint32_t disk) {
  HardDrivePath node = hardDriveOrNew(HardDrivePath::mbr);
  const little_uint32_buf_t stored(disk);
  std::memcpy(node.signature.data(), &stored, sizeof stored);
  setHardDrive(node);
}

void LoadOptions::setGptSignature(const Common::Guid& partition) {
  HardDrivePath node = hardDriveOrNew();
  std::memcpy(node.signature.data(), &partition, sizeof partition);
  setHardDrive(node);
}

void LoadOptions::setPartitionNumber(std::uint32_t number) {
  HardDrivePath node = hardDriveOrNew();
  node.partitionNumber = number;
  setHardDrive(node);
}

void LoadOptions::setPartitionStart(std::uint64_t sector) {
  HardDrivePath node = hardDriveOrNew();
  node.start = sector;
  setHardDrive(node);
}

void LoadOptions::setPartitionSize(std::uint64_t sectors) {
  HardDrivePath node = hardDriveOrNew();
  node.size = sectors;
  setHardDrive(node);
}

bool loadOptionsEqual(const LoadOptions& existing, const LoadOptions& wanted) {
  WString wantedPath, path;
  const bool wantsFile = wanted.getFilePath(wantedPath).ok();
  if (wantsFile && (existing.getFilePath(path).failed() || path != wantedPath)) return false;
  std::uint32_t style = 0;
  return wanted.getPartitionStyle(style).ok() ? samePartition(existing, wanted) : wantsFile;
}

bool loadOptionsMatch(const LoadOptions& existing, const LoadOptions& wanted) {
  WString path;
  std::uint32_t style = 0;
  return wanted.getFilePath(path).ok() && wanted.getPartitionStyle(style).ok() && loadOptionsEqual(existing, wanted);
}

}  // namespace Uefi
