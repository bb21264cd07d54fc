// Reads a rules file as the programs do that it is made for, and writes its sections as text, one
// record a line:
//
//   const RulesReader rules(bytes);
//   rules.Section(2);                          // "1 City 60 Town d3 1 [Ort]\n"
//
// Fields stand in their order: numbers, texts, lists in brackets, and for a place in a list its
// letter: a alias list, d definition, f format, i input, t character table, s stored field.
#ifndef TESTS_STYLES_COMPILER_RULES_READER_H_
#define TESTS_STYLES_COMPILER_RULES_READER_H_

#include <algorithm>
#include <bit>
#include <cstdint>
#include <functional>
#include <map>
#include <sstream>
#include <stdexcept>
#include <string>

namespace Vrel {

// The constructor checks the header and notes where each section begins; Section() then decodes
// one section on demand. A Cursor is handed by reference through the static functions below, and
// each of them consumes exactly the bytes of its record, so the order of the reads is the file
// format itself. Too short a file, an unknown kind of value or a wrong end throws
// std::runtime_error.
class RulesReader {
 public:
  explicit RulesReader(std::string bytes) : bytes_(std::move(bytes)) {
    Cursor header{bytes_, 0};
    if (bytes_.substr(0, 4) != "QRXF") throw std::runtime_error("no rules file");
    header.at = 4;
    // Behind the signature come the version in four bytes, the number of sections in two, and for
    // each section its number in one byte and its offset from the start of the file in eight.
    if (header.Number(4) != 1) throw std::runtime_error("another version");
    const uint64_t count = header.Number(2);
    for (uint64_t i = 1; i <= count; ++i) {
      if (header.Number(1) != i) throw std::runtime_error("sections out of order");
      offsets_[static_cast<int>(i)] = header.Number(8);
    }
    // The end of the file serves as the end of the last section.
    ends_.push_back(bytes_.size());
    for (const auto& [id, offset] : offsets_) {
      // An offset with all bits set marks a section that the file does not have, so it is no
      // boundary.
      if (offset != ~uint64_t{0}) ends_.push_back(offset);
    }
    std::ranges::sort(ends_);
    // The smallest boundary is the start of the first section, or the end of the file if there are
    // no sections; either way it must follow the header at once.
    if (ends_.front() != header.at) throw std::runtime_error("a gap behind the header");
  }

  // Section() expects a section for which this is true. A number that the header does not list at
  // all throws std::out_of_range.
  bool Has(int id) const { return offsets_.at(id) != ~uint64_t{0}; }

  // Throws unless it ends exactly where the next one begins.
  std::string Section(int id) const {
    Cursor from{bytes_, offsets_.at(id)};
    std::string text;
    switch (id) {
      case 1:
        text = Properties(from);
        break;
      case 2:
        text = Lines(from, Input);
        break;
      case 3:
        text = Outputs(from);
        break;
      case 4:
        text = Lines(from, AliasList);
        break;
      case 6:
        text = Lines(from, [](Cursor& c) { return List(c, FormatItem); });
        break;
      case 7:
        text = Lines(from, CharacterTable);
        break;
      case 8:
        text = Lines(from, [](Cursor& c) { return Join({c.Int(2), c.Text(), List(c, Text)}); });
        break;
      case 9:
        text = Lines(from, [](Cursor& c) {
          const std::string kind = c.Int(2);
          // The middle number says whether a text follows it: "1 9 #####" has one, "1 - ####" does
          // not.
          return Join({kind, c.Number(2) ? c.Text() : "-", c.Text()});
        });
        break;
      case 10:
        text = Lines(from, [](Cursor& c) {
          // The number is signed, so the bytes FF FF give -1 and not 65535.
          return Join({std::to_string(static_cast<int16_t>(c.Number(2))), c.Text()});
        });
        break;
      case 11:
        text = from.Text();
        break;
      case 12:
        text = from.Int(4);
        break;
      case 5:
      case 13: {
        // Section 13 holds one search record for every alternative and every piece of section 5,
        // without names or counts of its own. It can be read only in step with section 5, so
        // asking for either gives the same text.
        Cursor search{bytes_, offsets_.at(13)};
        from.at = offsets_.at(5);
        text = Definitions(from, search);
        CheckEnd(search, 13);
        // The cursor has walked through section 5, whichever was asked for, so the check below has
        // to use the start of that one.
        id = 5;
      }
    }
    CheckEnd(from, id);
    return text;
  }

 private:
  // A position in the bytes that every read moves forward. It refers to the string of the reader
  // and must not outlive it.
  struct Cursor {
    const std::string& bytes;
    uint64_t at;

