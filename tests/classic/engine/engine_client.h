// A locator of the engine over the three streets, as a caller sees it: answers are read into texts
// by the names of their fields.
//
//   EngineClient engine;
//   engine.Set("MinimumMatchScore", "60");
//   EXPECT_EQ("150 MAIN ST", engine.Find({"150 Main St", "94501"})[0]["Match_addr"]);
#ifndef CLASSIC_ENGINE_ENGINE_CLIENT_H_
#define CLASSIC_ENGINE_ENGINE_CLIENT_H_

#include <gtest/gtest.h>
#include <sqlite3.h>

#include <cmath>
#include <filesystem>
#include <map>

#include "classic/engine/locator_engine.h"
#include "classic_streets.h"
#include "temp_folder.h"

namespace Vrel {

// What the engine gives back, or the code of its failure.
template <class Call>
int32_t CodeOf(Call&& call) {
  return StatusOf([&] { return AskEngine(call); });
}
inline int32_t BuildIndex(const ComPtr<IPropertySet>& properties, ITrackCancel* tracker = nullptr) {
  return CodeOf([&] { BuildIndexFile(properties.Get(), tracker); });
}

using EngineAnswer = std::map<std::string, std::string>;

class EngineClient {
 public:
  explicit EngineClient(std::span<const ClassicStreet> streets = kClassicStreets) {
    table = CreateClassicStreets(File(), streets);
    properties = ClassicProperties(File());
    Set("DefaultPath", ToUtf8(folder / u""));
    Set("SafeLocatorName", "Town");
    Set("MinimumMatchScore", "60");
    Set("WriteReferenceIDField", "TRUE");
  }

  String File() const { return folder / u"town.gpkg"; }
  String IndexFile() const { return folder / u"Town.lox"; }

  // The index as older programs wrote it: without check sums, so that tests can change it.
  void MakeIndexOlder() {
    Close();
    const std::string path = ToUtf8(IndexFile()), old = path + ".old";
    std::filesystem::rename(path, old);
    std::string sql =
        "PRAGMA application_id = 0x56524C58; PRAGMA user_version = 2; ATTACH '" + old + "' AS old;";
    for (const std::string table : {"about", "codes", "extents", "zones"}) {
      sql += "CREATE TABLE " + table + " AS SELECT * FROM old." + table + ";";
    }
    sqlite3* db = nullptr;
    EXPECT_EQ(SQLITE_OK, sqlite3_open(path.c_str(), &db));
    EXPECT_EQ(SQLITE_OK, sqlite3_exec(db, sql.c_str(), nullptr, nullptr, nullptr));
    sqlite3_close(db);
    std::filesystem::remove(old);
  }

  // An open locator takes it over with the next request.
  void Set(const std::string& name, const std::string& value) {
    properties->SetProperty(ToWide(name).c_str(), Variant(ToWide(value)));
  }
  // The properties of another locator on the same data.
  ComPtr<IPropertySet> With(const char16_t* name, const char16_t* value) const {
    ComPtr<IPropertySet> other;
    EXPECT_EQ(S_OK, CopyPropertySet(properties.Get(), other.Out()));
    other->SetProperty(name, Variant(value));
    return other;
  }

  LocatorEngine& Locator() {
    if (!locator_ || !locator_->SetProperties(properties.Get())) {
      locator_ = std::make_unique<LocatorEngine>(properties.Get());
    }
    return *locator_;
  }
  void Close() { locator_.reset(); }

  int32_t Locate(const std::vector<std::string>& values, const double* extent = nullptr) {
    StringArray texts;
    for (const std::string& value : values) texts.push_back(ToWide(value));
    return CodeOf([&] { return Locator().Locate(texts, extent); });
  }
  // All answers to an address; none for a failure.
  std::vector<EngineAnswer> Find(const std::vector<std::string>& values,
                                 const double* extent = nullptr) {
    std::vector<EngineAnswer> answers;
    if (Locate(values, extent) != 0) return answers;
    std::vector<Variant> result;
    while (locator_->NextResult(&result)) {
      EngineAnswer& answer = answers.emplace_back();
      for (size_t i = 0; i < result.size(); ++i) {
        const Variant& value = result[i];
        if (value.Kind() == VT_EMPTY) continue;
        answer[ToUtf8(locator_->outputs()[i].name)] =
            value.Kind() == VT_UNKNOWN ? TextOf(QueryFor<IPoint>(value.Get().punkVal).Get())
                                       : ToUtf8(ToText(value));
      }
    }
    return answers;
  }

  // "51.0204 0", to a tenth of a millimeter.
  static std::string TextOf(IPoint* point) {
    double x = NAN, y = NAN;
    if (point) point->GetXY(&x, &y);
    auto text = [](double number) {
      return ToUtf8(ValueToUSString(std::round(number * 10000) / 10000 + 0.0));
    };
    return text(x) + " " + text(y);
  }
  TempFolder folder;
  ComPtr<ITable> table;
  ComPtr<IPropertySet> properties;

 private:
  std::unique_ptr<LocatorEngine> locator_;
};

}  // namespace Vrel

#endif  // CLASSIC_ENGINE_ENGINE_CLIENT_H_
