// Several locators as one.
#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <map>
#include <set>

#include "columns.h"
#include "commands.h"
#include "interfaces/locators/address_inputs.h"
#include "interfaces/locators/locator_impl.h"
#include "interfaces/locators/single_line_address_input.h"
#include "library.h"
#include "platform/geometry/geometry.h"
#include "spellings.h"
#include "whereabouts.h"

namespace Host {

namespace {

class TextList {
 public:
  void Add(std::u16string_view text) { texts_.emplace_back(text); }
  void Add(const TextList& list) {
    texts_.insert(texts_.end(), list.texts_.begin(), list.texts_.end());
  }
  bool Has(std::u16string_view text) const {
    return std::any_of(texts_.begin(), texts_.end(),
                       [&](const String& each) { return CompareNoCase(each, text) == 0; });
  }
  Variant Get() const {
    SAFEARRAY* array = SafeArrayCreateVector(VT_BSTR, static_cast<uint32_t>(texts_.size()));
    for (uint32_t i = 0; i < texts_.size(); ++i) SafeArrayPutElement(array, i, Variant(texts_[i]));
    return Variant::Array(array);
  }

 private:
  StringArray texts_;
};

ComPtr<IFields> InputsOf(const std::string& path, ILocator* locator) {
  const auto inputs = ComPtr<ILocator>(locator).As<IAddressInputs>();
  ComPtr<IFields> fields;
  if (!inputs) throw Trouble("The locator " + path + " finds no addresses");
  Must(inputs->GetAddressFields(fields.Out()), "The locator " + path + " cannot be opened");
  return fields;
}

// The name of the field with the same meaning; empty when there is none.
String FieldLike(IFields* fields, const String& wanted) {
  String found;
  ForEachField(fields, [&](IField*, const String& name, int32_t) {
    if (found.empty() && MeanTheSame(name, wanted)) found = name;
  });
  return found;
}

// A town as people write it: "Saint Albans City" is "St. Albans", too.
StringArray WaysToWrite(const String& town) {
  StringArray ways = {u""};
  for (size_t at = 0, end; at < town.size(); at = end + 1) {
    end = std::min(town.find(u' ', at), town.size());
    StringArray words = TownWords().WaysToWrite(town.substr(at, end - at)), longer;
    for (size_t i = 0, count = words.size(); i < count; ++i) {
      const bool is_short = !words[i].empty() && words[i].size() <= 3;
      if (is_short && end < town.size()) words.push_back(words[i] + u'.');
    }
    for (const String& way : ways) {
      for (const String& word : words) {
        longer.push_back(way.empty() || word.empty() ? way + word : way + u' ' + word);
      }
    }
    ways = std::move(longer);
  }
  return ways;
}

String Quoted(String text) {
  ReplaceAll(&text, u"'", u"''");
  return u"'" + text + u"'";
}

String IsOneOf(const StringArray& values) { return u" IN (" + ToWide(Joined(values)) + u')'; }

String IsEmpty(const String& field) { return field + u" = '' OR " + field + u" IS NULL"; }

// That a request has a code with one of these beginnings, or none; empty when nobody knows any. 02139 may stand
// there as 2139 or as 02139-1234.
String HasCode(const String& field, const std::set<String>& beginnings) {
  if (field.empty() || beginnings.empty()) return {};
  std::map<String, StringArray> by_text;  // that has such a beginning
  for (const String& each : beginnings) {
    const String text = IsDigit(each[0]) ? u"SUBSTR('0000' || (" + field + u" | 0), -5, "
                                         : u"SUBSTR(" + field + u", 1, ";
    by_text[text + Format(u"%d)", static_cast<int>(each.size()))].push_back(Quoted(each));
  }
  String condition = IsEmpty(field);
  for (const auto& [text, values] : by_text) condition += u" OR " + text + IsOneOf(values);
  return condition;
}

// The same for states or countries, however they are written: "U.S.A." stands in the list as "U.S.A".
String HasName(const String& field, const Spellings& known, const std::set<String>& names) {
  if (field.empty() || names.empty()) return {};
  StringArray ways;
  for (const String& name : names) {
    for (const String& way : known.WaysToWrite(name)) ways.push_back(Quoted(way));
  }
  return IsEmpty(field) + u" OR RTRIM(" + field + u", '.')" + IsOneOf(ways);
}

// That a request names no country but these. What is none, such as "N/A" or "United States (US)", says
// nothing. SQLite searches one long text in 14 µs, and a list of the same 750 names in 200.
String HasNoOtherCountry(const String& field, const std::set<String>& countries) {
  String others = u"|";
  for (const String& name : CountryNames().AllBut(countries)) others += name + u'|';
  return IsEmpty(field) + u" OR INSTR(" + Quoted(others) + u", '|' || RTRIM(" + field +
         u", '.') || '|') = 0";
}

// Those that hold at the same time; empty ones hold always.
String AllOf(StringArray conditions) {
  std::erase(conditions, String());
  if (conditions.size() == 1) return conditions[0];
  for (String& each : conditions) each = u'(' + each + u')';
  return ToWide(Joined(conditions, " AND "));
}

void TellTowns(const std::string& path, const Whereabouts& around, bool reads_codes) {
  const std::string states = Joined(StringArray(around.states.begin(), around.states.end()));
  if (!around.is_town) {
    Print(path + " does not know towns: it is not asked for streets with a town" +
          (reads_codes ? " and no postal code" : ""));
  } else if (around.towns.empty()) {
    Print(path + " does not know its town: asked for \"12 Elm St\" in any town" +
          (states.empty() ? "" : " of " + states) +
          ", it answers with its own. \"create\" shows how to name the town");
  } else {
    Print(path + " does not know its town, and is asked for streets in " + Joined(around.towns) +
          ". \"create\" shows how to name it");
  }
}

// The participants' properties, and the composite's own inputs: those of the first participant that
// reads streets, then what only others ask for, such as the postal code. What participants name differently
// has its plain name.
class CompositeDefinition {
 public:
  struct Participant {
    std::string path;
    ComPtr<ILocator> locator;
    ComPtr<IFields> fields;
    String name = {};  // within the composite
    bool is_in_any_town = false;
  };

