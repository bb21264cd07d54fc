/*
 * Turns an index file of the older kind, a text dump of numbered records, into the header and
 * properties of a locator. ReadDump splits the text into records, and LegacySource follows the
 * numbers by which they refer to each other. The properties start as those of a style file and are
 * then overwritten with what the dump says. A failed format check throws E_FAIL from wherever it
 * stands, and the caller's property set is filled only after the whole conversion has worked.
 */
#include "workspaces/folder/legacy_index_file.h"

#include <algorithm>
#include <map>
#include <set>

#include "module/values/variants.h"
#include "module/workspaces/settings.h"
#include "module/workspaces/workspace_description.h"
#include "platform/com/com_object.h"
#include "platform/core/path.h"
#include "platform/core/values.h"
#include "platform/data/property_set.h"
#include "platform/system/files.h"
#include "workspaces/folder/locator_file.h"

namespace Vrel {

namespace {

[[noreturn]] void FailFormat() { throw StatusError{E_FAIL}; }
void CheckFormat(bool condition) {
  if (!condition) FailFormat();
}

// ---- The dump ----------------------------------------------------------------------------------

struct Record {
  String type;  // "MField"
  std::vector<NameValuePair> lines;

  // The last line with the key wins. A missing key gives an empty text, just as an empty value
  // does, and callers take both as "not there".
  String Text(std::u16string_view key) const {
    String text;
    for (const auto& [name, value] : lines) {
      if (name == key) text = value;
    }
    return text;
  }
  // A list is a key that is repeated, one number to a line: "MFieldList" with 4 and again with 7
  // gives {4, 7}. The order of the file is kept, and the split of the intersection lists into
  // halves relies on it.
  std::vector<int32_t> Numbers(std::u16string_view key) const {
    std::vector<int32_t> numbers;
    for (const auto& [name, value] : lines) {
      if (name == key) numbers.push_back(ToNumber<int32_t>(std::u16string_view(value)));
    }
    return numbers;
  }
};

struct Dump {
  String version;
  std::map<int32_t, Record> records;

  // Asks for the type as well, so that a number leading nowhere or to a record of another kind
  // fails here instead of giving empty texts later.
  const Record& Get(int32_t number, std::u16string_view type) const {
    const auto found = records.find(number);
    CheckFormat(found != records.end() && found->second.type == type);
    return found->second;
  }
};

// The header, the source and the table come first, with fixed numbers.
Dump ReadDump(std::string_view text) {
  constexpr const char16_t* kOpeners[] = {u"(ODB.1", u"(MSrc.2", u"(MTab.3"};
  const std::vector<NameValuePair> lines = ReadPropertyLines(text, ':');
  // The first key carries the version behind one leading character: "/3.2" would give "3.2". Only
  // versions that start with 3 are read.
  CheckFormat(!lines.empty() && lines[0].first.size() > 1 && lines[0].first[1] == u'3');
  Dump dump;
  dump.version = lines[0].first.substr(1);
  Record* open = nullptr;
  size_t opened = 0;
  for (size_t i = 1; i < lines.size(); ++i) {
    const String& key = lines[i].first;
    // Inside a record each line up to ")" belongs to it, even one that looks like an opener.
    if (open) {
      if (key == u")") {
        open = nullptr;
      } else {
        open->lines.push_back(lines[i]);
      }
      continue;
    }
    // "(MField.12" has its dot at 7, so the type is the 6 characters "MField" and the number is
    // 12. The first three openers must match exactly but for letter case; after them, lines
    // between records that open nothing are skipped.
    const size_t dot = key.find(u'.');
    if (opened < std::size(kOpeners)) {
      CheckFormat(CompareNoCase(key, kOpeners[opened]) == 0);
    } else if (!key.starts_with(u'(') || dot == key.npos) {
      continue;
    }
    ++opened;
    open = &dump.records[ToNumber<int32_t>(std::u16string_view(key).substr(dot + 1))];
    *open = {key.substr(1, dot - 1), {}};
  }
  // A fourth record can open only after the third was closed, so the fixed ones are then complete.
  // With just three, the closing of the last has to be checked here.
  CheckFormat(opened > std::size(kOpeners) || (opened == std::size(kOpeners) && !open));
  // The header may hold these three keys and no others. Its root is record 2, the source.
  for (const auto& [key, value] : dump.records[1].lines) {
    CheckFormat((key == u"FirstRootClassName" && value == u"MSrc") ||
                (key == u"Roots" && value == u"2") ||
                (key == u"Version" && value.starts_with(u'3')));
  }
  for (int32_t number : {2, 3}) {
    const String table = dump.records[number].Text(u"MTab");
    CheckFormat(table.empty() || table == u"3");
  }
  return dump;
}

// ---- What a locator needs of it ----------------------------------------------------------------

class LegacySource {
 public:
  LegacySource(const String& path, Dump dump)
      : path_(path), dump_(std::move(dump)), source_(dump_.records[2]), table_(dump_.records[3]) {
    fields_ = table_.Numbers(u"MFieldList");
    indexes_ = table_.Numbers(u"MIndexList");
    queries_ = table_.Numbers(u"MQueryList");
    // Indexes for intersections join the others, each number once: {5, 6} and {6, 9} give {5, 6,
    // 9}. Fields and queries for intersections stay apart, because they go into queries of their
    // own.
    for (int32_t index : table_.Numbers(u"IntIndexList")) {
      if (std::find(indexes_.begin(), indexes_.end(), index) == indexes_.end()) {
        indexes_.push_back(index);
      }
    }
    CheckFormat(!fields_.empty() && !indexes_.empty() && !queries_.empty());
    for (const char16_t* key : {u"Name", u"StanRules", u"MatchRules"}) {
      CheckFormat(!table_.Text(key).empty());
    }
  }

