// Opens the participants of a broker, in its own process or in the one that rates for it.
//
//   HRESULT hr = ReadLocatorCache(properties, folder, &cache);   // empty: servers are always asked
//   std::shared_ptr<WL> participant;
//   hr = OpenBrokerParticipant(properties, u"World", cache, &participant);
//
//   CL.World.Name = WorldGeocoder               CL.World.Adapter = world
//   CL.World.LocWks = Type=Local;Path="."       CL.World.UseInBatch = False
#ifndef BROKER_PARTICIPANT_OPENING_H_
#define BROKER_PARTICIPANT_OPENING_H_

#include "broker/locator_cache.h"
#include "composite/working_locator.h"

namespace Vrel {

// Reads from the properties "CL.<name>.…" how a participant is used.
ParticipantFlags ReadParticipantFlags(IPropertySet* properties, const String& name);

// The cache "<ServedLocatorName>.cache" in the folder "RemoteLocatorCacheLocation", by default the
// given one. Empty with S_OK when "UseRemoteLocatorCache" is there and not 1.
HRESULT ReadLocatorCache(IPropertySet* properties, const String& folder,
                         Geocoding::CRefHandle<CLocatorCache>* out);

// Relative paths count from "DefaultPath". With a key "Adapter", all brokers of the process that
// have the same one share the locator.
HRESULT OpenBrokerParticipant(IPropertySet* properties, const String& name,
                              const Geocoding::CRefHandle<CLocatorCache>& cache,
                              std::shared_ptr<WL>* out);

}  // namespace Vrel

#endif  // BROKER_PARTICIPANT_OPENING_H_