    uint64_t Number(int size) {
      if (at + size > bytes.size()) throw std::runtime_error("cut off");
      uint64_t value = 0;
      // Lowest byte first: 0A 00 gives 10. The cast to uint8_t keeps bytes from 80 up from being
      // extended with their sign into the higher bits.
      for (int i = 0; i < size; ++i) value |= uint64_t{static_cast<uint8_t>(bytes[at++])} << 8 * i;
      return value;
    }
    std::string Int(int size) { return std::to_string(Number(size)); }
    std::string Real() {
      std::ostringstream text;
      // The four bytes are the bit pattern of a float. The stream prints it briefly, 0.5 and 90,
      // where std::to_string would add zeros.
      text << std::bit_cast<float>(static_cast<uint32_t>(Number(4)));
      return text.str();
    }
    std::string Text() {
      const uint64_t size = Number(2);
      if (at + size > bytes.size()) throw std::runtime_error("cut off");
      // The position moves on first, hence the start at - size below. An empty text is shown as ''
      // so that the fields of a line can still be told apart.
      at += size;
      return size ? bytes.substr(at - size, size) : "''";
    }
    // The number is printed as stored; whether it counts from 0 or from 1 depends on the list.
    std::string Place(char list) { return list + Int(2); }
  };
  using Item = std::function<std::string(Cursor&)>;

  void CheckEnd(const Cursor& cursor, int id) const {
    // The first boundary behind the start of the section is where it has to end. A function that
    // reads one byte too few or too many for a record is caught here, even if the text looks
    // plausible. The search relies on ends_ being sorted.
    const auto end = std::ranges::upper_bound(ends_, offsets_.at(id));
    if (end == ends_.end() || cursor.at != *end) {
      throw std::runtime_error("section " + std::to_string(id) + " ends elsewhere");
    }
  }

  // Evaluated from left to right.
  static std::string Join(std::initializer_list<std::string> parts) {
    // Callers pass reads of one cursor as parts. The braces of the list guarantee their order,
    // which the arguments of an ordinary call would not.
    std::string text;
    for (const std::string& part : parts) text += (text.empty() ? "" : " ") + part;
    return text;
  }
  static std::string Text(Cursor& c) { return c.Text(); }
  // A count in two bytes, then that many items; Lines() reads the same layout but gives each item
  // a line of its own.
  static std::string List(Cursor& c, const Item& item) {
    std::string text;
    for (uint64_t left = c.Number(2); left > 0; --left)
      text += (text.empty() ? "" : ", ") + item(c);
    return "[" + text + "]";
  }
  static std::string Lines(Cursor& c, const Item& item) {
    std::string text;
    for (uint64_t left = c.Number(2); left > 0; --left) text += item(c) + "\n";
    return text;
  }

  static std::string Properties(Cursor& c) {
    return List(c, [](Cursor& c) { return Join({c.Text(), List(c, Text)}); });
  }
  static std::string Method(Cursor& c) {
    // A zero byte stands for no method and nothing follows it. Otherwise come name, properties and
    // parameters; a parameter can be a method again, so this and Value() call each other.
    if (!c.Number(1)) return "-";
    return "(" + Join({c.Text(), Properties(c), List(c, Value)}) + ")";
  }
  static std::string Value(Cursor& c) {
    // The first byte decides which fields follow.
    switch (c.Number(1)) {
      case 0:
        return Join({"constant", c.Int(1), c.Text()});
      case 1: {
        const uint64_t place = c.Number(2);
        // Here 0 means the shape and fields count from 1, while Place('s') counts from 0.
        // Subtracting 1 gives a field the same name everywhere: a stored 2 is s1.
        return place ? "s" + std::to_string(place - 1) : "shape";
      }
      case 2:
        return Method(c);
      case 3:
        return "piece";
      case 4:
        return Join({"component", c.Text(), c.Int(1), c.Text()});
      case 5:
        return Join({"search", c.Text(), c.Int(1)});
    }
    // The size of an unknown kind is unknown too, so nothing behind it could be read.
    throw std::runtime_error("an unknown value");
  }
  static std::string FormatItem(Cursor& c) {
    return Join({c.Text(), c.Text(), List(c, [](Cursor& c) { return c.Int(2); }), Value(c)});
  }

  static std::string Input(Cursor& c) {
    return Join({c.Int(1), c.Text(), c.Int(2), c.Text(), c.Place('d'), c.Int(1), List(c, Text)});
  }

