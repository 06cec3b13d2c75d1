#include "fs/client/fileclient/cc/tables/data_requests.h"

#include <cerrno>
#include <memory>
#include <new>

#include "fs/client/fileclient/cc/core/client_stats.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/names/changes.h"
#include "fs/client/fileclient/cc/tables/page_sink.h"
#include "fs/client/fileclient/cc/tables/reply_rows.h"
#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/arena.h"
#include "fs/common/errors.h"
#include "fs/common/host/log_line.h"
#include "fs/common/host/user_database.h"
#include "fs/common/security/security.h"
#include "fs/rpc/iov_cursor.h"
#include "fs/rpc/rpc_binding.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TablesDataRequests;

// What differs between the functions that send requests.
struct Sender {
  const char* name;
  uint16_t procedure;
  enum Way {
    Writes,   // sends only to the master
    Reads,    // sends to the master; for a snapshot or mirror, to any replica
    Updates,  // like Reads, but returns at once after ESTALE and ERANGE
    Asks,     // sends to any replica, and returns at once after ESTALE and ERANGE
  } way;
  const char* failing = name;  // the name in the log line about a missing server
  const char* slow = nullptr;  // the name in the log line about a slow request; null for no line
};

// One request of such a function. Lives on the function's stack.
class DataRequest final : public RequestSteps {
 public:
  DataRequest(const Sender& sender, Inode* table, const Fid& tablet)
      : sender_(sender), table_(table), tablet_(tablet) {
    GTRACE(Client, DEBUG, "-- Enter %s -- table %s", sender.name, table->name());
  }

  ClusterClient* client() const { return table_->iTab()->client(); }

  // Has `payload` sent with the request. If the table asks for encryption, encrypts it with a new
  // key, which `setKey` puts into the request.
  template <class SetKey>
  int Carry(std::span<const iovec> payload, SetKey setKey) {
    payload_ = payload;
    const uint64_t length = IovCursor::TotalLen(payload.data(), payload.size());
    if (length == 0 || !client()->dataSecurityOn_ || !table_->Attrs().wireSecurityEnabled) return 0;
    Key key;
    Security::GenerateRandomKey(&key);
    sealed_.Grow(Security::GetEncryptedSize(length));
    int sealedLength = 0;
    if (const int err =
            Security::Encrypt(&key, payload.data(), payload.size(), sealed_.iov().data(),
                              sealed_.iov().size(), &sealedLength, true)) {
      GTRACE(Client, ERROR, "Encryption failed with return code %d", err);
      return err;
    }
    GTRACE(Client, DEBUG,
           "%s: Sending encrypted data of length %lld in %lld iovecs, with encrypted length %lld, "
           "using %lld iovecs, using a key of length %lld",
           sender_.name, length, payload.size(), sealedLength, sealed_.iov().size(),
           key.key().size());
    payload_ = sealed_.iov();
    setKey(key, sealedLength);
    return 0;
  }
  void Receive(ReplyPayload* payload) { received_ = payload; }
  void CountAsPut(int rows) { putRows_ = rows; }

  template <class Request, class Reply>
  int Run(const Request& request, Reply* reply, bool* replyLost = nullptr) {
    if (!NamesAUser(&request.creds())) return EINVAL;
    const RequestPolicy policy = {.program = DBServerProgramId,
                                  .procedure = sender_.procedure,
                                  .name = sender_.name,
                                  .isUpdate = sender_.way != Sender::Asks,
                                  .checksAlive = false,
                                  .ownTexts = true,
                                  .ofTable = sender_.way != Sender::Writes};
    const SlowOperation timer;
    const int err =
        Send(client(), policy, tablet_, request, reply, {.steps = this, .replyLost = replyLost});
    if (const uint64_t millis = err == 0 && sender_.slow ? timer.MillisIfSlow() : 0) {
      GTRACE(Client, ERROR, "%s for table %s, server %lld.%lld.%lld.%lld:%lld, took %lld ms",
             sender_.slow, table_->name(), PEER_ARGS(server_->GetPeer()), millis);
    }
    GTRACE(Client, DEBUG, "-- Exit %s -- table %s, error = %s", sender_.name, table_->name(),
           ErrorString(table_, "", err, nullptr));
    return err;
  }