  CompositeDefinition(const std::string& folder, const std::vector<std::string>& paths)
      : folder_(folder) {
    std::vector<ComPtr<ILocator>> locators;
    for (const std::string& path : paths) {
      const ComPtr<ILocator> locator = locators.emplace_back(OpenLocator(path));
      participants_.push_back({path, locator, InputsOf(path, locator.Get())});
    }
    const auto first = std::ranges::find_if(participants_, [](const Participant& each) {
      return !FieldLike(each.fields.Get(), u"Street").empty();
    });
    const size_t at = first == participants_.end() ? 0 : first - participants_.begin();
    AddInputs(participants_[at]);
    for (size_t i = 0; i < participants_.size(); ++i) {
      if (i != at) AddInputs(participants_[i]);
    }
    TakeInputs(participants_[at].locator.Get());
    const Neighbours neighbours(locators);
    for (Participant& each : participants_) Add(neighbours, &each);
  }

  const std::vector<Participant>& Participants() const { return participants_; }

  ComPtr<IPropertySet> Finish() const {
    // One that may answer for a town that another one knows is asked behind it, and before those who
    // only know the town or its code.
    std::vector<Participant> order = participants_;
    const auto last = std::find_if(order.rbegin(), order.rend(), [](const Participant& each) {
      return !each.is_in_any_town && KnowsStreets(each.locator);
    });
    std::stable_partition(order.begin(), last.base(),
                          [](const Participant& each) { return !each.is_in_any_town; });
    TextList names;
    for (const Participant& each : order) names.Add(each.name);
    set_->SetProperty(u"CL.Locator", names.Get());
    // How far from a place an address may be. Each participant takes it over.
    set_->SetProperty(u"ReverseDistance", Variant(100.0));
    set_->SetProperty(u"ReverseDistanceUnits", Variant(u"Meters"));
    set_->SetProperty(u"CL.SR.Descr", Variant(kWgs84Text));
    return set_;
  }

 private:
  // Adds the fields of a locator that mean something new, with the names that columns for them have.
  void AddInputs(const Participant& participant) {
    std::vector<ComPtr<IField>> added;
    ForEachField(participant.fields.Get(), [&](IField* field, const String& name, int32_t) {
      const String known = FieldLike(inputs_.Get(), name);
      if (known.empty()) added.emplace_back(field);
      if (!known.empty() && CompareNoCase(known, name) != 0) UsePlainName(known);
    });
    for (const ComPtr<IField>& field : added) {
      int32_t place = 0;
      BString name;
      Variant known;
      inputs_->GetCount(&place);
      field->GetName(name.Out());
      if (Succeeded(participant.locator.As<IAddressInputs>()->GetDefaultInputFieldNames(
              name.Str().c_str(), known.Out()))) {
        set_->SetProperty(Format(u"FieldNames.%d", place).c_str(), known);
      }
      inputs_->AddField(field.Get());
    }
  }

