#include "platform/core/messages.h"

#include <algorithm>
#include <span>

#include "platform/core/installation.h"
#include "platform/core/path.h"
#include "platform/system/files.h"
#include "platform/system/privacy.h"
#include "platform/system/process.h"

namespace Vrel {

namespace {

struct Message {
  uint32_t number;
  const char16_t* text;
};

#define LOCB                                                       \
  u"LOCB file(s) could not be created.  LOCB files are used when " \
  u"sharing locators with Zeverin. "

// Sorted by number.
constexpr Message kMessages[] = {
    {1001, u"Insufficient permissions for writing file '%s'"},
    {1003, u"Can't open the workspace of the reference data."},
    {1004, u"The address locator that is used to automatically geocode addresses is broken."},
    {1005,
     u"Allowed characters for locator name are digits, letters, whitespace, underscore, minus sign "
     u"and exclamation point."},
    {1006, u"Address Locators"},
    {1007, u"Adding address locators."},
    {1008, u"A locator with this name already exists."},
    {1009, u"No intersection fields defined."},
    {1010, u"Added address locators."},
    {1011, u"Must be the owner to use this operation."},
    {1012, u"Unsupported locator class."},
    {1013, u"The class defined as user interface in the properties is not supported."},
    {1014, u"Reference Data tables must be registered with the geodatabase."},
    {1015, u"Missing value for a required locator field '%s'."},
    {1016, u"The locator defined on the table is corrupted."},
    {1017,
     u"This locator requires the reference data to have an OID field, and this table has none. "
     u"Perhaps reference data is not registered with Geodatabase."},
    {1018, u"The table has more than one locator defined on it."},
    {1019, u"Could not open locator workspace."},
    {1020, u"Address Locator"},
    {1021, u"Specifies how to geocode using specific reference data."},
    {1022, u"Copying address locator '%s'..."},
    {1023, u"Address Locator Style"},
    {1024, u"Specifies how to use reference data to create an address locator."},
    {1025, u"Geocoding"},
    {1026, u"Reference Data File"},
    {1027, u"Participating locator \"%s\" [%s]"},
    {1028, u"Address Locator Workspace Extension"},
    {1029, u"Copy"},
    {1030, u"A locator with this name does not exist."},
    {1031, u"Locator name should not be longer than %d characters for this workspace"},
    {1032,
     u"The address locator cannot be copied between local and remote workspaces because it was "
     u"created using a release of Tolvane previous to Tolvane 9.2."},
    {1033, u"Could not open locator index table (%s)."},
    {1034, u"Moving address locator '%s'..."},
    {1035, u"Reverse geocoding cannot find address at the specified location."},
    {1037, u"Could not open locator metadata (%s)."},
    {1038, u"Could not add locator to catalog (%s)."},
    {1039, u"%1, %2"},
    {1040, u"Offset %1 %2 bearing %3 degrees from (%4)"},
    {1041, u"Longitude: %1; Latitude: %2"},
    {1042, u"%f"},
    {1043, u"%f"},
    {1044, u"No error"},
    {1046, u"Unknown error code: %d\n"},
    {1047, u"%s, reason: %s"},
    {1081, u"No match found"},
    {1082, u"Score of the candidate is lower than minimum allowed"},
    {1101, u"Operation was cancelled by the user"},
    {1108, u"Index file either corrupt or of incompatible version"},
    {1131, u"Index data is corrupted"},
    {1143, u"%g"},
    {1144,
     u"\n"
     u"\tThis file defines one or more user default address locators\n"
     u"\tthat will be added to the map when Kesmir starts or a new map document opens.\n"
     u"\n"
     u"\tIf the append_system_locators attribute in the default_locators tag is set to \"true\",\n"
     u"\tlocators specified in both user and system DefaultLocators.xml will be loaded into the "
     u"map.\n"
     u"\tIf it is set to \"false\", only the user default locators will be loaded. \n"
     u"\n"
     u"\tThe system default address locators are specified\n"
     u"\tin the %s file.\n"
     u"\n"
     u"\tTo learn how to specify a default address locator, see Tolvane online help or\n"
     u"\texamples listed in %s\n"},
    {1152, u"%u records cached"},
    {1153, u"Caching data..."},
    {1154, u"Storing fields info..."},
    {1155, u"Storing shapes..."},
    {1156, u"Building dictionary for '%s'..."},
    {1157, u"Building dictionary for %s ..."},
    {1158, u"Building relation for %s ..."},
    {1159, u"Building reverse relationships...."},
    {1160, u"Done building indexes."},
    {1161, u"Copying address locator '%s'..."},
    {1162, u"Locator will be copied to the server"},
    {1163, u"Participating locator cannot be loaded or is missing"},
    {1164, u"Locator uses custom plugins"},
    {1165, u"Locator is invalid"},
    {1166, u"Locator spatial reference is set as Unknown"},
    {1167, u"Composite locator will be copied to the server"},
    {1168, u"Locator with place name alias table is not supported."},
    {1169, u"Place name alias table in locator will be reset to None."},
    {1170, u"Locators in personal geodatabase will be copied to the server."},
    {1171, u"Locator must be registered with the server"},
    {1173, u"Ready-To-Use Services\\Geocoding\\"},
    {1174, LOCB u"Couldn't load locator's xml file for parsing."},
    {1175, LOCB u"Locator must be 10.0 or newer."},
    {1176, LOCB u"Locator's xml file is invalid. Some nodes are missing."},
    {1177, LOCB u"Couldn't open LOCB file for writing."},
    {1178, LOCB u"Incorrect positioning in the file."},
    {1179, LOCB u"Writing error."},
    {1180,
     u"The locator \"%s\" does not support clipping. The full extent of the locator was returned."},
    {1181, u"Failed to clip locator \"%s\". The full extent of the locator was returned."},
    {1182,
     u"Locator \"%s\" was not included in the package. The locator is completely outside of the "
     u"map extent."},
    {1183, u"Locators created before version 10.0 cannot be shared to Zeverin."},
    {1184, u"Locator selection criteria are not supported."},
    {1185, u"Building spatial indexes..."},
    {1186, u"Building spatial indexes (reading values for '%s' field)..."},
    {1187, u"Building spatial indexes (writing values for '%s' field)..."},
    {1188, u"Building spatial indexes (reading shape information)..."},
    {1189, u"Done building spatial indexes."},
    {1190, u"Building suggestions index..."},
    {1191, u"Building suggestions index (processing address labels)..."},
    {1192, u"Building suggestions index (processing spatial information)..."},
    {1193, u"Building suggestions index (processing data)..."},
    {1194, u"Building suggestions index (merging data)..."},
    {1195, u"Building suggestions index (appending to locator)..."},
    {1196, u"Done building suggestions index."},
    {1198, u"Geocoding"},
    {1199, u"The category value entered is not a supported value."},
    {1200, u"Working with locators in geodatabases is no longer supported."},
    {1201,
     u"Composite locators must be copied to the Server. Tolvane Server needs to be configured to "
     u"allow this."},
};

// Our own wording: nothing compares these texts, so reword them freely. Sorted by number.
constexpr Message kOwnWording[] = {
    {1000, u"The operation failed."},
    {1002, u"Could not open the reference data."},
    {1036, u"Could not open the locator."},
    {1045, u"Unknown error"},
    {1048, u"Error"},
    {1049, u"Warning"},
    {1050, u"Information"},
    {1051, u"Not enough memory"},
    {1052, u"The reference data cannot be opened"},
    {1053, u"A required field is missing in the reference data"},
    {1054, u"The index cannot be written"},
    {1055, u"The operation is not supported by this locator"},
    {1145, u"Preparing data..."},
    {1146, u"Reading records..."},
    {1147, u"Sorting records..."},
    {1148, u"Building indexes..."},
    {1149, u"Writing indexes..."},
    {1150, u"Checking the locator..."},
    {1151, u"Done."},
    {1172, u"The locator cannot be shared."},
    {1197, u"Updating the locator..."},
};
#undef LOCB

const char16_t* Find(std::span<const Message> table, uint32_t number) {
  auto row =
      std::lower_bound(table.begin(), table.end(), number,
                       [](const Message& row, uint32_t number) { return row.number < number; });
  return row != table.end() && row->number == number ? row->text : nullptr;
}

// Reads the file's lines; in a text "\n" is a line feed and "\\" one backslash.
MessageTable ReadTable(std::u16string_view lines) {
  MessageTable table;
  while (!lines.empty()) {
    size_t end = std::min(lines.find(u'\n'), lines.size());
    std::u16string_view text = TrimRight(lines.substr(0, end), u"\r");
    lines.remove_prefix(std::min(end + 1, lines.size()));
    std::u16string_view rest;
    uint32_t number = ToNumber<uint32_t>(text, &rest);
    if (number == 0 || rest.empty() || !IsSpace(rest[0])) continue;  // a comment or a blank line
    String& message = table[number];
    message.clear();
    for (size_t i = 1; i < rest.size(); ++i) {
      if (rest[i] == u'\\' && i + 1 < rest.size() &&
          (rest[i + 1] == u'n' || rest[i + 1] == u'\\')) {
        message += rest[++i] == u'n' ? u'\n' : u'\\';
      } else {
        message += rest[i];
      }
    }
  }
  return table;
}

}  // namespace

std::unique_ptr<MessageTable> VrelLocale::LoadLocalizedRes(const void* module) {
  String language = GetUILangIDString();
  if (language.empty()) return nullptr;
  String folder = FileSystemPath(LibraryPath(module)).GetPath(true);
  constexpr uint64_t kMost = 1 << 20;
  const OnBehalfOf user;
  std::string bytes;
  const bool is_read =
      ReadWholeFile(JoinPath(folder, u"messages." + language + u".txt"), &bytes, kMost);
  if (!is_read) return nullptr;  // the built-in texts serve
  // Editors put a byte-order mark in front.
  return std::make_unique<MessageTable>(ReadTable(TrimLeft(ToWide(bytes), u"\xFEFF")));
}

String LoadMessage(const MessageTable* translation, uint32_t number) {
  if (translation) {
    auto row = translation->find(number);
    if (row != translation->end()) return row->second;
  }
  if (const char16_t* text = Find(kMessages, number)) return text;
  if (const char16_t* text = Find(kOwnWording, number)) return text;
  // The other texts of the locator engine's failures -501 to -592.
  if (number >= 1051 && number <= 1142) {
    return Format(u"Locator engine error %d", 550 - static_cast<int32_t>(number));
  }
  return {};
}

}  // namespace Vrel
