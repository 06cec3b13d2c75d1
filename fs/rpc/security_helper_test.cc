/*
 * Tests how server keys and tickets are retrieved, against a fake cluster whose injected faults,
 * handlers and call counts show who was asked and what came back. Time is a manual clock, so a
 * test that waits for a timeout or a retry has to push it on: Populate does this for the blocking
 * function, Await for those with a callback. Keys, tickets and cluster options belong to the
 * process and outlive a test, so tests that need a fresh state use cluster names of their own, and
 * one has to run first.
 */
#include "fs/rpc/security_helper.h"

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <future>
#include <string>
#include <thread>
#include <vector>

#include "fs/common/manual_clock.h"
#include "fs/common/security/cluster_options.h"
#include "fs/common/security/clusterconf.h"
#include "fs/common/security/security.h"
#include "fs/proto/rada.pb.h"
#include "fs/rpc/refused_memory_testing.h"
#include "fs/rpc/rpc_thr.h"
#include "testing/cluster/cluster.h"

namespace vorl::fs {
namespace {

using rada::GetServerKeyProc;
using standin::Fault;

class SecurityHelperTest : public testing::Test {
 protected:
  SecurityHelperTest() {
    clock_ = &ManualClock::ForGood();
    EXPECT_GE(RpcThr::Initialize(), 0);
    // Reads the clusters file to its end before the bindings below are made. Bindings made earlier
    // would be plain, and the retriever skips those, so every retrieval would end with EROFS.
    while (clusters_.GetNextEntry()) {
    }
    for (int i = 0; i < Radas; ++i) {
      const uint32_t ip = INADDR_LOOPBACK;
      radas_.push_back(RpcBinding::GetBindingTo(1, &ip, cluster_.rada(i).port(), Name));
    }
  }

  // The function under test blocks its caller, so it runs on a thread of its own while this one
  // moves the clock. Each millisecond of real waiting counts as 100, so a server's turn of 3000 ms
  // is over after about 30 rounds.
  int Populate(const char* cluster = Name) {
    auto err = std::async(std::launch::async, SecurityHelper::PopulateVorlServerKeyAwait,
                          radas_.data(), Radas, cluster);
    while (err.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready) {
      clock_->Advance(100);
    }
    return err.get();
  }
  int Calls(int rada) { return cluster_.rada(rada).Calls(RadaProgramId, GetServerKeyProc); }
  void Inject(int rada, const Fault& fault) {
    cluster_.rada(rada).Inject(RadaProgramId, GetServerKeyProc, fault);
  }

