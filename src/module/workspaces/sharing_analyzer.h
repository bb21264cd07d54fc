// What a host should know before it shares a locator: findings for its list of messages. Errors
// have severity 0.
//
//   // In the AnalyzeForServerSharing of a locator class:
//   if (is_old) AddAnalyzerMessage(messages, kLocatorTooOld, name, flag, extra);
//   return AnalyzeLocator(messages, flag, this, extra);
//
// `flag` and `extra`, which may be null, are the host's own and go with every message.
#ifndef MODULE_WORKSPACES_SHARING_ANALYZER_H_
#define MODULE_WORKSPACES_SHARING_ANALYZER_H_

#include "platform/com/com.h"

namespace Vrel {

struct ILocator;
struct ILocatorName;
struct IMessageCollection;

enum AnalyzerCode : int32_t {
  kParticipantIsMissing = 94,
  kCustomPlugins = 95,
  kLocatorIsInvalid = 96,
  kAliasTableNotSupported = 156,
  kLocatorMustBeRegistered = 181,  // this and 253 are for servers that take no copies
  kLocatorTooOld = 198,
  kSelectionNotSupported = 200,
  kCompositeMustBeCopied = 253,
  kUnknownSpatialReference = 24020,
  kLocatorWillBeCopied = 24044,
  kPersonalGeodatabaseWillBeCopied = 24053,
  kAliasTableWillBeReset = 24054,
  kCompositeWillBeCopied = 30009,
};

// Makes the message with this code about the locator that `name` names, and appends it. A code that
// is none of the above adds nothing. Without a list or a name E_INVALIDARG.
HRESULT AddAnalyzerMessage(IMessageCollection* messages, int32_t code, ILocatorName* name,
                           uint32_t flag = 0, IUnknown* extra = nullptr);

// The findings that all classes of locators share: that the data will be copied to the server, and
// that a table of place names is not supported. With a flag other than 0 only the latter.
HRESULT AnalyzeLocator(IMessageCollection* messages, uint32_t flag, ILocator* locator,
                       IUnknown* extra);

// The analysis that a locator itself offers, before sharing with a server and, the second, without
// one. A locator that cannot be opened is a finding and no failure.
HRESULT AnalyzeLocatorFromName(ILocatorName* name, uint32_t flag, IMessageCollection* messages,
                               IUnknown* extra);
HRESULT AnalyzeLocatorFromNameB(ILocatorName* name, IMessageCollection* messages);

}  // namespace Vrel

#endif  // MODULE_WORKSPACES_SHARING_ANALYZER_H_
