// A class factory that hands out one object for each thread.
#ifndef INTERFACES_MODULE_COM_SINGLETON_H_
#define INTERFACES_MODULE_COM_SINGLETON_H_

#include "platform/com/com.h"

namespace Vrel {

// An interface of the factory, not of its objects.
struct ISingleton : IUnknown {
  static constexpr GUID kIid = Uuid("932AB930-A190-11D1-8467-0000F875B9C6");
  // Lets the calling thread's object go when nobody but the factory holds it. Always S_OK.
  virtual HRESULT ReleaseThreadInstance() = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_MODULE_COM_SINGLETON_H_