  // For a field that participants name differently: "Zone" becomes "Zip", which other hosts send, too.
  void UsePlainName(const String& name) {
    ForEachField(inputs_.Get(), [&](IField* field, const String& each, int32_t) {
      if (each == name) ComPtr<IField>(field).As<IFieldEdit>()->PutName(NamesLike(name)[0].c_str());
    });
  }

  void Add(const Neighbours& neighbours, Participant* participant) {
    const LocatorPath at(participant->path);
    // Locators of two folders may have one name, but each has a key of its own.
    const String name = ToWide(at.name);
    String own = name;
    const auto is_taken = [&](const Participant& each) {
      return CompareNoCase(each.name, own) == 0;
    };
    for (int i = 2; std::ranges::any_of(participants_, is_taken); ++i)
      own = name + Format(u"%d", i);
    participant->name = own;
    const String key = u"CL." + own;
    const std::string place =
        std::filesystem::absolute(at.folder).lexically_normal().lexically_relative(
            std::filesystem::absolute(folder_).lexically_normal());
    set_->SetProperty((key + u".Name").c_str(), Variant(name));
    set_->SetProperty((key + u".LocWks").c_str(),
                      Variant(u"Type=Local;Path=\"" + ToWide(place) + u"\""));
    const String requests = RequestsFor(neighbours, participant);
    if (!requests.empty()) set_->SetProperty((key + u".Select").c_str(), Variant(requests));
    TextList input;
    ForEachField(participant->fields.Get(), [&](IField*, const String& name, int32_t) {
      input.Add(FindField(inputs_.Get(), name.c_str()) >= 0 ? name
                                                            : FieldLike(inputs_.Get(), name));
    });
    set_->SetProperty((key + u".Input").c_str(), input.Get());
  }

  // Tells which requests a participant can answer, as a condition; empty for all. What a request says about
  // the place and the participant does not read must hold for its data.
  String RequestsFor(const Neighbours& neighbours, Participant* participant) const {
    const auto unread = [&](const char16_t* meaning) {
      return FieldLike(participant->fields.Get(), meaning).empty()
                 ? FieldLike(inputs_.Get(), meaning)
                 : String();
    };
    const String street = unread(u"Street"), town = unread(u"City"), code = unread(u"Zip"),
                 state = unread(u"State"), country = unread(u"Country");
    // A town is no answer for a house.
    if (!street.empty() && country.empty()) return IsEmpty(street);
    if ((town + code + state + country).empty()) return {};
    const Whereabouts around = neighbours.Find(participant->locator);
    const String in_country =
        country.empty() ? String() : RequestsInCountry(*participant, around.countries, country);
    if (!street.empty()) return AllOf({IsEmpty(street), in_country});
    participant->is_in_any_town = !town.empty() && around.is_town && around.towns.empty();
    if (!town.empty()) TellTowns(participant->path, around, code.empty());
    return AllOf({RequestsInTowns(around, town, code), HasCode(code, around.codes),
                  HasName(state, StateNames(), around.states), in_country});
  }

  // Those that name the town, or neither a town nor a code: its streets are found anywhere. The fields are
  // empty where the participant reads them itself.
  String RequestsInTowns(const Whereabouts& around, const String& town, const String& code) const {
    const bool is_in_any = around.is_town && around.towns.empty();
    StringArray told, untold;
    const auto add = [&](const char16_t* meaning, const String& unread, bool is_checked) {
      const String field = FieldLike(inputs_.Get(), meaning);
      if (!unread.empty() && !is_checked) {
        untold.push_back(u'(' + IsEmpty(unread) + u')');
      } else if (!field.empty()) {
        told.push_back(field + u" <> ''");
      }
    };
    add(u"City", town, is_in_any);
    add(u"Zip", code, is_in_any && !around.codes.empty());
    if (untold.empty()) return {};
    StringArray ways;
    for (const String& each : around.towns) {
      for (const String& way : WaysToWrite(each)) ways.push_back(Quoted(way));
    }
    if (!town.empty() && !ways.empty()) told.push_back(town + IsOneOf(ways));
    told.push_back(ToWide(Joined(untold, " AND ")));
    return ToWide(Joined(told, " OR "));
  }

