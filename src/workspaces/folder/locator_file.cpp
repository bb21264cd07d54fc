#include "workspaces/folder/locator_file.h"

#include <algorithm>

#include "module/values/secrets.h"
#include "platform/core/path.h"
#include "platform/data/property_set.h"
#include "platform/system/errors.h"
#include "platform/system/files.h"
#include "workspaces/folder/legacy_index_file.h"

namespace Vrel {

namespace {

constexpr std::string_view kSpaces = " \t\n\v\f\r";
constexpr std::string_view kLineEnd = "\r\n";
constexpr const char16_t* kEncodingKey = u"LocFileUseUTF8";

std::string_view TrimSpaces(std::string_view text) {
  text.remove_prefix(std::min(text.find_first_not_of(kSpaces), text.size()));
  return text.substr(0, text.find_last_not_of(kSpaces) + 1);
}

// A line without its end. False for blank lines and comments.
bool SplitPropertyLine(std::string_view line, char separator, NameValuePair* out) {
  line.remove_prefix(std::min(line.find_first_not_of(kSpaces), line.size()));
  line = line.substr(0, line.find_last_not_of(' ') + 1);
  if (line.empty() || line.front() == ';') return false;
  const size_t place = line.find(separator);
  out->first = ToWide(TrimSpaces(line.substr(0, place)));
  std::string_view value = place == line.npos ? std::string_view() : line.substr(place + 1);
  value.remove_prefix(std::min(value.find_first_not_of(kSpaces), value.size()));
  if (!value.empty() && value.front() == '"' && value.back() == '"') {
    value = value.size() == 1 ? std::string_view() : value.substr(1, value.size() - 2);
  }
  out->second = ToWide(value);
  return true;
}

template <class Visit>
void ForEachProperty(std::string_view text, char separator, Visit&& visit) {
  NameValuePair pair;
  while (!text.empty()) {
    const size_t end = std::min(text.find('\n'), text.size());
    std::string_view line = text.substr(0, end);
    text.remove_prefix(std::min(end + 1, text.size()));
    if (line.ends_with('\r')) line.remove_suffix(1);
    if (SplitPropertyLine(line, separator, &pair)) visit(pair);
  }
}

// ---- Order and headers of a new file -----------------------------------------------------------

struct Section {
  std::u16string_view key;
  const char* title = nullptr;
};

// In the order of the file. A property belongs to the row of its key, else to that of its key without the last ".part".
constexpr Section kSections[] = {
    {u"Version"},
    {u"UseRelativePaths"},
    {u"CLSID", "Properties Required by Tolvane"},
    {u"Tolvane::CLSID"},
    {u"RUL::CLSID"},
    {u"UICLSID"},
    {u"Fields"},
    {u"FieldAliases"},
    {u"FieldNames"},
    {u"FieldsRequired"},
    {u"FieldSizes"},
    {u"Locator", "Fundamental Locator Properties"},
    {u"Query"},
    {u"DBEnv"},
    {u"Tolvane::DBEnv"},
    {u"RUL::DBEnv"},
    {u"MKeyField"},
    {u"SupportIntersections"},
    {u"Interpolate"},
    {u"FileMAT", "Vrel Geocoder Optional Properties"},
    {u"FileSTN"},
    {u"IntFileMAT"},
    {u"IntFileSTN"},
    {u"IntersectionConnectors", "Vrel Geocoder Misc Optional Properties"},
    {u"MinimumMatchScore"},
    {u"MinimumCandidateScore"},
    {u"EndOffset"},
    {u"SideOffset"},
    {u"SideOffsetUnits"},
    {u"SpellingSensitivity"},
    {u"MatchIfScoresTie"},
    {u"WriteXYCoordFields"},
    {u"WriteStandardizedAddressField"},
    {u"WriteReferenceIDField"},
    {u"WritePercentAlongField"},
    {u"MKeyAlias",
     "Vrel Geocoder Specific - aliases for standardization fields\r\n"
     ";  (Names shown on the Geocoding Interactive Review Dialog)"},
    {u"RD.Table", "Reference Data Properties"},
    {u"RD.Table1"},
    {u"RD.Table2"},
    {u"RD.Table3"},
    {u"RD.IdxTable", "Index tables"},
    {u"RD.IdxTable1"},
    {u"RD.IdxTable2"},
    {u"RD.IndexFile", "Index file"},
    {u"RD.IdxFile1"},
    {u"RD.IndexFileName"},
    {u"RD.Query", "Queries"},
    {u"RD.LeftIntsecQuery"},
    {u"RD.RightIntsecQuery"},
    {u"RD.Query1.Where", "Address Queries"},
    {u"RD.Query1"},
    {u"RD.Query2.Where"},
    {u"RD.Query2"},
    {u"RD.ILQuery.Where", "Intersection Queries"},
    {u"RD.ILQuery"},
    {u"RD.ILQuery1.Where"},
    {u"RD.ILQuery1"},
    {u"RD.ILQuery2.Where"},
    {u"RD.ILQuery2"},
    {u"RD.IRQuery.Where"},
    {u"RD.IRQuery"},
    {u"RD.IRQuery1.Where"},
    {u"RD.IRQuery1"},
    {u"RD.IRQuery2.Where"},
    {u"RD.IRQuery2"},
    {u"RD.Val", "Actual Reference Data values"},
    {u"RD.WorkspaceString"},
    {u"RD.Func", "Indexing functions"},
    {u"RD.LocatorIndex", "Locator Index (LOX) File"},
    {u"RD.Lox1"},
    {u"RD.Lox2"},
    {u"RD"},
    {u"CL.Locator", "Composite Locator Properties"},
    {u"CL.SR"},
    {u"CL.SkipBadLocators"},
    {u"CL"},
    {u""},  // keys without a row
};

const Section* LookupFileSection(std::u16string_view key) {
  for (;;) {
    for (const Section& section : kSections) {
      if (CompareNoCase(section.key, key) == 0) return &section;
    }
    const size_t dot = key.rfind(u'.');
    key = key.substr(0, dot == key.npos ? 0 : dot);
  }
}

struct FileProperty {
  String key;
  const Section* section;
  StringArray values;
};

std::vector<FileProperty> SortProperties(std::span<const NameValuePair> pairs) {
  std::vector<FileProperty> sorted;
  for (const auto& [key, value] : pairs) {
    if (sorted.empty() || sorted.back().key != key) {
      sorted.push_back({key, LookupFileSection(key), {}});
    }
    sorted.back().values.push_back(value);
  }
  std::sort(sorted.begin(), sorted.end(), [](const FileProperty& a, const FileProperty& b) {
    return std::tie(a.section, a.key) < std::tie(b.section, b.key);
  });
  return sorted;
}

// "RD.Table1.Column" and "RD.Table1.Filter" stand together, "RD.Table2.Column" apart from them.
bool StandApart(std::u16string_view a, std::u16string_view b) {
  const size_t dot_a = a.rfind(u'.'), dot_b = b.rfind(u'.');
  if (dot_a == a.npos || dot_b == b.npos) return dot_a != dot_b;
  const size_t common = std::max(dot_a, dot_b);
  return CompareNoCase(a.substr(0, common), b.substr(0, common)) != 0;
}

// A value with a line break would be read as two lines.
std::string OnOneLine(String text) {
  for (char16_t& unit : text) {
    if (unit == u'\r' || unit == u'\n') unit = u' ';
  }
  return ToUtf8(text);
}

void AddLine(std::string* text, const String& key, const std::string& value) {
  const bool quoted =
      !value.empty() && (kSpaces.find(value.front()) != kSpaces.npos || value.back() == ' ' ||
                         (value.front() == '"' && value.back() == '"'));
  *text += ToUtf8(key) + " = " + (quoted ? '"' + value + '"' : value);
  *text += kLineEnd;
}

void AddHeader(std::string* text, const char* title) {
  const std::string line(59, ';');
  for (const std::string& each : {std::string(), line, ";  " + std::string(title), line}) {
    *text += each;
    *text += kLineEnd;
  }
}

}  // namespace

std::vector<NameValuePair> ReadPropertyLines(std::string_view text, char separator) {
  std::vector<NameValuePair> pairs;
  ForEachProperty(text, separator, [&](NameValuePair& pair) { pairs.push_back(std::move(pair)); });
  return pairs;
}

HRESULT ReadLocatorFile(const String& path, LocatorFileHeader* header, IPropertySet* properties) {
  if (!FileExists(path)) return E_INVALIDARG;
  const String extension = FileSystemPath(path).GetExtension();
  if (IsLegacyIndexFile(path)) return ReadLegacyIndexFile(path, header, properties);
  enum { kStyle, kLocator, kUnknown } kind = kUnknown;
  if (CompareNoCase(extension, u".loc") == 0) kind = kLocator;
  if (CompareNoCase(extension, u".lot") == 0 || CompareNoCase(extension, u".kds") == 0) {
    kind = kStyle;
  }
  std::string text;
  LocatorFileHeader read;
  if (!ReadWholeFile(path, &text, kLongestLocatorFile, properties ? &read.namer : nullptr)) {
    return LastError() == kErrorTooLarge ? E_FAIL : HResultFromSystemError(LastError());
  }
  read.name = FileSystemPath(path).GetBaseName();
  std::vector<NameValuePair> pairs;
  bool has_zero = false;  // a text ends there for some readers, and not for others
  // What describes the entry: the first value that is not empty wins.
  ForEachProperty(text, '=', [&](NameValuePair& pair) {
    for (const auto& [key, place] : {std::pair{u"Name", &read.name},
                                     {u"Category", &read.category},
                                     {u"Description", &read.description}}) {
      if (CompareNoCase(pair.first, key) != 0) continue;
      if (place->empty()) *place = std::move(pair.second);
      return;
    }
    if (CompareNoCase(pair.first, u"Type") == 0) {
      if (kind == kUnknown && CompareNoCase(pair.second, u"Template") == 0) kind = kStyle;
      if (kind == kUnknown && CompareNoCase(pair.second, u"Locator") == 0) kind = kLocator;
      return;
    }
    has_zero |= pair.second.find(u'\0') != String::npos;
    if (properties) pairs.push_back(std::move(pair));  // a list needs none
  });
  if (!FileSystemPath::IsPlainName(read.name)) return E_FAIL;  // as the "Name" of the file ".loc"
  if (read.category.empty() || kind == kUnknown || has_zero) return E_FAIL;
  read.is_style = kind == kStyle;
  *header = std::move(read);
  if (!properties) return S_OK;
  if (HRESULT hr = PropertySetFromNameValuePairs(pairs, properties); Failed(hr)) return hr;
  return DecryptSecrets(properties);
}

HRESULT CheckLocatorFile(const String& category, IPropertySet* properties) {
  if (Trim(category).empty()) return E_INVALIDARG;
  PropertySetIterator all;
  if (HRESULT hr = all.Load(properties); Failed(hr)) return hr;
  for (const BSTR name : all.Names()) {
    const std::vector<NameValuePair> read = ReadPropertyLines(ToUtf8(ViewOf(name)) + '=', '=');
    if (read.size() != 1 || read[0].first != ViewOf(name)) return E_INVALIDARG;
  }
  return S_OK;
}

HRESULT WriteLocatorFile(const String& path, const String& category, const String& description,
                         IPropertySet* properties) {
  if (HRESULT hr = CheckLocatorFile(category, properties); Failed(hr)) return hr;
  ComPtr<IPropertySet> stored;
  std::vector<NameValuePair> pairs;
  if (HRESULT hr = CopyPropertySet(properties, stored.Out()); Failed(hr)) return hr;
  if (HRESULT hr = RemovePlaces(stored.Get()); Failed(hr)) return hr;
  if (HRESULT hr = EncryptSecrets(stored.Get()); Failed(hr)) return hr;
  if (HRESULT hr = PropertySetToNameValuePairs(stored.Get(), &pairs); Failed(hr)) return hr;

  std::string text;
  text += kLineEnd;
  AddLine(&text, kEncodingKey, "True");
  text += "Category = " + OnOneLine(category);
  text += kLineEnd;
  text += "Description = " + OnOneLine(description);
  text += kLineEnd;
  const std::vector<FileProperty> sorted = SortProperties(pairs);
  bool needs_blank = true;
  const Section* last_header = nullptr;
  for (size_t i = 0; i < sorted.size(); ++i) {
    const auto& [key, section, values] = sorted[i];
    if (CompareNoCase(key, kEncodingKey) == 0) continue;
    if (section->title && section != last_header) {
      AddHeader(&text, section->title);
      last_header = section;
      needs_blank = true;
    }
    if (needs_blank || values.size() > 1 || (i > 0 && StandApart(sorted[i - 1].key, key))) {
      text += kLineEnd;
    }
    needs_blank = values.size() > 1;
    for (const String& value : values) AddLine(&text, key, OnOneLine(value));
  }
  if (text.size() > kLongestLocatorFile) return E_INVALIDARG;
  if (WriteWholeFile(path, text)) return S_OK;
  return LastError() == kErrorDiskFull ? E_FAIL : kLocatorFileNotWritable;
}

}  // namespace Vrel
