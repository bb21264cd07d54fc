// What makes tables of files that "load" cannot read.
#ifndef HOST_OTHER_FILES_H_
#define HOST_OTHER_FILES_H_

#include "library.h"

namespace Host {

// Throws a Trouble for a file that is no text with columns: what it is, and what to do with it.
void RefuseOtherFile(const std::string& file);

}  // namespace Host

#endif  // HOST_OTHER_FILES_H_
