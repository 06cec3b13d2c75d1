#pragma once

namespace vorl::fs {

class TableActivity;
class TableReplicaListResponse;

// Adds `current`, the report of one container, to `aggregate`, the sum of the others' reports.
void MergeTableActivityReports(const TableActivity& current, TableActivity* aggregate);

// `listing` comes with the replicas' statuses from the table's own container. Replaces these by
// `merged`, the sum for all other containers, but keeps the errors and how far the copying is.
void ReplaceReplicaStatuses(const TableActivity& merged, TableReplicaListResponse* listing);

}  // namespace vorl::fs
