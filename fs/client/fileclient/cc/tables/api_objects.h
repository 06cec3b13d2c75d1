#pragma once

#include <sys/types.h>
#include <sys/uio.h>

#include <cstdint>
#include <string>

#include "fs/common/rowfmt/cells/rowcol_decoder.h"
#include "fs/common/string_ref.h"
#include "fs/proto/dbserver.pb.h"

// The objects that the interfaces for C, C++ and Java hand to the code that reads and writes
// tables: rows to put, rows to get and so on. Each interface implements these classes. Unless a
// method says otherwise, it is called on the thread that has called the library.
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

// The bytes of a row that came already encoded. The lengths in `putVec` add up to the PayloadLength
// in `crow`.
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
// Once a put buffer has taken the row, a thread of the writer pool encodes and sends it. Then the
// library reports the outcome: through callBack for an asynchronous or buffered row, and through
// gatewayCallback for a row that came already encoded. If any other row fails, its put call returns
// the error, provided that the call flushes and blocks. If it doesn't, the table's next put or
// flush fails.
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

  // Null or empty if the row has none. The second form makes a copy, to be freed with delete[].
  virtual StringRef* getTableUuid() = 0;
  virtual void getTableUuid(StringRef* copy) = 0;
  // Null unless the row came already encoded.
  virtual ARow* getARow() = 0;
  // For an append: adds its columns to `columns`, and their values in the same order to `request`.
  virtual int readKeyValues(RowConstraint* columns, AppendRequest* request, bool isJson) = 0;
  virtual void setTimeStamp(int64_t millis) = 0;
  virtual int64_t getTimeStamp() = 0;
  virtual char getType() = 0;
  virtual int getNumCells() = 0;
  virtual int getNumFamilies() = 0;
  // The bytes of key, qualifiers and values together.
  virtual int64_t getRowSize() = 0;
  virtual void getKey(StringRef* copy) = 0;  // the caller must delete[] the copy
  virtual const StringRef* getKey() = 0;     // good until releaseKey
  virtual void releaseKey() = 0;

  // Writes the cells to the encoder. Notes each family in `crow`, or if that is null, in `blRow`.
  // `*count` is always the number of bytes in the encoder's sink. It is `start` at the beginning.
  virtual int encodeRow(CompressedRow* crow, BulkLoadRow* blRow, RowColEncoder* encoder,
                        size_t start, size_t* count, bool isJson) = 0;
  // Writes the cells of a check-and-put to the encoder, and notes each family in `request`.
  virtual int encodeRow(RowColEncoder* encoder, PageSink* sink, CheckAndPutRequest* request,
                        bool isJson) = 0;

  // Called when the program's data behind the row, such as a Java array, isn't needed any more.
  virtual void releaseInternalReference() = 0;
  // Called before threads other than the caller's use the row.
  virtual void acquireGlobalReference() = 0;
  // Reports the outcome. Called only on the first row of a chain that setNext() has made, for all
  // rows of the chain. It may use the table, and even close it.
  virtual void callBack(int err) = 0;
  virtual void gatewayCallback(int err) = 0;
  virtual void setNext(ApiCommonPut* next) = 0;
  // For a conditional update: 1 if its condition held.
  virtual void setStatus(int status) = 0;
  virtual ApiCommonKeyValue* getKeyValue(int index) = 0;
  virtual void releaseKeyValue(ApiCommonKeyValue* cell) = 0;
  virtual void releaseAllKeyValues() = 0;
  // Gives the Java environment of the thread that is about to encode the row.
  virtual void setEnv(void* env) = 0;
  virtual void processResponse(AppendResponse* reply) = 0;
  virtual void releaseAsyncBufferedInternalReference() {
    if (isCalledBack()) releaseInternalReference();
  }
  // Called for all rows of a put buffer before any of their callbacks. True: the buffer releases
  // and deletes the row after the callbacks. False: the row belongs to the code that has put it.
  // Rows that came already encoded must answer true.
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
  // Whether callBack() returns at once, whatever the program does. If not, no other call's callback
  // waits for this one.
  virtual bool hasBriefCallBack() { return !isCalledBack(); }
  bool deletesWholeRow() {
    const char type = getType();
    return type >= SyncDeleteRow && type <= BufferedDeleteRow;
  }
  // A row without cells isn't sent, unless it is a delete.
  bool isEmpty() { return getNumCells() == 0 && !(getType() & DeleteBit); }
  // About how many bytes the row takes on the wire.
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

  // The results of a call all point into one chain of arenas. The first get of the call receives
  // the chain, and the owner of that get must free it with apiCommonFreeArenas().
  virtual Arena* getAllocator() = 0;
  virtual void setAllocator(uint64_t arenas) = 0;
  virtual ApiCommonRowConstraint* getRowConstraint() = 0;  // never null
  virtual void releaseRowConstraint(ApiCommonRowConstraint* constraint) = 0;
  // Null if there is no filter. Even then, the caller passes the answer to releaseFilterMsg().
  virtual FilterMsg* getFilterMsg() = 0;
  virtual void releaseFilterMsg(FilterMsg* filter) = 0;
  virtual StringRef* getKey() = 0;
  virtual void releaseKey(StringRef* key) = 0;
  // The row's values lie in `payload`, from the Offset in `row` on.
  virtual int setResult(const iovec* payload, const GetResponse::Row& row, bool isJson,
                        Arena* arena) = 0;
  virtual void setEnv(void* env) = 0;
  virtual void* getEnv() = 0;

  // Where the code that reads rows has put this get's answer. The index is -1 while there is none.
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
  // Null if there is no filter. Even then, the caller passes the answer to releaseFilterMsg().
  virtual FilterMsg* getFilterMsg() = 0;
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
  // Adds an amount for each column to `request`, in the columns' order.
  virtual void encodeIncDeltas(IncrementRequest* request) = 0;
  virtual StringRef* getKey() = 0;
  virtual void releaseKey(StringRef* key) = 0;
  virtual int processResponse(IncrementResponse* reply) = 0;
};

// Receives the outcome of a conditional update of a document.
class ApiCommonUpdateAndGet {
 public:
  virtual ~ApiCommonUpdateAndGet() = default;

  virtual void setStatus(int err) = 0;  // once, at the end
  virtual void setConditionSuccess(bool held) = 0;
  virtual void setUpdateStatus(int status) = 0;
  virtual void setConditionStatus(int status) = 0;
  // Called after every send, with its result `err`. Any answer but 0 takes the place of `err`.
  virtual int processResponse(UpdateAndGetResponse* reply, int err) = 0;
  // Called if a reply got lost and the request was sent again. A server may have made the update
  // the first time, and `reply` is the answer to the repetition.
  virtual void setReplyLost() {}
};

// The user for whom the requests are made.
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

// Owns the trackers of a key range (index_sync.h).
class ApiCommonIndexSyncStateTracker {
 public:
  // Called if the tracker's tablet has split or moved. The tracker will be aborted, and its range
  // needs new ones. Runs on a thread of the writer pool.
  virtual void reenqueueKeyRange(TabletSyncStateTracker* tracker) = 0;

 protected:
  ~ApiCommonIndexSyncStateTracker() = default;
};

}  // namespace vorl::fs
