#include "workspaces/folder/kept_files.h"

#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <thread>

#include "platform/com/com_object.h"
#include "platform/com/failure.h"

namespace Vrel {

namespace {

constexpr std::u16string_view kSaving = u".saving";

// The kept names are no longer than that of the definition, so they fit wherever it does.
struct KeptFile {
  const char16_t *extension, *kept;
};
constexpr KeptFile kEntry = {u".loc", u".old=loc"}, kDefinition = {u".loc.xml", u".old=xml"};

// Changes go where it leads. So of a link the content is kept, and written back there.
bool IsLink(const String& path) {
  std::error_code error;
  return std::filesystem::is_symlink(NativePath(path), error);
}

// What cannot be written will not change. It may be a stranger's link to what only the user can read.
bool Keep(const String& path, const KeptFile& file) {
  const String from = path + file.extension, to = path + file.kept;
  if (!FileExists(from) || !CanWriteWholeFile(from)) return true;
  std::error_code error;
  if (!IsLink(from)) {
    std::filesystem::create_hard_link(NativePath(from), NativePath(to), error);
    if (!error) return true;
  }
  return CopyFile(from, to);
}

// The entry is restored last: while its kept copy exists, an interrupted restore can be repeated.
void BringBack(const String& path) {
  if (!FileExists(path + kEntry.kept)) return;
  for (const KeptFile& file : {kDefinition, kEntry}) {
    const String kept = path + file.kept, to = path + file.extension;
    if (!IsLink(to)) {
      MoveFile(kept, to, /*replace=*/true);
    } else if (CopyFile(kept, to)) {
      DeleteFile(kept);
    }
  }
}

void Forget(const String& path) {
  for (const KeptFile& file : {kEntry, kDefinition}) DeleteFile(path + file.kept);
}

void FinishSave(const String& path) {
  BringBack(path);
  Forget(path);
}

}  // namespace

String LocatorClaim::GetPath(const String& folder, const String& name) {
  return folder + name + String(kSaving);
}

LocatorClaim::LocatorClaim(const String& folder, const String& name) {
  constexpr std::chrono::seconds kPatience(5);
  const auto end = std::chrono::steady_clock::now() + kPatience;
  while (!claim_.Take(GetPath(folder, name)) && LastError() == kErrorSharing) {
    if (std::chrono::steady_clock::now() > end) {
      const String text = u"The locator " + folder + name +
                          u" is being changed by somebody else. Try again when that is done.";
      throw StatusError{FailWith(E_ACCESSDENIED, text)};
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
  // A process that was killed while this one waited may have left a half-done change.
  if (claim_.IsLeft()) FinishSave(folder + name);
}

KeptFiles::KeptFiles(const String& folder, const String& name)
    : path_(folder + name),
      kept_{NativePath(path_ + kEntry.kept), NativePath(path_ + kDefinition.kept)} {
  Forget(path_);
  if (Keep(path_, kDefinition) && Keep(path_, kEntry)) return;
  const uint32_t error = LastError();
  Forget(path_);
  // In a read-only folder the change itself will fail and report that.
  if (error != kErrorAccessDenied) throw StatusError{HResultFromSystemError(error)};
}

// Takes no memory: a copy that stays would be brought back after a later kill.
KeptFiles::~KeptFiles() {
  for (const std::string& file : kept_) unlink(file.c_str());
}

void KeptFiles::Restore() { BringBack(path_); }

void KeptFiles::Finish(const String& folder, const String& file) {
  PathClaim claim;
  if (!file.ends_with(kSaving) || !claim.TakeOver(folder + file)) return;
  FinishSave(folder + file.substr(0, file.size() - kSaving.size()));
}

}  // namespace Vrel
