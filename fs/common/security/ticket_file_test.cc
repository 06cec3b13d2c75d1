/*
 * Tests how tickets and server keys get from files into the stores, and when the user's ticket
 * file is read again. Each test has an install root of its own with a file key, and the
 * environment variable names the file "ticket" below it. WriteTickets replaces that file, and
 * EndOf looks a ticket up through Security, which first reads the file if it has changed. A file's
 * version is its time and length, so the tests set the time by hand and rely on entries of equal
 * length.
 */
#include "fs/common/security/ticket_file.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "fs/common/install_root_testing.h"
#include "fs/common/security/security.h"
#include "fs/common/security/security_testing.h"
#include "fs/common/security/ticket.h"

namespace vorl::fs {
namespace {

class TicketFileTest : public ::testing::Test {
 protected:
  TicketFileTest() {
    root_.Write("conf/vorlfilekey", std::string(32, 'k'));
    setenv("VORL_TICKETFILE_LOCATION", Path("ticket").c_str(), 1);
  }
  ~TicketFileTest() override { unsetenv("VORL_TICKETFILE_LOCATION"); }

  std::string Path(const char* file) const { return root_.path() + '/' + file; }

  static std::string Encode(const google::protobuf::MessageLite& message) {
    std::string encoded;
    EXPECT_EQ(0, EncodeDataForWritingToKeyFile(StringRef(message.SerializeAsString()), &encoded));
    return encoded;
  }

  // Makes an entry with a ticket that expires at `end`. The tests tell tickets apart by this time.
  static std::string Entry(uint64_t end, ServerKeyType keyType = ServerKey) {
    Ticket ticket;
    // LimitExpiry leaves this time as it is, for the ticket has no renewal limit. Such tickets
    // expired long ago, but look-ups hand them out all the same.
    ticket.set_expirytime(end);
    TicketAndKey ticketAndKey;
    EXPECT_EQ(0, Security::GenerateTicketAndKeyUsingServerKey(keyType, MakeKey(1), ticket,
                                                              &ticketAndKey));
    return Encode(ticketAndKey);
  }

  // Writes the ticket file and sets its time to `second`, for the tests write it faster than the
  // clock moves.
  void WriteTickets(const std::string& text, time_t second) {
    root_.Write("ticket", text);
    // The second of these is the modification time, which is what FileVersion compares.
    const timespec times[2] = {{second, 0}, {second, 0}};
    ASSERT_EQ(0, utimensat(AT_FDCWD, Path("ticket").c_str(), times, 0));
  }

  // Answers when the cluster's ticket expires, or 0 if there is none.
  uint64_t EndOf(const char* cluster, ServerKeyType keyType = ServerKey) {
    TicketAndKey ticketAndKey;
    const int err = security_.GetTicketAndKeyForCluster(keyType, cluster, &ticketAndKey);
    EXPECT_TRUE(err == 0 || err == ENOENT) << err;
    return err ? 0 : ticketAndKey.expirytime();
  }

