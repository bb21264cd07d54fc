// The addresses of a table, all at once.
#include <cstdio>

#include "address_columns.h"
#include "commands.h"
#include "interfaces/locators/address_geocoding.h"
#include "library.h"
#include "platform/data/fields.h"
#include "platform/data/rows.h"
#include "platform/geometry/geometry.h"
#include "progress.h"

namespace Host {

namespace {

ComPtr<IFieldEdit> CopyOf(IField* field, const String& name) {
  ComPtr<IUnknown> copy;
  ComPtr<IField>(field).As<IClone>()->Clone(copy.Out());
  const auto edit = copy.As<IFieldEdit>();
  edit->PutName(name.c_str());
  return edit;
}

// Rows without an answer have an empty point, which other programs refuse to project and write as
// "nan". Here they get no shape at all.
void RemoveEmptyShapes(const NewTable& table) {
  const std::string sentence = "Rows without an answer keep an empty point as their place";
  BString name;
  const auto shapes = ComPtr<ITable>(table.Get()).As<IFeatureClass>();
  if (!shapes || Failed(shapes->GetShapeFieldName(name.Out()))) return;
  const int32_t at = FindField(table.Get(), name.c_str());
  const auto filter = CreateObject<IQueryFilter>(kQueryFilterClass);
  const auto session = ComPtr<ITableStore>(table.Store()).As<IEditSession>();
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  Must(filter->AddSubField(name.c_str()), sentence);
  Must(session->StartEditing(VARIANT_FALSE), sentence);
  HRESULT hr = table.Get()->OpenUpdateCursor(filter.Get(), VARIANT_TRUE, cursor.Out());
  while (Succeeded(hr) && (hr = cursor->NextRow(row.Out())) == S_OK) {
    Variant shape;
    VARIANT_BOOL is_empty = VARIANT_FALSE;
    hr = row->GetValue(at, shape.Out());
    if (shape.Kind() != VT_UNKNOWN) continue;
    QueryFor<IGeometry>(shape.Get().punkVal)->IsEmpty(&is_empty);
    if (!is_empty) continue;
    hr = row->SetValue(at, Variant::Null());
    if (Succeeded(hr)) hr = cursor->UpdateRow(row.Get());
  }
  const HRESULT stopped = session->StopEditing(Succeeded(hr) ? VARIANT_TRUE : VARIANT_FALSE);
  Must(Failed(hr) ? hr : stopped, sentence);
}

}  // namespace

Status MatchTable(const std::string& path, const std::string& input_path,
                  const std::string& output_path, const std::vector<std::string>& chosen) {
  const ComPtr<ILocator> locator = OpenLocator(path);
  const auto geocoding = locator.As<IAddressGeocoding>();
  if (!geocoding) throw Trouble("The locator " + path + " finds no addresses");
  const ComPtr<ITable> input = OpenTable(input_path);
  AddressColumns addresses(locator.Get(), input, input_path, chosen);

  // The answer's fields, then the columns of the input, but not its shape.
  const ComPtr<IFieldsEdit> fields = NewFields();
  const ComPtr<IPropertySet> copies = NewPropertySet();
  ComPtr<IFields> match, columns;
  String answer;
  Must(geocoding->GetMatchFields(match.Out()), "The locator " + path + " cannot be opened");
  ForEachField(match.Get(), [&](IField* field, const String& name, int32_t) {
    fields->AddField(CopyOf(field, name).Get());
    answer += (answer.empty() ? u"" : u",") + ListedName(name);
  });
  Must(input->get_Fields(columns.Out()), "The table " + input_path + " cannot be read");
  ForEachField(columns.Get(), [&](IField* field, const String& name, int32_t type) {
    if (type == kFieldGeometry || type == kFieldIdentifier) return;
    String copy = name;
    while (FindField(fields.Get(), copy.c_str()) >= 0) copy = u"in_" + copy;
    fields->AddField(CopyOf(field, copy).Get());
    copies->SetProperty(copy.c_str(), Variant(name));
  });
  NewTable output(output_path);
  output.Create(fields.Get());
  if (chosen.empty()) std::printf("%s\n", addresses.Sentence().c_str());
  if (const std::string advice = addresses.Advice(); !advice.empty()) {
    std::printf("%s\n", advice.c_str());
  }
  ProgressState state;
  bool cancelled = false;
  {
    Work work;
    const HRESULT hr =
        geocoding->MatchTable(addresses.Table(), addresses.List().c_str(), nullptr, output.Get(),
                              answer.c_str(), copies.Get(), work.Tracker());
    cancelled = work.IsCancelled();
    state = work.State();
    if (!cancelled) Must(hr, "The addresses of " + input_path + " cannot be matched");
  }
  output.Keep();
  if (state.unmatched > 0) RemoveEmptyShapes(output);
  std::printf("%d matched, %d tied, %d unmatched\n", state.matched, state.tied, state.unmatched);
  if (state.unmatched > 0 && state.matched + state.tied == 0) {
    std::printf(
        "None was found: look whether the right column was taken, and try one address with "
        "\"find\", "
        "with and without its town\n");
  }
  if (!cancelled) return kFound;
  throw Trouble("Cancelled: " + output_path + " has only the rows that were done by then");
}

}  // namespace Host
