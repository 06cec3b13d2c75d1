/*
 * Defines the numbers that log entries store in place of names, and declares the functions that
 * turn them back into text. Each list of rows is a macro that takes another macro, ROW, and every
 * use defines ROW to pick the columns it needs: constants here, tables of names and paths in the
 * .cc file. One list thus feeds both, and they can't drift apart. A module's number is its row's
 * position, while a file's number is written in its row. The caller's id has no fixed layout, so
 * ModuleInfo tells for each module which function prints it.
 */
#pragma once

#include <cstdint>
#include <string>

// The levels, modules and source files that appear in log lines.
//
// The numbers of modules and files are stored in entries and read back by other
// programs. So a number is never given to another module or file.
namespace vorl::fs {

// The struct gives the constants a scope, TraceLevel::ERROR, while the plain enum inside still
// converts to an integer without a cast. So a level can be stored in an entry's field or used as
// an index directly. TraceModule and TraceFile are built in the same way.
struct TraceLevel {
  // The numbers run from 0 for FATAL to 4 for DEBUG, so a smaller number is a graver level. Count
  // is 5 and gives the size of LevelInfo, whose names are listed by hand in this same order: a new
  // level needs a name there at the same position. Levels are stored in entries too, so inserting
  // one before DEBUG would change what saved logs say. A stored level of 5 or more has no name and
  // is printed as its number.
  enum : uint8_t { FATAL, ERROR, WARN, INFO, DEBUG, Count };
};

// A row has a module's name, its level at the start, and the function that
// prints the caller's id.
// clang-format off
#define VORL_TRACE_MODULES(ROW) \
  ROW(Global, INFO, KEFSPrintID) \
  ROW(RPC, ERROR, KEFSPrintID) \
  ROW(MessageQueue, ERROR, KEFSPrintID) \
  ROW(CacheMgr, INFO, KEFSPrintID) \
  ROW(IOMgr, INFO, KEFSPrintID) \
  ROW(Transaction, ERROR, KEFSPrintID) \
  ROW(Log, ERROR, KEFSPrintID) \
  ROW(Cleaner, INFO, KEFSPrintID) \
  ROW(Allocator, ERROR, KEFSPrintID) \
  ROW(BTreeMgr, ERROR, KEFSPrintID) \
  ROW(BTree, ERROR, KEFSPrintID) \
  ROW(BTreeDelete, ERROR, KEFSPrintID) \
  ROW(BTreeOwnership, INFO, KEFSPrintID) \
  ROW(FileServerFile, ERROR, KEFSPrintID) \
  ROW(FileServerDir, INFO, KEFSPrintID) \
  ROW(Container, INFO, KEFSPrintID) \
  ROW(Snapshot, INFO, KEFSPrintID) \
  ROW(Util, ERROR, KEFSPrintID) \
  ROW(Replication, INFO, KEFSPrintID) \
  ROW(PunchHole, ERROR, KEFSPrintID) \
  ROW(KvStore, INFO, KEFSPrintID) \
  ROW(Truncate, ERROR, KEFSPrintID) \
  ROW(Orphanage, INFO, KEFSPrintID) \
  ROW(FileServer, INFO, KEFSPrintID) \
  ROW(Heartbeat, ERROR, KEFSPrintID) \
  ROW(Defer, ERROR, KEFSPrintID) \
  ROW(ServerCommand, INFO, KEFSPrintID) \
  ROW(Write, ERROR, KEFSPrintID) \
  ROW(DB, INFO, KEFSPrintID) \
  ROW(DBRpc, INFO, KEFSPrintID) \
  ROW(DBFilters, INFO, KEFSPrintID) \
  ROW(HighLatency, INFO, KEFSPrintID) \
  ROW(DBLocks, ERROR, KEFSPrintID) \
  ROW(DBMemIndex, ERROR, KEFSPrintID) \
  ROW(DBPermission, INFO, KEFSPrintID) \
  ROW(DBRepl, INFO, KEFSPrintID) \
  ROW(AceCache, ERROR, FCPrintID) \
  ROW(Quibra, INFO, KEFSPrintID) \
  ROW(QuibraLG, INFO, KEFSPrintID) \
  ROW(LogStream, INFO, KEFSPrintID) \
  ROW(FileAccess, INFO, KEFSPrintID) \
  ROW(FSProfile, INFO, KEFSPrintID) \
  ROW(Resync, INFO, KEFSPrintID) \
  ROW(NFSD, INFO, NFSPrintID) \
  ROW(Cidcache, ERROR, FCPrintID) \
  ROW(Client, ERROR, FCPrintID) \
  ROW(Fidcache, ERROR, FCPrintID) \
  ROW(Fidmap, ERROR, FCPrintID) \
  ROW(Inode, ERROR, FCPrintID) \
  ROW(JniCommon, ERROR, FCPrintID) \
  ROW(Shmem, ERROR, FCPrintID) \
  ROW(Table, ERROR, FCPrintID) \
  ROW(FSCommon, ERROR, FCPrintID) \
  ROW(LibHdfsApi, ERROR, FCPrintID) \
  ROW(LibHdfsApiSupport, ERROR, FCPrintID) \
  ROW(LibHdfsFCClusterConf, ERROR, FCPrintID) \
  ROW(FSCK, INFO, KEFSPrintID) \
  ROW(FsckInf, INFO, KEFSPrintID) \
  ROW(Hoststats, ERROR, FCPrintID) \
  ROW(Compressmetrics, ERROR, FCPrintID) \
  ROW(Seriescompress, ERROR, FCPrintID) \
  ROW(Seriesdecompressor, ERROR, FCPrintID) \
  ROW(Tabletcache, ERROR, FCPrintID) \
  ROW(Replicator, INFO, FCPrintID) \
  ROW(BulkLoadClient, INFO, FCPrintID) \
  ROW(ApiCommon, ERROR, FCPrintID) \
  ROW(TableFilter, ERROR, FCPrintID) \
  ROW(JniGateway, INFO, FCPrintID) \
  ROW(ReadAhead, ERROR, FCPrintID) \
  ROW(StreamsClient, ERROR, FCPrintID) \
  ROW(StreamsProducer, ERROR, FCPrintID) \
  ROW(StreamsListener, ERROR, FCPrintID) \
  ROW(FuseAPI, ERROR, FCPrintID) \
  ROW(UidCache, ERROR, FCPrintID) \
  ROW(Fuse, ERROR, FCPrintID) \
  ROW(Audit, INFO, FCPrintID) \
  ROW(Fusell, ERROR, FCPrintID) \
  ROW(FuseOps, ERROR, FCPrintID) \
  ROW(FuseMonitor, INFO, FCPrintID) \
  ROW(FuseIno, ERROR, FCPrintID) \
  ROW(FuseMain, ERROR, FCPrintID) \
  ROW(ClntProfileRpc, INFO, FCPrintID) \
  ROW(NFSExport, ERROR, FCPrintID) \
  ROW(NFSHandle, ERROR, FCPrintID) \
  ROW(UniqCache, ERROR, FCPrintID)

// A row has a file's number, its constant, and its text in log lines. Each
// source file that logs has a row of its own: the text is its path without the
// ending, the constant the path's last two names. When a file moves, text and
// constant follow, and the number stays. New rows go before Total.
//
// The free numbers below 876 belong to the platform's other programs. Some rows
// below 876 name files that this library no longer has, for stored logs with
// their numbers are still read.
#define VORL_TRACE_FILES(ROW) \
  ROW(1, Fidmap, "fs/client/fileclient/cc/fidmap") \
  ROW(4, Cidcache, "fs/client/fileclient/cc/cidcache") \
  ROW(5, JniCommon, "fs/client/fileclient/cc/jni_common") \
  ROW(7, Inode, "fs/client/fileclient/cc/inode") \
  ROW(9, Bulkloader, "fs/client/fileclient/cc/bulkloader") \
  ROW(12, Fidcache, "fs/client/fileclient/cc/fidcache") \
  ROW(13, Client, "fs/client/fileclient/cc/client") \
  ROW(14, Dbclient, "fs/client/fileclient/cc/dbclient") \
  ROW(15, Writebuf, "fs/client/fileclient/cc/writebuf") \
  ROW(17, LibhdfsApi, "fs/client/fileclient/cc/libhdfs/api") \
  ROW(18, LibhdfsApiSupport, "fs/client/fileclient/cc/libhdfs/api_support") \
  ROW(19, Fcclusterconf, "fs/client/fileclient/cc/fcclusterconf") \
  ROW(20, FuseSupport, "fs/client/fileclient/cc/libhdfs/fuse_support") \
  ROW(21, Scanner, "fs/client/fileclient/cc/scanner") \
  ROW(22, Putbuffer, "fs/client/fileclient/cc/putbuffer") \
  ROW(23, Tabletcache, "fs/client/fileclient/cc/tabletcache") \
  ROW(24, Writequeue, "fs/client/fileclient/cc/writequeue ") \
  ROW(25, Vorltablemapping, "fs/client/fileclient/cc/vorltablemapping") \
  ROW(26, JniSecurity, "baseutils/src/cc/jni_security") \
  ROW(650, Spill, "db/spill") \
  ROW(656, Spillwriter, "db/spillwriter") \
  ROW(743, Tablewriter, "db/ldb/tablewriter") \
  ROW(772, JniKvStoreClient, "fs/client/fileclient/cc/jni_KvStoreClient") \
  ROW(773, JniVorlTableTools, "fs/client/fileclient/cc/jni_VorlTableTools") \
  ROW(778, JniVorlClient, "fs/client/fileclient/cc/jni_VorlClient") \
  ROW(779, VorlJniInc, "fs/client/fileclient/cc/vorl_jni_inc") \
  ROW(780, VorlJniKv, "fs/client/fileclient/cc/vorl_jni_kv") \
  ROW(782, VorlJniCommon, "fs/client/fileclient/cc/vorl_jni_common") \
  ROW(783, VorlJniPut, "fs/client/fileclient/cc/vorl_jni_put") \
  ROW(786, VorlCCf, "fs/client/fileclient/cc/vorl_c_cf") \
  ROW(787, VorlCKv, "fs/client/fileclient/cc/vorl_c_kv") \
  ROW(788, VorlCRc, "fs/client/fileclient/cc/vorl_c_rc") \
  ROW(789, VorlCResult, "fs/client/fileclient/cc/vorl_c_result") \
  ROW(791, VorlCRowcolCf, "fs/client/fileclient/cc/vorl_c_rowcol_cf") \
  ROW(792, VorlCFilter, "fs/client/fileclient/cc/vorl_c_filter") \
  ROW(793, VorlCFiltser, "fs/client/fileclient/cc/vorl_c_filtser") \
  ROW(794, VorlThreadPool, "fs/client/fileclient/cc/vorl_thread_pool") \
  ROW(795, ApiCommon, "fs/client/fileclient/cc/api_common") \
  ROW(798, VdbConnection, "fs/client/fileclient/cc/libhbase/vdb_connection") \
  ROW(799, VdbGet, "fs/client/fileclient/cc/libhbase/vdb_get") \
  ROW(800, VdbRepl, "fs/client/fileclient/cc/libhbase/vdb_repl") \
  ROW(801, VdbInternals, "fs/client/fileclient/cc/libhbase/vdb_internals") \
  ROW(802, VdbMutations, "fs/client/fileclient/cc/libhbase/vdb_mutations") \
  ROW(804, VdbScanner, "fs/client/fileclient/cc/libhbase/vdb_scanner") \
  ROW(818, ReadAhead, "fs/client/fileclient/cc/read_ahead") \
  ROW(828, VorlJniGet, "fs/client/fileclient/cc/vorl_jni_get") \
  ROW(831, Bufferpool, "fs/client/quibra/cc/producer/bufferpool") \
  ROW(832, Quibraclient, "fs/client/quibra/cc/quibraclient") \
  ROW(833, Quibraproducer, "fs/client/quibra/cc/producer/quibraproducer") \
  ROW(834, Quibrasendbuffer, "fs/client/quibra/cc/producer/quibrasendbuffer") \
  ROW(835, Messagefetcher, "fs/client/quibra/cc/listener/messagefetcher") \
  ROW(836, Listenerimpl, "fs/client/quibra/cc/listener/listenerimpl") \
  ROW(837, Metaserverhbworkitem, "fs/client/quibra/cc/listener/metaserverhbworkitem") \
  ROW(838, Subscrworkqueue, "fs/client/quibra/cc/listener/subscrworkqueue") \
  ROW(839, Listenerresultset, "fs/client/quibra/cc/listener/listenerresultset") \
  ROW(841, Listenertopicentry, "fs/client/quibra/cc/listener/listenertopicentry") \
  ROW(843, JniProducer, "fs/client/quibra/cc/producer/jni_producer") \
  ROW(844, JniListener, "fs/client/quibra/cc/listener/jni_listener") \
  ROW(846, Quibraadmin, "fs/client/quibra/cc/admin/quibraadmin") \
  ROW(847, JniAdmin, "fs/client/quibra/cc/admin/jni_admin") \
  ROW(848, Producerrecordbatch, "fs/client/quibra/cc/producer/producerrecordbatch") \
  ROW(849, Quibraflushbuffer, "fs/client/quibra/cc/producer/quibraflushbuffer") \
  ROW(851, Producertopicentry, "fs/client/quibra/cc/producer/producertopicentry") \
  ROW(854, StreamsConsumer, "fs/client/quibra/cc/api/streams_consumer") \
  ROW(856, StreamsProducer, "fs/client/quibra/cc/api/streams_producer") \
  ROW(857, JniRebalancecallback, "fs/client/quibra/cc/listener/jni_rebalancecallback") \
  ROW(859, FuseApi, "fs/client/fileclient/cc/fuse_api") \
  ROW(860, Uidcache, "fs/client/fileclient/cc/uidcache") \
  ROW(861, Fuse, "fs/client/fuse/cc/fuse") \
  ROW(862, FuseOpsLl, "fs/client/fuse/cc/fuse_ops_ll") \
  ROW(863, FuseLl, "fs/client/fuse/cc/fuse_ll") \
  ROW(864, FuseMain, "fs/client/fuse/cc/fuse_main") \
  ROW(870, Fusemonitor, "fs/client/fuse/cc/fusemonitor") \
  ROW(871, Fuseino, "fs/client/fuse/cc/fuseino") \
  ROW(872, Export, "fs/client/nfs/cc/export") \
  ROW(873, Handle, "fs/client/nfs/cc/handle") \
  ROW(874, Uniqcache, "fs/client/fuse/cc/uniqcache") \
  ROW(876, BenchTrace, "bench/trace") \
  ROW(877, BulkloadBulkLoader, "fs/client/fileclient/cc/bulkload/bulk_loader") \
  ROW(878, BulkloadImport, "fs/client/fileclient/cc/bulkload/import") \
  ROW(879, BulkloadLoadSpill, "fs/client/fileclient/cc/bulkload/load_spill") \
  ROW(880, BulkloadSpillFile, "fs/client/fileclient/cc/bulkload/spill_file") \
  ROW(881, ConfigFcclusterconf, "fs/client/fileclient/cc/config/fcclusterconf") \
  ROW(882, ConfigVorltablemapping, "fs/client/fileclient/cc/config/vorltablemapping") \
  ROW(883, CoreClient, "fs/client/fileclient/cc/core/client") \
  ROW(884, CoreClientIdentity, "fs/client/fileclient/cc/core/client_identity") \
  ROW(885, CoreCredentials, "fs/client/fileclient/cc/core/credentials") \
  ROW(886, CoreImpersonation, "fs/client/fileclient/cc/core/impersonation") \
  ROW(887, CoreJavaParams, "fs/client/fileclient/cc/core/java_params") \
  ROW(888, CoreRequest, "fs/client/fileclient/cc/core/request") \
  ROW(889, CoreRetry, "fs/client/fileclient/cc/core/retry") \
  ROW(890, CoreStartup, "fs/client/fileclient/cc/core/startup") \
  ROW(891, CoreTicketMonitor, "fs/client/fileclient/cc/core/ticket_monitor") \
  ROW(892, CoreUidcache, "fs/client/fileclient/cc/core/uidcache") \
  ROW(893, DataAdvise, "fs/client/fileclient/cc/data/advise") \
  ROW(894, DataFidmap, "fs/client/fileclient/cc/data/fidmap") \
  ROW(895, DataIdleFlusher, "fs/client/fileclient/cc/data/idle_flusher") \
  ROW(896, DataInode, "fs/client/fileclient/cc/data/inode") \
  ROW(897, DataInodetab, "fs/client/fileclient/cc/data/inodetab") \
  ROW(898, DataPageCache, "fs/client/fileclient/cc/data/page_cache") \
  ROW(899, DataRead, "fs/client/fileclient/cc/data/read") \
  ROW(900, DataReadReply, "fs/client/fileclient/cc/data/read_reply") \
  ROW(901, DataReadRpc, "fs/client/fileclient/cc/data/read_rpc") \
  ROW(902, DataShmem, "fs/client/fileclient/cc/data/shmem") \
  ROW(903, DataWrite, "fs/client/fileclient/cc/data/write") \
  ROW(904, DataWriteBehind, "fs/client/fileclient/cc/data/write_behind") \
  ROW(905, DataWriteRpc, "fs/client/fileclient/cc/data/write_rpc") \
  ROW(906, DataWritebuf, "fs/client/fileclient/cc/data/writebuf") \
  ROW(907, DataWritequeue, "fs/client/fileclient/cc/data/writequeue") \
  ROW(908, FiltersVorlCComparator, "fs/client/fileclient/cc/filters/vorl_c_comparator") \
  ROW(909, FiltersVorlCFilter, "fs/client/fileclient/cc/filters/vorl_c_filter") \
  ROW(910, FiltersVorlCFilterKinds, "fs/client/fileclient/cc/filters/vorl_c_filter_kinds") \
  ROW(911, FiltersVorlCFiltser, "fs/client/fileclient/cc/filters/vorl_c_filtser") \
  ROW(912, FuseAttributes, "fs/client/fileclient/cc/fuse/attributes") \
  ROW(913, FuseByPath, "fs/client/fileclient/cc/fuse/by_path") \
  ROW(914, FuseData, "fs/client/fileclient/cc/fuse/data") \
  ROW(915, FuseFace, "fs/client/fileclient/cc/fuse/face") \
  ROW(916, FuseListing, "fs/client/fileclient/cc/fuse/listing") \
  ROW(917, FuseNames, "fs/client/fileclient/cc/fuse/names") \
  ROW(918, FuseRemove, "fs/client/fileclient/cc/fuse/remove") \
  ROW(919, FuseSecondary, "fs/client/fileclient/cc/fuse/secondary") \
  ROW(920, FuseSession, "fs/client/fileclient/cc/fuse/session") \
  ROW(921, FuseXattrs, "fs/client/fileclient/cc/fuse/xattrs") \
  ROW(922, JniAdminCall, "fs/client/fileclient/cc/jni/admin_call") \
  ROW(923, JniBulkLoad, "fs/client/fileclient/cc/jni/bulk_load") \
  ROW(924, JniClientOpen, "fs/client/fileclient/cc/jni/client_open") \
  ROW(925, JniFileAces, "fs/client/fileclient/cc/jni/file_aces") \
  ROW(926, JniFileAttributes, "fs/client/fileclient/cc/jni/file_attributes") \
  ROW(927, JniFileCall, "fs/client/fileclient/cc/jni/file_call") \
  ROW(928, JniFileCreate, "fs/client/fileclient/cc/jni/file_create") \
  ROW(929, JniFileData, "fs/client/fileclient/cc/jni/file_data") \
  ROW(930, JniFileListing, "fs/client/fileclient/cc/jni/file_listing") \
  ROW(931, JniFileRemove, "fs/client/fileclient/cc/jni/file_remove") \
  ROW(932, JniFileStatus, "fs/client/fileclient/cc/jni/file_status") \
  ROW(933, JniFileTree, "fs/client/fileclient/cc/jni/file_tree") \
  ROW(934, JniIndexSync, "fs/client/fileclient/cc/jni/index_sync") \
  ROW(935, JniJavaIds, "fs/client/fileclient/cc/jni/java_ids") \
  ROW(936, JniJniCommon, "fs/client/fileclient/cc/jni/jni_common") \
  ROW(937, JniKvstore, "fs/client/fileclient/cc/jni/kvstore") \
  ROW(938, JniLocations, "fs/client/fileclient/cc/jni/locations") \
  ROW(939, JniPage, "fs/client/fileclient/cc/jni/page") \
  ROW(940, JniPutAdapter, "fs/client/fileclient/cc/jni/put_adapter") \
  ROW(941, JniPutCells, "fs/client/fileclient/cc/jni/put_cells") \
  ROW(942, JniReadAdapters, "fs/client/fileclient/cc/jni/read_adapters") \
  ROW(943, JniReplicaAdmin, "fs/client/fileclient/cc/jni/replica_admin") \
  ROW(944, JniTableAdmin, "fs/client/fileclient/cc/jni/table_admin") \
  ROW(945, JniTableCall, "fs/client/fileclient/cc/jni/table_call") \
  ROW(946, JniTableFields, "fs/client/fileclient/cc/jni/table_fields") \
  ROW(947, JniTableRead, "fs/client/fileclient/cc/jni/table_read") \
  ROW(948, JniTableUpdate, "fs/client/fileclient/cc/jni/table_update") \
  ROW(949, JniTableWrite, "fs/client/fileclient/cc/jni/table_write") \
  ROW(950, JniTabletAdmin, "fs/client/fileclient/cc/jni/tablet_admin") \
  ROW(951, JniUpdateAdapters, "fs/client/fileclient/cc/jni/update_adapters") \
  ROW(952, JniVolumes, "fs/client/fileclient/cc/jni/volumes") \
  ROW(953, JniVorlJniUi, "fs/client/fileclient/cc/jni/vorl_jni_ui") \
  ROW(954, LibdbTableWriter, "fs/client/fileclient/cc/libdb/table_writer") \
  ROW(955, LibhbaseAdminHandle, "fs/client/fileclient/cc/libhbase/admin_handle") \
  ROW(956, ApiAdmin, "fs/client/fileclient/cc/libhbase/api/admin") \
  ROW(957, ApiArguments, "fs/client/fileclient/cc/libhbase/api/arguments") \
  ROW(958, ApiConnect, "fs/client/fileclient/cc/libhbase/api/connect") \
  ROW(959, ApiGet, "fs/client/fileclient/cc/libhbase/api/get") \
  ROW(960, ApiMutation, "fs/client/fileclient/cc/libhbase/api/mutation") \
  ROW(961, ApiRepl, "fs/client/fileclient/cc/libhbase/api/repl") \
  ROW(962, ApiReplDesc, "fs/client/fileclient/cc/libhbase/api/repl_desc") \
  ROW(963, ApiResult, "fs/client/fileclient/cc/libhbase/api/result") \
  ROW(964, ApiScanner, "fs/client/fileclient/cc/libhbase/api/scanner") \
  ROW(965, LibhbaseConnection, "fs/client/fileclient/cc/libhbase/connection") \
  ROW(966, LibhbaseGetHandle, "fs/client/fileclient/cc/libhbase/get_handle") \
  ROW(967, LibhbaseOpHandle, "fs/client/fileclient/cc/libhbase/op_handle") \
  ROW(968, LibhbaseReplHandle, "fs/client/fileclient/cc/libhbase/repl_handle") \
  ROW(969, LibhbaseScanHandle, "fs/client/fileclient/cc/libhbase/scan_handle") \
  ROW(970, LibhbaseTableCache, "fs/client/fileclient/cc/libhbase/table_cache") \
  ROW(971, LibhbaseThreadPool, "fs/client/fileclient/cc/libhbase/thread_pool") \
  ROW(972, LibhdfsConnect, "fs/client/fileclient/cc/libhdfs/connect") \
  ROW(973, LibhdfsFile, "fs/client/fileclient/cc/libhdfs/file") \
  ROW(974, LibhdfsPath, "fs/client/fileclient/cc/libhdfs/path") \
  ROW(975, LocationBackoff, "fs/client/fileclient/cc/location/backoff") \
  ROW(976, LocationCidcache, "fs/client/fileclient/cc/location/cidcache") \
  ROW(977, LocationCidcacheFailure, "fs/client/fileclient/cc/location/cidcache_failure") \
  ROW(978, LocationCidcacheLookup, "fs/client/fileclient/cc/location/cidcache_lookup") \
  ROW(979, LocationCidtable, "fs/client/fileclient/cc/location/cidtable") \
  ROW(980, LocationHostname, "fs/client/fileclient/cc/location/hostname") \
  ROW(981, LocationNetworkdevices, "fs/client/fileclient/cc/location/networkdevices") \
  ROW(982, LocationNfsmonitor, "fs/client/fileclient/cc/location/nfsmonitor") \
  ROW(983, LocationPosixclient, "fs/client/fileclient/cc/location/posixclient") \
  ROW(984, LocationRadaclient, "fs/client/fileclient/cc/location/radaclient") \
  ROW(985, LocationRadaclientServers, "fs/client/fileclient/cc/location/radaclient_servers") \
  ROW(986, LocationRadaqueries, "fs/client/fileclient/cc/location/radaqueries") \
  ROW(987, LocationServertable, "fs/client/fileclient/cc/location/servertable") \
  ROW(988, LocationSnapmap, "fs/client/fileclient/cc/location/snapmap") \
  ROW(989, LocationUnreachableradas, "fs/client/fileclient/cc/location/unreachableradas") \
  ROW(990, LocationVolcache, "fs/client/fileclient/cc/location/volcache") \
  ROW(991, NamesAttr, "fs/client/fileclient/cc/names/attr") \
  ROW(992, NamesCreate, "fs/client/fileclient/cc/names/create") \
  ROW(993, NamesFidcache, "fs/client/fileclient/cc/names/fidcache") \
  ROW(994, CoreFileAttr, "fs/client/fileclient/cc/core/file_attr") \
  ROW(995, NamesKvstore, "fs/client/fileclient/cc/names/kvstore") \
  ROW(996, NamesLinks, "fs/client/fileclient/cc/names/links") \
  ROW(997, NamesList, "fs/client/fileclient/cc/names/list") \
  ROW(998, NamesMkdir, "fs/client/fileclient/cc/names/mkdir") \
  ROW(999, NamesOpen, "fs/client/fileclient/cc/names/open") \
  ROW(1000, NamesRemove, "fs/client/fileclient/cc/names/remove") \
  ROW(1001, NamesRemoveTree, "fs/client/fileclient/cc/names/remove_tree") \
  ROW(1002, NamesVolumes, "fs/client/fileclient/cc/names/volumes") \
  ROW(1003, NamesWalk, "fs/client/fileclient/cc/names/walk") \
  ROW(1004, NamesXattr, "fs/client/fileclient/cc/names/xattr") \
  ROW(1005, PathsBlockInfo, "fs/client/fileclient/cc/paths/block_info") \
  ROW(1006, PathsClients, "fs/client/fileclient/cc/paths/clients") \
  ROW(1007, PathsCreate, "fs/client/fileclient/cc/paths/create") \
  ROW(1008, PathsInodePlus, "fs/client/fileclient/cc/paths/inode_plus") \
  ROW(1009, PathsListing, "fs/client/fileclient/cc/paths/listing") \
  ROW(1010, PathsOperations, "fs/client/fileclient/cc/paths/operations") \
  ROW(1011, PathsPathnames, "fs/client/fileclient/cc/paths/pathnames") \
  ROW(1012, PathsReadPolicy, "fs/client/fileclient/cc/paths/read_policy") \
  ROW(1013, PathsRemove, "fs/client/fileclient/cc/paths/remove") \
  ROW(1014, PathsRename, "fs/client/fileclient/cc/paths/rename") \
  ROW(1015, PathsStreamRead, "fs/client/fileclient/cc/paths/stream_read") \
  ROW(1016, PathsStreamWrite, "fs/client/fileclient/cc/paths/stream_write") \
  ROW(1017, TableopsApiUser, "fs/client/fileclient/cc/tableops/api_user") \
  ROW(1018, TableopsCCells, "fs/client/fileclient/cc/tableops/c_cells") \
  ROW(1019, TableopsCGet, "fs/client/fileclient/cc/tableops/c_get") \
  ROW(1020, TableopsCPut, "fs/client/fileclient/cc/tableops/c_put") \
  ROW(1021, TableopsGet, "fs/client/fileclient/cc/tableops/get") \
  ROW(1022, TableopsGetCall, "fs/client/fileclient/cc/tableops/get_call") \
  ROW(1023, TableopsIdNames, "fs/client/fileclient/cc/tableops/id_names") \
  ROW(1024, TableopsJsonUpdate, "fs/client/fileclient/cc/tableops/json_update") \
  ROW(1025, TableopsMultiGet, "fs/client/fileclient/cc/tableops/multi_get") \
  ROW(1026, TableopsPut, "fs/client/fileclient/cc/tableops/put") \
  ROW(1027, TableopsRowSender, "fs/client/fileclient/cc/tableops/row_sender") \
  ROW(1028, TableopsRowUpdate, "fs/client/fileclient/cc/tableops/row_update") \
  ROW(1029, TableopsScan, "fs/client/fileclient/cc/tableops/scan") \
  ROW(1030, TableopsTableAdmin, "fs/client/fileclient/cc/tableops/table_admin") \
  ROW(1031, TablesCachedInfo, "fs/client/fileclient/cc/tables/cached_info") \
  ROW(1032, TablesCreateTable, "fs/client/fileclient/cc/tables/create_table") \
  ROW(1033, TablesDataRequests, "fs/client/fileclient/cc/tables/data_requests") \
  ROW(1034, TablesFamilies, "fs/client/fileclient/cc/tables/families") \
  ROW(1035, TablesIndexInfo, "fs/client/fileclient/cc/tables/index_info") \
  ROW(1036, TablesIndexSync, "fs/client/fileclient/cc/tables/index_sync") \
  ROW(1037, TablesOpenTable, "fs/client/fileclient/cc/tables/open_table") \
  ROW(1038, TablesPutBuffer, "fs/client/fileclient/cc/tables/put_buffer") \
  ROW(1039, TablesPutBuffers, "fs/client/fileclient/cc/tables/put_buffers") \
  ROW(1040, TablesPutEncoding, "fs/client/fileclient/cc/tables/put_encoding") \
  ROW(1041, TablesPutFlusher, "fs/client/fileclient/cc/tables/put_flusher") \
  ROW(1042, TablesReplicas, "fs/client/fileclient/cc/tables/replicas") \
  ROW(1043, TablesReplicationStats, "fs/client/fileclient/cc/tables/replication_stats") \
  ROW(1044, TablesReplyRows, "fs/client/fileclient/cc/tables/reply_rows") \
  ROW(1045, TablesScanner, "fs/client/fileclient/cc/tables/scanner") \
  ROW(1046, TablesSchema, "fs/client/fileclient/cc/tables/schema") \
  ROW(1047, TablesStreamFetch, "fs/client/fileclient/cc/tables/stream_fetch") \
  ROW(1048, TablesStreamRpc, "fs/client/fileclient/cc/tables/stream_rpc") \
  ROW(1049, TablesTableState, "fs/client/fileclient/cc/tables/table_state") \
  ROW(1050, TablesTabletAdmin, "fs/client/fileclient/cc/tables/tablet_admin") \
  ROW(1051, TablesTabletCache, "fs/client/fileclient/cc/tables/tablet_cache") \
  ROW(1052, TablesTabletLookup, "fs/client/fileclient/cc/tables/tablet_lookup") \
  ROW(1053, TablesTabletMap, "fs/client/fileclient/cc/tables/tablet_map") \
  ROW(1054, ApiStreamsListing, "fs/client/quibra/cc/api/streams_listing") \
  ROW(1055, CcClusters, "fs/client/quibra/cc/clusters") \
  ROW(1056, ListenerCommit, "fs/client/quibra/cc/listener/commit") \
  ROW(1057, ListenerCursors, "fs/client/quibra/cc/listener/cursors") \
  ROW(1058, ListenerFeedbuffer, "fs/client/quibra/cc/listener/feedbuffer") \
  ROW(1059, ListenerFetchScheduling, "fs/client/quibra/cc/listener/fetch_scheduling") \
  ROW(1060, ListenerFetcherworkitem, "fs/client/quibra/cc/listener/fetcherworkitem") \
  ROW(1061, ListenerJniCallbacks, "fs/client/quibra/cc/listener/jni_callbacks") \
  ROW(1062, ListenerKeyScan, "fs/client/quibra/cc/listener/key_scan") \
  ROW(1063, ListenerListing, "fs/client/quibra/cc/listener/listing") \
  ROW(1064, ListenerPoll, "fs/client/quibra/cc/listener/poll") \
  ROW(1065, ListenerRefresh, "fs/client/quibra/cc/listener/refresh") \
  ROW(1066, ListenerRegex, "fs/client/quibra/cc/listener/regex") \
  ROW(1067, ListenerSeek, "fs/client/quibra/cc/listener/seek") \
  ROW(1068, ListenerSubscribe, "fs/client/quibra/cc/listener/subscribe") \
  ROW(1069, CcMetatablet, "fs/client/quibra/cc/metatablet") \
  ROW(1070, CcOpenstreams, "fs/client/quibra/cc/openstreams") \
  ROW(1071, ProducerJniProducerrecord, "fs/client/quibra/cc/producer/jni_producerrecord") \
  ROW(1072, ProducerRefresh, "fs/client/quibra/cc/producer/refresh") \
  ROW(1073, ProducerSend, "fs/client/quibra/cc/producer/send") \
  ROW(1074, ProducerTopics, "fs/client/quibra/cc/producer/topics") \
  ROW(1075, CcTopicmeta, "fs/client/quibra/cc/topicmeta") \
  ROW(1076, CcTopicrecord, "fs/client/quibra/cc/topicrecord") \
  ROW(1077, LdbTableWriter, "fs/server/db/ldb/table_writer") \
  ROW(1078, DbSpill, "fs/server/db/spill") \
  ROW(1079, DbSpillReaders, "fs/server/db/spill_readers") \
  ROW(1080, DbSpillWriter, "fs/server/db/spill_writer") \
  ROW(1081, CoreWorkerPool, "fs/client/fileclient/cc/core/worker_pool") \
  ROW(1082, Total, "Total")
// clang-format on

struct TraceModule {
// Keeps the name and drops the other two columns, but still has to take three arguments, as each
// row passes three. The comma after the last row's name separates it from Count. ROW is undefined
// again after the enum, because the list of files needs a ROW with other columns, and a macro
// can't be redefined with a different body.
#define ROW(name, level, printId) name,
  // Numbers come from the position: Global is 0, RPC is 1, Cidcache is 44, and Count, behind the
  // 85 rows, is 85. A new module therefore belongs at the end of the list. A row inserted, removed
  // or moved further up would shift the numbers behind it, and entries already stored would be
  // printed with another module's name and id function. The byte leaves room for 255 modules
  // besides Count; a longer list fails to compile. So does a name that is used twice.
  enum : uint8_t { VORL_TRACE_MODULES(ROW) Count };
#undef ROW
};

// Apart from TraceModule because the two share names with different numbers: Cidcache is 44 as a
// module and 4 as a file. Here the number is written in the row, so the order of rows has no
// effect on it and gaps are allowed, such as 2 and 3. Two rows with one constant fail to compile.
// Two rows with one number are legal in an enum, so the .cc file has an assertion against them.
struct TraceFile {
#define ROW(number, name, path) name = number,
  // Total comes from the last row and is the highest number, 1082, not the count of files, since
  // many numbers have no row. It sizes the table of paths, which has Total + 1 slots, so that
  // Total has one as well. When a file is added with the number 1082, Total has to move up to
  // 1083: the build fails if both have the same number, or if a file's number is above Total. The
  // type is 16 bits wide, as is the parameter of AppendTraceFile.
  enum : uint16_t { VORL_TRACE_FILES(ROW) };
#undef ROW
};

// These print a caller's id. For FCPrintID it is a thread's id; for the others,
// which are for servers, it holds an address.
void FCPrintID(std::string* out, uint64_t id);
void KEFSPrintID(std::string* out, uint64_t id);
void NFSPrintID(std::string* out, uint64_t id);

// What the log knows about a module, one element of ModuleInfo for each row of the module list.
// The table fills the fields by position, so their order here must stay that of the initializer in
// the .cc file: name, level, function.
struct moduleInfo {
  // The row's name turned into a string literal, so it is spelled exactly like the constant in
  // TraceModule. It is never null in the table, lasts as long as the program and must not be
  // freed. Renaming a row also changes the text of logs that were stored before, as they hold just
  // the number.
  const char* name;
  // One of the TraceLevel constants, for example ERROR, 1, for Cidcache and INFO, 3, for Global.
  // The table is const, so a level that changes while the program runs has to be kept somewhere
  // else.
  uint8_t defaultLevel;
  void (*printID)(std::string* out, uint64_t id);
};
// Indexed by TraceModule constants; the elements come from the same rows in the same order, which
// keeps index and element together. A module number read from a saved entry can be any byte and
// must be compared with Count first, as AppendTraceModule does, because the elements end at Count
// - 1. The word extern is needed: a const object at namespace scope would otherwise be private to
// each source file. The initializers are constants, so the table is ready before constructors of
// static objects run.
extern const moduleInfo ModuleInfo[TraceModule::Count];

// These append a name to `out`, or the number if that has no name.
void AppendTraceLevel(std::string* out, uint8_t level);
// Module 44 gives "Cidcache". From Count on there is no element to read, so 85 gives "85". That
// can happen when the entry was written by a program with a longer list, or when its bytes are
// damaged.
void AppendTraceModule(std::string* out, uint8_t module);
// Appends the path alone; the line number that follows it in a log line, as in "cidcache:42", is
// not added here. A number can lack a name in two ways: it lies beyond the table, like 2000, or in
// a gap within it, like 2, whose slot is null. Both are appended as digits, so a stored entry from
// a program with other files can still be traced to its number.
void AppendTraceFile(std::string* out, uint16_t fileId);

}  // namespace vorl::fs
