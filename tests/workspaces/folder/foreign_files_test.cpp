// Whoever unpacks files from others into his folder of locators, or shares the folder with others, and
// then uses it, loses nothing.
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>
#include <map>

#include "file_locators.h"
#include "in_child.h"
#include "interfaces/workspaces/names/enum_locator.h"
#include "module/values/variants.h"
#include "platform/com/failure.h"
#include "workspaces/folder/kept_files.h"
#include "workspaces/manager/broker_files.h"
#include "workspaces/names/unique_locator_name.h"

namespace Vrel {

namespace {

namespace fs = std::filesystem;

// Each test starts with the locator Streets in its folder. Most of them note Everything(), let the
// workspace work among files that somebody else could have put there, and compare.
class ForeignFiles : public testing::Test, protected FileLocators {
 protected:
  void SetUp() override { AddStreets(); }

  // All files and folders with what they hold.
  std::map<std::string, std::string> Everything() const {
    std::map<std::string, std::string> files;
    for (const auto& entry : fs::recursive_directory_iterator(folder.Native())) {
      // The key is made for folders, too, with no bytes, so that a folder that appears or vanishes
      // is noticed. A link to a file shows the bytes of its target, because is_regular_file
      // follows links; a link to a folder is not entered.
      std::string& bytes = files[fs::relative(entry.path(), folder.Native())];
      if (entry.is_regular_file()) ReadWholeFile(ToWide(entry.path().string()), &bytes, 1 << 24);
    }
    return files;
  }
  // The names do not matter here. Listing them makes the workspace go through its files, which is
  // when it could act on leftovers.
  static void List(LocatorWorkspace* from) {
    ComPtr<IEnumLocatorName> names;
    EXPECT_EQ(S_OK, from->GetLocatorNames(ILocatorWorkspace::kBoth, nullptr, names.Out()));
  }
};

// These names are those of changes that were cut short.
TEST_F(ForeignFiles, AreNoLeftoversOfThisFolder) {
  ASSERT_TRUE(CreateFolder(folder / u"Taxes files"));
  ASSERT_TRUE(WriteWholeFile(folder / u"Taxes files/2025.txt", "due"));
  // Leads out of the folder and back into it: for a folder /tmp/abc this is "..\abc\Taxes files".
  // The last case also makes a folder that literally has this name, as a backslash is an ordinary
  // character for the file system.
  const std::string elsewhere =
      "..\\" + fs::path(folder.Native()).filename().string() + "\\Taxes files";
  // Maps the name of a file to its bytes; "/" as the bytes asks for a folder instead.
  const std::vector<std::map<std::string, std::string>> cases = {
      {{"A.loc", ""}, {"A=Streets.renaming", ""}},
      {{"A=Streets.renaming", ""}},
      {{"Streets.saving", ""}, {"Streets.old=loc", "CLSID = {}"}, {"Streets.old=xml", "<a/>"}},
      {{"A.loc", ""}, {"A=B.renaming", ""}, {"B.loc", "X = Taxes files\n"}},
      {{"A.loc", ""}, {"A=B.renaming", ""}, {"B.loc", "X = " + elsewhere}, {elsewhere, "/"}},
  };
  for (size_t i = 0; i < cases.size(); ++i) {
    for (const auto& [name, bytes] : cases[i]) {
      const std::string path = folder.Native() + "/" + name;
      // Both branches are cast to void because a conditional expression needs one type, and these
      // give a bool and a stream.
      bytes == "/" ? void(fs::create_directory(path)) : void(std::ofstream(path) << bytes);
    }
    const auto before = Everything();
    List(workspace.Get());
    EXPECT_EQ(before, Everything()) << i;
    // All cases share one folder, so what this one has added must go before the next is set up.
    for (const auto& [name, bytes] : cases[i]) fs::remove(folder.Native() + "/" + name);
  }
}

// Whoever reads a folder of somebody else, or one that both may write, ends none of his changes there.
TEST_F(ForeignFiles, OfOtherUsersAreNotActedUpon) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can be two users";
  // The first two modes let everybody write to a folder of root, with and without the sticky bit.
  // With 0755 the folder belongs to user 65534 instead, so that root reads the folder of somebody
  // else.
  for (const mode_t mode : {01777, 0777, 0755}) {
    ASSERT_EQ(0, chmod(folder.Native().c_str(), mode));
    ASSERT_EQ(0, chown(folder.Native().c_str(), mode == 0755 ? 65534 : 0, 0));
    // The child returns 1 when it has left its files behind and 0 when it could not take the
    // claim, so the 1 shows that there is something to act upon. As _exit runs no destructors, the
    // claim is not given back.
    EXPECT_EQ(1, InChild(/*ordinary=*/true, [&] {
                PathClaim claim;
                if (!claim.Take(folder / u"Streets.saving")) return 0;
                WriteWholeFile(folder / u"Streets.old=loc", "CLSID = {}");
                _exit(1);  // as if killed
              }));
    const auto before = Everything();
    List(workspace.Get());
    EXPECT_EQ(before, Everything()) << std::oct << mode;
    ASSERT_TRUE(DeleteFile(folder / u"Streets.saving") && DeleteFile(folder / u"Streets.old=loc"));
  }
}

// They may not write what somebody else's killed program has left of a locator of that name.
TEST_F(ForeignFiles, AreNotInTheWayOfANewLocator) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can be two users";
  ASSERT_EQ(0, chmod(folder.Native().c_str(), 0777));
  EXPECT_EQ(1, InChild(/*ordinary=*/true, [&] {
              // The claim is spelled in lower case although the locator is to be called Copy, just
              // as global.adding below belongs to Global.
              PathClaim claim;
              if (!claim.Take(folder / u"copy.adding")) return 0;
              WriteWholeFile(folder / u"Copy.lox", "a part");
              _exit(1);  // as if killed
            }));
  EXPECT_EQ(0, InChild(false, [&] {
              // The group has to change first: once the user is no longer root, setgid would be
              // refused. The results 1 and 2 tell a failed change of user from a failed copy.
              if (setgid(1234) != 0 || setuid(1234) != 0) return 1;
              return workspace->CopyLocator(u"Streets", u"Copy") == S_OK ? 0 : 2;
            }));
}

