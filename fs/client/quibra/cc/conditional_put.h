#pragma once

namespace vorl::fs {

class FilterMsg;
class Inode;
class JsonRecord;

// Puts one record if the stored record passes the condition. While the server is busy, it is asked
// again and again, without a limit. If `*replyLost` is true, the record may have been stored even
// though `*executed` is false: the reply to an earlier attempt was lost.
int PutOnCondition(Inode* stream, FilterMsg* condition, JsonRecord* record, bool isChangelog,
                   bool* executed, bool* replyLost);

}  // namespace vorl::fs
