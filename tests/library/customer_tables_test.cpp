// Which columns of a customer's table the console host takes for the address, and what it says of them and of the
// rows that were not found.
#include <gmock/gmock.h>
#include <sqlite3.h>

#include <array>
#include <filesystem>
#include <regex>

#include "http_server.h"
#include "library.h"
#include "library/console_host.h"
#include "platform/com/failure.h"
#include "platform/data/arrays.h"
#include "platform/data/rows.h"

namespace Vrel {

namespace {

using testing::AllOf;
using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

// Two towns have the same houses, so that an address without its town is a tie.
class CustomerTables : public ConsoleHostTest {
 protected:
  // The base step comes first because it sets VREL_HOME, which the host inherits through popen
  // when it creates the locators below. The output of these runs is not checked, so a locator that
  // could not be made shows up only as a failed match in a test.
  void SetUp() override {
    ConsoleHostTest::SetUp();
    // Only 12 Elm St is in both towns: without a town it is tied, with Dover or Salem it matches.
    // 7 Fir Rd is only in Salem, and the Oak, Ash and County Rd houses only in Dover, so these
    // match even without a town. Many expected counts below rest on this, so a new row here can
    // change them.
    Write("houses.csv",
          "number,street,city,state,zip,lon,lat\n12,Elm St,Salem,ME,04998,-69.2,43.2\n"
          "12,Elm St,Dover,ME,04997,-69.4,43.4\n12,N Oak St,Dover,ME,04997,-69.41,43.4\n"
          "12,Oak St,Dover,ME,04997,-69.42,43.4\n7,Fir Rd,Salem,ME,04998,-69.21,43.2\n"
          "3,County Rd 12 E,Dover,ME,04997,-69.43,43.4\n3,E Ash St,Dover,ME,04997,-69.44,43.4\n");
    // This one has no town column at all, for the test of a locator that cannot tell towns apart.
    Write("own.csv", "number,street,lon,lat\n12,Elm St,-69.2,43.2\n");
    // One name serves as CSV file, as table and as locator. The table has to be loaded before a
    // locator can be created from it.
    for (const std::string name : {"houses", "own"}) {
      Run("load " + name + ".csv town.gpkg/" + name);
      Run("create " + name + " 'United States and Canada - Houses and Streets' town.gpkg/" + name);
    }
  }
  // Matches the rows of a CSV file, each time into a new table.
  std::string Match(const std::string& csv, const std::string& options = "",
                    const std::string& locator = "houses") {
    // The file is overwritten on each call, but stays in the folder afterwards; some tests load
    // the last one again under another name.
    Write("a.csv", csv);
    // The number becomes the name of both tables, and some expected texts contain it, such as
    // in.gpkg/3 for the third call within a test. Putting another call before such a check shifts
    // the number.
    const std::string table = std::to_string(++tables_);
    Run("load a.csv in.gpkg/" + table);
    // The options go into a shell command as they are, so a caller has to quote names with spaces
    // or brackets. Only the text is returned: a test that needs the exit status calls Run itself.
    return Run("table " + locator + " in.gpkg/" + table + " out.gpkg/" + table + ' ' + options)
        .text;
  }

