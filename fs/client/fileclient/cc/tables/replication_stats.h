#pragma once

namespace vorl::fs {

class TableActivity;
class TableReplicaListResponse;

// Adds one container's report to those of others.
void MergeTableActivityReports(const TableActivity& current, TableActivity* aggregate);

// Replaces the statuses of a listing, which are those of the table's own container, by
// the `merged` ones of all others, and what only the own one knows.
void ReplaceReplicaStatuses(const TableActivity& merged, TableReplicaListResponse* listing);

}  // namespace vorl::fs