// Who rebuilds the locators of a folder that others may write, as a nightly job does, tells them nothing that they may
// not read: the definition may name any table.
TEST_F(ForeignFiles, GetNoRowsOfPrivateTables) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can be two users";
  const std::string table = folder.Native() + "/private/town.gpkg";
  fs::create_directory(folder.Native() + "/private");
  fs::rename(folder.Native() + "/town.gpkg", table);
  AddStreets(u"Streets", [&](String* definition) {
    // The 9 is the length of "town.gpkg", so that just the name of the file is replaced and the
    // rest of the definition stays.
    definition->replace(definition->find(u"town.gpkg"), 9, u"private/town.gpkg");
  });
  // This does not go into subfolders: the locator and its definition now belong to user 65534,
  // while the table in private remains with root.
  for (const auto& file : fs::directory_iterator(folder.Native())) {
    if (file.is_regular_file()) ASSERT_EQ(0, chown(file.path().c_str(), 65534, 65534));
  }
  chmod(folder.Native().c_str(), 0755);
  // The table can be kept from others in two ways: by its own mode 0600, or by a folder of mode
  // 0700 that they cannot pass although the table itself is 0644. Root could read it in all three
  // cases, so a refusal has to come from who owns the locator's files.
  for (const auto& [closed, rights, wanted] :
       {std::tuple{0755, 0644, S_OK}, {0755, 0600, E_ACCESSDENIED}, {0700, 0644, E_ACCESSDENIED}}) {
    chmod((folder.Native() + "/private").c_str(), closed);
    chmod(table.c_str(), rights);
    if (rights == 0644) DeleteFile(folder / u"Streets.lox");  // by which the new one could go
    EXPECT_EQ(wanted, workspace->RebuildLocator(u"Streets", nullptr));
    if (wanted != S_OK)
      EXPECT_THAT(ToUtf8(TakeErrorText()), testing::HasSubstr("/private/town.gpkg"));
  }
}

// The entry would be open to those from whom the table is kept.
TEST_F(ForeignFiles, KeepTheirIndexWhereTheEntryCannotBeWritten) {
  chmod(folder.Native().c_str(), 0755);
  // The index and the table are closed to others, but the entry Streets.loc keeps its mode. It is
  // the entry that the error has to name.
  for (const char* file : {"/Streets.lox", "/town.gpkg"})
    chmod((folder.Native() + file).c_str(), 0600);
  // The identity is compared and not the bytes, as a rebuilt index could hold the same bytes and
  // still be another file.
  String before, after;
  ASSERT_TRUE(GetFileIdentity(folder / u"Streets.lox", &before));
  EXPECT_TRUE(Failed(workspace->RebuildLocator(u"Streets", nullptr)));
  EXPECT_THAT(ToUtf8(TakeErrorText()), testing::HasSubstr("/Streets.loc is open to users who"));
  ASSERT_TRUE(GetFileIdentity(folder / u"Streets.lox", &after));
  EXPECT_EQ(before, after);
}

