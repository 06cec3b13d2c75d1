#pragma once

#include <sys/types.h>
#include <sys/uio.h>

#include <cstdint>
#include <string>

#include "fs/common/rowfmt/cells/rowcol_decoder.h"
#include "fs/common/string_ref.h"
#include "fs/proto/dbserver.pb.h"

// What the faces hand to the table core. Unless a method says otherwise, it is called
// on the thread that made the call.
namespace vorl::fs {

class PageSink;
class RowColEncoder;
class TabletSyncStateTracker;
struct BulkLoadRow;
struct ParsedRow;
struct ScannedRow;

// One cell of a row.
class ApiCommonKeyValue {
 public:
  virtual ~ApiCommonKeyValue() = default;
  virtual void updateValue(const std::string& value) = 0;
};

// A row that was encoded elsewhere. Its vectors add up to its PayloadLength.
struct ARow {
  CompressedRow* crow = nullptr;
  iovec* putVec = nullptr;
  int numPutVec = 0;
  uint64_t streamId = 0;
  void (*cb)(void* cbarg, int err) = nullptr;
  void* cbarg = nullptr;
};

// One row of a put, delete, append or conditional update.
//
// Once a put buffer has taken it, a thread of the writer pool encodes it and tells how it
// fared. An asynchronous or buffered row learns that through callBack, one that was
// encoded elsewhere through gatewayCallback. The failure of any other is what its put
// call returns, if that flushes and blocks; else it fails the table's next put or flush.
class ApiCommonPut {
 public:
  enum Type : char {
    SyncPut = 0,
    AsyncPut = 1,
    BufferedPut = 2,
    DeleteBit = 0x10,
    SyncDeleteRow = 17,
    AsyncDeleteRow = 18,
    BufferedDeleteRow = 19,
    AsyncDeleteColumns = 24,  // up to a version
    BufferedDeleteColumns = 25,
    AsyncDeleteExact = 28,
    BufferedDeleteExact = 29,
  };

  virtual ~ApiCommonPut() = default;

  // Null or empty if it has none. The other form makes a copy, for delete[].
  virtual StringRef* getTableUuid() = 0;
  virtual void getTableUuid(StringRef* copy) = 0;
  // Null unless it was encoded elsewhere.
  virtual ARow* getARow() = 0;
  // Of an append: names its columns, and adds their values in the same order.
  virtual int readKeyValues(RowConstraint* columns, AppendRequest* request, bool isJson) = 0;
  virtual void setTimeStamp(int64_t millis) = 0;
  virtual int64_t getTimeStamp() = 0;
  virtual char getType() = 0;
  virtual int getNumCells() = 0;
  virtual int getNumFamilies() = 0;
  // Of key, qualifiers and values.
  virtual int64_t getRowSize() = 0;
  virtual void getKey(StringRef* copy) = 0;  // for delete[]
  virtual const StringRef* getKey() = 0;     // good until releaseKey
  virtual void releaseKey() = 0;

  // Writes the cells, and notes each family in `crow` or else in `blRow`. `*count` is
  // how many bytes the encoder's sink has; it was `start` before the first family.
  virtual int encodeRow(CompressedRow* crow, BulkLoadRow* blRow, RowColEncoder* encoder,
                        size_t start, size_t* count, bool isJson) = 0;
  // The same for a check-and-put, whose families are noted in the request.
  virtual int encodeRow(RowColEncoder* encoder, PageSink* sink, CheckAndPutRequest* request,
                        bool isJson) = 0;

  // The core needs the face's data behind the row no longer.
  virtual void releaseInternalReference() = 0;
  // From now on other threads may use it.
  virtual void acquireGlobalReference() = 0;
  // Called on the first of a chain, for all of it. It may use the table, and close it.
  virtual void callBack(int err) = 0;
  virtual void gatewayCallback(int err) = 0;
  virtual void setNext(ApiCommonPut* next) = 0;
  // 1 if its condition held.
  virtual void setStatus(int status) = 0;
  virtual ApiCommonKeyValue* getKeyValue(int index) = 0;
  virtual void releaseKeyValue(ApiCommonKeyValue* cell) = 0;
  virtual void releaseAllKeyValues() = 0;
  // The Java environment of the thread that is about to encode it.
  virtual void setEnv(void* env) = 0;
  virtual void processResponse(AppendResponse* reply) = 0;
  virtual void releaseAsyncBufferedInternalReference() {
    if (isCalledBack()) releaseInternalReference();
  }
  // Asked of every row of a buffer before any callback. True: the buffer releases and
  // deletes it after the callbacks. False: it is its owner's.
  virtual bool shouldBeFreedDuringFlush() = 0;

  bool isAsyncRequest() {
    const char type = getType();
    return type == AsyncPut || type == AsyncDeleteRow || type == AsyncDeleteColumns ||
           type == AsyncDeleteExact;
  }
  bool isBufferedRequest() {
    const char type = getType();
    return type == BufferedPut || type == BufferedDeleteRow || type == BufferedDeleteColumns ||
           type == BufferedDeleteExact;
  }
  bool isCalledBack() { return isAsyncRequest() || isBufferedRequest(); }
  bool deletesWholeRow() {
    const char type = getType();
    return type >= SyncDeleteRow && type <= BufferedDeleteRow;
  }
  // Such a row is passed over.
  bool isEmpty() { return getNumCells() == 0 && !(getType() & DeleteBit); }
  // About as many bytes as it takes on the wire.
  int64_t sizeEstimate() { return getNumFamilies() + int64_t{7} * getNumCells() + getRowSize(); }