  // The result of an asynchronous call. Await waits for it and moves the clock on.
  struct Outcome {
    // -1 stands for "no result yet", so Await would never return if a call ended with a negative
    // code. It is atomic because the callback may run on another thread than the one that polls.
    // The Outcome has to live until the callback has run, so a test must wait for it before
    // leaving its scope.
    std::atomic<int> err{-1};
    static void Set(void* arg, int err) { static_cast<Outcome*>(arg)->err = err; }
  };
  int Await(const Outcome& outcome) {
    while (outcome.err < 0) {
      clock_->Advance(100);
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return outcome.err;
  }

  static constexpr int Radas = 3;
  static constexpr char Name[] = "standin";
  static inline const std::string ServerKeyBytes = std::string(32, 's');
  standin::Cluster cluster_{
      {.name = Name, .radas = Radas, .secure = true, .serverKey = ServerKeyBytes}};
  ClusterConfParser clusters_{nullptr};
  std::vector<RpcBinding*> radas_;
  ManualClock* clock_;
  Security& security_ = *Security::GetSecurityInstance();
};

// This has to be the first test, for a process that has got the server key keeps it.
TEST_F(SecurityHelperTest, ATicketIsNoKey) {
  ParseClusterOptions("user", "secure=true");
  security_.ticketAndKeyStore().SetTicketAndKey(ServerKey, "user", cluster_.MakeTicket());
  Outcome key;
  // With `true` only the server key counts, so the ticket stored above doesn't end the call at
  // once. The host has no RADA ticket for this cluster, and as a ticket won't do here, that ENOENT
  // is the result. With `false` the same call would give 0.
  SecurityHelper::PopulateVorlServerKey(radas_.data(), Radas, "user", true, Outcome::Set, &key);
  EXPECT_EQ(Await(key), ENOENT);
}

TEST_F(SecurityHelperTest, GetsTheServerKeyFromWhoeverHasIt) {
  // The case that succeeds has to be last, for it stores a ticket, after which Populate returns 0
  // without asking anybody. In that case server 0 times out and is put at the end of the turns, 1
  // and 2 say they aren't master, and server 0 answers in the fourth turn: 2, 1, 1 calls. Only a
  // timeout earns a second turn, so dropped calls are counted once per server. Status 1 or 5 ends
  // the question, and the servers after it see no call.
  const struct {
    const char* what;
    std::vector<Fault> faults;  // of each server
    int code;
    std::vector<int> calls;
  } kCases[] = {
      {"nobody answers", {{.drop = true}, {.drop = true}, {.drop = true}}, EROFS, {1, 1, 1}},
      {"not permitted", {{.status = 1}}, 1, {1, 0, 0}},
      {"another status", {{.status = EROFS}, {.status = 5}}, 5, {1, 1, 0}},
      {"the first has it, and was late",
       {{.delayMillis = Fault::Long}, {.status = EROFS}, {.status = EROFS}},
       0,
       {2, 1, 1}},
  };
  for (const auto& c : kCases) {
    // The counts add up over the whole test, so a case is judged by the difference.
    std::vector<int> before;
    for (int i = 0; i < Radas; ++i) before.push_back(Calls(i));
    for (size_t i = 0; i < c.faults.size(); ++i) Inject(i, c.faults[i]);
    EXPECT_EQ(Populate(), c.code) << c.what;
    for (int i = 0; i < Radas; ++i) EXPECT_EQ(Calls(i) - before[i], c.calls[i]) << c.what << i;
  }
  Key key;
  ASSERT_EQ(security_.keyStore().GetKey(ServerKey, &key), 0);
  EXPECT_EQ(key.key(), ServerKeyBytes);
  TicketAndKey ticket;
  ASSERT_EQ(security_.ticketAndKeyStore().GetTicketAndKeyForCluster(ServerKey, Name, &ticket), 0);
  // The user comes from this host's RADA ticket, which the retriever copies into the ticket it
  // makes; the reply only brings the key.
  EXPECT_EQ(ticket.usercreds().uid(), getuid());
  EXPECT_TRUE(standin::OpenTicket(ticket.encryptedticket(), ServerKeyBytes));

  const int before = Calls(2);
  EXPECT_EQ(Populate(), 0) << "has it";
  // This name was never declared secure, so the call ends before it looks for any ticket.
  EXPECT_EQ(Populate("plain"), 0);
  EXPECT_EQ(Calls(2), before);
}

// Bindings are plain if they were made before the clusters file was read.
TEST_F(SecurityHelperTest, AsksNobodyInClear) {
  // A line of the ticket file begins with the cluster's name. Cutting the 7 characters of
  // "standin" and putting "late" in front makes the same ticket one for the other cluster. Without
  // this line the call would fail with ENOENT before it got to the bindings.
  cluster_.installRoot().Write(
      "conf/vorlserverticket",
      "late" + cluster_.TicketFileLine(cluster_.MakeTicket({}, RadaKey)).substr(strlen(Name)));
  standin::Node rada;
  const uint32_t ip = INADDR_LOOPBACK;
  RpcBinding* const plain = RpcBinding::GetBindingTo(1, &ip, rada.port(), "late");
  ASSERT_FALSE(plain->secure_);
  // Only now does the cluster count as secure, after the binding was made. Had this come first,
  // the binding would be secure; without it, the call would return 0 at once.
  ParseClusterOptions("late", "secure=true");
  // Called directly and not through Populate, since no request goes out and so no timeout needs
  // the clock.
  EXPECT_EQ(SecurityHelper::PopulateVorlServerKeyAwait(&plain, 1, "late"), EROFS);
  EXPECT_EQ(rada.Calls(RadaProgramId, GetServerKeyProc), 0);
  EXPECT_TRUE(rada.Complaints().empty()) << "nor does a twin ask";
}

TEST_F(SecurityHelperTest, AUsersTicketOnDiskWillDo) {
  const std::string root = cluster_.installRoot().path();
  // Without the host's file, loading its entries gives ENOENT, the one error after which the
  // user's own ticket is looked up.
  ASSERT_EQ(unlink((root + "/conf/vorlserverticket").c_str()), 0);
  ASSERT_EQ(security_.SetTicketAndKeyFile(root + "/ticket"), 0);
  std::string lines;
  // `lines` gathers all logins, so the file still holds the earlier clusters when it is written
  // again.
  const auto logIn = [&](const char* name) {
    ParseClusterOptions(name, "secure=true");
    lines += name + cluster_.TicketFileLine(cluster_.MakeTicket()).substr(strlen(Name));
    cluster_.installRoot().Write("ticket", lines);
  };
  logIn("first");
  EXPECT_EQ(Populate("first"), 0);
  Outcome ticket, target;
  logIn("second");
  SecurityHelper::PopulateVorlServerKey(radas_.data(), Radas, "second", false, Outcome::Set,
                                        &ticket);
  EXPECT_EQ(Await(ticket), 0);
  logIn("third");
  // Here the target's ticket is looked up before the host's user, so the missing host file doesn't
  // matter.
  SecurityHelper::PopulateVorlServerTicket(radas_.data(), Radas, "first", "third", ServerKey,
                                           Outcome::Set, &target);
  EXPECT_EQ(Await(target), 0);
  // Server 0 has the first turn, so no call there means that no server was asked for the key.
  EXPECT_EQ(Calls(0), 0);
}

TEST_F(SecurityHelperTest, ReadsThisHostsTicketFromTheFile) {
  ParseClusterOptions("added", "secure=true");
  // The entries are loaded before the file has a line for "added", so the retrievals below can
  // only find that ticket by looking into the file again.
  ASSERT_EQ(security_.LoadVorlServerTicketEntries(), 0);
  cluster_.rada().Handle<rada::GetServerTicketRequest, rada::GetServerTicketResponse>(
      RadaProgramId, rada::GetServerTicketProc,
      [](const auto&, auto* reply) { reply->set_status(5); });
  const auto retrieveWith = [&](const TicketAndKey& ticket) {
    cluster_.installRoot().Write("conf/vorlserverticket",
                                 "added" + cluster_.TicketFileLine(ticket).substr(strlen(Name)));
    Outcome outcome;
    SecurityHelper::PopulateVorlServerTicket(radas_.data(), Radas, "added", "nowhere", ClusterKey,
                                             Outcome::Set, &outcome);
    return Await(outcome);
  };
  TicketAndKey ticket = cluster_.MakeTicket({}, RadaKey);
  EXPECT_EQ(retrieveWith(ticket), 5) << "it has asked";
  // The request's credentials are copied from this ticket, so the missing uid is noticed before
  // anything is sent. The handler would have answered 5.
  ticket.clear_usercreds();
  EXPECT_EQ(retrieveWith(ticket), EINVAL) << "nobody would be taken for root";
}

TEST_F(SecurityHelperTest, OnlyTheRetrievalLogsInAsThisHost) {
  ParseClusterOptions("shared", "secure=true");
  const auto ticketOf = [&](uint32_t uid, ServerKeyType keyType) {
    Ticket ticket;
    ticket.mutable_usercreds()->set_uid(uid);
    return cluster_.MakeTicket(ticket, keyType);
  };
  // The two tickets name different users, and the handler below answers with the uid of the
  // session as its status. The result of a call thus tells which ticket its connection has shown:
  // 1000 for the user's, 2000 for the host's.
  security_.ticketAndKeyStore().SetTicketAndKey(ServerKey, "shared", ticketOf(1000, ServerKey));
  security_.ticketAndKeyStore().SetTicketAndKey(RadaKey, "shared", ticketOf(2000, RadaKey));
  standin::Node rada({.serverKey = ServerKeyBytes});
  rada.Handle<rada::GetServerTicketRequest, rada::GetServerTicketResponse>(
      RadaProgramId, rada::GetServerTicketProc, [](const auto&, auto* reply, standin::Call& call) {
        EXPECT_EQ(call.header.flags(), RpcBinding::AdvertiseLocalIps);
        EXPECT_EQ(call.header.has_port(), call.session->uid() == 1000) << "not on the twin";
        EXPECT_EQ(call.header.ipaddr_size() > 0, call.header.has_port());
        reply->set_status(call.session->uid());
      });
  const uint32_t ips[] = {INADDR_LOOPBACK + 77, INADDR_LOOPBACK};  // only the second answers
  RpcBinding* const shared = RpcBinding::GetBindingTo(2, ips, rada.port(), "shared",
                                                      {.flags = RpcBinding::AdvertiseLocalIps});
  // Unlike Await, this leaves the clock alone. A retrieval that waits 3 seconds for a master
  // therefore stays waiting while another one runs through here.
  const auto retrieve = [&] {
    Outcome outcome;
    SecurityHelper::PopulateVorlServerTicket(&shared, 1, "shared", "nowhere", ClusterKey,
                                             Outcome::Set, &outcome);
    while (outcome.err < 0) std::this_thread::yield();
    return outcome.err.load();
  };
  EXPECT_EQ(retrieve(), 2000);
  rada::GetServerTicketRequest request;
  ASSERT_TRUE(request.ParseFromString(rada.Log().back().message));
  rada::GetServerTicketResponse reply;
  // Sends the retriever's own request again, but on the binding itself. The call succeeds as an
  // RPC, and the uid is in the reply's status.
  EXPECT_EQ(RpcThr::SendRequest(shared, RadaProgramId, rada::GetServerTicketProc, &request, &reply),
            0);
  EXPECT_EQ(reply.status(), 1000);
  EXPECT_EQ(retrieve(), 2000) << "beside the user's connection";
  EXPECT_EQ(rada.Log().back().connection, 3) << "the first was closed";

  // One retrieval waits for a master while another begins and ends.
  rada.Inject(RadaProgramId, rada::GetServerTicketProc, {.status = 3});
  Outcome waiting, refreshed;
  SecurityHelper::PopulateVorlServerTicket(&shared, 1, "shared", "nowhere", ClusterKey,
                                           Outcome::Set, &waiting);
  EXPECT_EQ(retrieve(), 2000);
  rada.Handle<RefreshTicketReq, RefreshTicketResp>(
      SecureServerProgramId, RefreshTicketProc,
      [](const RefreshTicketReq&, RefreshTicketResp* reply) { reply->set_status(0); });
  // `waiting` still holds the borrowed binding at this point, so a refresh that took it in would
  // show up as a second call.
  RpcBinding::RefreshTicketOnAllBinding(Outcome::Set, &refreshed);
  while (refreshed.err < 0) std::this_thread::yield();
  EXPECT_EQ(rada.Calls(SecureServerProgramId, RefreshTicketProc), 1) << "not on the twin";
  // Await moves the clock past the 3 seconds, and the question is asked again. If the end of the
  // other retrieval had closed the connection, this would come in on a fifth one.
  EXPECT_EQ(Await(waiting), 2000);
  EXPECT_EQ(rada.Log().back().connection, 4) << "open as long as either needs it";
}

TEST_F(SecurityHelperTest, WaitsForTheNextMaster) {
  // A cluster that isn't the default one.
  ParseClusterOptions("other", "secure=true");
  EXPECT_EQ(Populate("other"), ENOENT) << "no ticket for its servers";
  std::string ticket = cluster_.TicketFileLine(cluster_.MakeTicket({}, RadaKey));
  cluster_.installRoot().Write("conf/vorlserverticket", "other" + ticket.substr(strlen(Name)));

  // Faults are used up in the order they are injected: two answers with status 3, then the forged
  // one. The retriever keeps to the same server after status 3, hence 3 calls to server 0 and two
  // waits of 3000 ms, at least 6000 in all.
  Inject(0, {.times = 2, .status = 3});
  Inject(0, {.forge = standin::Change<rada::GetServerKeyResponse>([](auto* reply) {
               reply->mutable_serverkey()->set_key(std::string(32, 'o'));
               rada::BlacklistedAeMsg* const user = reply->add_blacklistedaes();
               user->set_id(4711);
               user->set_blacklisttime(12345);
             })});
  Outcome outcome;
  const uint64_t start = clock_->SteadyMillis();
  SecurityHelper::PopulateVorlServerKey(radas_.data(), Radas, "other", false, Outcome::Set,
                                        &outcome);
  EXPECT_EQ(Await(outcome), 0);
  EXPECT_EQ(Calls(0), 3);
  EXPECT_GE(clock_->SteadyMillis() - start, 6000u);
  EXPECT_EQ(security_.blacklist().GetBlacklistTime(4711), 12345u);
  Key key;
  // The key of a cluster that isn't the default must not become the process's server key. Run
  // alone, the test finds none; after the others it may find the default cluster's, but never the
  // one made of 'o'.
  EXPECT_TRUE(security_.keyStore().GetKey(ServerKey, &key) != 0 || key.key() == ServerKeyBytes);
}

TEST_F(SecurityHelperTest, GetsTicketsForOtherClusters) {
  ASSERT_EQ(security_.LoadVorlServerTicketEntries(), 0);
  rada::GetServerTicketResponse answer;
  cluster_.rada().Handle<rada::GetServerTicketRequest, rada::GetServerTicketResponse>(
      RadaProgramId, rada::GetServerTicketProc,
      [&answer](const rada::GetServerTicketRequest& request, auto* reply) {
        *reply = answer;
        // Set after the copy, which replaces the whole reply with its status.
        reply->set_status(request.clustername() == "far" && request.keytype() == ClusterKey ? 0
                                                                                            : 5);
      });
  // The unusable key has to come first. It is refused with EINVAL and nothing is stored, so the
  // second round asks again; after a success the ticket would be found and no request sent.
  for (const char* key : {"short", "a key of thirty-two bytes in all"}) {
    answer.mutable_serverticket()->mutable_userkey()->set_key(key);
    Outcome outcome;
    SecurityHelper::PopulateVorlServerTicket(radas_.data(), Radas, Name, "far", ClusterKey,
                                             Outcome::Set, &outcome);
    EXPECT_EQ(Await(outcome), strlen(key) == 32 ? 0 : EINVAL);
  }
  TicketAndKey ticket;
  EXPECT_EQ(security_.ticketAndKeyStore().GetTicketAndKeyForCluster(ClusterKey, "far", &ticket), 0);
}

TEST_F(SecurityHelperTest, EndsWithoutMemoryForAnyStep) {
  ASSERT_EQ(security_.LoadVorlServerTicketEntries(), 0);
  cluster_.rada().Handle<rada::GetServerTicketRequest, rada::GetServerTicketResponse>(
      RadaProgramId, rada::GetServerTicketProc, [this](const auto&, auto* reply) {
        reply->set_status(0);
        *reply->mutable_serverticket() = cluster_.MakeTicket();
      });
  bool wasRefused = true;
  // Each round lets one more allocation pass before one is refused. The loop ends with the first
  // round that gets through without a refusal, and that round has to succeed.
  for (int nth = 1; wasRefused; ++nth) {
    // A new target each time, because a ticket stored by an earlier round would end the call at
    // once. The name is built before the countdown starts, so its own allocation isn't the one
    // refused.
    const std::string target = "target" + std::to_string(nth);
    Outcome outcome;
    g_untilRefused = nth;
    SecurityHelper::PopulateVorlServerTicket(radas_.data(), 1, Name, target.c_str(), ServerKey,
                                             Outcome::Set, &outcome);
    const int err = Await(outcome);
    // The counter is at 0 if the refusal has happened. Setting it to 0 also stops the countdown,
    // so nothing after the call is refused. A refusal needn't make the call fail, so 0 is a good
    // result in any round.
    wasRefused = g_untilRefused.exchange(0) == 0;
    // If there was no memory to ask the only server, the error is EROFS: no server could answer.
    EXPECT_TRUE(err == 0 || (wasRefused && (err == ENOMEM || err == EROFS)))
        << err << " at " << nth;
  }
}

}  // namespace
}  // namespace vorl::fs