 private:
  int BeforeAttempt(Attempt* attempt) override {
    server_ = attempt->binding;
    attempt->data = payload_;
    if (sealed_.size() > 0) NoteDataKeyOn(*server_);
    if (received_) received_->Expect(attempt);
    if (putRows_) clientStats().client.putnumrows += putRows_;
    return 0;
  }
  bool EndsWith(Attempt* attempt) override {
    if (received_ && received_->outOfMemory()) {
      attempt->err = ENOMEM;
      return true;
    }
    return sender_.way >= Sender::Updates && attempt->err == 0 && IsTabletStale(attempt->status);
  }
  int NoServer(int err) override {
    const uint32_t cid = tablet_.cid();
    if (sender_.way == Sender::Writes) {
      GTRACE(Client, ERROR, "%s failed on table %s, no server found for cid %llu", sender_.failing,
             table_->name(), cid);
    } else if (sender_.way == Sender::Reads) {
      GTRACE(Client, ERROR,
             "%s failed on table %s, no server found for cid %llu fid %llu.%llu.%llu",
             sender_.failing, table_->name(), cid, FID_ARGS(tablet_));
    } else {
      GTRACE(Client, ERROR, "Rpc failed, %lld.%lld, no server found for cid %llu",
             DBServerProgramId, sender_.procedure, cid);
    }
    return -std::abs(err);
  }

  const Sender sender_;
  Inode* const table_;
  const Fid tablet_;
  std::span<const iovec> payload_;
  PageSink sealed_;
  ReplyPayload* received_ = nullptr;
  int putRows_ = 0;
  RpcBinding* server_ = nullptr;
};

// Sends a request without payload, for the user that the thread is bound to. In the log, `is`
// stands before the error's text.
template <class Request, class Reply>
int SendPlain(const Sender& sender, const char* is, Inode* table, const Fid& tablet,
              Request* request, Reply* reply) {
  DataRequest call(sender, table, tablet);
  if (const int err = call.client()->AddCredentials(request->mutable_creds())) return err;
  const int err = call.Run(*request, reply);
  if (err == 0 || IsTabletStale(err)) return err;
  const AccessResponse* access = nullptr;
  if constexpr (requires { reply->accessresp(); }) {
    if (reply->has_accessresp()) access = &reply->accessresp();
  }
  GTRACE(Client, ERROR, "%s failed for table %s, error%s, pfid %s", sender.name, table->name(),
         is + ErrorString(table, GetUserName(request->creds().uid()), err, access),
         std::to_string(tablet.cid()) + "." + std::to_string(tablet.cinum()) + "." +
             std::to_string(tablet.uniq()));
  return err;
}

int SendUpdate(const Sender& sender, Inode* table, const Fid& tablet, UpdateAndGetRequest* request,
               UpdateAndGetResponse* reply, std::span<const iovec> payload, bool* replyLost) {
  if (request->rows().empty()) return EINVAL;
  DataRequest call(sender, table, tablet);
  tablet.CopyTo(request->mutable_tablet());
  if (const int err = call.client()->AddCredentials(request->mutable_creds())) return err;
  request->clear_putencryptkey();
  request->clear_encryptedlength();
  if (const int err = call.Carry(payload, [request](const Key& key, int length) {
        *request->mutable_putencryptkey() = key;
        request->set_encryptedlength(length);
      })) {
    return err;
  }
  call.CountAsPut(request->rows(0).mutations_size());
  return call.Run(*request, reply, replyLost);
}

ReplyPayload::Allocate From(Arena* arena) {
  return [arena](size_t bytes) -> char* {
    try {
      return static_cast<char*>(arena->Allocate(bytes));
    } catch (const std::bad_alloc&) {
      return nullptr;
    }
  };
}