// Who may write a part that the definition includes names the tables, too.
TEST_F(ForeignFiles, NameNoPrivateTablesInAPart) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can be two users";
  const std::string part = folder.Native() + "/place.xml";
  chmod(folder.Native().c_str(), 0755);
  fs::create_directory(folder.Native() + "/private");
  chmod((folder.Native() + "/private").c_str(), 0700);
  fs::rename(folder.Native() + "/town.gpkg", folder.Native() + "/private/town.gpkg");
  std::string definition;
  ASSERT_TRUE(ReadWholeFile(folder / u"Streets.loc.xml", &definition, 1 << 24));
  // Cuts out the element with both of its tags; find gives the start of the closing tag, hence the
  // added length. If the opening tag is missing, begin is npos, the greatest value, and the
  // ASSERT_LT below fails.
  const size_t begin = definition.find("<workspace_properties>"),
               end = definition.find("</workspace_properties>") + strlen("</workspace_properties>");
  ASSERT_LT(begin, end);
  std::string place = definition.substr(begin, end - begin);
  std::ofstream(part) << place.replace(place.find("town.gpkg"), 9, "private/town.gpkg");
  definition.replace(begin, end - begin, "<include uri=\"place.xml\"/>");
  // The same files are tried with two owners of the part. User 65534 could have named the table,
  // so the rebuild has to fail; with root as the owner it has to work, which shows that an include
  // as such is no obstacle.
  for (const uid_t owner : {65534, 0}) {
    // Written anew for both owners, so that the second rebuild starts from the same definition as
    // the first.
    ASSERT_TRUE(WriteWholeFile(folder / u"Streets.loc.xml", definition));
    ASSERT_EQ(0, chown(part.c_str(), owner, 0));
    EXPECT_EQ(owner == 0, Succeeded(workspace->RebuildLocator(u"Streets", nullptr)));
    const std::string reason = ToUtf8(TakeErrorText());
    // Checked in both directions: the reason has to be given for the other owner and must not
    // appear for root.
    EXPECT_EQ(owner != 0, reason.find("/place.xml leads to ") != reason.npos) << reason;
  }
}

// Whatever leads to the folder: what a killed process has kept there may be closed to whoever has written that.
TEST_F(ForeignFiles, LoseNoLocatorThatIsClosedToTheirMaker) {
  const std::string entry = folder.Native() + "/Streets.loc";
  chmod(entry.c_str(), 0600);
  const auto before = Everything();
  EXPECT_EQ(0, InChild(false, [&] {
              const LocatorClaim claim(folder / u"", u"Streets");
              const KeptFiles kept(folder / u"", u"Streets");
              // Now the entry exists just as what KeptFiles has put aside. The _exit keeps the
              // destructors of claim and kept from running, as when the process is killed; the
              // return after it merely gives the lambda its result type.
              fs::remove(entry);
              _exit(0);
              return 1;
            }));
  {
    // Lasts until the end of the block, so that Finish works on behalf of somebody who may not
    // read the entry with its mode 0600, while Everything() below is called as the user himself
    // again.
    const OnBehalfOf colleague({{"/his.loc", 7, 7}});
    KeptFiles::Finish(folder / u"", u"Streets.saving");
  }
  EXPECT_EQ(before, Everything());
}

// Nor do others learn from what they are sent how the user calls his folders.
TEST_F(ForeignFiles, DoNotTellWhereALocatorLies) {
  for (const auto& [name, bytes] : Everything()) {
    // Covers Streets.loc and Streets.loc.xml, but not the index Streets.lox.
    if (!name.starts_with("Streets.loc")) continue;
    EXPECT_THAT(bytes, testing::Not(testing::HasSubstr(folder.Native()))) << name;
  }
}