  void setNeedResult(bool need) { needResult = need; }
  bool needResult = false;
};

// Which families, columns, times and versions are wanted.
class ApiCommonRowConstraint {
 public:
  explicit ApiCommonRowConstraint(bool setMaxVersions) : setMaxVersions(setMaxVersions) {}
  virtual ~ApiCommonRowConstraint() = default;
  virtual void encodeRowConstraintMsg(RowConstraint* msg, bool isJson, bool isQuibra) = 0;

  bool setMaxVersions;
};

// One row to read.
class ApiCommonGet {
 public:
  virtual ~ApiCommonGet() = default;

  // The first get of a call receives the chain of arenas that all results point into,
  // for apiCommonFreeArenas.
  virtual Arena* getAllocator() = 0;
  virtual void setAllocator(uint64_t arenas) = 0;
  virtual ApiCommonRowConstraint* getRowConstraint() = 0;  // never null
  virtual void releaseRowConstraint(ApiCommonRowConstraint* constraint) = 0;
  virtual FilterMsg* getFilterMsg() = 0;  // null for none; released even then
  virtual void releaseFilterMsg(FilterMsg* filter) = 0;
  virtual StringRef* getKey() = 0;
  virtual void releaseKey(StringRef* key) = 0;
  // The row's values lie in `payload`, from its Offset on.
  virtual int setResult(const iovec* payload, const GetResponse::Row& row, bool isJson,
                        Arena* arena) = 0;
  virtual void setEnv(void* env) = 0;
  virtual void* getEnv() = 0;

  // The core's note of where the answer lies; -1 while there is none.
  void* getBatchOp() const { return batchOp; }
  int getBatchIdx() const { return batchIdx; }
  void setBatchOp(void* op, int index) {
    batchOp = op;
    batchIdx = index;
  }
  void* batchOp = nullptr;
  int batchIdx = -1;
};

class ApiCommonScan {
 public:
  virtual ~ApiCommonScan() = default;

  virtual ApiCommonRowConstraint* getRowConstraint() = 0;  // may be null
  virtual void releaseRowConstraint(ApiCommonRowConstraint* constraint) = 0;
  virtual FilterMsg* getFilterMsg() = 0;  // null for none; released even then
  virtual void releaseFilterMsg(FilterMsg* filter) = 0;
  virtual StringRef* getStartKey() = 0;
  virtual StringRef* getStopKey() = 0;
  virtual void releaseStartKey(StringRef* key) = 0;
  virtual void releaseStopKey(StringRef* key) = 0;
  virtual bool getShouldFlush() = 0;
  virtual bool getShouldDecompress() = 0;
};

// Receives one row of a scan.
class ApiCommonResult {
 public:
  virtual ~ApiCommonResult() = default;
  virtual int parseScannedRow(ScannedRow& row, ParsedRow& scratch, bool isJson) = 0;
  virtual int extractResult(const char* payload, const CompressedRow* row) = 0;

  RowColDecoder decoder;
};

class ApiCommonIncrement {
 public:
  virtual ~ApiCommonIncrement() = default;

  virtual void encodeRowConstraintMsg(RowConstraint* columns, bool isJson, bool isQuibra) = 0;
  virtual int getNumColumns() = 0;
  // An amount for each column, in their order.
  virtual void encodeIncDeltas(IncrementRequest* request) = 0;
  virtual StringRef* getKey() = 0;
  virtual void releaseKey(StringRef* key) = 0;
  virtual int processResponse(IncrementResponse* reply) = 0;
};

// Learns how a conditional update of a document went.
class ApiCommonUpdateAndGet {
 public:
  virtual ~ApiCommonUpdateAndGet() = default;

  virtual void setStatus(int err) = 0;  // once, at the end
  virtual void setConditionSuccess(bool held) = 0;
  virtual void setUpdateStatus(int status) = 0;
  virtual void setConditionStatus(int status) = 0;
  // After every send, with its result. Anything but 0 takes that result's place.
  virtual int processResponse(UpdateAndGetResponse* reply, int err) = 0;
  // A reply got lost: a server may have made it before the answer that came.
  virtual void setReplyLost() {}
};

// The user that a face acts for.
class ApiCommonUserInfo {
 public:
  virtual ~ApiCommonUserInfo() = default;

  virtual bool isImpersonatedUser() = 0;
  virtual uid_t getUserID() = 0;
  virtual void setUserID(uid_t uid) = 0;
  virtual gid_t* getGroupIDList() = 0;
  virtual uint32_t getNumGroupIDs() = 0;
  virtual int setGroupIDList(gid_t* gids, uint32_t count) = 0;
  virtual int setEncryptedImpersonationMsg(const uint8_t* msg, int length) = 0;
  virtual const uint8_t* getEncryptedImpMsg() = 0;
  virtual int getEncryptedLen() = 0;
  virtual const char* getUserName() = 0;
  virtual const char* getFullUserName() = 0;
};

// Owns the trackers of a key range.
class ApiCommonIndexSyncStateTracker {
 public:
  // The tracker's tablet has split or moved, and it is about to be aborted: its range
  // needs new ones. Called on a thread of the writer pool.
  virtual void reenqueueKeyRange(TabletSyncStateTracker* tracker) = 0;

 protected:
  ~ApiCommonIndexSyncStateTracker() = default;
};

}  // namespace vorl::fs
