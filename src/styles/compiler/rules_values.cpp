// Values that a definition computes, the methods that compute them, and the formats that join them.
//
//   value    u8 kind   0 constant:   u8 type, text
//                      1 field:      u16 stored field + 1, or 0 for the shape
//                      2 method:     as below
//                      3 the piece of the request that is compared: nothing
//                      4 component:  text name, u8 type, text default
//                      5 search:     text name, u8 whether its values are the original ones
//   method   u8 0 for none, else 1, text built-in name, properties, list of values
//   properties   list of: text name, list of texts
//   format   list of: text separator in front, text for a null, list of u16 records, value
#include "module/values/secrets.h"
#include "module/values/texts.h"
#include "styles/compiler/rules_compiler.h"

namespace Vrel {

namespace {

bool IsShape(const String& field) { return CompareNoCase(field, u"Shape") == 0; }

}  // namespace

uint8_t FieldTypeCode(std::u16string_view type) {
  static constexpr std::pair<std::u16string_view, uint8_t> kCodes[] = {{u"int", 1},
                                                                       {u"boolean", 2},
                                                                       {u"datetime", 3},
                                                                       {u"float", 4},
                                                                       {u"oid", 5},
                                                                       {u"uuid", 6},
                                                                       {u"geometry", kGeometryCode},
                                                                       {u"long", 8},
                                                                       {u"fromdata", 100}};
  for (const auto& [name, code] : kCodes) {
    if (IsWord(type, name)) return code;
  }
  return 0;  // text
}

// A missing one and any other element are constants.
void RulesCompiler::WriteValue(RulesBytes* out, const Element* value) const {
  const auto is = [&](std::u16string_view kind) {
    return value && CompareNoCase(value->name, kind) == 0;
  };
  const auto write_type = [&] { out->U8(FieldTypeCode(Attribute(value, u"type"))); };
  if (is(u"field_value")) {
    const String ref = Attribute(value, u"ref");
    const std::optional<size_t> field = fields_.Find(ref);
    if (!IsShape(ref) && !field) return WriteValue(out, nullptr);
    out->U8(1);
    out->Count(IsShape(ref) ? 0 : *field + 1);
  } else if (is(u"method")) {
    out->U8(2);
    WriteMethod(out, value);
  } else if (is(u"input_value")) {
    out->U8(3);
  } else if (is(u"component_value")) {
    out->U8(4);
    out->Text(Attribute(value, u"component"));
    write_type();
    out->Text(Attribute(value, u"defaultValue"));
  } else if (is(u"search_value")) {
    out->U8(5);
    out->Text(Attribute(value, u"ref"));
    out->U8(FlagAttribute(value, u"original_values"));
  } else {
    out->U8(0);
    write_type();
    out->Text(TextOf(value));
  }
}

void RulesCompiler::WriteMethod(RulesBytes* out, const Element* method) const {
  out->U8(method != nullptr);
  if (!method) return;
  WriteMethodName(out, method);
  const Elements parameters = Children(method, {u"parameter"});
  out->Count(parameters.size());
  for (const Element* parameter : parameters) WriteValue(out, Child(parameter, kValues));
}

void RulesCompiler::WriteMethodName(RulesBytes* out, const Element* method) const {
  const auto builtin = methods_.find(Attribute(method, u"ref"));
  out->Text(builtin == methods_.end() ? String() : builtin->second);
  WriteProperties(out, Child(method, u"init_properties"));
}

// Passwords are left out, since the file is given to others.
void RulesCompiler::WriteProperties(RulesBytes* out, const Element* element) const {
  LatestByName<StringArray> properties;
  for (const Element* property : Children(element, {u"prop", u"prop_list"})) {
    const String name = Attribute(property, u"name");
    if (IsSecret(name)) continue;
    StringArray texts;
    if (property->name == u"prop") {
      texts.push_back(TrimmedText(property));
    } else {
      for (const Element* value : Children(property, {u"value"})) {
        if (String text = TrimmedText(value); !text.empty()) texts.push_back(std::move(text));
      }
    }
    properties[name] = std::move(texts);
  }
  out->Count(properties.items().size());
  for (const auto& [name, texts] : properties.items()) {
    out->Text(name);
    out->Count(texts.size());
    for (const String& text : texts) out->Text(text);
  }
}

void RulesCompiler::WriteFormats(RulesBytes* out) const {
  out->Count(formats_.size());
  for (const Element* format : formats_) {
    Elements values = Children(format, kValues);
    std::erase_if(values, [&](const Element* value) {
      return value->name == u"field_value" && !fields_.Find(Attribute(value, u"ref"));
    });
    out->Count(values.size());
    for (const Element* value : values) {
      out->Text(Attribute(value, u"pre_separator"));
      out->Text(Attribute(value, u"nulls"));
      const String path = Attribute(value, u"record");
      std::vector<std::u16string_view> records;
      SplitTokens(Trim(path), u"\\.", /*drop_separators=*/true, &records);
      out->Count(records.size());
      for (const auto& record : records) out->U16(static_cast<uint16_t>(ToNumber<int32_t>(record)));
      WriteValue(out, value);
    }
  }
}

// Of a `format_ref`, or of a `format` that stands where it is used.
void RulesCompiler::WriteFormatPlace(RulesBytes* out, const Element* format) const {
  size_t place = 0;
  if (format) {
    place = format->name == u"format_ref" ? format_places_.Find(Attribute(format, u"ref"), format)
                                          : format_places_.FindUnnamed(format);
    if (place == 0) throw StatusError{E_UNEXPECTED};
  }
  out->Count(place);
}

}  // namespace Vrel