// "\\" is a separator in every path: a file of this name would be copied over that of the user.
TEST_F(ForeignFiles, LeaveNoFolderThatTheyAreCopiedTo) {
  // The depth matters for the name with the backslashes below. Four steps up from here lead to
  // sent, where a .bashrc lies; four steps up from home/package/words/Freq/Streets lead to home,
  // where the user has his own.
  const std::string index = "/sent/files/words/Freq/Streets";
  fs::create_directories(folder.Native() + index);
  fs::create_directories(folder.Native() + "/home/package");
  ASSERT_TRUE(WriteWholeFile(folder / u"sent/.bashrc", "theirs"));
  std::ofstream(folder.Native() + index + "/Streets.loc.xml") << "<locators/>";
  ASSERT_TRUE(WriteWholeFile(folder / u"home/.bashrc", "mine"));
  // A single file whose name has backslashes in it. The three contents "x", "theirs" and "mine"
  // differ, so the last check notices both a copy of this file and one of the file that its name
  // would lead to.
  std::ofstream(folder.Native() + index + "/..\\..\\..\\..\\.bashrc") << "x";
  const auto broker = NewPropertySet();
  broker->SetProperty(u"BrokerDataFolder", Variant(folder / u"sent/files/words"));
  CopyBrokerFiles({}, broker.Get(), /*relative=*/true, [&] { return folder / u"home/package"; });
  // Without this the test would also pass if nothing were copied at all.
  EXPECT_TRUE(FileExists(folder / u"home/package/words/Freq/Streets/Streets.loc.xml"));
  EXPECT_EQ("mine", Everything()["home/.bashrc"]);
}

// Only what brokers read goes into a package, whatever a sent one names.
TEST_F(ForeignFiles, TakeNoSecretsAlong) {
  const std::string home = folder.Native() + "/home", index = home + "/words/Freq/Streets";
  fs::create_directories(index + "/.ssh");
  fs::create_directories(folder.Native() + "/package");
  // The name alone does not decide: bank.xml and names.xml have the same extension and stand in
  // the same property, but just the one with locators in it is wanted. Likewise id_rsa is listed
  // as a file of priorities beside a real one.
  for (const auto& [name, bytes] :
       std::map<std::string, std::string>{{"/id_rsa", "-----BEGIN KEY-----\n"},
                                          {"/bank.xml", "<accounts/>"},
                                          {"/priorities", "USA 2.5\n"},
                                          {"/names.xml", "<locators><locator/></locators>"},
                                          {"/words/diary.txt", "Dear"},
                                          {"/words/Freq/Streets/Streets.loc.xml", "<locators/>"},
                                          {"/words/Freq/Streets/0.frqb", "words"},
                                          {"/words/Freq/Streets/id_rsa", "key"},
                                          {"/words/Freq/Streets/.ssh/id_rsa", "key"}}) {
    std::ofstream(home + name) << bytes;
  }
  // The name is like that of an index file, but the link leads to the key.
  fs::create_symlink(home + "/id_rsa", index + "/0.ggd");
  CreateWorkspaceFile((folder / u"home/answers.gpkg").c_str());
  // Begins like a database, but unlike answers.gpkg it was not made as a workspace.
  std::ofstream(home + "/cookies.sqlite") << "SQLite format 3";

  const auto broker = NewPropertySet();
  broker->SetProperty(u"BrokerDataFolder", Variant(folder / u"home/words"));
  broker->SetProperty(
      u"CountryPrioritiesPath",
      StringArrayToSafeArray({folder / u"home/id_rsa", folder / u"home/priorities"}));
  // The last element is the folder home itself, which must not be taken along as a whole.
  broker->SetProperty(u"CL.Localization",
                      StringArrayToSafeArray({folder / u"home/names.xml", folder / u"home/bank.xml",
                                              folder / u"home"}));
  broker->SetProperty(
      u"HotFix.FeatureService",
      StringArrayToSafeArray({folder / u"home/cookies.sqlite", folder / u"home/answers.gpkg"}));
  CopyBrokerFiles({}, broker.Get(), /*relative=*/true, [&] { return folder / u"package"; });
  std::string packed;
  for (const auto& entry : fs::recursive_directory_iterator(folder.Native() + "/package")) {
    if (!entry.is_directory()) packed += entry.path().filename().string() + "\n";
  }
  EXPECT_THAT(DelimitedList(ToWide(packed), u"\n", true, true),
              testing::UnorderedElementsAre(u"Streets.loc.xml", u"0.frqb", u"priorities",
                                            u"names.xml", u"answers.gpkg"));
}

