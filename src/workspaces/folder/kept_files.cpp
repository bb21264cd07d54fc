#include "workspaces/folder/kept_files.h"

#include <fcntl.h>
#include <unistd.h>

#include <chrono>
#include <climits>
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

// Of a link the link itself is kept: it may lead to what only the user can read.
bool Keep(const String& path, const KeptFile& file) {
  const String from = path + file.extension, to = path + file.kept;
  if (!FileExists(from)) return true;
  const FilePlace there(NativePath(from));
  const auto keep = [&](int folder, const char* name) {
    char link[PATH_MAX] = {};
    return there.Do(readlinkat, link, sizeof link - 1) > 0 ? symlinkat(link, folder, name)
                                                           : there.Do(linkat, folder, name, 0);
  };
  return FilePlace(NativePath(to)).Do(keep) == 0 || CopyFile(from, to);
}

// The entry is restored last: while its kept copy exists, an interrupted restore can be repeated.
void BringBack(const String& path) {
  if (!FileExists(path + kEntry.kept)) return;
  for (const KeptFile& file : {kDefinition, kEntry}) {
    MoveFile(path + file.kept, path + file.extension, /*replace=*/true);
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
  while (!claim_.Take(GetPath(folder, name))) {
    if (LastError() != kErrorSharing) return;
    if (std::chrono::steady_clock::now() > end) {
      throw StatusError{FailWith(
          E_ACCESSDENIED,
          u"The locator %s is being changed by somebody else. Try again when that is done.",
          folder + name)};
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
  // A process that was killed while this one waited may have left a half-done change. Other kept files, such as those
  // of an archive, would be taken for those of this change.
  claim_.IsLeft() ? FinishSave(folder + name) : Forget(folder + name);
}

KeptFiles::KeptFiles(const String& folder, const String& name)
    : path_(folder + name),
      kept_{FilePlace(NativePath(path_ + kEntry.kept)),
            FilePlace(NativePath(path_ + kDefinition.kept))} {
  if (Keep(path_, kDefinition) && Keep(path_, kEntry)) return;
  const uint32_t error = LastError();
  Forget(path_);
  // In a read-only folder the change itself will fail and report that.
  if (error != kErrorAccessDenied) throw StatusError{HResultFromSystemError(error)};
}

// Takes no memory: a copy that stays would be brought back after a later kill.
KeptFiles::~KeptFiles() {
  for (const FilePlace& file : kept_) file.Do(unlinkat, 0);
}

void KeptFiles::Restore() { BringBack(path_); }

void KeptFiles::Finish(const String& folder, const String& file) {
  PathClaim claim;
  if (!file.ends_with(kSaving) || !claim.TakeOver(folder + file)) return;
  FinishSave(folder + file.substr(0, file.size() - kSaving.size()));
}

}  // namespace Vrel
