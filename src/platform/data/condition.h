// SQL conditions that come from outside.
//
//   store.PrepareReading("SELECT … WHERE " + ConditionAsSql(text, {&table, 1}));
//
// The result is one expression in parentheses: a text that would leave them, hold a second
// statement or a parameter throws StatusError{E_FAIL}. What the expression may do is the business
// of Store::PrepareReading.
#ifndef PLATFORM_DATA_CONDITION_H_
#define PLATFORM_DATA_CONDITION_H_

#include <span>

#include "platform/data/geopackage.h"

namespace Vrel {

// A table of a statement.
struct NamedTable {
  TableInfoPtr info;
  std::string prefix;  // what stands before its columns in the statement, such as "Streets".
  String user;         // the connected user of an enterprise workspace, else empty
};

// Where the quoted text that begins at `from` ends, behind its closing quote; npos for an open one.
// Doubled quotes belong to the text.
size_t EndOfQuoted(std::u16string_view text, size_t from);

// Takes the quotes off the names of a dotted text: "ann"."My ""T""" gives ann.My "T".
String WithoutQuotes(std::u16string_view text);

// A table's name as its file has it: quotes taken off, and `user` with all that stands before him.
// Names of other owners stay as they are, and so name no table.
String LocalTableName(std::u16string_view name, std::u16string_view user);

// The column that the text means, as SQL; empty when it is none. Quotes are allowed, and so is the
// table's name before the column's.
std::string FindColumn(std::u16string_view name, std::span<const NamedTable> tables,
                       const Column** column = nullptr);

// "(1)" for an empty or blank condition, which selects everything.
std::string ConditionAsSql(std::u16string_view condition, std::span<const NamedTable> tables);

}  // namespace Vrel

#endif  // PLATFORM_DATA_CONDITION_H_