// The index of a sent locator may be a link.
TEST_F(ForeignFiles, AreNoWayToFilesOfTheUser) {
  const std::string index = folder.Native() + "/Streets.lox";
  // The second text is UTF-16 with a byte order mark: 2 bytes and 6 characters of 2 bytes make 14.
  // The length is given because the text holds zero bytes. The literal is split after \xFE because
  // the d that follows would be read as another hexadecimal digit.
  const std::string due = "due: 120", wide(
                                          "\xFF\xFE"
                                          "d\0u\0e\0\n\0\n\0a\0",
                                          14);
  for (const std::string& text : {due, wide}) {
    ASSERT_TRUE(WriteWholeFile(folder / u"Taxes.txt", text));
    fs::remove(index);
    fs::create_symlink("Taxes.txt", index);
    // The rebuild has to succeed and yet leave the target of the link as it was.
    EXPECT_EQ(S_OK, workspace->RebuildLocator(u"Streets", nullptr));
    EXPECT_EQ(text, Everything()["Taxes.txt"]);
  }
  fs::remove(index);
  // A plain file that is no index does not stop a rebuild either.
  ASSERT_TRUE(WriteWholeFile(folder / u"Streets.lox", "damaged"));
  EXPECT_EQ(S_OK, workspace->RebuildLocator(u"Streets", nullptr));
}

// Nor to another locator of the user: what is changed gets files of its own.
TEST_F(ForeignFiles, AreNoWayToAnotherLocator) {
  fs::create_directory(folder.Native() + "/new");
  for (const char* file : {"Streets.lox", "Streets.loc.xml", "town.gpkg"}) {
    fs::create_symlink(std::string("../") + file, folder.Native() + "/new/" + file);
  }
  const auto live = [&] {
    auto files = Everything();
    // The folder new itself stays in the map, since its key has no slash at the end; what lies in
    // it is left out.
    std::erase_if(files, [](const auto& file) { return file.first.starts_with("new/"); });
    return files;
  };
  const auto before = live();
  const auto place = LocatorWorkspace::Open(folder / u"new");
  // The entry is a real copy while the definition, the index and the table are links, so a write
  // through one of those would show up in live().
  fs::copy_file(folder.Native() + "/Streets.loc", folder.Native() + "/new/Streets.loc");
  EXPECT_EQ(S_OK, place->RebuildLocator(u"Streets", nullptr));
  EXPECT_EQ(before, live());

  // Frees the name for AddLocator by taking away just the entry; the other files in new are not
  // touched here.
  fs::remove(folder.Native() + "/new/Streets.loc");
  AddStreets(u"Other");
  const auto with_other = live();
  EXPECT_EQ(S_OK, place->AddLocator(u"Streets", Open(u"Other").Get(), nullptr, nullptr, nullptr));
  EXPECT_EQ(with_other, live());
  EXPECT_EQ(S_OK, place->RebuildLocator(u"Streets", nullptr));
  EXPECT_EQ(with_other, live());
}

// A copy keeps the name that its sender has given it, unless files of the user have that, too.
TEST_F(ForeignFiles, TakeThePlaceOfNoneOfTheUser) {
  // One file with any of these extensions is enough to make the name taken, even without an entry
  // Global.loc.
  for (const char16_t* extension : {u".loc.xml", u".lox", u".locb"}) {
    // The slash binds before the plus, so the extension is appended to the whole path.
    ASSERT_TRUE(WriteWholeFile(folder / u"Global" + extension, "mine"));
    EXPECT_EQ(u"Global 2", MakeUniqueLocatorName(u"Global", workspace.Get()));
    PathClaim running;
    ASSERT_TRUE(running.Take(folder / u"global.adding"));
    EXPECT_EQ(u"Global 2", MakeUniqueLocatorName(u"Global", workspace.Get()));
    // Now there is no file, but the claim of a running process still keeps the name.
    DeleteFile(folder / u"Global" + extension);
    EXPECT_EQ(u"Global 2", MakeUniqueLocatorName(u"Global", workspace.Get()));
    ASSERT_TRUE(WriteWholeFile(folder / u"Global" + extension, "left"));
    // The same kind of file counts for nothing now, because the claim beside it has no owner any
    // more: it is the rest of a change that was cut short.
    running.Leave();  // as when it is killed
    EXPECT_EQ(u"Global", MakeUniqueLocatorName(u"Global", workspace.Get()));
    // The temporary claim ends with this statement, so that the next extension starts without one.
    EXPECT_TRUE(PathClaim().TakeOver(folder / u"global.adding"));
    DeleteFile(folder / u"Global" + extension);
  }
  EXPECT_EQ(u"Global", MakeUniqueLocatorName(u"Global", workspace.Get()));
}

