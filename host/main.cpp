// A console host: the library as any program sees it, through vrelplatform and the public
// interfaces alone. `./run --help` tells what it can do.
#include <CLI/CLI.hpp>
#include <cerrno>

#include "commands.h"
#include "library.h"

namespace {

using namespace Host;

// Each command writes its options into the locals below, and its callback, which runs inside
// app.parse, reads them from there. So commands share variables: file is the CSV file of "load"
// and the folder of "words". Wrong arguments are thrown as a Trouble, and a command that tells no
// status leaves kFound.
int Run(int count, char** arguments) {
  CLI::App app(
      "Finds addresses on the map, and makes what is needed for that.\n"
      "Tables are written file.gpkg/table, locators folder/name.",
      program_invocation_name);
  app.set_version_flag("--version", "vrelLocation " VREL_VERSION);
  // Exactly one, so no two callbacks meet in the shared locals.
  app.require_subcommand(1);
  // Set before the commands are added, since CLI11 hands it on to a subcommand when that is made.
  // An option of the program, such as --version, may then also stand behind the command.
  app.fallthrough();
  std::string file, locator, style, table, output, text;
  std::vector<std::string> names, columns, fields;
  double lon = 0, lat = 0;
  bool suggestions = false, all = false, as_broker = false, enter = false, take_out = false;
  Status status = kFound;
  void* library = nullptr;
  // Appends to names itself, so a second call in one run would add the columns again. The names
  // without an option come first, then those of --column.
  const auto with_columns = [&] {
    names.insert(names.end(), columns.begin(), columns.end());
    return names;
  };
  // run is copied into the callback, since the parameter ends with this call; the rest is held by
  // reference and lives as long as Run. CLI11 calls a final callback after it has read and checked
  // all arguments, so neither --help nor a mistake loads the library.
  const auto command = [&](const char* name, const char* what, auto run) {
    CLI::App* made = app.add_subcommand(name, what);
    made->final_callback([&, run] {
      library = LoadLibrary();
      run();
    });
    return made;
  };

  // One value for each --column, which may be repeated. A vector would otherwise also take the
  // words behind it, such as the name of the output.
  const auto add_column_option = [&](CLI::App* of, const char* what) {
    of->add_option("--column", columns, what)
        ->expected(1)
        ->multi_option_policy(CLI::MultiOptionPolicy::TakeAll);
  };

  CLI::App* load = command("load", "turns a CSV file into a table", [&] { Load(file, table); });
  load->add_option("csv", file,
                   "a CSV file in UTF-8 whose first line names the columns; between them stand "
                   "commas, semicolons, tabs, bars, ^ or ~. Places come from columns such as lon "
                   "and lat, or from well-known text")
      ->required();
  load->add_option("table", table, "the new table")->required();

  command("styles", "lists what locators can be made of", [&] { ListStyles(); });

  CLI::App* create = command("create", "makes a locator from tables",
                             [&] { Create(locator, style, with_columns(), suggestions); });
  create->add_option("locator", locator, "the new locator")->required();
  create->add_option("style", style, "one of the styles")->required();
  create
      ->add_option("data", names,
                   "the table with the reference data, or role=table for each of several; "
                   "role=column, where a column has an unusual name")
      ->required();
  add_column_option(create, "the same as role=column");
  create->add_flag("--suggestions", suggestions, "also prepares it to suggest addresses");

  CLI::App* combine = command("combine", "makes a locator that asks others in turn",
                              [&] { Combine(locator, names, as_broker); });
  combine->add_option("locator", locator, "the new locator")->required();
  combine
      ->add_option("participants", names,
                   "the most exact one first; behind one that does not tell where its addresses "
                   "lie, what they have in common, such as State=ME")
      ->required();
  combine->add_flag("--broker", as_broker, "it asks only those that know the words of an address");

  CLI::App* words = command("words", "writes down what locators know, for brokers", [&] {
    TellFollowed(file);
    for (const std::string& each : names) StoreWords(file, each, fields);
  });
  words->add_option("folder", file, "where a broker looks for it, as in \"loc/Town words\"")
      ->required();
  words->add_option("locators", names)->required();
  words->add_option("--field", fields, "of an index, where a style of your own has other names");

  CLI::App* find = command("find", "finds an address", [&] { status = Find(locator, text, all); });
  find->add_option("locator", locator)->required();
  find->add_option("address", text)->required();
  find->add_flag("--all", all, "lists all candidates");

  CLI::App* reverse = command("reverse", "tells the address of a place",
                              [&] { status = Reverse(locator, lon, lat); });
  reverse->add_option("locator", locator)->required();
  reverse->add_option("lon", lon, "degrees east")->required()->check(CLI::Range(-180.0, 180.0));
  reverse->add_option("lat", lat, "degrees north")->required()->check(CLI::Range(-90.0, 90.0));

  CLI::App* suggest =
      command("suggest", "completes what is typed", [&] { status = Suggest(locator, text); });
  suggest->add_option("locator", locator)->required();
  suggest->add_option("text", text)->required();

  CLI::App* match = command("table", "finds the addresses of a table",
                            [&] { status = MatchTable(locator, table, output, with_columns()); });
  match->add_option("locator", locator)->required();
  match->add_option("input", table, "the table with the addresses")->required();
  match->add_option("output", output, "the new table")->required();
  add_column_option(
      match,
      "any column of the address that is meant, or FIELD=COLUMN for a field of the locator; the "
      "others are found. Several for one field are joined, such as Street=Nr and Street=Street");
  match->add_option("columns", names, "the same as --column");

  CLI::App* classes = command("classes", "makes an object of each class that is named", [&] {
    // enter also says which of the two is meant: with --unregister it is false, as the flags
    // exclude each other.
    if (enter || take_out) RegisterClasses(library, enter);
    status = ShowClasses(names);
  });
  classes->add_option("names", names, "such as vrelLocation.LocatorManager");
  classes->add_flag("--register", enter, "other programs then find the library's classes");
  classes->add_flag("--unregister", take_out)->excludes("--register");

  // Called only where arguments[1] exists, as count is tested first.
  const auto is_asked = [&](CLI::App* each) { return each->check_name(arguments[1]); };
  if (count > 1 && *arguments[1] != '-' && app.get_subcommands(is_asked).empty()) {
    throw Trouble(std::string("There is no command \"") + arguments[1] + "\": --help lists them");
  }
  // CLI11 takes "[a,b]" for a list. Here it is the name of a column, which a mark behind it keeps whole.
  constexpr char kMark = '\a';
  // CLI11 reads such a vector from its end, so the last argument goes in first, and the program's
  // own name stays out: "find loc text" becomes text, loc, find.
  std::vector<std::string> texts;
  for (int i = count; --i > 0;) {
    texts.emplace_back(arguments[i]);
    if (texts.back().ends_with(']')) texts.back() += kMark;
  }
  // An empty filter gives all commands, while get_subcommands() further below gives those that
  // were typed. A text loses its last character only where the mark is there, as ends_with counts
  // as 1 or 0: "[Nr]" goes in as five characters and arrives as four.
  for (CLI::App* each : app.get_subcommands({})) {
    for (CLI::Option* option : each->get_options()) {
      option->transform([](const std::string& text) {
        return text.substr(0, text.size() - text.ends_with(kMark));
      });
    }
  }
  try {
    // The command itself runs within this call, too. ExtrasError and Success derive from
    // ParseError, so they must be caught before it.
    app.parse(texts);
  } catch (const CLI::ExtrasError& error) {
    throw Trouble(std::string(error.what()) +
                  ". What has blanks, such as an address, stands in quotes: '12 Elm St, Salem'");
  } catch (const CLI::Success& help) {
    // Prints the help or the version; Run then ends with kFound.
    app.exit(help);
  } catch (const CLI::ParseError& error) {
    const std::vector<CLI::App*> asked = app.get_subcommands();
    if (asked.empty()) throw Trouble("A command is missing: --help lists them");
    const std::string usage = CLI::Formatter().make_usage(
        asked[0], program_invocation_name + (' ' + asked[0]->get_name()));
    throw Trouble(std::string(error.what()) + " in \"" +
                  ToUtf8(Trim(ToWide(usage.substr(usage.find(' ') + 1)))) + '"');
  }
  return status;
}

}  // namespace

int main(int count, char** arguments) { return Host::RunProgram(Run, count, arguments); }
