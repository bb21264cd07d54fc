/*
 * Opens a suggestions index together with its locator definition, then answers text queries from
 * it. Both Init overloads hand a loading lambda to Initialize, which resets the shared words_ and
 * index_ and notes whether loading succeeded; Search refuses to run until it has. Each search runs
 * a new SuggestionSearch over that state. FindRecords starts from such a search too, then widens
 * the label it found to its neighbours on the same street and collects the record ids behind them.
 */
#include "suggest/gg_completer.h"

#include <algorithm>
#include <stdexcept>

#include "engine/definition/configuration.h"
#include "index/access/adapter.h"
#include "index/access/gg_search_strategy_wrp.h"
#include "index/search/search_strategies.h"
#include "interfaces/engine/definition/character_equivalency_table.h"
#include "module/diag/logger.h"
#include "platform/com/failure.h"
#include "platform/core/path.h"
#include "platform/system/files.h"

namespace Vrel {

using Geocoding::CallTrace;
using Geocoding::kLogAboveNormal;

template <class Load>
HRESULT CGGCompleter::Initialize(Logger log, Load&& load) {
  const CallTrace trace("CGGCompleter::Init", log);
  // Cleared before anything is loaded, so that an Init that fails after an earlier success leaves
  // an engine that refuses searches. The index is emptied as well, because InitWords appends to
  // index_.forgiving and would otherwise add to the old strategies.
  is_initialized_ = false;
  words_ = {};
  index_ = {};
  timer_.SetLogger(log);
  const HRESULT hr = ReadIndex(load);
  is_initialized_ = Succeeded(hr);
  if (log) log->LogValue("CGGCompleter::Init success", is_initialized_, kLogAboveNormal);
  return hr;
}

HRESULT CGGCompleter::Init(const CHndl<CGGDataManager>& manager,
                           const CHndl<CSimpleFileFactoryI>& files, IConfiguration* definition,
                           ISpatialReference* reference, Logger log) {
  return Initialize(std::move(log), [&] {
    // InitWords comes first and already fills index_.forgiving, so index_.Load has to leave that
    // list as it is.
    InitWords(definition, {});
    index_.Load(manager, files, reference, {}, timer_);
    index_.houses.Load(*manager, definition);
  });
}

HRESULT CGGCompleter::Init(const Settings& settings, Logger log) {
  return Initialize(std::move(log), [&] {
    if (timer_.Writes(kLogAboveNormal)) {
      timer_.Log("szIndexPath", settings.path, kLogAboveNormal);
      timer_.Log("szConfig", settings.config_name, kLogAboveNormal);
      timer_.Log("szCategory", settings.category, kLogAboveNormal);
    }
    if (settings.path.empty()) throw std::runtime_error("Invalid index path");
    if (settings.config_name.empty()) throw std::runtime_error("Invalid config path");
    const String& folder = settings.config_folder.empty() ? settings.path : settings.config_folder;
    const String config = JoinPath(folder, settings.config_name);
    ComPtr<IConfiguration> definition;
    const HRESULT hr = LE::LoadLocatorXml(config.c_str(), definition.Out());
    if (Failed(hr)) {
      ThrowStatus(ExplainFailure(hr, u"Config file load failed: %s", config + u".loc.xml"));
    }
    InitWords(definition.Get(), settings.category);

    SuggestionsPath path = {settings.path, false};
    // A trailing separator would leave no base name. For a folder given as Town/ the container
    // looked for is Town/Town.lox.
    const String name(TrimRight(FileSystemPath(settings.path).Text(), u"/\\"));
    FileSystemPath container(settings.path);
    container.AppendFile(FileSystemPath(name).GetBaseName() + u".lox");
    // A container takes precedence over loose files in the folder; without one the path stays the
    // folder itself.
    if (FileExists(container.Text())) path = {container.Text(), true};
    CHndl<CSimpleFileFactoryI> files;
    const CHndl<CGGDataManager> manager = OpenSuggestionsIndex(path, &files);
    index_.Load(manager, files, nullptr, settings.ranks, timer_);
    words_.category = settings.category;
    MakeUpper(&words_.category);
  });
}

void CGGCompleter::InitWords(IConfiguration* definition, const String& category) {
  CIndexGenerator& generator = words_.generator;
  Check(generator.SetConfigurableInternals(definition, category, true, timer_.GetLogger()));
  for (const char16_t* name : {u"suggest_misspelling", u"suggest_swapped", u"suggest_errors"}) {
    ComPtr<ICharacterEquivalencyTable> errors;
    ComPtr<ISearchStrategy> strategy;
    definition->GetCharacterEquivalencyTable(name, errors.Out());
    // A definition may lack some of these tables. The pointer tells, since the result of the call
    // is not looked at.
    if (!errors) continue;
    Check(CreateSoundexLikeStrategy(errors.Get(), nullptr, strategy.Out()));
    index_.forgiving.push_back(MakeEngineObject<CGGSearchStrategyWrp>(strategy.Get()));
  }
  words_.postal_code_formats = generator.GetPostalCodeFormats();
  if (timer_.Writes()) {
    timer_.GetLogger()->LogValue("PostalCodeFormats.size()",
                                 uint64_t{words_.postal_code_formats.size()},
                                 Geocoding::kLogNormal);
  }
}

HRESULT CGGCompleter::Search(const SuggestionRequest& request,
                             std::vector<SuggestionRecord>* records) {
  // Comes before the clear, so a refused call leaves the caller's records as they were.
  if (!is_initialized_) return Refused(E_UNEXPECTED);
  records->clear();
  if (request.text.empty() && request.category.empty()) return S_OK;
  if (timer_.Writes()) {
    timer_.Log(u"***" + String(65, u'=') + u"***");
    timer_.Log("Input text", request.text);
    timer_.Log("Search category", request.category);
    timer_.Log("Candidate number", Format(u"%u", request.most_records));
  }
  if (request.most_records == 0) return S_OK;
  const HRESULT hr =
      ReadIndex([&] { *records = SuggestionSearch(words_, index_, timer_, request).Run(); });
  if (Failed(hr)) records->clear();
  return hr;
}

// Returns the text of a display label without its postal code.
String CGGCompleter::GetStreet(uint32_t label) const {
  String text;
  if (!index_.labels->GetLabelText(label, &text)) return {};
  const StringArray codes = FindPostalCodes(text, words_.postal_code_formats);
  // When the text holds several codes only the last one goes, and at its last occurrence, so a
  // house number that looks like a code stays in front.
  if (!codes.empty()) {
    const String& code = codes.back();
    RemoveLabelSpan(static_cast<uint16_t>(text.rfind(code)), static_cast<uint16_t>(code.size()),
                    &text);
  }
  return text;
}

HRESULT CGGCompleter::FindRecords(const String& text, std::vector<uint32_t>* records) {
  constexpr uint32_t kMostNamesakes = 10;  // other places may come first, whatever the text says
  records->clear();
  if (!index_.records_of_labels) return S_OK;
  std::vector<SuggestionRecord> shown;
  const SuggestionRequest request = {
      .text = text, .most_records = kMostNamesakes, .any_house_number = true};
  if (HRESULT hr = Search(request, &shown); Failed(hr)) return hr;
  // The comparison is exact, and of several labels with this text the first one shown is taken. No
  // match is an empty success, not an error.
  const auto found = std::find_if(shown.begin(), shown.end(), [&](const SuggestionRecord& record) {
    return record.text == text;
  });
  if (found == shown.end()) return S_OK;
  return ReadIndex([&] {
    // Labels are sorted, so those that differ only in their postal codes are neighbours.
    const String street = GetStreet(found->id);
    const auto is_same = [&](uint32_t label) {
      return !street.empty() && GetStreet(label) == street;
    };
    // Goes back to the first label of the street. If 40 to 42 share it and 41 was found, this
    // stops at 40; the loop below takes 40, 41 and 42 and ends at 43.
    uint32_t label = found->id;
    while (label > 0 && is_same(label - 1)) --label;
    std::vector<uint32_t> ids;
    // The found label counts even when its street text is empty. is_same is then false, which
    // keeps other labels without text from being joined to it.
    do {
      index_.records_of_labels->GetIds(label, &ids);
      records->insert(records->end(), ids.begin(), ids.end());
    } while (is_same(++label));
  });
}

}  // namespace Vrel
