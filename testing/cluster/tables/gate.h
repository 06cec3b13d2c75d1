#pragma once

#include <cerrno>
#include <functional>
#include <memory>
#include <mutex>

#include "testing/cluster/node.h"
#include "testing/cluster/tables/table.h"

namespace vorl::fs::standin {

// One node as a table server, for the files that teach it its procedures.
struct TableServer {
  enum Asked { Master, AnyReplica };

  Node* node;
  int number;  // in the catalog
  Tables* tables;

  // 0 if this is the server to ask.
  int Check(uint32_t cid, Asked asked = Master) const;

  // `answer` takes (const TableServer&, const Request&, Reply*, Call&) and gives the status.
  template <class Request, class Reply, class Answer>
  void Teach(int procedure, Answer answer, int program = DBServerProgramId) const {
    node->Handle<Request, Reply>(
        program, procedure,
        [answer, self = *this](const Request& request, Reply* reply, Call& call) {
          if (request.has_creds()) return reply->set_status(answer(self, request, reply, call));
          // It would run as root.
          self.node->Complain(request.GetTypeName() + " without credentials");
          reply->set_status(EACCES);
        });
  }

  // For a table or a tablet, whose fid `where` gets from the request. `answer` runs with
  // the table's lock.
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

// A call's stay at a tablet, whose lock it holds: no split comes between what it sees and
// what it does. All procedures on rows come through here.
class Visit {
 public:
  enum Purpose { Rows, Import };  // the latter is let into a table that is being loaded

  explicit Visit(Tables* tables) : tables_(tables) {}
  ~Visit();

  // The gate: 0, or ENODEV, ESRCH, ESTALE, EOPNOTSUPP.
  int Enter(const TableServer& server, const FidMsg& tablet, Purpose purpose = Rows);
  // For the stand-in itself, which asks no server: 0, ESTALE, or ERANGE if no tablet has the key.
  int Enter(const FidMsg& table, std::string_view key);

  // All below is for those who have entered.

  Tablet& tablet() const { return *tablet_; }
  const Schema& schema() const { return *tablet_->schema; }
  int64_t now() const { return now_; }

  template <class Request, class Reply>
  void CompareSchemas(const Request& request, Reply* reply) const {
    if (request.has_schemaversion() && request.schemaversion() < schema().version) {
      reply->set_schemaversionold(true);
    }
  }
  // ERANGE, what a test has ordered for the row, or 0.
  int CheckKey(int procedure, std::string_view key) const;
  // 0, or EACCES with the reply's `AccessResp`. `touches` is asked about family ids.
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

  // Merges rows into the tablet, all or none. 0, ERANGE or EINVAL.
  int Apply(std::span<const RowWrite> writes);

 private:
  Tables* const tables_;
  std::shared_ptr<Tablet> tablet_;
  std::unique_lock<std::mutex> lock_;
  int64_t now_ = 0;
  bool hasWritten_ = false;
};

// reads.cc: one step of a scan, gate included. Appends to `payload`, in the clear, and
// answers the status.
int Scan(const TableServer& server, const ScanRequest& request, const CredentialsMsg& creds,
         ScanResponse* reply, std::string* payload);
// To be asked before the rows are read: by then the tablet may have moved.
bool IsWireSecure(const Tables& tables, const FidMsg& tablet);
// With a new key. Answers the new length.
uint32_t SealPayload(Key* key, std::string* payload);

void ServeReads(const TableServer& server);     // reads.cc
void ServeWrites(const TableServer& server);    // writes.cc
void ServeSchemas(const TableServer& server);   // schema.cc
void ServeTablets(const TableServer& server);   // tablet_map.cc
void ServeReplicas(const TableServer& server);  // replicas.cc
void ServeImports(const TableServer& server);   // import.cc

}  // namespace vorl::fs::standin
