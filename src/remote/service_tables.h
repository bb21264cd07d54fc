// What the two services take and give, as tables: the address inputs of a request, the elements of
// an answer and the fields that they become.
#ifndef REMOTE_SERVICE_TABLES_H_
#define REMOTE_SERVICE_TABLES_H_

#include "platform/data/fields.h"

namespace Vrel {

// One address input. The first row of a table is the whole address in one line.
struct InputFieldDef {
  const char16_t* name;
  const char16_t* parameter;  // of the request; inputs that share one are sent together
  const char16_t* alias;      // a second name under which hosts may give the value
  bool is_required;
  int32_t length;
  bool is_in_query;  // otherwise offered to hosts, but not sent
};

// Where an element of an answer goes.
struct ResponseFieldDef {
  const char16_t* path;  // the end of the element's path, in any letter case
  const char16_t* name;  // of the output field
  int32_t type;          // a FieldType
  int32_t length, precision, scale;
  double factor = 1;  // for numbers
};

// A service's word for how exact an answer is, its short form, and the address type it stands for.
struct MatchLevelDef {
  const char16_t* level;
  const char16_t* code;
  const char16_t* address_type;
};

// ---- NAVTEQ ------------------------------------------------------------------------------------

inline constexpr InputFieldDef NAVTEQInputFields[] = {
    {u"Single Line Input", u"searchText", u"Full Address", false, 320, true},
    {u"Address", u"searchText", u"Address", true, 200, true},
    {u"Neighborhood", u"District", u"District", false, 80, false},
    {u"City", u"City", u"City", false, 40, true},
    {u"Subregion", u"County", u"County", false, 40, true},
    {u"Region", u"State", u"State", false, 40, true},
    {u"Postal", u"PostalCode", u"ZIP", false, 10, true},
    {u"PostalExt", u"searchText", u"ZIP4", false, 5, false},
    {u"CountryCode", u"Country", u"Country", false, 40, true},
};

inline constexpr ResponseFieldDef NAVTEQResponseFields[] = {
    {u"Relevance", u"Score", kFieldDouble, 0, 21, 2, 100},
    {u"Address/Label", u"Match_addr", kFieldText, 120, 0, 0},
    {u"Address/Country", u"Country", kFieldText, 20, 0, 0},
    {u"Address/State", u"Region", kFieldText, 2, 0, 0},
    {u"Address/County", u"Subregion", kFieldText, 20, 0, 0},
    {u"Address/City", u"City", kFieldText, 20, 0, 0},
    {u"Address/District", u"Nbrhd", kFieldText, 20, 0, 0},
    {u"Address/Street", u"StName", kFieldText, 32, 0, 0},
    {u"Address/HouseNumber", u"AddNum", kFieldText, 12, 0, 0},
    {u"Address/PostalCode", u"Postal", kFieldText, 5, 0, 0},
    {u"NavigationPosition/Longitude", u"X", kFieldDouble, 0, 25, 6},
    {u"NavigationPosition/Latitude", u"Y", kFieldDouble, 0, 25, 6},
    {u"DisplayPosition/Longitude", u"DisplayX", kFieldDouble, 0, 25, 6},
    {u"DisplayPosition/Latitude", u"DisplayY", kFieldDouble, 0, 25, 6},
    {u"MapView/TopLeft/Latitude", u"Ymax", kFieldDouble, 0, 25, 6},
    {u"MapView/TopLeft/Longitude", u"Xmin", kFieldDouble, 0, 25, 6},
    {u"MapView/BottomRight/Latitude", u"Ymin", kFieldDouble, 0, 25, 6},
    {u"MapView/BottomRight/Longitude", u"Xmax", kFieldDouble, 0, 25, 6},
    {u"Shape", u"Shape", kFieldGeometry, 0, 25, 6},
    {u"MatchLevel", u"Addr_type", kFieldText, 20, 0, 0},
};

inline constexpr MatchLevelDef NAVTEQMatchLevels[] = {
    {u"suite", u"sui", u"PointAddress"},       {u"floor", u"flr", u"PointAddress"},
    {u"houseNumber", u"hnr", u"PointAddress"}, {u"street", u"str", u"StreetName"},
    {u"postalCode", u"pst", u"Postal"},        {u"POI", u"POI", u"POI"},
    {u"country", u"ctr", u"Country"},          {u"state", u"sta", u"Admin"},
    {u"county", u"cty", u"DepAdmin"},          {u"city", u"cit", u"SubAdmin"},
    {u"district", u"dis", u"Locality"},
};

// ---- Tarnwell ----------------------------------------------------------------------------------

inline constexpr InputFieldDef TarnwellInputFields[] = {
    {u"SingleLine", u"queryStr", u"Single Line Input", false, 320, true},
    {u"Address", u"queryStr", u"Address", true, 200, true},
    {u"Neighborhood", u"queryStr", u"Neighborhood", false, 80, false},
    {u"City", u"queryStr", u"City", false, 40, true},
    {u"Subregion", u"queryStr", u"Subregion", false, 40, true},
    {u"Region", u"queryStr", u"Region", false, 40, true},
    {u"Postal", u"queryStr", u"Postal", false, 10, true},
    {u"PostalExt", u"queryStr", u"PostalExt", false, 5, false},
    {u"CountryCode", u"queryStr", u"Country", false, 40, true},
};

inline constexpr ResponseFieldDef ForwardResponseFields[] = {
    {u"score", u"Score", kFieldDouble, 0, 21, 2},
    {u"formatted_address", u"Match_addr", kFieldText, 120, 0, 0},
    {u"cityname", u"City", kFieldText, 20, 0, 0},
    {u"GeocodeResponse/region/formatted_address", u"Match_addr", kFieldText, 120, 0, 0},
    {u"GeocodeResponse/street/formatted_address", u"Match_addr", kFieldText, 120, 0, 0},
    {u"GeocodeResponse/poi/formatted_address", u"Match_addr", kFieldText, 120, 0, 0},
    {u"GeocodeResponse/region/city", u"City", kFieldText, 20, 0, 0},
    {u"GeocodeResponse/region/province", u"Region", kFieldText, 2, 0, 0},
    {u"longitude", u"X", kFieldDouble, 0, 25, 6},
    {u"latitude", u"Y", kFieldDouble, 0, 25, 6},
    {u"Shape", u"Shape", kFieldGeometry, 0, 25, 6},
    {u"type", u"Addr_type", kFieldText, 20, 0, 0},
    {u"long_dis", u"DisplayX", kFieldDouble, 0, 25, 6},
    {u"lat_dis", u"DisplayY", kFieldDouble, 0, 25, 6},
    {u"map_t_l_Y", u"Ymax", kFieldDouble, 0, 25, 6},
    {u"map_t_l_X", u"Xmin", kFieldDouble, 0, 25, 6},
    {u"map_b_r_Y", u"Ymin", kFieldDouble, 0, 25, 6},
    {u"map_b_r_X", u"Xmax", kFieldDouble, 0, 25, 6},
    {u"Country", u"Country", kFieldText, 20, 0, 0},
    {u"Loc_name", u"Loc_name", kFieldText, 40, 0, 0},
    {u"LangCode", u"LangCode", kFieldText, 6, 0, 0},
};

// The address of a point stands in two blocks of the answer, the more exact one first.
#define VREL_BLOCK(block)                                                                \
  {                                                                                      \
    {u"GeocodeResponse/" block "/formatted_address", u"Address", kFieldText, 120, 0, 0}, \
        {u"GeocodeResponse/" block "/city", u"City", kFieldText, 20, 0, 0},              \
        {u"GeocodeResponse/" block "/county", u"Neighborhood", kFieldText, 20, 0, 0},    \
        {u"GeocodeResponse/" block "/province", u"Region", kFieldText, 2, 0, 0},         \
        {u"GeocodeResponse/" block "/longitude", u"X", kFieldDouble, 0, 25, 6},          \
        {u"GeocodeResponse/" block "/latitude", u"Y", kFieldDouble, 0, 25, 6},           \
        {u"GeocodeResponse/" block "/distance", u"distance", kFieldDouble, 0, 25, 6},    \
        {u"GeocodeResponse/" block "/Shape", u"Shape", kFieldGeometry, 0, 25, 6}, {      \
      u"GeocodeResponse/" block "/Country", u"Country", kFieldText, 20, 0, 0             \
    }                                                                                    \
  }
inline constexpr ResponseFieldDef ReverseResponseFields[][9] = {VREL_BLOCK("street"),
                                                                VREL_BLOCK("poi")};
#undef VREL_BLOCK

}  // namespace Vrel

#endif  // REMOTE_SERVICE_TABLES_H_
