// The process, its module files and the machine.
#ifndef PLATFORM_SYSTEM_PROCESS_H_
#define PLATFORM_SYSTEM_PROCESS_H_

#include "platform/core/text.h"

namespace Vrel {

String LibraryPath(const void* address);  // file of the library that holds the address
String HostPath();                        // file of the host program
uint32_t ProcessId();
// Counts the forks that lead from the process that loaded the library to this one. A thread runs
// only in the process that started it, which is where this number is still the same.
uint32_t ForkCount();
String GetEnvironment(const char* name);  // unset reads as empty
uint32_t ProcessorCount();                // those this process may use, at least 1

struct ProcessMemoryInfo {
  uint64_t working_set = 0, peak = 0, private_bytes = 0;
};
struct SystemMemoryInfo {
  uint64_t available_physical = 0, address_space = 0;
};
bool ProcessMemory(ProcessMemoryInfo* out);
bool SystemMemory(SystemMemoryInfo* out);
// Whether an account can act as this user anyway: he himself, root, by whatever number a container shows him, and who has
// made the library that runs here.
bool IsFriend(uint32_t user);
String NameOfUser(uint32_t id);  // the number itself where it has no name, as in a container
String GetUserName();            // owner of locators; a dot becomes "_"

}  // namespace Vrel

#endif  // PLATFORM_SYSTEM_PROCESS_H_
