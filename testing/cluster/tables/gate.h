#pragma once

#include <cerrno>
#include <functional>
#include <memory>
#include <mutex>

#include "testing/cluster/node.h"
#include "testing/cluster/tables/table.h"

namespace vorl::fs::standin {

// One node as a table server. The functions that teach the node its procedures use this.
struct TableServer {
  enum Asked { Master, AnyReplica };

  Node* node;
  int number;  // in the catalog
  Tables* tables;

  // Returns 0 if this server may answer a request for this container, else the reply's status.
  int Check(uint32_t cid, Asked asked = Master) const;

  // Teaches the node a procedure. `answer` takes (const TableServer&, const Request&, Reply*,
  // Call&) and returns the reply's status.
  template <class Request, class Reply, class Answer>
  void Teach(int procedure, Answer answer, int program = DBServerProgramId) const {
    node->Handle<Request, Reply>(
        program, procedure,
        [answer, self = *this](const Request& request, Reply* reply, Call& call) {
          if (request.has_creds()) return reply->set_status(answer(self, request, reply, call));
          // Without credentials the request would run as root.
          self.node->Complain(request.GetTypeName() + " without credentials");
          reply->set_status(EACCES);
        });
  }

  // The same for a procedure that is about a table or a tablet. `where` gets the fid from the
  // request. `answer` runs with the table's lock.
  template <class Subject, class Request, class Reply>
  void Administer(int procedure, const FidMsg& (Request::*where)() const,
                  int (*answer)(Tables*, Subject*, const Request&, Reply*),
                  Asked asked = Master) const {
    Teach<Request, Reply>(
        procedure, [=](const TableServer& self, const Request& request, Reply* reply, Call&) {
          const FidMsg& fid = (request.*where)();
          if (const int refusal = self.Check(fid.cid(), asked)) return refusal;
          std::shared_ptr<Subject> subject;
          self.Find(fid, &subject);
          if (!subject) return ESTALE;
          std::lock_guard<std::mutex> hold(TableOf(*subject).mtx);
          return subject->isGone ? ESTALE : answer(self.tables, subject.get(), request, reply);
        });
  }

 private:
  void Find(const FidMsg& fid, std::shared_ptr<Table>* to) const { *to = tables->FindTable(fid); }
  void Find(const FidMsg& fid, std::shared_ptr<Tablet>* to) const { *to = tables->FindTablet(fid); }
  static Table& TableOf(Table& table) { return table; }
  static Table& TableOf(Tablet& tablet) { return *tablet.table; }
};

// Gives a call access to one tablet. It holds the tablet's lock, so that no split comes between
// what the call sees and what it does. All procedures on rows use a Visit.
class Visit {
 public:
  enum Purpose { Rows, Bucket, Import };  // only Import may enter a table that is being loaded

  explicit Visit(Tables* tables) : tables_(tables) {}
  ~Visit();

  // Enters a tablet for a client's request. Returns 0, ENODEV, ESRCH, ESTALE or EOPNOTSUPP.
  int Enter(const TableServer& server, const FidMsg& tablet, Purpose purpose = Rows);
  // Enters the tablet that holds `key`, for the stand-in itself, whatever servers are alive.
  // Returns 0, ESTALE, or ERANGE if no tablet holds the key.
  int Enter(const FidMsg& table, std::string_view key);

  // Call the methods below only after Enter() has returned 0.

  Tablet& tablet() const { return *tablet_; }
  const Schema& schema() const { return *tablet_->schema; }
  int64_t now() const { return now_; }

  template <class Request, class Reply>
  void CompareSchemas(const Request& request, Reply* reply) const {
    if (request.has_schemaversion() && request.schemaversion() < schema().version) {
      reply->set_schemaversionold(true);
    }
  }
  // Returns ERANGE if the tablet doesn't hold `key`, the status that a test has ordered for the
  // row, or 0.
  int CheckKey(int procedure, std::string_view key) const;
  // Returns 0, or EACCES with the reply's `AccessResp` set. `touches` tells whether the call
  // touches the family with this id.
  template <class Touches, class Reply>
  int CheckAccess(const CredentialsMsg& creds, AccessResponse::Action action, Touches touches,
                  Reply* reply) const {
    for (const Schema::Denial& denial : schema().denials) {
      if (denial.uid != creds.uid() || denial.action != action) continue;
      if (!schema().Family(denial.family) || !touches(denial.family)) continue;
      reply->mutable_accessresp()->set_action(action);
      reply->mutable_accessresp()->set_family(denial.family);
      return EACCES;
    }
    return 0;
  }

  // Merges rows into the tablet, all or none. Returns 0, ERANGE or EINVAL.
  int Apply(std::span<const RowWrite> writes);

 private:
  Tables* const tables_;
  std::shared_ptr<Tablet> tablet_;
  std::unique_lock<std::mutex> lock_;
  int64_t now_ = 0;
  bool hasWritten_ = false;
};

// Runs one step of a scan, from Visit::Enter() on (reads.cc). Appends the rows to `payload`, not
// encrypted, and returns the reply's status.
int Scan(const TableServer& server, const ScanRequest& request, const CredentialsMsg& creds,
         ScanResponse* reply, std::string* payload);
// Whether rows of this tablet must be encrypted. Call this before you read the rows: once the table
// is removed, the answer is false.
bool IsWireSecure(const Tables& tables, const FidMsg& tablet);
// Encrypts the payload with a new key, which it puts into `key`. Returns the payload's new length.
uint32_t SealPayload(Key* key, std::string* payload);

void ServeReads(const TableServer& server);     // reads.cc
void ServeWrites(const TableServer& server);    // writes.cc
void ServeSchemas(const TableServer& server);   // schema.cc
void ServeTablets(const TableServer& server);   // tablet_map.cc
void ServeReplicas(const TableServer& server);  // replicas.cc
void ServeImports(const TableServer& server);   // import.cc

}  // namespace vorl::fs::standin
