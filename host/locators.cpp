// Locators made of styles.
#include <cerrno>
#include <mutex>
#include <set>

#include "commands.h"
#include "interfaces/locators/address_geocoding.h"
#include "interfaces/locators/create_loc_style.h"
#include "interfaces/module/diag/locator_logger.h"
#include "interfaces/workspaces/manager/locator_manager.h"
#include "interfaces/workspaces/manager/locator_manager_impl.h"
#include "interfaces/workspaces/names/enum_locator.h"
#include "interfaces/workspaces/names/locator_name.h"
#include "library.h"
#include "platform/com/com_object.h"
#include "platform/system/privacy.h"
#include "progress.h"
#include "styles.h"

namespace Host {

namespace {

// Keeps what the library's log says.
class LogLines final : public ComObject<ILocatorLogger> {
 public:
  HRESULT LogMessage(int32_t, int32_t, const char16_t*, const char16_t* text) override {
    const std::lock_guard hold(lock_);
    std::string line = ToUtf8(text);
    if (line.ends_with('\n')) line.pop_back();
    lines_.insert(std::move(line));
    return S_OK;
  }
  HRESULT WillLog(int32_t, VARIANT_BOOL* out) override {
    *out = VARIANT_TRUE;
    return S_OK;
  }
  HRESULT LogMessageWithElapsed(int32_t level, int32_t code, double, const char16_t* source,
                                const char16_t* text) override {
    return LogMessage(level, code, source, text);
  }
  const std::set<std::string>& Lines() const { return lines_; }

 private:
  std::mutex lock_;
  std::set<std::string> lines_;  // several readings say the same
};

// Opens a new locator and prints what its log has to say of the definition, which may work all the same.
void TellDoubts(const std::string& path) {
  const auto manager =
      CreateObject<ILocatorManager>(kLocatorManagerClass).As<ILocatorManagerImpl>();
  const auto log = MakeObject<LogLines>();
  if (!manager || Failed(manager->AttachLocatorLogger(log.Get()))) return;
  if (const auto geocoding = OpenLocator(path).As<IAddressGeocoding>()) {
    geocoding->CheckLocatorValid();
  }
  manager->DetachLocatorLogger();
  for (const std::string& line : log->Lines()) Print(line);
}

// One that somebody has sent may be called like a shipped one, and the library takes the first.
void RefuseSecondStyle(ILocatorWorkspace* styles, const std::string& name) {
  ComPtr<IEnumLocatorName> all;
  Must(styles->GetLocatorNames(ILocatorWorkspace::kStyles, nullptr, all.Out()),
       "The styles cannot be listed");
  int count = 0;
  BString text;
  for (ComPtr<ILocatorName> each; all->Next(each.Out()) == S_OK;) {
    each->GetName(text.Out());
    count += CompareNoCase(text, ToWide(name)) == 0;
  }
  if (count < 2) return;
  throw Trouble("Several styles are called " + Excerpt(name) +
                ": rename or remove all but the right one");
}

}  // namespace

void Create(const std::string& path, const std::string& style_name,
            const std::vector<std::string>& data, bool with_suggestions) {
  const AsPrivateAs tables;
  ComPtr<ILocatorStyle> found;
  const ComPtr<ILocatorWorkspace> styles = OpenDefaultLocators();
  const HRESULT opened = styles->GetLocatorStyle(ToWide(style_name).c_str(), found.Out());
  if (opened == kLocatorNotFound) {
    throw Trouble(ToUtf8(ReasonOf(opened)) + " \"" + program_invocation_name +
                  " styles\" lists all that can be read");
  }
  Must(opened, "The style " + Excerpt(style_name) + " cannot be used");
  RefuseSecondStyle(styles.Get(), style_name);
  const ComPtr<ILocator> style = found.As<ILocator>();
  std::vector<std::string> command = {"create", path, style_name};
  command.insert(command.end(), data.begin(), data.end());
  if (with_suggestions) command.push_back("--suggestions");
  const int64_t rows = AssignTables(style.Get(), data, CommandLine(command));

  const LocatorPath at(path);
  NewLocatorFolder folder(at);
  ComPtr<ILocator> stored;
  Work work(rows, with_suggestions);
  const String name = ToWide(at.name);
  const HRESULT hr =
      with_suggestions
          ? folder->AddLocatorWithSuggestions(name.c_str(), style.Get(), nullptr, work.Tracker(),
                                              stored.Out())
          : folder->AddLocator(name.c_str(), style.Get(), nullptr, work.Tracker(), stored.Out());
  if (Failed(hr) && work.IsCancelled()) throw Trouble("Cancelled: no locator was made");
  Must(hr, "The locator " + path + " cannot be made");
  folder.Keep();
  TellClosed(at.folder + '/' + at.name + ".loc");
  TellDoubts(path);
}

}  // namespace Host