  static std::string Output(Cursor& c) {
    // Both are read ahead of the rest because they decide about its layout: the kind about the
    // source, which is a text, a stored field or a format, and type 7 about three more fields at
    // the end, as in "WGS 0 1".
    const uint64_t type = c.Number(1), kind = c.Number(1);
    std::string text = Join({"output", std::to_string(type), c.Text(), c.Text(), c.Text(), c.Int(2),
                             c.Int(2), c.Int(1), c.Int(1)});
    text += " " + (kind == 1 ? c.Text() : c.Place(kind == 2 ? 's' : 'f'));
    return type == 7 ? Join({text, c.Text(), c.Int(1), c.Int(1)}) : text;
  }
  static std::string Outputs(Cursor& c) {
    const Item field = [](Cursor& c) { return c.Place('s'); };
    std::string text = "geometry " + c.Int(1) + "\n";
    text += Lines(c, [](Cursor& c) {
      return Join({"field", c.Text(), c.Int(1), c.Place('d'), Method(c)});
    });
    text += Lines(c, [](Cursor& c) { return Join({"computed", c.Place('s'), Method(c)}); });
    text += Lines(c, Output);
    text += "shape " + Method(c) + "\n";
    text += Lines(c, [](Cursor& c) {
      return Join({"dictionary", c.Place('s'), c.Int(1), c.Int(1), c.Text(), c.Text(), c.Int(1)});
    });
    // Two lists of the same layout stand one behind the other, and only their order tells them
    // apart.
    for (const char* name : {"relationship ", "reverse "}) {
      text += Lines(c, [&](Cursor& c) { return name + List(c, field); });
    }
    // One byte says whether there is a ranking.
    if (c.Number(1)) {
      text += "ranking " +
              Join({c.Place('s'), c.Int(1), c.Int(1),
                    List(c,
                         [](Cursor& c) {
                           return Join({c.Text(), c.Text()});
                         })}) +
              "\n";
    }
    return text + Lines(c, [](Cursor& c) {
             // The name is complete before the next flag is read: within one sum the compiler
             // could evaluate the operands in either order.
             const std::string name = Join({"method", c.Text(), c.Int(1), List(c, Output)});
             return name + (c.Number(1) ? " " + Join({c.Text(), Properties(c)}) : "");
           });
  }

  static std::string AliasList(Cursor& c) {
    const uint64_t flags = c.Number(1);
    std::string text = flags & 1 ? "separators " : "";
    if (flags & 2) text += c.Place('t') + " ";
    return text + List(c, [](Cursor& c) {
             return List(c, [](Cursor& c) -> std::string {
               const uint64_t kind = c.Number(1);
               // Only kinds 1 and 2 have bytes behind them.
               return kind == 1 ? c.Place('d') : kind == 2 ? c.Text() : "-";
             });
           });
  }
  static std::string CharacterTable(Cursor& c) {
    const Item characters = [](Cursor& c) {
      return Join({c.Text(), c.Real(), c.Real(), c.Int(1)});
    };
    // Three lists of characters with costs come first, then the lists of numbers with a cost each,
    // then the replacements such as PH by F.
    return Join(
        {c.Text(), List(c, characters), List(c, characters), List(c, characters),
         List(c,
              [](Cursor& c) {
                return Join({List(c, [](Cursor& c) { return c.Int(2); }), c.Real()});
              }),
         List(c, [](Cursor& c) {
           return Join({c.Text(), c.Text(), c.Int(1), c.Real(), c.Real(), c.Int(1), c.Int(1)});
         })});
  }

  // What the flags announce, "name value" for each bit that is set.
  static std::string Flagged(uint64_t flags,
                             const std::map<int, std::function<std::string()>>& fields) {
    std::string text;
    // The map goes through the bits in ascending order, which is the order of the fields in the
    // file. The fields are functions so that only those whose bit is set consume bytes. Bits
    // without an entry are skipped and left to the caller.
    for (const auto& [bit, read] : fields) {
      if (flags >> bit & 1) text += " " + read();
    }
    return text;
  }
  // For a bit that is the whole information and has no bytes behind it.
  static std::function<std::string()> Word(const char* word) {
    return [word] { return std::string(word); };
  }
  static std::string Separators(uint64_t flags) {
    static constexpr const char* kModes[] = {"", "required", "optional", "none"};
    // Two bits each, from bit 1 and from bit 3. Flags of 26 (binary 11010) give 1 before and 3
    // after, printed as "required/none".
    const std::string before = kModes[flags >> 1 & 3], after = kModes[flags >> 3 & 3];
    return before + after == "" ? "" : " " + before + "/" + after;
  }