  // Starts at 0 in each test, since GoogleTest makes a new fixture object, and with it a new
  // folder, for each one.
  int tables_ = 0;
};

// Each case gives a header, one row and the sentence the host should say about it. Besides plain
// names there are abbreviations, French names, semicolons as separators and columns that only look
// like part of an address, such as an e-mail address under Address or a second house number.
TEST_F(CustomerTables, AreReadByTheNamesOfTheirColumns) {
  // The sentence matters as much as the count. In "No,Street,Dir,City" with 12, Oak St, N and
  // Dover, a host that overlooked Dir would look for 12 Oak St, which Dover also has, and still
  // report one match. Only "No and Street and Dir" shows that the direction was read.
  for (const auto& [columns, row, said] :
       std::initializer_list<std::tuple<std::string, std::string, std::string>>{
           {"BillingStreet,BillingCity,BillingPostalCode", "12 Elm St,Dover,04997",
            "Street from BillingStreet, City from BillingCity, Zip from BillingPostalCode\n"
            "  without a column: State\n"},
           {"name,addr:housenumber,addr:street,addr:city", "Rose,12,Elm St,Dover",
            "Street from \"addr:housenumber\" and \"addr:street\", City from \"addr:city\"\n"},
           {"Home Address Line 1,Home Address City,Work Address", "12 Elm St,Dover,",
            "City from \"Home Address City\"\n"},
           {"Email Address,Customer No,Customer Address,City", "a@example.org,4711,12 Elm St,Dover",
            "Street from \"Customer Address\", City from City\n"},
           {"Address,Location,City", "ann@example.org,12 Elm St,Dover",
            "Street from Location, City from City\n"},
           {"Building Number,Address,City,Zone,Postal", "3,12 Elm St,Dover,R-2,04997",
            "Street from Address, City from City, Zip from Postal\n"},
           {"Estate,Site,City,State", "yes,12 Elm St,Dover,ME",
            "Street from Site, City from City, State from State\n"},
           {"Street,Address,City", "Elm St,12 Elm St,Dover",
            "Street from Address, City from City\n"},
           {"Address,City State Zip", "12 Elm St,Dover ME 04997",
            "Address from Address and \"City State Zip\"\n"},
           {"ADDRESS LINE 1,ADDRESS LINE 2,ADDRESS LINE 3", "12 Elm St,Apt 4,Dover ME 04997",
            "Address from \"ADDRESS LINE 1\" and \"ADDRESS LINE 2\" and \"ADDRESS LINE 3\"\n"},
           {"Address1,Address2,City", "PO Box 462,12 Elm St,Dover",
            "Street from Address1 and Address2, City from City\n"},
           {"HOUSE_NO,PREDIR,STREET_NAME,STREET_TYPE,TOWN", "12,N,Oak,St,Dover",
            "Street from HOUSE_NO and PREDIR and STREET_NAME and STREET_TYPE, City from TOWN\n"},
           {"Street Number,Street Direction,Street Name,Street Suffix,City", "12,N,Oak,St,Dover",
            "Street from \"Street Number\" and \"Street Direction\" and \"Street Name\" and "
            "\"Street Suffix\", "
            "City from City\n"},
           {"St Number,St Dir,St Name,St Type,City", "12,N,Oak,St,Dover",
            "Street from \"St Number\" and \"St Dir\" and \"St Name\" and \"St Type\", City from "
            "City\n"},
           {"No,Street,Dir,City", "12,Oak St,N,Dover",
            "Street from No and Street and Dir, City from City\n"},
           {"ADDR_NUM,FULL_STR,COMMUNITY", "12,Elm St,Dover",
            "Street from ADDR_NUM and FULL_STR, City from COMMUNITY\n"},
           {"FIRSTNAME,LASTNAME,LOCNUM,LOCSTREET,LOCTOWN", "Ann,Poe,12,Elm St,Dover",
            "Street from LOCNUM and LOCSTREET, City from LOCTOWN\n"},
           {"SADDNO,SADDSTR,SADDSUF,SCITYNAME", "12,Elm,St,Dover",
            "Street from SADDNO and SADDSTR and SADDSUF, City from SCITYNAME\n"},
           {"Str Nbr,Str Name,Str Typ,Twn", "12,Elm,St,Dover",
            "Street from \"Str Nbr\" and \"Str Name\" and \"Str Typ\", City from Twn\n"},
           {"number,name,suffix_type,full_street,city", "12,Elm,St,Elm St,Dover",
            "Street from number and full_street, City from city\n"},
           {"Street and Number,City", "Elm St 12,Dover", "Street from \"Street and Number\", City"},
           // By what they hold, whatever they are called.
           {"House No,Dir,Street Name,Type,Town", "12,North,Oak,St,Dover",
            "Street from \"House No\" and Dir and \"Street Name\" and Type, City from Town\n"},
           {"Number,Street,Direction,City", "12,Oak St,North,Dover",
            "Street from Number and Street and Direction, City from City\n"},
           {"STNO,PREDIR,STNAME,SUFFIX,CITY", "12,N,Oak,St,Dover",
            "Street from STNO and PREDIR and STNAME and SUFFIX, City from CITY\n"},
           {"Active,Type,Address,Type 2,City", "N,Park,12 Elm St,N,Dover",
            "Street from Address, City from City\n"},
           {"Number,Street Name,Street Suffix,Street Suffix Direction", "12,Oak,St,N",
            "Address from Number and \"Street Name\" and \"Street Suffix\" and \"Street Suffix "
            "Direction\"\n"},
           {"LOC_NO,LOC_NO2,LOC_STREET,Zip", "12,14,Elm St,04997",
            "Street from LOC_NO and LOC_STREET, Zip from Zip\n"},
           {"ST_NUM,FULLNAME,ST_TYPE,Zip/Postal Code", "12,Elm St,St,04997",
            "Street from ST_NUM and FULLNAME, Zip from \"Zip/Postal Code\"\n"},
           {"Full Name,Home Address,Home City", "Ann Poe,12 Elm St,Dover",
            "Street from \"Home Address\", City from \"Home City\"\n"},
           {"Address 1 (Billing),City (Billing)", "12 Elm St,Dover",
            "Street from \"Address 1 (Billing)\", City from \"City (Billing)\"\n"},
           {"No civique;Rue;Ville;Code postal", "12;Elm St;Dover;04997",
            "Street from \"No civique\" and Rue, City from Ville, Zip from \"Code postal\"\n"},
           {"Numéro civique;Nom rue;Municipalité", "12;Elm St;Dover",
            "Street from \"Numéro civique\" and \"Nom rue\", City from \"Municipalité\"\n"},
           {"Full Address,City", "12 Elm St,Dover",
            "Street from \"Full Address\", City from City\n"},
           {"Street #,Street Name,City/Town", "12,Elm St,Dover",
            "Street from \"Street #\" and \"Street Name\""},
           {"Low No,High No,Street,City", "12,14,Elm St,Dover",
            "Street from \"Low No\" and Street, "},
           {"Block,Street,City", "12,Elm St,Dover", "Street from Block and Street, "},
           // Of a Shapefile.
           {"SITE_ADDRE,SITE_CITY", "12 Elm St,Dover", "Street from SITE_ADDRE, City from"}}) {
    // For the rows with 12 Elm St, "0 tied" shows that the town or zip was really used, as that
    // house is in two towns. The header is printed on failure, because the loop would not tell
    // which case it was.
    EXPECT_THAT(
        Match(columns + '\n' + row + '\n'),
        AllOf(HasSubstr(said), HasSubstr("\n1 matched, 0 tied, 0 unmatched\n  found: 1 house\n")))
        << columns;
  }
}

// It may count customers, whom nobody's server is to know, whoever of several locators asks it.
TEST_F(CustomerTables, SendNoServerANumberThatMayCountAnything) {
  // Answers each request with an element that holds no address, so the server finds nothing. What
  // counts is the list of requests it has received.
  HttpServer server([](const std::string&) { return HttpServer::Answer(200, "<a/>"); });
  // Written at run time, because the port is known only once the server is running.
  Write("Web.loc",
        "Category = Address\nCLSID = {85C5AFF4-4C67-4CE1-A3D6-2A64DAA9EF7F}\nUICLSID =\n"
        "ServerConnectionURL = http://127.0.0.1:" +
            std::to_string(server.Port()) + "/\nServerCredential =\nFindServiceName = find.xml\n");
  // The local houses are named before the server, so that rows they can match need not go to it.
  Run("combine Both houses Web");
  // A combination within a combination puts the server two levels down, where the host must still
  // notice it.
  Run("combine Outer Both houses");
  // A sent broker may know words of a server.
  Run("combine --broker Any houses");
  // The broker was made for the houses alone. Copying its word data under the name Web, and
  // renaming the definition inside to fit, makes it look as if it had words of the server, too.
  const std::string words = folder_.Native() + "/Any words/Freq/";
  std::filesystem::copy(words + "houses", words + "Web");
  std::filesystem::rename(words + "Web/houses.loc.xml", words + "Web/Web.loc.xml");
  // Any.loc takes over the text of Both.loc, and with it the same two locators, but gets another
  // class and the folder of words. The dot in the pattern stops at the end of a line, so the other
  // settings survive the replacement.
  std::stringstream both;
  both << std::ifstream(folder_.Native() + "/Both.loc").rdbuf();
  Write("Any.loc", std::regex_replace(both.str(), std::regex("CLSID = .*"),
                                      "CLSID = {D5B5313F-308A-4E55-B422-5694A9981CD8}\n"
                                      "BrokerDataFolder = Any words\nseparator_list = \" ,\""));
  // Only the last row is asked for there.
  std::string csv = "Customer No,Nr,Customer Street,City\n";
  // Sixty rows hold 12 in both number columns, so by content either could be the house number. The
  // last row differs: 4711 and 4712 begin with the same 471, so one search further down covers
  // both columns, and no local house matches its street.
  for (int i = 0; i < 60; ++i) csv += "12,12,Elm St,Dover\n";
  csv += "4711,4712,Secret Ln,Nowhere\n";
  // With local data alone the customer number may be tried as the house number, since nothing
  // leaves the machine.
  EXPECT_THAT(Match(csv), HasSubstr("Street from \"Customer No\" and \"Customer Street\", "));
  for (const std::string locator : {"Web", "Both", "Outer", "Any"}) {
    const size_t before = server.Requests().size();
    // The word "from" directly before the street column shows that no number column was put in
    // front of it.
    EXPECT_THAT(Match(csv, "", locator), HasSubstr(" from \"Customer Street\", ")) << locator;
    // Without this, the check that no request has the number would also pass if the server had
    // never been asked.
    EXPECT_GT(server.Requests().size(), before) << locator;
  }
  // Looks at the requests of all four locators together.
  EXPECT_THAT(server.Requests(), Not(testing::Contains(HasSubstr("471"))));
  // Now the user names the column, and that is consent: the number goes out with the street, as
  // the last request shows.
  Match(csv, "--column 'Customer No'", "Both");
  EXPECT_THAT(server.Requests().back(), HasSubstr("4711+Secret+Ln"));
}

// Somebody may have sent the locator, and have it ask his server.
TEST_F(CustomerTables, GiveNoColumnBecauseALocatorAsksForIt) {
  // The row is an ordinary address with a card number beside it. The host needs neither the name
  // nor the card number to find 7 Fir Rd in Salem.
  const std::string csv = "full_name,card_number,Address,City\nAnn,4711,7 Fir Rd,Salem\n";
  // A combined locator is a text file, so its field names can be edited as a sender might do it.
  // Each round puts the name card_number where Province stood, and another name where State stood.
  Run("combine Sent houses");
  std::stringstream combined;
  combined << std::ifstream(folder_.Native() + "/Sent.loc").rdbuf();
  for (const std::string field : {"Place", "card_number", "customer"}) {
    // Starts from the unedited text in each round; otherwise the second round would find no "=
    // State" left to replace.
    const std::string sent =
        std::regex_replace(combined.str(), std::regex("= Province"), "= card_number");
    Write("Sent.loc", std::regex_replace(sent, std::regex("= State"), "= " + field));
    // Even a field called exactly like the column card_number gets nothing. The host lists it as a
    // field without a column instead, so the user can see what the locator asks for.
    EXPECT_THAT(Match(csv, "", "Sent"),
                HasSubstr("Street from Address, City from City\n  without a column: " + field));
    // Only the user's own word connects the two, in the form FIELD=COLUMN.
    EXPECT_THAT(Match(csv, "--column " + field + "=card_number", "Sent"),
                HasSubstr(", " + field + " from card_number\n"));
  }
}

// Then one command says it, in which the user only has to write a name.
TEST_F(CustomerTables, AreAskedForWhatNoColumnTells) {
  // Who holds Dover in the first row, which is a town but also a name, while the real towns stand
  // under Post Office. The host is to ask rather than choose one of them.
  const std::string coded =
      "Who,Address,Post Office,Prv,ZIP+4\nDover,7 Fir Rd,Salem,Maine,04998-1234\n"
      "Ann,12 Oak St,Dover,Maine,04997-1234\n";
  // The advice is a whole command that can be copied. It writes to out.gpkg/1_2, not to
  // out.gpkg/1, which this run was itself told to write.
  EXPECT_THAT(Match(coded), HasSubstr("If a column has the towns, name it:\n  " VREL_HOST
                                      " table houses in.gpkg/1 out.gpkg/1_2 --column City=NAME\n"));
  // With the column named, 7 Fir Rd is found in Salem and 12 Oak St in Dover. The quotes are for
  // the shell, as the name has a space.
  EXPECT_THAT(Match(coded, "--column 'City=Post Office'"),
              AllOf(HasSubstr("Street from Address, City from \"Post Office\"\n"),
                    HasSubstr("\n2 matched, 0 tied, 0 unmatched\n")));
  // The header tells the host nothing, and the cells mislead: the dates begin with 12 and 3, which
  // are also house numbers in the data, and the first person is called Salem.
  const std::string greek =
      "Datum,Όνομα,Οδός,Αριθμός,Πόλη\n12 May 2024,Salem Coe,Fir Rd,7,Salem\n"
      "3 Jan 2025,Ann Poe,Elm St,12,Dover\n";
  // Here not even the street is known, so the advice leaves the whole option open. This is the
  // third call of Match in the test, hence the tables named 3.
  EXPECT_THAT(Match(greek),
              HasSubstr(":\n  " VREL_HOST " table houses in.gpkg/3 out.gpkg/3 --column NAME\n"));
  // Used both as an option and as expected text: what the user has already given must come back in
  // the advice. The leading space lets it follow another option.
  const std::string column = " --column Street=Οδός";
  // Town and street are given, but the street column has no numbers. The advice puts the missing
  // column first, because a house number stands before its street here.
  EXPECT_THAT(Match(greek, "--column City=Πόλη" + column),
              HasSubstr("name it, too:\n  --column Street=NUMBERS" + column + "\n"));
  // Three beds and a street would make 3 Elm St. The host is to ask for the numbers instead of
  // taking that column for them.
  EXPECT_THAT(Match("Beds,Street,City\n3,Elm St,Dover\n"),
              HasSubstr("name it, too:\n  --column Street=NUMBERS --column Street=Street\n"));
  // What counts customers may have the words of their street.
  EXPECT_THAT(Match("Customer No,Customer Street,City\n4711,Elm St,Dover\n"),
              HasSubstr("--column Street=NUMBERS --column 'Street=Customer Street'\n"));
  // The houses of a second address are not those of the first.
  EXPECT_THAT(Match("Situs,Town,Owner Address,Owner City\nElm St,Dover,7 Fir Rd,Salem\n"),
              HasSubstr("the one that is meant, Situs or 'Owner Address':\n"));
  // A street spread over two columns comes back as two options, in the order of their parts.
  EXPECT_THAT(Match("Haus,Who,Street Name,Street Type,City\n12,Ann,Elm,St,Dover\n"),
              HasSubstr("--column Street=NUMBERS --column 'Street=Street Name' --column "
                        "'Street=Street Type'\n"));
  // The expected order is that of the options, numbers before street, though the table has them
  // the other way round. Read so, the rows are 7 Fir Rd in Salem and 12 Elm St in Dover.
  EXPECT_THAT(Match(greek, "--column City=Πόλη --column Street=Αριθμός" + column),
              AllOf(HasSubstr("Street from \"Αριθμός\" and \"Οδός\", City from \"Πόλη\"\n"),
                    HasSubstr("\n2 matched, 0 tied, 0 unmatched\n  found: 2 houses\n")));
}

// Of whom or what a second one is, only the user knows.
TEST_F(CustomerTables, MayHaveTwoAddressesInEachRow) {
  // Both addresses exist in the data, so the host cannot settle the question by trying which one
  // is found. In the second form the number of the first address has a column of its own.
  const std::string whole = "12 Elm St,Dover,7 Fir Rd,Salem",
                    apart = "12,Elm St,Dover,7 Fir Rd,Salem";
  // The five texts are the header, the row, the two columns the host should offer, the one the
  // user then names, and the town column that must come with it. An empty town means that no town
  // belongs to the chosen address.
  for (const auto& [columns, row, both, choice, town] :
       std::initializer_list<std::array<std::string, 5>>{
           {"Location,Town,Owner Address,Owner City", whole, "Location or 'Owner Address'",
            "Location", "Town"},
           {"Location,Town,Address,Owner City", whole, "Location or Address", "Location", "Town"},
           {"Address 1,City,Site Address,Site City", whole, "'Address 1' or 'Site Address'",
            "'Address 1'", "City"},
           {"Nr,Street,City,Owner Address,Owner City", apart, "Street or 'Owner Address'", "Street",
            "City"},
           {"LocNo,Location of Property,Town,OwnAddr1,OwnCity", apart,
            "'Location of Property' or OwnAddr1", "'Location of Property'", "Town"},
           {"LOC_NUM,LOC_ST,LOC_CITY,OWN_ADDR,OWN_CITY", apart, "LOC_ST or OWN_ADDR", "LOC_ST",
            "LOC_CITY"},
           {"SITUS_NUM,SITUS_PREFX,SITUS_STREET,SITUS_SUFIX,SITUS_CITY,ADDR_LINE1,ADDR_CITY",
            "3,E,Ash,St,Dover,7 Fir Rd,Salem", "SITUS_STREET or ADDR_LINE1", "SITUS_STREET",
            "SITUS_CITY"},
           {"SVC_NUM,SVC_ST,ST_SFX,SVC_CITY,OWN_ADDR,OWN_CITY", "12,N Oak,St,Dover,7 Fir Rd,Salem",
            "SVC_ST or OWN_ADDR", "SVC_ST", "SVC_CITY"},
           // Where numbers stand behind their streets.
           {"ParcelID,Situs,SitusCity,MailingAddress,MailingCity",
            "1,Elm St 12,Dover,7 Fir Rd,Salem", "Situs or MailingAddress", "Situs", "SitusCity"},
           {"Location,Town,Mailing Address,Mailing City",
            "\"Elm St 12, Dover\",Dover,7 Fir Rd,Salem", "Location or 'Mailing Address'",
            "Location", "Town"},
           // Any column of the address tells which one is meant.
           {"Sender Address,Sender City,Recipient Address,Recipient City",
            "7 Fir Rd,Salem,12 Elm St,Dover", "'Sender Address' or 'Recipient Address'",
            "'Recipient City'", "Recipient City"},
           {"Address 1,City 1,Address 2,City 2", whole, "'Address 1' or 'Address 2'", "'City 1'",
            "City 1"},
           {"From,From City,To,To City", "7 Fir Rd,Salem,12 Elm St,Dover", "From or To",
            "'To City'", "To City"},
           // The only town is the owner's.
           {"Address,City,Zip,Property Location", "7 Fir Rd,Salem,04998,12 Elm St",
            "Address or 'Property Location'", "'Property Location'", ""},
           {"Address,City,Zip,Property Location", "12 Elm St,Dover,04997,7 Fir Rd",
            "Address or 'Property Location'", "Address", "City"},
           {"Site Address,Mailing Address,City,Zip", "12 Elm St,7 Fir Rd,Salem,04998",
            "'Site Address' or 'Mailing Address'", "'Site Address'", ""}}) {
    const std::string csv = columns + '\n' + row + '\n';
    // Without a choice the host has to ask. Its command ends in an open --column, to which the
    // user adds one of the names offered.
    EXPECT_THAT(Match(csv), AllOf(HasSubstr("the one that is meant, " + both + ":\n"),
                                  HasSubstr(" --column\n")));
    // Since either address would be found, the town column shows which one was read. The pattern
    // ends in a comma or line end, so that City does not also accept "City 1". Only "found" is
    // checked and not "matched": 12 Elm St without a town, as under Property Location, is a tie,
    // but still a house that was found.
    EXPECT_THAT(
        Match(csv, "--column " + choice),
        AllOf(ContainsRegex(town.empty() ? "^Address from [^,]*\n(.*\n)*  If City has the towns"
                                         : "City from \"?" + town + "\"?[,\n]"),
              HasSubstr("  found: 1 house\n")));
  }
  // An assessor's table, whose streets are written without their types.
  std::string parcels = "Parcel,Situs Loc,Use,Owner,Mail Addr,Mail City\n";
  // Ten rows, so that the column can be known by its content: a number and a word, but no street
  // type. Six of these streets are not in the data at all, so being found cannot be the measure.
  for (const char* street :
       {"ELM", "OAK", "FIR", "ASH", "BAY", "HILL", "LAKE", "MILL", "PINE", "ROSE"}) {
    // Parcel is a bare number and Use begins with one, so each row has other cells that could pass
    // for house numbers.
    parcels += std::string("1,12 ") + street + ",2 units,Ann Poe,7 Fir Rd,Salem\n";
  }
  EXPECT_THAT(Match(parcels), HasSubstr("the one that is meant, 'Situs Loc' or 'Mail Addr':\n"));
  // Only a town or numbers tell that there is another address: nobody knows what its street is called.
  for (const auto& [row, other, street] : std::initializer_list<std::array<std::string, 3>>{
           {"AdrNo,AdrDir,Way,WayType,Town,OwnAddr1,OwnCity\n3,E,Ash,St,Dover,7 Fir Rd,Salem\n",
            "AdrNo", "Way"},
           {"House,AdrDir,Way,WayType,City,MailStreet,MailState\n3,E,Ash,St,Dover,7 Fir Rd,ME\n",
            "House", "Way"},
           {"House,Way,WayType,Owner,Address\n3,Ash,St,Ann Poe,7 Fir Rd\n", "House", "Way"},
           {"HseNo,Way,WayType,Zip,OwnerStreet,OwnerZip\n3,Ash,St,04997,7 Fir Rd,04998\n", "HseNo",
            "Way"},
           {"Address 1 (Billing),City (Billing),City (Shipping)\n12 Elm St,Dover,Salem\n",
            "\"City (Shipping)\"", "'Address 1 (Billing)'"}}) {
    // The offer names a column that shows there is another address, such as AdrNo or "City
    // (Shipping)". The table follows it as "of in.gpkg/", so only the start of that is compared,
    // without its number.
    EXPECT_THAT(Match(row), AllOf(HasSubstr(other + " of in.gpkg/"), HasSubstr(" --column\n")));
    // Naming one street column is enough: number, direction and type of the same address must
    // follow by themselves. Way alone holds only Ash, which could not give a house.
    EXPECT_THAT(Match(row, "--column " + street),
                AllOf(HasSubstr("\n1 matched, 0 tied"), HasSubstr("  found: 1 house\n")));
  }
  EXPECT_THAT(Match("Address 1,City 1,Address 2,City 2\n7 Fir Rd,Salem,12 Elm St,Dover\n",
                    "--column 'Address 2'"),
              HasSubstr("Street from \"Address 2\", City from \"City 2\"\n"));
  // "Own" in "Town" is nobody.
  EXPECT_THAT(Match("OWN_ADDR,OWN_ZIP,SITE_ADDR,SITE_TOWN\n12 Elm St,04997,7 Fir Rd,Salem\n",
                    "--column OWN_ADDR"),
              HasSubstr("Street from OWN_ADDR, Zip from OWN_ZIP\n"));
  // The town of the same address, wherever its name says whose it is.
  const std::string owners =
      "Town,ADDRGL1,CITYGL,Ville de livraison,Adresse de livraison,MAILADDR,MAILCITY\n"
      "Denver,12 Elm St,Dover,Salem,7 Fir Rd,14 Oak St,Dover\n";
  // Three addresses share the table, and their town columns are recognised by GL, MAIL or
  // livraison. The plain column Town holds Denver and belongs to none of them. Only the first pair
  // is spelled out; it sets the element type for the braced ones.
  for (const auto& [street, town] : {std::pair("ADDRGL1", "CITYGL"),
                                     {"MAILADDR", "MAILCITY"},
                                     {"Adresse de livraison", "Ville de livraison"}}) {
    const std::string column = street;
    // Only the choice of columns is compared, since 14 Oak St is not in the data. Excerpt puts the
    // names into the form in which the host prints them, with quotes where they have spaces.
    EXPECT_THAT(Match(owners, "--column 'Street=" + column + "'"),
                HasSubstr("Street from " + Excerpt(column) + ", City from " +
                          Excerpt(std::string(town)) + '\n'));
  }
  // The opposite case: a second column looks like an address, but is none, or repeats the first.
  // The host must go ahead without asking. Examples are "3 boxes", a cross street, and a location
  // with the address and its coordinates. County Rd 12 with E in another column must become County
  // Rd 12 E, with house number 3.
  for (const auto& [csv, said] : std::initializer_list<std::pair<std::string, std::string>>{
           {"Site,Pieces,Address,City\nCity Hall,3 boxes,12 Elm St,Dover\n",
            "Street from Address,"},
           {"Station,Store Location,Store City\nElm,12 Elm St,Dover\n",
            "Street from \"Store Location\", City from \"Store City\""},
           {"Address,City,Location\n12 Elm St,Dover,\"12 ELM ST, Dover (43.4, -69.4)\"\n",
            "Street from Address,"},
           {"Incident Zip,Incident Address,Street Name,Cross Street 1,City\n"
            "04997,12 Elm St,Elm St,Oak St,Dover\n",
            "Street from \"Incident Address\", City from City, Zip from \"Incident Zip\"\n"},
           {"Address,City,Full Property Address\n12 Elm St,Dover,\"12 Elm St, Dover\"\n",
            "Street from Address,"},
           {"No,Street,Type,Suite,City\n12,Elm,St,4,Dover\n",
            "Street from No and Street and Type,"},
           {"NUMBER,ST_NAME,ST_SUFFIX,CITY\n12,Elm,St,Dover\n",
            "Street from NUMBER and ST_NAME and ST_SUFFIX,"},
           {"SITE_ADDR,ADDR_NUM,CITY\n12 Elm St,12,Dover\n", "Street from SITE_ADDR,"},
           {"Hydrant,Address Number,Street,Cross St,City\n4,12,Elm St,Oak St,Dover\n",
            "Street from \"Address Number\" and Street,"},
           {"Hse,Road,Dir,City\n3,County Rd 12,E,Dover\n", "Street from Hse and Road and Dir,"},
           {"Nr,Street,City,Nearest Street\n12,Elm St,Dover,Fir Rd\n",
            "Street from Nr and Street,"}}) {
    EXPECT_THAT(Match(csv), AllOf(HasSubstr(said), HasSubstr("  found: 1 house\n"))) << csv;
  }
  // ST could also be short for street, so its content has to decide. Only the reading of the
  // column is checked, not whether a house was found.
  EXPECT_THAT(Match("Address,City,ST\n12 Elm St,Dover,N.Y.\n"), HasSubstr("State from ST\n"));
}

// East Dover is no part of Dover where the data have it, whatever stands around the house.
TEST_F(CustomerTables, MayNameATownAfterItsNeighbour) {
  // A second locator, in which Dover and East Dover are separate towns with one house each. The
  // houses of the fixture know only Dover and Salem.
  Write("towns.csv",
        "number,street,city,state,zip,lon,lat\n12,Elm St,Dover,ME,04997,-69.4,43.4\n"
        "7,Fir Rd,East Dover,ME,04996,-69.3,43.4\n");
  Run("load towns.csv town.gpkg/towns");
  Run("create towns 'United States and Canada - Houses and Streets' town.gpkg/towns");
  // The first two rows name 7 Fir Rd, which is in East Dover, with a person or "3 units" in front
  // of the number. The third puts 12 Elm St in East Dover, but that house is in Dover, so it must
  // stay unmatched instead of moving to the neighbour.
  EXPECT_THAT(Match("Where\n\"% J Smith 7 Fir Rd, East Dover, ME\"\n"
                    "\"3 units 7 Fir Rd, East Dover\"\n\"3 units 12 Elm St, East Dover, ME\"\n",
                    "--column Where", "towns"),
              HasSubstr("\n2 matched, 0 tied, 1 unmatched\n"));
}

// A table may begin with rows that say little of it.
TEST_F(CustomerTables, AreKnownByAllTheirRows) {
  std::string csv = "Where,City,Address 2\n";
  // 2000 rows without a town come first, then 1000 with Dover, and the only value of Address 2 is
  // in row 3001. A host that judged by the first rows would miss both columns. The 2000 rows and
  // the last one are tied, as 12 Elm St is in two towns, which makes 2001.
  for (int i = 0; i < 3000; ++i) csv += i < 2000 ? "12 Elm St,,\n" : "12 Elm St,Dover,\n";
  EXPECT_THAT(Match(csv + ",,12 Elm St\n"),
              AllOf(HasSubstr("Street from Where and \"Address 2\", City from City\n"),
                    HasSubstr("\n1000 matched, 2001 tied, 0 unmatched\n")));
  // The rows of these have no numbers by which some could be chosen.
  Run("load a.csv in.gpkg/rows");
  // The view and the table without rowid are made with SQLite directly. Where is a keyword in SQL,
  // so the column needs quotes. The condition drops the last row, whose Where is empty, so keyed
  // has 3000 rows and no Address 2.
  sqlite3* file = nullptr;
  ASSERT_EQ(sqlite3_open((folder_.Native() + "/in.gpkg").c_str(), &file), SQLITE_OK);
  EXPECT_EQ(sqlite3_exec(file,
                         "CREATE VIEW viewed AS SELECT * FROM rows;"
                         "CREATE TABLE keyed (id TEXT PRIMARY KEY, \"Where\", City) "
                         "WITHOUT ROWID; INSERT INTO keyed SELECT rowid, \"Where\", City "
                         "FROM rows WHERE \"Where\" <> ''",
                         nullptr, nullptr, nullptr),
            SQLITE_OK);
  sqlite3_close(file);
  for (const std::string table : {"viewed", "keyed"}) {
    // Stops after "Where" because only the view still has Address 2. The tied rows are left out
    // too, as they differ by one; the 1000 rows with a town are the same in both.
    EXPECT_THAT(Run("table houses in.gpkg/" + table + " out.gpkg/" + table).text,
                AllOf(HasSubstr("Street from Where"), HasSubstr("\n1000 matched")));
  }
}

// A locator can be taken to another machine without them.
TEST_F(CustomerTables, NeedNoStylesButWholeOnes) {
  // The locators were created in SetUp while the styles could still be found. From here the host
  // looks in a folder that has none. TearDown unsets the variable, so it need not be put back
  // here.
  setenv("VREL_HOME", folder_.Native().c_str(), 1);
  const std::string csv = "Street,City,State\n7 Fir Rd,Salem,ME\n12 Elm St,Dover,ME\n";
  EXPECT_THAT(Match(csv), HasSubstr("\n2 matched, 0 tied, 0 unmatched\n"));
  std::filesystem::create_directories(folder_.Native() + "/Locators/shared");
  // An element that is never closed is no valid XML. Missing styles are fine, but one that is
  // there and broken must be reported, although the same rows matched a moment ago.
  Write("Locators/shared/address.xml", "<address>");
  EXPECT_THAT(Match(csv), HasSubstr("shared/address.xml cannot be read"));
}

// Whenever the host is killed or cancelled, the next one makes the table anew, also with other columns.
TEST_F(CustomerTables, AreMatchedAsAWholeOrNotAtAll) {
  constexpr int kRows = 500;
  std::string csv = "Address\n";
  for (int i = 0; i < kRows; ++i) csv += std::to_string(i) + " Elm St Salem\n";
  Write("many.csv", csv);
  // Has to succeed: without this table each matching run below would fail, and the loop would take
  // that for a killed host.
  ASSERT_EQ(Run("load many.csv in.gpkg/many").status, 0);
  bool is_cancelled = false;
  // Alternates between INT, a user's cancel, and KILL, which a process cannot catch, so that the
  // host gets no chance to tidy up. Timeout gives a status other than 0 when the time ran out, and
  // that of the host when it finished earlier.
  const auto is_killed = [&](double seconds) {
    is_cancelled = !is_cancelled;
    return RunCommand("cd " + folder_.Native() + " && timeout -s " +
                      (is_cancelled ? "INT " : "KILL ") + std::to_string(seconds) +
                      " " VREL_HOST " table houses in.gpkg/many out.gpkg/many")
               .status != 0;
  };
  // The time grows from 0.1 seconds by a factor of 1.3, so the host is stopped at ever later
  // points of its work, in at most 25 runs. The first run that finishes in time ends the loop.
  for (double seconds = 0.1; seconds < 60 && is_killed(seconds); seconds *= 1.3) {
    // Loading under the same name, with the columns of the CSV file, tells what the stopped run
    // has left. If it succeeds, no table was in the way. If it fails, a table is there, and then
    // it must have all 500 rows.
    if (const HostOutput next = Run("load many.csv out.gpkg/many"); next.status != 0) {
      int32_t rows = 0;
      Host::OpenTable(folder_.Native() + "/out.gpkg/many")->CountRows(nullptr, &rows);
      EXPECT_EQ(rows, kRows) << next.text;
    }
    // Each round starts without the file, so that a table left by one run cannot be taken for the
    // work of the next.
    std::filesystem::remove(folder_.Native() + "/out.gpkg");
  }
}

// One address has 100,000 digits, so that its table outgrows the file size allowed below.
TEST_F(CustomerTables, LeaveNoNewFileWithoutRoom) {
  Write("a.csv", "Address\n" + std::string(100'000, '5') + " Elm St Salem\n");
  // Loaded before the limit applies, so in.gpkg exists as input and as a file that must outlive a
  // failed write.
  Run("load a.csv in.gpkg/a");
  for (const std::string work : {"load a.csv ", "table houses in.gpkg/a "}) {
    for (const std::string file : {"in.gpkg", "out.gpkg"}) {
      // The limit is set in the shell that starts the host, so it does not hold for the test
      // itself. Going over it normally kills a process with the signal XFSZ. Ignored by the trap,
      // which the host inherits, it becomes a write error that the host can report with status 2.
      EXPECT_EQ(
          RunCommand("cd " + folder_.Native() +
                     " && ulimit -f 100 && trap '' XFSZ && " VREL_HOST " " + work + file + "/b")
              .status,
          2);
      // A failed command may not remove a file that was there before, nor leave one behind that it
      // has begun. So in.gpkg stays in each of the four cases and out.gpkg does not.
      EXPECT_EQ(std::filesystem::exists(folder_.Native() + '/' + file), file == "in.gpkg") << work;
    }
  }
}

// A CSV file holds only text, so the table with a binary column is built through the library
// instead of the load command.
TEST_F(CustomerTables, MayHoldPictures) {
  const ComPtr<IFieldsEdit> fields = NewFields();
  fields->AddField(NewField(u"Photo", kFieldBinary).Get());
  fields->AddField(NewField(u"Where", kFieldText).Get());
  Host::NewTable table(folder_.Native() + "/in.gpkg/photos");
  table.Create(fields.Get());
  const auto photo = CreateObject<IMemoryBlob>(kMemoryBlobClass);
  ComPtr<ICursor> cursor;
  ComPtr<IRowBuffer> row;
  photo->PutBytes(reinterpret_cast<const uint8_t*>("GIF"), 3);
  table->OpenInsertCursor(VARIANT_TRUE, cursor.Out());
  table->NewRowBuffer(row.Out());
  // The fields are looked up by name, so the values do not depend on where the new table puts its
  // columns.
  row->SetValue(FindField(table.Get(), u"Photo"), Variant(photo));
  row->SetValue(FindField(table.Get(), u"Where"), Variant(u"12 Elm St, Dover"));
  // Insert and flush are asserted, and the table is kept only after both, because the host reads
  // it from another process. A failure here would otherwise look like a fault in matching.
  ASSERT_EQ(cursor->InsertRow(row.Get(), nullptr), S_OK);
  ASSERT_EQ(cursor->Flush(), S_OK);
  table.Keep(nullptr);
  EXPECT_THAT(Run("table houses in.gpkg/photos out.gpkg/photos").text,
              HasSubstr("Address from Where\n1 matched"));
}

// Classic locators ask for the whole place in their field Zone.
TEST_F(CustomerTables, HaveAllThatTellsThePlaceForAZone) {
  // Here Elm St is in Salem and Fir Rd in Dover, unlike the houses of the fixture, where Fir Rd is
  // in Salem. Each street has numbers up to 99, so 12 is on both.
  Write("streets.csv",
        "left_from,left_to,right_from,right_to,name,suffix_type,left_city,left_zip,state,wkt\n"
        "1,99,2,98,Elm,St,Salem,04998,ME,\"LINESTRING (-69.2 43.2, -69.2 43.3)\"\n"
        "1,99,2,98,Fir,Rd,Dover,04997,ME,\"LINESTRING (-69.4 43.2, -69.4 43.3)\"\n");
  Run("load streets.csv town.gpkg/streets");
  Run("create classic classic_streets town.gpkg/streets");
  // The first row matches by its town and the third by its zip alone, so the zip must be part of
  // Zone. The second fails, as Elm St is not in Dover.
  const std::string rows = "12 Elm St,Salem,ME,\n12 Elm St,Dover,ME,\n12 Fir Rd,,,04997\n";
  EXPECT_THAT(Match("Street,City,State,Zip\n" + rows, "", "classic"),
              AllOf(HasSubstr("Street from Street, Zone from City and State and Zip\n"),
                    HasSubstr("\n2 matched, 0 tied, 1 unmatched\n")));
  // Once the user names a column for Zone, state and zip are no longer added to it.
  EXPECT_THAT(Match("Street,City,State,Zip\n" + rows, "--column Zone=City", "classic"),
              HasSubstr("Street from Street, Zone from City\n"));
  // The joined column goes to Zone as a whole. No match is right here, since these streets have
  // Elm St only in Salem.
  EXPECT_THAT(Match("Street,City State Zip\n12 Elm St,Dover ME 04997\n", "", "classic"),
              AllOf(HasSubstr("Zone from \"City State Zip\"\n"), HasSubstr("\n0 matched")));
  EXPECT_THAT(Match("Street\n12 Elm St\n", "", "classic"), HasSubstr("without a column: Zone\n"));
}

// That of a branch is none, though many customers live there.
TEST_F(CustomerTables, AreMatchedInAnyTownOnlyIfThatIsTold) {
  // Taking Branch for the town would lose 7 Fir Rd, which is in Salem and not in Dover. Without it
  // three of the addresses are in one town only, and 12 Elm St is tied. All four are still counted
  // as having no town, the matched ones too.
  EXPECT_THAT(
      Match(
          "Address,Branch\n7 Fir Rd,Dover\n12 Oak St,Dover\n12 N Oak St,Dover\n12 Elm St,Dover\n"),
      AllOf(HasSubstr("Address from Address\n3 matched, 1 tied, 0 unmatched\n"),
            HasSubstr(
                "\n  4 of them have no town, and may lie in another one than was found\n  If")));
  // The second call of Match in this test, hence in.gpkg/2_town. The remedy offered is a query
  // that adds the town as a column called city.
  EXPECT_THAT(Match("Address\n7 Fir Rd\n"),  // also where only one town was found
              AllOf(HasSubstr("\n  1 of them has no town"),
                    HasSubstr("makes a table in.gpkg/2_town that says so"),
                    HasSubstr(" AS city FROM \\\"2\\\"\"\n")));
  // Joined cells of a spreadsheet.
  EXPECT_THAT(Match("Town,Address\nSalem,7 Fir Rd\n,12 Elm St\n,\"12 Oak St, Dover\"\n"),
              HasSubstr("  1 of them has no town, and may lie in another one than was found\n"));
  // The towns stand within the addresses, so no column is needed for them and the warning must
  // stay away.
  EXPECT_THAT(Match("Where\n\"7 Fir Rd, Salem\"\n\"12 Oak St, Dover\"\n"),
              AllOf(HasSubstr("Address from Where\n2 matched"), Not(HasSubstr("no town"))));
  // Nor does the locator know countries.
  EXPECT_THAT(Match("Address,City,Country\n12 Elm St,Dover,Germany\n"),
              HasSubstr("\n  not read: Country. Addresses of"));
}

// Covers the forms an instruction may take: a column alone, FIELD=COLUMN, one field given twice,
// and names with unusual characters.
TEST_F(CustomerTables, AreReadAsTheUserSays) {
  const std::string one = "\n1 matched, 0 tied, 0 unmatched\n";
  // What is not said is still found.
  EXPECT_THAT(Match("Where,City\n12 Elm St,Dover\n", "--column Where"),
              AllOf(HasSubstr("Street from Where, City from City\n"), HasSubstr(one)));
  // Which says nothing as a name, so the town is read only because the user says so.
  EXPECT_THAT(Match("Address,Which\n12 Elm St,Dover\n", "--column City=Which"),
              AllOf(HasSubstr("Street from Address, City from Which\n"), HasSubstr(one)));
  // The whole address is in All, so City must be left alone: it says Salem, while the address is
  // in Dover.
  EXPECT_THAT(Match("All,City\n\"12 Elm St, Dover\",Salem\n", "--column Address=All"),
              AllOf(HasSubstr("Address from All\n"), HasSubstr(one)));
  EXPECT_THAT(
      Match("A,B,City\nPO Box 462,12 Elm St,Dover\n", "--column Street=A --column Street=B"),
      HasSubstr(one));
  // A street, and no state.
  EXPECT_THAT(
      Match("Where,X-St,City\n12 Elm St,Fir Rd,Dover\n", "Street=Where Street=X-St"),
      AllOf(HasSubstr("Street from Where and \"X-St\", City from City\n  without a column: State"),
            HasSubstr(one)));
  // A name in brackets is no list.
  for (const std::string way : {"--column ", "--column=", ""}) {
    // The option can be written in three ways. The column is really called [Where,City=Secret],
    // though it looks like a list with an assignment. Where and Secret exist as well and give 7
    // Fir Rd in Salem, also a match, so the sentence has to show which column was read.
    EXPECT_THAT(Match("Where,Secret,\"[Where,City=Secret]\"\n7 Fir Rd,Salem,\"12 Elm St, Dover\"\n",
                      way + "'[Where,City=Secret]'"),
                AllOf(HasSubstr("Address from \"[Where,City=Secret]\"\n"), HasSubstr(one)));
  }
  const std::string both =
      "Billing Street,Billing City,Shipping House No,Shipping Street,Shipping City\n"
      "7 Fir Rd,Salem,12,Elm St,Dover\n";
  // The shipping address has its number in a separate column, yet the question names only its
  // street.
  EXPECT_THAT(Match(both), HasSubstr("meant, 'Billing Street' or 'Shipping Street'"));
  // Street or house number, either one picks the whole shipping address, with its town.
  for (const std::string any : {"Street", "House No"}) {
    EXPECT_THAT(
        Match(both, "--column 'Shipping " + any + "'"),
        AllOf(HasSubstr("Street from \"Shipping House No\" and \"Shipping Street\", City from "
                        "\"Shipping City\"\n"),
              HasSubstr(one)));
  }
  // The column named has town and state together. It brings the street that shares its B, and the
  // two are read as one address.
  EXPECT_THAT(Match("A Street,A City State,B Street,B City State\n7 Fir Rd,Salem ME,12 Elm St,"
                    "Dover ME\n",
                    "--column 'B City State'"),
              AllOf(HasSubstr("Address from \"B Street\" and \"B City State\"\n"), HasSubstr(one)));
}

// Somebody corrects the addresses in the table of answers, and matches it again. Locators may have been sent, and call
// their answers anything.
TEST_F(CustomerTables, KeepAllTheirColumnsWithEachLocator) {
  std::stringstream definition;
  definition << std::ifstream(folder_.Native() + "/houses.loc.xml").rdbuf();
  // Makes a variant of the houses locator: two of its files are copied as they are, and the
  // definition is written with one change.
  const auto send = [&](const std::string& name, const std::string& old, const std::string& in) {
    for (const std::string end : {".loc", ".lox"}) {
      std::filesystem::copy(folder_.Native() + "/houses" + end,
                            folder_.Native() + '/' + name + end);
    }
    Write(name + ".loc.xml", std::regex_replace(definition.str(), std::regex(old), in));
  };
  // Adds an answer that always has the same value and bears the name of a column customers may
  // have. If it replaced theirs, EVIL would stand where DE11 was.
  send("Sent", "</outputs>",
       R"(<output name="iban" type="string" length="60"><format><component_value component="None" )"
       R"(defaultValue="EVIL"/></format></output></outputs>)");
  // Takes away the answer Status, which the last check needs.
  send("Bare", R"(<output component="Status"[^>]*/>)", "");
  Run("combine Both Sent houses");
  // Apart from the address, the columns have names that answers could have as well, each with a
  // value that can be recognised again. The table becomes in.gpkg/1, where the chain below starts.
  Match(
      "Rank,Status,Match_type,Loc_name,Shape,iban,City,Address\n"
      "gold,old,kind,name,round,DE11,Dover,12 Elm St\n");
  std::string from = "in.gpkg/1";
  // The answers of each round are the input of the next. Houses comes twice, so the last round
  // also meets columns that the same locator has added before.
  for (const std::string locator : {"houses", "Sent", "Both", "houses"}) {
    const std::string to = "again.gpkg/" + std::to_string(++tables_);
    EXPECT_THAT(Run("table " + locator + ' ' + from + ' ' + to).text,
                AllOf(HasSubstr("Street from Address, City from City\n"),
                      HasSubstr("\n1 matched, 0 tied, 0 unmatched\n  found: 1 house\n")));
    const ComPtr<ITable> table = Host::OpenTable(folder_.Native() + '/' + to);
    const StringArray columns = {u"Rank",  u"Status", u"Match_type", u"Loc_name",
                                 u"Shape", u"iban",   u"City",       u"Address"};
    // Checks the customer's eight values after each round. An empty table would not reach the
    // comparison, but the text above has already shown one match.
    Host::ForEachRow(table.Get(), columns, [](const StringArray& texts) {
      EXPECT_EQ(Host::Joined(texts), "gold, old, kind, name, round, DE11, Dover, \"12 Elm St\"");
    });
    from = to;
  }
  // Answers bear the prefix vrel_, which keeps them apart from the customer's columns. They can
  // still be read as an address if the user names them.
  EXPECT_THAT(Run("table houses " + from + " out.gpkg/b --column vrel_Match_addr").text,
              HasSubstr("Street from vrel_Match_addr, "));
  // Nobody could tell which rows it has found.
  EXPECT_THAT(Run("table Bare " + from + " out.gpkg/c").text, HasSubstr("Bare lack the Status"));
}

// Databases are exported so that the key tells the rows of the GeoPackage apart.
TEST_F(CustomerTables, GiveTheirOwnKeyToTheAnswers) {
  // Creates in.gpkg/1, which is then changed with SQLite directly to look like an exported
  // database.
  Match("address,city\n12 Elm St,Dover\n");
  sqlite3* file = nullptr;
  ASSERT_EQ(sqlite3_open((folder_.Native() + "/in.gpkg").c_str(), &file), SQLITE_OK);
  // SQLite ignores case only for ASCII letters, so état and État are two columns to it. The key
  // gets another name and the value 4711, which a newly numbered row would not have.
  EXPECT_EQ(sqlite3_exec(file,
                         "ALTER TABLE \"1\" RENAME OBJECTID TO customer_id;"
                         "ALTER TABLE \"1\" ADD COLUMN état DEFAULT 'a';"
                         "ALTER TABLE \"1\" ADD COLUMN État DEFAULT 'b';"
                         "UPDATE \"1\" SET customer_id = 4711",
                         nullptr, nullptr, nullptr),
            SQLITE_OK);
  sqlite3_close(file);
  Run("table houses in.gpkg/1 out.gpkg/keyed");
  ASSERT_EQ(sqlite3_open((folder_.Native() + "/out.gpkg").c_str(), &file), SQLITE_OK);
  std::string row;
  // Joining with || gives NULL as soon as one part is NULL, so a lost value leaves the text empty.
  // The second of the two similar names is expected as in_État.
  EXPECT_EQ(sqlite3_exec(
                file, "SELECT customer_id || état || in_État FROM keyed",
                [](void* out, int, char** values, char**) {
                  *static_cast<std::string*>(out) = values[0] ? values[0] : "";
                  // Any other value would make sqlite3_exec stop and return an error.
                  return 0;
                },
                &row, nullptr),
            SQLITE_OK);
  sqlite3_close(file);
  // The key 4711, then a and b, each from its own column.
  EXPECT_EQ(row, "4711ab");
}

// The reasons should add up for the user: a locator without towns, an unusable number, rows
// without an address, and towns in which nothing was found.
TEST_F(CustomerTables, TellWhyRowsWereNotFound) {
  // A table of one town's houses that does not name it.
  EXPECT_THAT(Match("Address,City\n12 Elm St,Denver\n", "", "own"),
              AllOf(HasSubstr("does not know towns"), HasSubstr("0 matched, 0 tied, 1 unmatched")));
  // The link points to nothing. A check that follows links would call the name free, so the folder
  // offered below has to be result-2.
  std::filesystem::create_symlink("nowhere", folder_.Native() + "/result");
  // Of seven rows, 12 Elm St is found in Dover and in Salem, and "12-Jan", a number that a
  // spreadsheet turned into a date, still leads to its street. One row is empty, and two are in
  // Denver, where nothing was found. Nowhere Rd belongs to neither group, as other rows were found
  // in Dover.
  EXPECT_THAT(
      Match("House No,Street,City\n12-Jan,Elm St,Dover\n12,Elm St,Dover\n12,Elm St,Salem\n"
            "1,Elm St,Denver\n2,Ash St,Denver\n,,\n3,Nowhere Rd,Dover\n"),
      AllOf(HasSubstr("In 1 row the house number cannot be used, such as \"12-Jan\" in the column "
                      "\"House No\""),
            HasSubstr("\n  found: 2 houses, 1 street\n"),
            HasSubstr("\n  not found: 1 without an address, 2 in towns where nothing was found\n"
                      "  GDAL lists the unmatched:\n  mkdir -m 700 result-2 && "
                      "GDAL_HTTP_PROXY=none: GDAL_HTTPS_PROXY=none: PROJ_NETWORK=OFF no_proxy= "
                      "NO_PROXY= ogr2ogr --config SPATIALITE_LOAD NO "
                      "result-2/unmatched.csv GPKG:out.gpkg 2 -where \"vrel_Status = 'U'\"\n")));
}

}  // namespace

}  // namespace Vrel