  // The style for this table, else a general one.
  String FindStyleFile() const {
    // The name comes out of the dump, so it becomes part of a path only if it is a plain file
    // name. The general style is not looked for here: if it is missing, ReadLegacyIndexFile fails
    // on reading it.
    const String folder = GetDefaultLocatorFolder(/*per_machine=*/true);
    const String name = table_.Text(u"Name");
    if (FileSystemPath::IsPlainName(name) && FileExists(folder + name + u".kds")) {
      return folder + name + u".kds";
    }
    return folder + (KeyZone().empty() ? u"Generic.kds" : u"Generic with Zone.kds");
  }

  void WriteProperties(IPropertySet* set);

 private:
  using Numbers = std::span<const int32_t>;

  String KeyZone() const { return source_.Text(u"MKeyZone"); }
  String FieldName(int32_t number) const { return dump_.Get(number, u"MField").Text(u"FieldName"); }
  void WriteIndexes();
  void WriteQuery(const String& key, const String& name, Numbers fields, Numbers queries);
  void WriteReferenceData();

  void Put(const String& name, const Variant& value) {
    Check(set_->SetProperty(name.c_str(), value));
  }

  const String path_;
  Dump dump_;
  // Both refer into dump_ and must be declared after it, since members are initialized in the
  // order of their declaration.
  const Record& source_;
  const Record& table_;
  std::vector<int32_t> fields_, indexes_, queries_;
  std::set<String> rounded_;  // indexes that hold house numbers rounded to hundreds
  // Not owned. WriteProperties sets it, and Put needs it, so the other Write methods run only from
  // there.
  IPropertySet* set_ = nullptr;
};

// Expects a set that already holds the style's properties: what is not put here keeps the style's
// value. Rules for intersections in the table decide whether the properties for them are written.
void LegacySource::WriteProperties(IPropertySet* set) {
  set_ = set;
  const std::vector<int32_t> intersection_fields = table_.Numbers(u"IntFieldList");
  const std::vector<int32_t> intersection_queries = table_.Numbers(u"IntQueryList");
  const bool intersections = !table_.Text(u"IntStanRules").empty();
  Put(u"Version", dump_.version);
  StringArray keys = {u"XX"};
  if (!KeyZone().empty()) keys.push_back(KeyZone());
  Put(u"MKeyField", TextsToVariant(keys));
  Put(u"IsKD3x", u"TRUE");
  Put(u"SupportIntersections", intersections ? u"TRUE" : u"FALSE");
  Put(u"FileMAT", table_.Text(u"MatchRules"));
  Put(u"FileSTN", table_.Text(u"StanRules"));
  if (intersections) {
    Put(u"IntFileMAT", table_.Text(u"IntMatchRules"));
    Put(u"IntFileSTN", table_.Text(u"IntStanRules"));
    Put(u"IntersectionConnectors", String(Trim(source_.Text(u"IntDelimit"))));
  }
  // The squeeze is halved: 10 gives an end offset of 5. A negative number, such as -1, writes
  // nothing and leaves the style's offset.
  const double side = ToNumber<double>(std::u16string_view(source_.Text(u"DefOffset")));
  const double end = ToNumber<double>(std::u16string_view(source_.Text(u"DefSqueeze"))) / 2;
  if (side >= 0) Put(u"SideOffset", side);
  if (end >= 0) Put(u"EndOffset", end);

  Put(u"RD.Table", u"Table1,\"Primary table\"");
  StringArray columns;
  // A field has two names. Queries use FieldName, and the value put for it is the column's name in
  // the data: "Street" with a VTabFieldName of "ST_NAME" gives "RD.Val.Table1.Street" the value
  // "ST_NAME".
  for (const Numbers list : {Numbers(fields_), Numbers(intersection_fields)}) {
    for (int32_t field : list) {
      columns.push_back(FieldName(field));
      Put(u"RD.Val.Table1." + columns.back(), dump_.Get(field, u"MField").Text(u"VTabFieldName"));
    }
  }
  // These two are in no field list of the dump; WriteReferenceData gives them their columns.
  columns.insert(columns.end(), {u"ID", u"Shape"});
  Put(u"RD.Table1.Column", TextsToVariant(columns));
  // Has to come before the queries: it fills rounded_, by which WriteQuery knows the conditions it
  // must rewrite.
  WriteIndexes();
  WriteQuery(u"Query", u"Query1", fields_, queries_);
  if (intersections) {
    // The first half belongs to the one street, the second to the other.
    const size_t fields = intersection_fields.size() / 2, queries = intersection_queries.size() / 2;
    // Fields {7, 8, 9, 10} give 7 and 8 to the left query, 9 and 10 to the right. The spans point
    // into the vectors above, which outlive both calls.
    const Numbers all_fields = intersection_fields, all_queries = intersection_queries;
    WriteQuery(u"LeftIntsecQuery", u"ILQuery", all_fields.first(fields),
               all_queries.first(queries));
    WriteQuery(u"RightIntsecQuery", u"IRQuery", all_fields.subspan(fields, fields),
               all_queries.subspan(queries, queries));
  }
  WriteReferenceData();
}

void LegacySource::WriteIndexes() {
  constexpr std::u16string_view kKinds = u" NSSN?NSSSS";  // by type: Normal or Soundex
  constexpr int32_t kRounded = 6;
  StringArray texts;
  for (int32_t number : indexes_) {
    const Record& index = dump_.Get(number, u"MIndex");
    const String name = index.Text(u"IndexName");
    const auto type = ToNumber<int32_t>(std::u16string_view(index.Text(u"IndexType")));
    // The type is the position in kKinds, so 1 to 10 are accepted except 5, which has "?". Type 6
    // is at an "N" and thus is both Normal and rounded.
    CheckFormat(type >= 1 && type < static_cast<int32_t>(kKinds.size()) && kKinds[type] != u'?');
    texts.push_back(name + (kKinds[type] == u'N' ? u",,Normal,\"\"" : u",,Soundex,\"\""));
    if (type == kRounded) rounded_.insert(name);
  }
  Put(u"RD.IndexFile", u"IdxFile1");
  Put(u"RD.IdxFile1.CLSID", u"{F48F9A46-F624-11d3-AB54-00C04FA379E3}");
  Put(u"RD.IdxFile1.Index", TextsToVariant(texts));
  if (!rounded_.empty()) Put(u"RD.Func", u"RoundHN,LocationQueryEngine,RoundHN,\"\"");
}

void LegacySource::WriteQuery(const String& key, const String& name, Numbers fields,
                              Numbers queries) {
  Put(u"RD." + key, name);
  StringArray columns;
  for (int32_t field : fields) {
    columns.push_back(FieldName(field) + u",Table1." + FieldName(field));
  }
  columns.insert(columns.end(), {u"ID,Table1.ID", u"Shape,Table1.Shape"});
  Put(u"RD." + name + u".MF", TextsToVariant(columns));

  String where;
  for (int32_t number : queries) {
    const String escaped = dump_.Get(number, u"MQuery").Text(u"Query");
    String query;
    // A backslash is dropped and the character after it taken as it is, so two of them give one. A
    // single one at the end vanishes.
    for (size_t i = 0; i < escaped.size(); ++i) {
      if (escaped[i] != u'\\' || ++i < escaped.size()) query += escaped[i];
    }
    query = Trim(query);
    const size_t equals = query.find(u'=');
    // An index of rounded numbers can only be searched with a number rounded the same way. If "HN"
    // is such an index, "HN = K.House" becomes "HN = @RoundHN(K.House)". Only the text before the
    // first "=" is compared with the names.
    if (equals != query.npos) {
      const String left(Trim(std::u16string_view(query).substr(0, equals)));
      if (rounded_.contains(left)) {
        const std::u16string_view right = TrimLeft(std::u16string_view(query).substr(equals + 1));
        query = left + u" = @RoundHN(" + String(right) + u")";
      }
    }
    where += (where.empty() ? u"" : u" & ") + query;
  }
  Put(u"RD." + name + u".Where", where);
}

// The letter of the extension says what kind of data the index belongs to.
void LegacySource::WriteReferenceData() {
  constexpr std::u16string_view kCoverage = u"vrelTassvirn.OdunarWorkspaceFactory",
                                kCoverageFilter = u"vrelMorvex.GxFilterCoverageFeatureClasses";
  // A kind that names no factory and filter of its own gets those of coverages. The suffix picks
  // the class within the coverage, so "Streets.mxa" leads to "Streets:arc".
  static constexpr struct {
    char16_t letter;
    std::u16string_view suffix;
    std::u16string_view factory = kCoverage;
    std::u16string_view filter = kCoverageFilter;
  } kKinds[] = {
      {u'a', u":arc"},
      {u'c', u":arc"},
      {u'd', u":route"},
      {u'l', u":label"},
      {u'n', u":node"},
      {u'p', u":polygon"},
      {u'r', u":region"},
      {u't', u":annotation"},
      {u'x', u":point"},
      {u'o', u"", u"vrelTassvirn.CadWorkspaceFactory", u"vrelMorvex.GxFilterCADFeatureClasses"},
      {u's', u"", u"vrelTassvirn.ShapefileWorkspaceFactory", u"vrelMorvex.GxFilterShapefiles"},
  };
  const FileSystemPath path(path_);
  const String extension = path.GetExtension();
  // The point counts as character 0, so the letter of ".mxs" is at 3. A shorter extension gives
  // "?", which is in no row and fails the check below.
  const char16_t letter = extension.size() > 3 ? ToLower(extension[3]) : u'?';
  const auto* kind = std::find_if(std::begin(kKinds), std::end(kKinds),
                                  [&](const auto& each) { return each.letter == letter; });
  CheckFormat(kind != std::end(kKinds));
  Put(u"RD.Table1.Filter", kind->filter);
  Put(u"RD.Val.Table1", path.GetBaseName() + String(kind->suffix));
  Put(u"RD.IndexFileName", LegacyCompanionFile(path_));
  Put(u"UseRelativePaths", u"TRUE");
  Put(u"RD.Val.Table1.ID", u"FID");
  Put(u"RD.Val.Table1.Shape", u"SHAPE");
  String description;
  // Without a description the locator could not find its data, so a folder that does not fit into
  // one fails the whole conversion.
  CheckFormat(
      Succeeded(FormatWorkspaceDescription(kind->factory, path.GetPath(false), &description)));
  Put(u"RD.WorkspaceString", description);
}

}  // namespace

// Accepts whatever fourth character follows ".mx", in either letter case. Whether it stands for a
// known kind of data is found out only in WriteReferenceData.
bool IsLegacyIndexFile(std::u16string_view path) {
  const String extension = FileSystemPath(path).GetExtension();
  return extension.size() == 4 && CompareNoCase(extension.substr(0, 3), u".mx") == 0;
}

// Replaces the letter after the last point: "Streets.mxs" gives "Streets.ixs". The path must have
// an extension, as those that IsLegacyIndexFile accepts do.
String LegacyCompanionFile(std::u16string_view path) {
  String companion(path);
  companion[companion.rfind(u'.') + 1] = u'i';
  return companion;
}

HRESULT ReadLegacyIndexFile(const String& path, LocatorFileHeader* header,
                            IPropertySet* properties) {
  return Guard([&] {
    std::string text;
    NamedBy namer;
    CheckFormat(ReadWholeFile(path, &text, kLongestLocatorFile, &namer));
    LegacySource source(path, ReadDump(text));
    LocatorFileHeader style;
    // A set of its own, so that a failure in the middle leaves none of the style's properties in
    // the caller's.
    ComPtr<IPropertySet> read = NewPropertySet();
    CheckFormat(Succeeded(ReadLocatorFile(source.FindStyleFile(), &style, read.Get())));
    source.WriteProperties(read.Get());
    *header = {FileSystemPath(path).GetName(), u"Address",
               style.description.empty() ? String(u"Salvek Index") : style.description, false,
               namer};
    // Without a set only the header is wanted. The conversion has run all the same, so a file that
    // gives a header can also be converted.
    if (!properties) return;
    Variant names, values;
    Check(read->GetAllProperties(names.Out(), values.Out()));
    Check(properties->SetProperties(names, values));
  });
}

}  // namespace Vrel
