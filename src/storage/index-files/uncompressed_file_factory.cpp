/*
 * Init reads the table of a container once into a map from component names to byte ranges, and
 * OpenIndexFileStream hands out streams over those ranges. The members are set only after the
 * whole table has been read and checked. Each stream gets its own handle to the one mapping, so
 * nothing is copied or mapped again.
 */
#include "storage/index-files/uncompressed_file_factory.h"

#include <algorithm>
#include <utility>

#include "platform/system/files.h"

namespace Vrel {

namespace {

constexpr uint32_t kVersion = 0x00010000;

// Only containers are mapped. Any other file may be replaced while it is looked at, and the process
// ends when it touches a mapped page that its file no longer has.
bool IsContainer(const String& path) {
  CFile file;
  uint8_t bytes[4];
  if (!file.Open(path, FileMode::kRead) || file.Read(bytes, 4) != 4) return false;
  // The top byte is widened first, since a shift by 24 could reach the sign bit of an int. The
  // bytes 00 00 01 00 give kVersion.
  return (bytes[0] | bytes[1] << 8 | bytes[2] << 16 | uint32_t{bytes[3]} << 24) == kVersion;
}

String ReadName(CMMFStream& table) {
  uint32_t count;
  table.ReadBytes(sizeof(count), &count);
  // The claimed length is held against the bytes left before the string is allocated: with 10
  // bytes left, 5 units pass and 6 throw.
  if (count > (table.GetSize() - table.Tell()) / 2) throw CArchiveException();
  String name(count, u'\0');
  table.ReadBytes(count * 2, name.data());
  if (name.find(u'\0') != String::npos) throw CArchiveException();
  return name;
}

}  // namespace

bool CUncompressedFileFactory::Init(const String& path) {
  if (!IsContainer(path)) return false;
  const CHndl<CMMFile> file = MakeEngineObject<CMMFile>(path);
  const CHndl<CMMFStream> table = MakeEngineObject<CMMFStream>(file, 0, file->GetSize());
  uint32_t version, count;
  table->ReadBytes(sizeof(version), &version);
  if (version != kVersion) throw CArchiveException();  // another file meanwhile
  table->ReadBytes(sizeof(count), &count);
  std::map<String, Range> components;
  for (; count > 0; --count) {
    Range range;
    table->ReadBytes(sizeof(range.begin), &range.begin);
    table->ReadBytes(sizeof(range.end), &range.end);
    // The CMMFStream constructor refuses the same ranges; checked here, a bad entry fails Init and
    // not a later open.
    if (range.begin > range.end || range.end > file->GetSize()) throw CArchiveException();
    components.emplace(ReadName(*table), range);  // the first of two with one name counts
  }
  path_ = path;
  file_ = file;
  components_ = std::move(components);
  return true;
}

std::vector<String> CUncompressedFileFactory::ListFiles() {
  // This is also the state before a successful Init.
  if (components_.empty()) throw CNotSupportedException();
  std::vector<String> names;
  for (const auto& [name, range] : components_) names.push_back(name);
  return names;
}

bool CUncompressedFileFactory::Exists(const char16_t* name) {
  // The map is ordered by exact names, so a comparison without letter case has to walk it.
  return std::any_of(components_.begin(), components_.end(), [&](const auto& component) {
    return CompareNoCase(component.first, ViewOf(name)) == 0;
  });
}

bool OpenIndexFileStream(CSimpleFileFactoryI* factory, const String& name, CHndl<CMMFStream>* out) {
  const auto* container = dynamic_cast<CUncompressedFileFactory*>(factory);
  if (!container) return false;
  const auto found = container->components_.find(name);
  if (found == container->components_.end()) return false;
  const auto [begin, end] = found->second;
  *out = MakeEngineObject<CMMFStream>(container->file_, begin, end);
  return true;
}

}  // namespace Vrel
