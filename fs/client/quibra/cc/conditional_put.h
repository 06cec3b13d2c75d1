#pragma once

namespace vorl::fs {

class FilterMsg;
class Inode;
class JsonRecord;

// Puts one record if the stored one passes the condition. A busy server is asked without end.
// `replyLost` is as in jsonCheckAndPut.
int PutOnCondition(Inode* stream, FilterMsg* condition, JsonRecord* record, bool isChangelog,
                   bool* executed, bool* replyLost);

}  // namespace vorl::fs