// Checks the payload, and cuts it into a part for each tablet.
int OpenParts(const MultiTabletGetResponse& reply, ReplyPayload* payload, Arena* arena,
              std::vector<iovec>* parts) {
  std::optional<uint64_t> total = 0;
  for (const GetResponse& response : reply.responses()) {
    const std::optional<uint64_t> length = ReplyRows::LengthOf(response);
    total = total && length ? std::optional(*total + *length) : std::nullopt;
    parts->push_back({nullptr, length.value_or(0)});
  }
  if (const int err =
          payload->Open(reply.has_multitabletgetkey() ? &reply.multitabletgetkey() : nullptr, total,
                        From(arena), "DBMultiTabletGetRPC")) {
    parts->clear();
    return err;
  }
  char* next = static_cast<char*>(payload->bytes().iov_base);
  for (iovec& part : *parts) {
    if (part.iov_len > 0) part.iov_base = std::exchange(next, next + part.iov_len);
  }
  return 0;
}

}  // namespace

int DBPutRPC(Inode* table, const Fid& tablet, PutRequest* request, PutResponse* reply,
             std::span<const iovec> payload) {
  DataRequest call({"DBPutRPC", PutProc, Sender::Writes, "DBPutRPC", "PutRPC"}, table, tablet);
  tablet.CopyTo(request->mutable_tablet());
  request->clear_putkey();
  request->clear_encryptedlength();
  if (const int err = call.Carry(payload, [request](const Key& key, int length) {
        *request->mutable_putkey() = key;
        request->set_encryptedlength(length);
      })) {
    return err;
  }
  call.CountAsPut(request->compressedrows_size());
  const SendsBuffered waits;
  return call.Run(*request, reply);
}

int DBGetRPC(Inode* table, const Fid& tablet, GetRequest* request, GetResponse* reply,
             iovec* values, Arena* arena) {
  DataRequest call({"DBGetRPC", GetProc, Sender::Reads, "Get", "GetRPC"}, table, tablet);
  tablet.CopyTo(request->mutable_tablet());
  ReplyPayload payload(From(arena));
  call.Receive(&payload);
  int err = call.Run(*request, reply);
  if (err == 0) {
    err = payload.Open(reply->has_getkey() ? &reply->getkey() : nullptr,
                       ReplyRows::LengthOf(*reply), From(arena), "DBGetRPC");
  }
  *values = err ? iovec{} : payload.bytes();
  return err;
}

int DBMultiTabletGetRPC(Inode* table, const MultiTabletGetRequest& request,
                        MultiTabletGetResponse* reply, std::vector<iovec>* values, Arena* arena,
                        RpcBinding* binding) {
  GTRACE(Client, DEBUG, "-- Enter DBMultiTabletGetRPC -- table %s, binding %p userid %llu",
         table->name(), binding, request.creds().uid());
  values->clear();
  if (!binding) {
    GTRACE(Client, ERROR, "DBMultiTabletGetRPC failed as null binding passed");
    return -ENOENT;
  }
  if (!NamesAUser(&request.creds())) return EINVAL;

  const SlowOperation timer;
  ReplyPayload payload(From(arena));
  Attempt attempt;
  payload.Expect(&attempt);
  int err = SendOnce(*table->iTab()->client(), binding, DBServerProgramId, MultiTabletGetProc,
                     request, reply, attempt.setup, attempt.setupArg);
  if (payload.outOfMemory()) err = ENOMEM;
  if (const uint64_t millis = err ? 0 : timer.MillisIfSlow()) {
    GTRACE(Client, ERROR,
           "MultiTabletGetRPC for table %s, binding %p, server %lld.%lld.%lld.%lld:%lld, took %lld "
           "ms",
           table->name(), binding, PEER_ARGS(binding->GetPeer()), millis);
  }
  if (err == 0 && reply->responses_size() > request.requests_size()) err = EIO;
  if (err == 0) err = OpenParts(*reply, &payload, arena, values);
  GTRACE(Client, DEBUG,
         "-- Exit DBMultiTabletGetRPC -- error=%s(%lld) for binding %p,%lld.%lld.%lld.%lld:%lld",
         STRERROR(err), err, binding, PEER_ARGS(binding->GetPeer()));
  return err;
}

