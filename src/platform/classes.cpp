// The table of all classes of the layer. It stands above all areas: the only file that knows each
// of them. One line a class, ordered by area.
#include "platform/com/class_table.h"

namespace {

constexpr PlatformClass kClasses[] = {
    // com
    {kErrorListClass, nullptr, NewErrorList},
    {kFileStreamClass, nullptr, NewFileStream},
};

}  // namespace

std::span<const PlatformClass> PlatformClasses() { return kClasses; }