  TestInstallRoot root_;
  // Made before the constructor's body sets the environment variable. That is early enough, for
  // UserTicketFile doesn't settle on a location until its first Refresh or Choose.
  Security security_;
};

TEST_F(TicketFileTest, EntriesHaveTheirLength) {
  std::string encoded, data;
  ASSERT_EQ(0, EncodeDataForWritingToKeyFile(StringRef(std::string(100, 'x')), &encoded));
  // 176 characters of Base64 stand for 130 to 132 bytes, so encryption adds 30 to 32 to the 100.
  // Line breaks would raise the count and split the entry.
  EXPECT_EQ(176, encoded.size());
  ASSERT_EQ(0, DecodeDataFromKeyFile(StringRef(encoded), &data));
  EXPECT_EQ(std::string(100, 'x'), data);
  // One byte is too short to be encrypted data. The next entry has no Base64 character at all, so
  // the decoder leaves nothing.
  EXPECT_EQ(EINVAL, DecodeDataFromKeyFile(StringRef("eA=="), &data));
  EXPECT_EQ(EINVAL, DecodeDataFromKeyFile(StringRef("!!!!"), &data));
  EXPECT_EQ(0, DecodeDataFromKeyFile(StringRef(encoded + "\r"), &data));
  EXPECT_EQ(0, DecodeDataFromKeyFile(StringRef(""), &data));
  EXPECT_EQ(0, EncodeDataForWritingToKeyFile(StringRef(""), &encoded));
  EXPECT_EQ("", encoded);
  root_.Write("conf/vorlfilekey", "short");
  EXPECT_EQ(ENOKEY, EncodeDataForWritingToKeyFile(StringRef("x"), &encoded));
}

TEST_F(TicketFileTest, LinesOfATicketFile) {
  const std::string good = Entry(50);
  TicketAndKey noTicket;
  // Without a sealed ticket inside, GetTicketKeyType finds no descriptor, so the entry is refused.
  noTicket.set_expirytime(50);
  struct Case {
    const char* what;
    std::string line;
    int err;
    bool counts;  // whether the cluster "c" gets a ticket
  };
  // The long entry is one character over the limit of 65535 and is refused before it is decoded.
  // The A in front of the damaged entry shifts all later characters, so that they decode to other
  // bytes.
  const Case kCases[] = {
      {"a ticket", "c " + good + "\n", 0, true},
      {"the last line", "c " + good, 0, true},
      {"more blanks, more words", " \tc\t  " + good + " more\n", 0, true},
      {"empty", "\n", 0, false},
      {"blanks", "  \n", 0, false},
      {"comment", "#c " + good + "\n", 0, false},
      {"comment behind blanks", "  # c " + good + "\n", 0, false},
      {"no entry", "c\n", EINVAL, false},
      {"a short entry", "c eA==\n", EBADF, false},
      {"a damaged entry", "c A" + good + "\n", EBADF, false},
      {"a long entry", "c " + std::string(65536, 'A') + "\n", E2BIG, false},
      {"another message", "c " + Encode(MakeKey(1)) + "\n", EBADF, false},
      {"no ticket in the entry", "c " + Encode(noTicket) + "\n", EBADF, false},
  };
  for (const Case& c : kCases) {
    // The line in question stands between two good ones, for an error in it must not keep the
    // ticket behind it from the store.
    root_.Write("file", "a " + good + "\n" + c.line + "\nb " + good + "\n");
    Security security;
    EXPECT_EQ(c.err, security.SetTicketAndKeyFile(Path("file"))) << c.what;
    TicketAndKey found;
    auto has = [&](const char* cluster) {
      return security.ticketAndKeyStore().GetTicketAndKeyForCluster(ServerKey, cluster, &found) ==
             0;
    };
    EXPECT_TRUE(has("a")) << c.what;
    EXPECT_EQ(c.counts, has("c")) << c.what;
    EXPECT_TRUE(has("b")) << c.what;
  }
  EXPECT_EQ(ENOENT, security_.SetTicketAndKeyFile(Path("nowhere")));
}

TEST_F(TicketFileTest, NoTicketIsShown) {
  const std::string ticket = Entry(50);
  // The ticket stands where the cluster's name belongs. It is longer than the 64 characters up to
  // which AddTicket logs a name, so the log says null instead.
  root_.Write("file", ticket);
  testing::internal::CaptureStderr();
  EXPECT_EQ(EINVAL, security_.SetTicketAndKeyFile(Path("file"))) << "no cluster before it";
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              testing::Not(testing::HasSubstr(ticket.substr(0, 20))));
}

TEST_F(TicketFileTest, TicketsForToolsServeForServers) {
  WriteTickets("c " + Entry(50, KefsUtilKey) + "\nc " + Entry(60, RadaKey), 1);
  // AddTicket turns the type KefsUtilKey into ServerKey, while RadaKey stays, so the two tickets
  // of one cluster don't replace each other.
  EXPECT_EQ(50, EndOf("c"));
  EXPECT_EQ(0, EndOf("c", KefsUtilKey));
  EXPECT_EQ(60, EndOf("c", RadaKey));
}

TEST_F(TicketFileTest, IsReadAgainWhenItHasChanged) {
  EXPECT_EQ(0, EndOf("c"));
  WriteTickets("c " + Entry(50), 1000);
  EXPECT_EQ(50, EndOf("c"));

  // Time and length are as before, since 50 and 60 both take one byte in the ticket. The version
  // is thus the same, and the file isn't read.
  WriteTickets("c " + Entry(60), 1000);
  EXPECT_EQ(50, EndOf("c"));
  EXPECT_EQ(0, EndOf("d")) << "nothing new, not even for a cluster that isn't there";
  EXPECT_EQ(50, EndOf("c"));

  // The file is read while it is being written. Until it is complete, the old ticket stays in use.
  // Then the new one is found, even if the file's time hasn't changed.
  const std::string renewed = "c " + Entry(70);
  // The empty file has no tickets, and the one of 100 characters ends within its entry. Both
  // versions count as read, but neither touches the ticket in the store.
  for (size_t written : {0, 100}) {
    WriteTickets(renewed.substr(0, written), 1001);
    EXPECT_EQ(50, EndOf("c"));
  }
  WriteTickets(renewed, 1001);
  EXPECT_EQ(70, EndOf("c"));

  unlink(Path("ticket").c_str());
  EXPECT_EQ(70, EndOf("c"));
}

TEST_F(TicketFileTest, EveryWatcherLearnsOfANewVersion) {
  WriteTickets("c " + Entry(50), 1000);
  // TicketFileLoads doesn't put the file into use. Once a look-up has done so, it also checks for
  // a new version, as the third load below shows.
  EXPECT_EQ(0, security_.TicketFileLoads()) << "nobody has needed the file";
  EXPECT_EQ(50, EndOf("c"));
  EXPECT_EQ(1, security_.TicketFileLoads());

  WriteTickets("c " + Entry(60), 1001);
  EXPECT_EQ(60, EndOf("c"));
  EXPECT_EQ(2, security_.TicketFileLoads()) << "a look-up came first";

  WriteTickets("c " + Entry(70), 1002);
  EXPECT_EQ(3, security_.TicketFileLoads()) << "reads it itself";
  EXPECT_EQ(3, security_.TicketFileLoads()) << "the second watcher";
  TicketAndKey ticket;
  ASSERT_EQ(0, security_.ticketAndKeyStore().GetTicketAndKeyForCluster(ServerKey, "c", &ticket));
  EXPECT_EQ(70, ticket.expirytime());

  // Choose reads the file in any case, but counts a load only if the version differs from the
  // last.
  ASSERT_EQ(0, security_.SetTicketAndKeyFile(Path("ticket")));
  EXPECT_EQ(3, security_.TicketFileLoads()) << "the same again";
  // Renaming keeps time and length, so this version equals the last one. It still counts, since
  // Choose forgets the last version when the path changes.
  WriteTickets("c " + Entry(80), 1002);
  ASSERT_EQ(0, rename(Path("ticket").c_str(), Path("file").c_str()));
  ASSERT_EQ(0, security_.SetTicketAndKeyFile(Path("file")));
  EXPECT_EQ(4, security_.TicketFileLoads()) << "another file of the same time and length";
}

TEST_F(TicketFileTest, ComplainsOnceOfAVersion) {
  const auto complains = [&](uint64_t end) {
    testing::internal::CaptureStderr();
    EXPECT_EQ(end, EndOf("c"));
    return !testing::internal::GetCapturedStderr().empty();
  };
  // The good ticket is stored, yet the line without an entry is an error. Reading the same version
  // again can't mend that, so it counts as read.
  WriteTickets("c " + Entry(50) + "\nbad\n", 1000);
  EXPECT_TRUE(complains(50));
  EXPECT_FALSE(complains(50));
  EXPECT_EQ(1, security_.TicketFileLoads());

  root_.Write("file", "bad\n");
  EXPECT_EQ(EINVAL, security_.SetTicketAndKeyFile(Path("file")));
  EXPECT_FALSE(complains(50)) << "a failed choice changes nothing";
  EXPECT_EQ(1, security_.TicketFileLoads());

  WriteTickets("c " + Entry(60) + "\nd " + Entry(60), 1001);
  // Without the file key, the version doesn't count as read. Each look-up checks for the key
  // again, silently after the first complaint.
  unlink(Path("conf/vorlfilekey").c_str());
  EXPECT_TRUE(complains(50));
  EXPECT_FALSE(complains(50));
  root_.Write("conf/vorlfilekey", std::string(32, 'k'));
  EXPECT_FALSE(complains(60)) << "healed without a new version";
  EXPECT_EQ(2, security_.TicketFileLoads());
}

TEST_F(TicketFileTest, ServersHaveTheirOwn) {
  root_.Write("conf/vorlserverticket", "c " + Entry(50));
  ASSERT_EQ(0, security_.LoadVorlServerTicketEntries());
  // The file now has another ticket for c, but AddNewTickets skips clusters for which the store
  // has one.
  root_.Write("conf/vorlserverticket", "c " + Entry(60) + "\nd " + Entry(70));
  ASSERT_EQ(0, security_.AddNewVorlServerTicketEntries());
  TicketAndKey ticket;
  TicketAndKeyStore& store = security_.ticketAndKeyStore();
  ASSERT_EQ(0, store.GetTicketAndKeyForCluster(ServerKey, "c", &ticket));
  EXPECT_EQ(50, ticket.expirytime());
  ASSERT_EQ(0, store.GetTicketAndKeyForCluster(ServerKey, "d", &ticket));
  EXPECT_EQ(70, ticket.expirytime());
}

// Everybody may write to /tmp, so another user may put a file where this user's ticket file is
// looked for.
TEST_F(TicketFileTest, APlantedFileIsLeftAlone) {
  unsetenv("VORL_TICKETFILE_LOCATION");
  const std::string name = "/vorlticket_" + std::to_string(geteuid());
  EXPECT_EQ("/tmp" + name, security_.GetUserTicketFileLocation());
  const std::string path = root_.path() + name, planted = Path("planted");
  root_.Write("planted", "c " + Entry(50));

  struct Case {
    const char* what;
    std::function<int()> plant;
    int err;
  };
  // The link fails on O_NOFOLLOW. O_NONBLOCK lets the open of the pipe return without a writer,
  // and then the check for a regular file refuses it. The last two cases share one file and differ
  // only in its mode. ENOENT comes from the store, which has got no ticket.
  const Case kCases[] = {
      {"a link", [&] { return symlink(planted.c_str(), path.c_str()); }, ENOENT},
      {"a pipe", [&] { return mkfifo(path.c_str(), 0600); }, ENOENT},
      {"others may write it",
       [&] { return link(planted.c_str(), path.c_str()) | chmod(path.c_str(), 0622); }, ENOENT},
      {"the user's own",
       [&] { return link(planted.c_str(), path.c_str()) | chmod(path.c_str(), 0600); }, 0},
  };
  for (const Case& c : kCases) {
    ASSERT_EQ(0, c.plant()) << c.what << ": " << strerror(errno);
    TicketAndKeyStore store;
    UserTicketFile(&store, root_.path().c_str()).Refresh();
    TicketAndKey ticket;
    EXPECT_EQ(c.err, store.GetTicketAndKeyForCluster(ServerKey, "c", &ticket)) << c.what;
    unlink(path.c_str());
  }
}

// A new mode or owner doesn't change the file's version. The file has to be read again all the
// same.
TEST_F(TicketFileTest, IsReadOnceItsModeOrOwnerIsPutRight) {
  unsetenv("VORL_TICKETFILE_LOCATION");
  const std::string name = "vorlticket_" + std::to_string(geteuid()), path = Path(name.c_str());
  root_.Write(name, "c " + Entry(50));
  const auto set = [&](mode_t mode, uid_t owner) {
    return chmod(path.c_str(), mode) == 0 && chown(path.c_str(), owner, -1) == 0;
  };
  const struct {
    const char* what;
    mode_t mode;
    uid_t owner;
  } kCases[] = {{"others may write it", 0622, geteuid()}, {"another user's", 0600, geteuid() + 1}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    // Only root can give a file away.
    if (!set(c.mode, c.owner)) continue;
    TicketAndKeyStore store;
    UserTicketFile file(&store, root_.path().c_str());
    const auto complains = [&] {
      testing::internal::CaptureStderr();
      file.Refresh();
      return !testing::internal::GetCapturedStderr().empty();
    };
    EXPECT_TRUE(complains());
    EXPECT_FALSE(complains());
    EXPECT_EQ(0, file.Loads());
    // Neither change touches time or length, so Refresh sees the version that it has complained
    // of. It reads the file nevertheless, as that version never counted as read.
    ASSERT_TRUE(set(0600, geteuid()));
    EXPECT_FALSE(complains());
    EXPECT_EQ(1, file.Loads());
    TicketAndKey ticket;
    EXPECT_EQ(0, store.GetTicketAndKeyForCluster(ServerKey, "c", &ticket));
  }
}

TEST_F(TicketFileTest, KeyFiles) {
  Key key;
  // The comment and the empty line are skipped, the word behind the entry is ignored, and the
  // second key is never reached.
  root_.Write("key", "# comment\n\n" + Encode(MakeKey(5)) + " more\n" + Encode(MakeKey(6)));
  ASSERT_EQ(0, security_.SetKeyFile(ServerKey, Path("key")));
  ASSERT_EQ(0, security_.keyStore().GetKey(ServerKey, &key));
  EXPECT_EQ(MakeKey(5).key(), key.key());

  struct Case {
    const char* what;
    std::string text;
    int err;
  };
  // 256 characters are one over the limit for keys. The short key can be decrypted and parsed, but
  // Cipher doesn't accept its 5 bytes.
  const Case kCases[] = {
      {"empty", "", 0},
      {"too long", std::string(256, 'A'), E2BIG},
      {"damaged", "A" + Encode(MakeKey(6)), EBADF},
      {"a short key", Encode(MakeKey("short")), EBADF},
  };
  for (const Case& c : kCases) {
    root_.Write("key", c.text);
    EXPECT_EQ(c.err, security_.SetKeyFile(ServerKey, Path("key"))) << c.what;
  }
  // None of these cases has replaced the key from before.
  ASSERT_EQ(0, security_.keyStore().GetKey(ServerKey, &key));
  EXPECT_EQ(MakeKey(5).key(), key.key());
  EXPECT_EQ(ENOENT, security_.keyStore().GetKey(RadaKey, &key));
  EXPECT_EQ(EINVAL, security_.keyStore().GetKey(ServerKeyTypeMax, &key));
}

TEST(TicketStore, TheLastClusterComesFirst) {
  TicketAndKeyStore store;
  TicketAndKey ticket;
  for (const char* cluster : {"a", "b", "a"}) {
    ticket.set_expirytime(ticket.expirytime() + 1);
    ASSERT_EQ(0, store.SetTicketAndKey(ClusterKey, cluster, ticket));
  }
  std::string cluster;
  // The second ticket for a replaces the first without moving it, so b, the last cluster to be
  // added, stays at 0 with its time of 2. There are two entries, so 2 is past the end.
  ASSERT_EQ(0, store.GetTicketAndKeyEntry(ClusterKey, 0, &cluster, &ticket));
  EXPECT_EQ("b", cluster);
  EXPECT_EQ(2, ticket.expirytime());
  EXPECT_EQ(ENOENT, store.GetTicketAndKeyEntry(ClusterKey, 2, &cluster, &ticket));
  EXPECT_EQ(EINVAL, store.SetTicketAndKey(ServerKeyTypeMax, "a", ticket));

  store.UseClusterTicketAsServerTicket();
  // The server ticket is the latest cluster ticket of a, the one set third.
  ASSERT_EQ(0, store.GetTicketAndKeyForCluster(ServerKey, "a", &ticket));
  EXPECT_EQ(3, ticket.expirytime());
}

}  // namespace
}  // namespace vorl::fs
