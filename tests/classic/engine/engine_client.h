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

using EngineAnswer = std::map<std::string, std::string>;

class EngineClient {
 public:
  explicit EngineClient(std::span<const ClassicStreet> streets = kClassicStreets) {
    table = CreateClassicStreets(File(), streets);
    EXPECT_EQ(S_OK, PropertySetToLEProperties(ClassicProperties(File()).Get(), &properties));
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
    for (const std::string table : {"about", "codes", "extents", "zones", "common_names"}) {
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
    Remove(name);
    properties.push_back({name, value});
  }
  void Remove(const std::string& name) {
    std::erase_if(properties, [&](const LE_Property& property) { return property.name == name; });
  }

  LE_Locator* Locator() {
    if (!locator_ || LE_locator_reusable(locator_.get(), properties) != 0) {
      EXPECT_EQ(0, LE_return_locator_no_caching(properties, &locator_));
    } else {
      EXPECT_EQ(0, LE_locator_set_property(locator_.get(), properties));
    }
    return locator_.get();
  }
  void Close() { locator_.reset(); }

  int32_t Locate(std::vector<std::string> values, const double* extent = nullptr) {
    std::vector<LE_Type> types(values.size());
    std::vector<void*> places;
    for (std::string& value : values) places.push_back(value.data());
    return LE_locate_with_search_extent(Locator(), types, places, extent);
  }
  // All answers to an address; none for a failure.
  std::vector<EngineAnswer> Find(const std::vector<std::string>& values,
                                 const double* extent = nullptr) {
    std::vector<EngineAnswer> answers;
    if (Locate(values, extent) != 0) return answers;
    std::vector<LE_OutputField> fields;
    EXPECT_EQ(0, LE_locator_describe_output(locator_.get(), &fields));
    std::vector<std::string> buffers(fields.size());
    std::vector<DuvoShape> shapes(fields.size());
    std::vector<void*> places;
    for (size_t i = 0; i < fields.size(); ++i) {
      buffers[i].resize(std::max(fields[i].length, 7) + 1);
      places.push_back(fields[i].type == LE_Type::kShape ? static_cast<void*>(&shapes[i])
                                                         : buffers[i].data());
    }
    std::vector<int16_t> indicators(fields.size());
    while (LE_locate_get_next_result(locator_.get(), places, indicators) == 0) {
      EngineAnswer& answer = answers.emplace_back();
      for (size_t i = 0; i < fields.size(); ++i) {
        if (indicators[i] == 1) continue;
        answer[fields[i].name] = fields[i].type == LE_Type::kShape
                                     ? TextOf(shapes[i])
                                     : TextOf(fields[i].type, buffers[i].data());
      }
    }
    return answers;
  }

  // "51.0204 0", to a tenth of a millimeter.
  static std::string TextOf(const DuvoShape& shape) {
    double x = NAN, y = NAN;
    if (const auto point = shape.geometry.As<IPoint>()) point->GetXY(&x, &y);
    auto text = [](double number) {
      return ToUtf8(ValueToUSString(std::round(number * 10000) / 10000 + 0.0));
    };
    return text(x) + " " + text(y);
  }
  static std::string TextOf(int32_t type, const char* value) {
    switch (type) {
      case LE_Type::kInt16:
        return std::to_string(*reinterpret_cast<const int16_t*>(value));
      case LE_Type::kInt32:
        return std::to_string(*reinterpret_cast<const int32_t*>(value));
      case LE_Type::kDouble:
        return ToUtf8(ValueToUSString(*reinterpret_cast<const double*>(value)));
      default:
        return value;
    }
  }

  TempFolder folder;
  ComPtr<ITable> table;
  LE_Properties properties;

 private:
  LE_LocatorPtr locator_;
};

}  // namespace Vrel

#endif  // CLASSIC_ENGINE_ENGINE_CLIENT_H_