// Nor are settings saved over those of another folder, unless the host says that they belong there.
TEST_F(ForeignFiles, AreNotSavedOverALocatorOfTheUser) {
  fs::create_directory(folder.Native() + "/sent");
  for (const char* file : {"/Streets.lox", "/Streets.loc.xml", "/Streets.loc"}) {
    fs::copy_file(folder.Native() + file, folder.Native() + "/sent" + file);
  }
  fs::create_directory_symlink("sent", folder.Native() + "/link");
  ComPtr<ILocator> sent;
  ComPtr<ILocatorWorkspaceName> place;
  ASSERT_EQ(S_OK, LocatorWorkspace::Open(folder / u"sent")->GetLocator(u"Streets", sent.Out()));
  // Makes the settings differ from those of the user's Streets, so that a save over it would
  // change the files.
  ASSERT_EQ(S_OK, sent->SetDescription(u"sent"));
  const auto before = Everything();
  EXPECT_EQ(E_INVALIDARG, workspace->SaveLocator(sent.Get()));
  EXPECT_THAT(ToUtf8(TakeErrorText()), testing::HasSubstr("To change Streets in "));
  EXPECT_EQ(before, Everything());
  // The link is another path to the folder that the locator came from, so this is no save into a
  // foreign folder.
  EXPECT_EQ(S_OK, LocatorWorkspace::Open(folder / u"link")->SaveLocator(sent.Get()));
  fs::remove_all(folder.Native() + "/sent");
  // With its own folder gone there is nothing left to compare with, and that must not count as a
  // match.
  EXPECT_EQ(E_INVALIDARG, workspace->SaveLocator(sent.Get()));

  ASSERT_EQ(S_OK, workspace->GetLocatorWorkspaceName(place.Out()));
  // This is how the host says that the settings belong here; the same call that was refused twice
  // then succeeds.
  ASSERT_EQ(S_OK, sent.As<ILocatorDatasetImpl>()->SetLocatorWorkspaceName(place.Get()));
  EXPECT_EQ(S_OK, workspace->SaveLocator(sent.Get()));
}

// So may its definition, which goes into a copy.
TEST_F(ForeignFiles, AreNoWayToDocumentsOfTheUser) {
  const std::string definition = folder.Native() + "/Streets.loc.xml", accounts = "<accounts/>";
  ASSERT_TRUE(WriteWholeFile(folder / u"accounts.xml", accounts));
  fs::create_directory(folder.Native() + "/data");
  fs::rename(definition, folder.Native() + "/data/Streets.loc.xml");
  // Puts a link to the target in place of the definition, writes through it and then reads. The
  // result of the read comes first in the pair although the write is done first.
  const auto read_and_write = [&](const char* target) {
    ComPtr<IPropertySet> metadata = CreateObject<IPropertySet>(kXmlPropertySetClass);
    // Removes the link and not what it leads to, so the targets survive from one call to the next.
    fs::remove(definition);
    fs::create_symlink(target, definition);
    const HRESULT written = workspace->PutMetadata(u"Streets", metadata.Get());
    return std::pair(workspace->GetMetadata(u"Streets", metadata.Out()), written);
  };
  EXPECT_EQ(std::pair(E_ACCESSDENIED, E_ACCESSDENIED), read_and_write("accounts.xml"));
  // The link leads nowhere at first. Writing has to work, but without creating the target, as the
  // check for new.xml below shows.
  EXPECT_EQ(std::pair(S_OK, S_OK), read_and_write("new.xml"));
  EXPECT_EQ(std::pair(S_OK, S_OK), read_and_write("data/Streets.loc.xml"));
  EXPECT_EQ(accounts, Everything()["accounts.xml"]);
  EXPECT_FALSE(FileExists(folder / u"new.xml"));

  // While a locator is changed its old definition is kept beside it, where others may read it.
  fs::remove(definition);
  fs::create_symlink("accounts.xml", definition);
  const KeptFiles kept(folder / u"", u"Streets");
  // The link itself is kept: a copy would hold the bytes of accounts.xml in a file of this folder.
  EXPECT_TRUE(fs::is_symlink(folder.Native() + "/Streets.old=xml"));
}

}  // namespace

}  // namespace Vrel