int DBScanRPC(Inode* table, const Fid& tablet, ScanRequest* request, ScanResponse* reply,
              std::unique_ptr<char[]>* rows, size_t* length) {
  DataRequest call({"DBScanRPC", ScanProc, Sender::Reads, "Scan", "ScanRPC"}, table, tablet);
  tablet.CopyTo(request->mutable_tablet());
  const auto allocate = [&](size_t bytes) {
    rows->reset(new (std::nothrow) char[bytes]);
    return rows->get();
  };
  ReplyPayload payload(allocate);
  call.Receive(&payload);
  if (const int err = call.Run(*request, reply)) return err;

  std::unique_ptr<char[]> ciphertext;
  const auto forPlain = [&](size_t bytes) {
    ciphertext = std::move(*rows);
    return allocate(bytes);
  };
  if (const int err = payload.Open(reply->has_scankey() ? &reply->scankey() : nullptr,
                                   ReplyRows::LengthOf(*reply), forPlain, "DBScanRPC")) {
    return err;
  }
  *length = payload.bytes().iov_len;
  return 0;
}

int DBIncrementRPC(Inode* table, const Fid& tablet, IncrementRequest* request,
                   IncrementResponse* reply) {
  ++clientStats().client.incrnumrows;
  tablet.CopyTo(request->mutable_tablet());
  return SendPlain({"DBIncrementRPC", IncrementProc, Sender::Updates}, " = ", table, tablet,
                   request, reply);
}

int DBCheckAndPutRPC(Inode* table, const Fid& tablet, CheckAndPutRequest* request,
                     CheckAndPutResponse* reply) {
  tablet.CopyTo(request->mutable_tablet());
  return SendPlain({"DBCheckAndPutRPC", CheckAndPutProc, Sender::Updates}, ": ", table, tablet,
                   request, reply);
}

int DBAppendRPC(Inode* table, const Fid& tablet, AppendRequest* request, AppendResponse* reply) {
  ++clientStats().client.appnumrows;
  tablet.CopyTo(request->mutable_tablet());
  return SendPlain({"DBAppendRPC", AppendProc, Sender::Updates}, " = ", table, tablet, request,
                   reply);
}

int DBUpdateAndGetRPC(Inode* table, const Fid& tablet, UpdateAndGetRequest* request,
                      UpdateAndGetResponse* reply, std::span<const iovec> payload) {
  constexpr const char* Name = "DBUpdateAndGetRPC";
  return SendUpdate({Name, UpdateAndGetProc, Sender::Writes, Name, Name}, table, tablet, request,
                    reply, payload, /*replyLost=*/nullptr);
}

int DBJsonUpdateAndGetRPC(Inode* table, const Fid& tablet, UpdateAndGetRequest* request,
                          UpdateAndGetResponse* reply, std::span<const iovec> payload,
                          bool* replyLost) {
  return SendUpdate({"DBJsonUpdateAndGetRPC", JsonUpdateAndGetProc, Sender::Writes}, table, tablet,
                    request, reply, payload, replyLost);
}

int DBCheckTabletSyncStateRPC(Inode* table, TabletBucketReplTimeRequest* request,
                              TabletBucketReplTimeResponse* reply) {
  return SendPlain({"DBCheckTabletSyncStateRPC", TabletBucketReplTimeRequestProc, Sender::Asks},
                   " = ", table, request->tabletfid(), request, reply);
}

std::string ErrorString(Inode* table, const std::string& userName, int err,
                        const AccessResponse* access) {
  if (!access) return std::string(STRERROR(err)) + "(" + std::to_string(err) + ")";
  const SchemaRef schema = table->table().schema();
  const SchemaFamily* const family = schema->FindFamily(access->family());
  return "Permission denied(13), action=" +
         (access->has_action() ? AccessResponse::Action_Name(access->action()) : "") +
         ", user=" + userName + ", family=" + (family ? family->name() : "") + ":" +
         (access->qualifier().empty() ? "" : Printable(access->qualifier()));
}

}  // namespace vorl::fs