  // Takes the definitions from c and their search records from s, so the two cursors must advance
  // in step.
  static std::string Definitions(Cursor& c, Cursor& s) {
    std::string text = "multiline " + c.Place('d') + "\n";
    for (uint64_t left = c.Number(2); left > 0; --left) {
      const uint64_t flags = c.Number(1);
      text += c.Text();
      text += Flagged(flags, {{0, Word("aliases")},
                              {1, Word("optimize")},
                              {2, [&] { return c.Place('t'); }},
                              {3, [&] { return "as " + c.Place('d'); }},
                              {4, [&] { return c.Place('a'); }}}) +
              "\n";
      for (uint64_t alternatives = c.Number(2); alternatives > 0; --alternatives) {
        text += Alternative(c, s);
      }
    }
    return text;
  }
  static std::string Alternative(Cursor& c, Cursor& s) {
    const uint64_t flags = c.Number(2);
    // Bits 1 to 4 are missing here because Separators() reads them.
    const std::string fields = Flagged(flags, {{0, [&] { return c.Place('d'); }},
                                               {5, [&] { return "list " + c.Text(); }},
                                               {6, [&] { return "context " + c.Text(); }},
                                               {7, [&] { return "weight " + c.Real(); }},
                                               {8, [&] { return "selector " + c.Text(); }},
                                               {9, Word("fallback")},
                                               {10, [&] { return "below " + c.Real(); }},
                                               {11, Word("extent")},
                                               {12, [&] { return Result(c); }}});
    // The search record of the alternative comes before those of its pieces, so it has to be read
    // ahead of the loop.
    std::string text = "  |" + fields + Separators(flags) + Search(s) + "\n";
    // With bit 0 the alternative only refers to a definition, and no count of pieces follows.
    if (flags & 1) return text;
    for (uint64_t pieces = c.Number(2); pieces > 0; --pieces) {
      text += "    " + Piece(c) + Search(s) + "\n";
    }
    return text;
  }
  static std::string Piece(Cursor& c) {
    const uint64_t flags = c.Number(2);
    // Bit 10 alone is a piece of plain text without a place. Together with other bits, the text
    // comes last, behind the place and the other fields.
    if (flags == 1024) return c.Text();
    // Read in a statement of its own, as the place precedes the fields that the sum below reads.
    const std::string place = c.Place(flags >> 8 & 1 ? 'i' : 'd');
    return place +
           Flagged(flags, {{5, [&] { return "list " + c.Text(); }},
                           {6, [&] { return "context " + c.Text(); }},
                           {7, [&] { return "weight " + c.Real(); }},
                           {9, [&] { return "as " + c.Place('d'); }},
                           {10, [&] { return "text " + c.Text(); }}}) +
           Separators(flags);
  }
  static std::string Result(Cursor& c) {
    const uint64_t flags = c.Number(1);
    std::string text = "result";
    // The fields do not follow the order of their bits: the text of bit 1 comes before the format
    // of bit 0, so Flagged() cannot be used.
    if (flags & 2) text += " " + c.Text();
    if (flags & 4) text += " final";
    if (flags & 1) text += " " + c.Place('f');
    return text + " " + Value(c);
  }
  // How an alternative or a piece is searched.
  static std::string Search(Cursor& s) {
    // The flags are there even if nothing is set, so two bytes are consumed for every alternative
    // and piece.
    const std::string text = Flagged(s.Number(2), {{0, [&] { return s.Place('a'); }},
                                                   {1, Word("exact")},
                                                   {2, [&] { return s.Place('t'); }},
                                                   {3, [&] { return "below " + s.Real(); }},
                                                   {4, Word("fallback")},
                                                   {5, [&] { return "stan " + s.Real(); }},
                                                   {6, [&] { return "as " + s.Place('d'); }},
                                                   {7, [&] { return s.Text(); }},
                                                   {8, [&] {
                                                      // The value precedes the definition in the file, and
                                                      // a separate statement keeps that order.
                                                      const std::string value = Value(s);
                                                      return "when " + value + " " + s.Place('d');
                                                    }}});
    return text.empty() ? "" : " ::" + text;
  }

  const std::string bytes_;
  std::map<int, uint64_t> offsets_;
  // The starts of the sections that exist and the size of the file, sorted for CheckEnd().
  std::vector<uint64_t> ends_;
};

}  // namespace Vrel

#endif  // TESTS_STYLES_COMPILER_RULES_READER_H_