  // Those for its own country.
  static String RequestsInCountry(const Participant& participant, std::set<String> own,
                                  const String& country) {
    if (own.empty()) {
      own = {u"US", u"CA"};  // whose addresses the shipped styles and classic locators read
      Print(participant.path +
            " does not know its country, nor do the others: it is asked for addresses in the "
            "United States and Canada");
    }
    // 10115 is a code in New York, too: without its country it says nothing.
    return KnowsStreets(participant.locator) ? HasNoOtherCountry(country, own)
                                             : HasName(country, CountryNames(), own);
  }

  void TakeInputs(ILocator* locator) {
    TextList names, required, sizes;
    ForEachField(inputs_.Get(), [&](IField* field, const String& name, int32_t) {
      int32_t length = 0;
      field->GetLength(&length);
      names.Add(name);
      required.Add(u"False");
      sizes.Add(Format(u"%d", length));
    });
    set_->SetProperty(u"Fields", names.Get());
    set_->SetProperty(u"FieldAliases", names.Get());
    set_->SetProperty(u"FieldsRequired", required.Get());
    set_->SetProperty(u"FieldSizes", sizes.Get());

    const auto line = ComPtr<ILocator>(locator).As<ISingleLineAddressInput>();
    ComPtr<IField> field;
    if (!line || Failed(line->GetSingleLineAddressField(field.Out())) || !field) return;
    BString name, alias;
    int32_t length = 0;
    Variant known;
    field->GetName(name.Out());
    field->GetAlias(alias.Out());
    field->GetLength(&length);
    set_->SetProperty(u"SingleLineField", Variant(name));
    set_->SetProperty(u"SingleLineFieldAlias", Variant(alias));
    set_->SetProperty(u"SingleLineFieldSize", Variant(length));
    line->GetSingleLineFieldNames(known.Out());
    set_->SetProperty(u"SingleLineFieldNames", TextsOf(known).empty() ? Variant(name) : known);
  }

  const std::string folder_;
  std::vector<Participant> participants_;
  const ComPtr<IPropertySet> set_ = NewPropertySet();
  const ComPtr<IFieldsEdit> inputs_ = NewFields();
};

}  // namespace

void Combine(const std::string& path, const std::vector<std::string>& participants,
             bool as_broker) {
  const LocatorPath at(path);
  const std::string sentence = "The locator " + path + " cannot be made";
  GUID clsid;
  ComPtr<ILocator> composite;
  const char16_t* kind =
      as_broker ? u"vrelLocation.BrokerCompositeLocator" : u"vrelLocation.CompositeLocator";
  if (Succeeded(CLSIDFromProgID(kind, &clsid))) composite = CreateObject<ILocator>(clsid);
  if (!composite) throw Trouble("The library has no " + ToUtf8(kind));
  Must(composite.As<ILocatorImpl>()->SetCategory(u"Address"), sentence);

  NewLocatorFolder folder(at);
  const std::string words = at.name + " words";  // beside the broker
  PathClaim claim;  // another host would take away the words when it finds that the name is taken
  if (as_broker && !claim.Take(ToWide(at.folder + '/' + words + ".writing")) &&
      LastError() == kErrorSharing) {
    throw Trouble(sentence + ": another program is making it");
  }
  const bool had_words = std::filesystem::exists(at.folder + '/' + words);
  if (as_broker && std::filesystem::is_symlink(at.folder + '/' + words)) {
    throw Trouble(sentence + ": \"" + words + "\" is a link, which somebody else may have made");
  }
  try {
    const CompositeDefinition definition(at.folder, participants);
    for (const auto& each : definition.Participants()) {
      if (as_broker) StoreWords(at.folder + '/' + words, each.path, ToUtf8(each.name), {});
    }
    const ComPtr<IPropertySet> properties = definition.Finish();
    properties->SetProperty(u"CLSID", Variant(GuidToText(clsid)));
    if (as_broker) {
      properties->SetProperty(u"BrokerDataFolder", Variant(ToWide(words)));
      properties->SetProperty(u"separator_list", Variant(u" ,"));
    }
    // A composite is only stored: it has no index to build.
    Must(folder->StoreLocator(composite.Get(), ToWide(at.name).c_str(), properties.Get()),
         sentence);
  } catch (...) {
    if (as_broker && !had_words) std::filesystem::remove_all(at.folder + '/' + words);
    throw;
  }
  folder.Keep();
}

}  // namespace Host
