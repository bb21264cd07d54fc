// Where a broker index is written, and the log of its progress.
//
//   output.Step("  save key values in text ...", [&] { SaveKeyFrequencies(…); });
#ifndef INDEX_WRITERS_BROKER_BROKER_OUTPUT_H_
#define INDEX_WRITERS_BROKER_BROKER_OUTPUT_H_

#include "module/diag/locator_log.h"
#include "module/diag/logger.h"

namespace Vrel {

struct BrokerOutput {
  String folder;      // of all files, those for the time of the build included
  String separators;  // each of its units separates the words of the keys

  Geocoding::CRefHandle<Geocoding::CLoggerI> log = {};  // may be empty
  String log_prefix = {};                               // of each line

  template <class... Values>
  void Log(std::string_view format, const Values&... values) const {
    if (!Geocoding::WritesTo(log)) return;
    log->Log((log_prefix + Format(format, values...)).c_str(), Geocoding::kLogNormal);
  }
  // Runs a step and names it in this log and in the diagnostic log.
  template <class Body>
  void Step(const char* name, Body&& body) const {
    LocatorLog("%s\n", name);
    Log("%s", name);
    body();
    LocatorLog("  done.\n");
  }
};

}  // namespace Vrel

#endif  // INDEX_WRITERS_BROKER_BROKER_OUTPUT_H_
