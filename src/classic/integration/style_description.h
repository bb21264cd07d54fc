// What a locator style says of itself, for a tool that makes a locator from it, and what the user
// has chosen.
//
//   StyleDescription description;
//   ReadStyle(style, &description);
#ifndef CLASSIC_INTEGRATION_STYLE_DESCRIPTION_H_
#define CLASSIC_INTEGRATION_STYLE_DESCRIPTION_H_

#include <vector>

#include "classic/integration/value_members.h"
#include "platform/data/arrays.h"

namespace Vrel {

struct ILocatorStyle;

// A table of reference data by its role.
struct RDTable {
  String name;
  bool is_required = true;
  Owned<IArray> filters;  // IClassIdentifier
  Owned<IFields> fields;
  std::vector<Variant> default_names;  // one for each field
  Owned<IUnknown> mapped_table;        // the user's

  // Null for none. Each field gets an empty default name.
  void SetFields(IFields* new_fields);

  void Save(IStream* stream, int version) const;
  void Load(IStream* stream, int version);
  void Write(XmlSerializer* document) const;
  void Read(XmlSerializer* document);
};

struct RDTables : std::vector<RDTable> {
  void Save(IStream* stream, int version) const;
  void Load(IStream* stream, int version);
  void Write(XmlSerializer* document, const char16_t* name) const;
  void Read(XmlSerializer* document, const char16_t* name);
};

struct StyleDescription {
  Owned<IFields> standardize_fields, address_fields, match_fields;
  DefaultFieldNames default_names;
  RDTables tables;
  bool supports_aliases = false;  // place names
  Variant default_alias_names;
  Owned<IUnknown> alias_table;  // the user's
};

// Fills an empty description. What the style does not answer stays empty.
void ReadStyle(ILocatorStyle* style, StyleDescription* out);

}  // namespace Vrel

#endif  // CLASSIC_INTEGRATION_STYLE_DESCRIPTION_H_
