#pragma once

#include <cstdint>
#include <string>

// Whom the trace's lines come from: its levels, modules and source files.
//
// The numbers of modules and files are stored in entries and read back by
// other programs, so they are never given to anybody else.
namespace vorl::fs {

struct TraceLevel {
  enum : uint8_t { FATAL, ERROR, WARN, INFO, DEBUG, Count };
};

// name, level from the start, how the caller's id is printed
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

// number, constant, text in the lines. A source file that isn't here yet
// takes any free number below Total and is named like the others. Files that
// share one topic (client_walk.cc, client_create.cc) may share a row.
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
  ROW(876, Total, "Total")
// clang-format on

struct TraceModule {
#define ROW(name, level, printId) name,
  enum : uint8_t { VORL_TRACE_MODULES(ROW) Count };
#undef ROW
};

struct TraceFile {
#define ROW(number, name, path) name = number,
  enum : uint16_t { VORL_TRACE_FILES(ROW) };
#undef ROW
};

// Id printers. A client's id is its thread's, a server's an address and port.
void FCPrintID(std::string* out, uint64_t id);
void KEFSPrintID(std::string* out, uint64_t id);
void NFSPrintID(std::string* out, uint64_t id);

struct moduleInfo {
  const char* name;
  uint8_t defaultLevel;
  void (*printID)(std::string* out, uint64_t id);
};
extern const moduleInfo ModuleInfo[TraceModule::Count];

// Each appends a name, or the number when it has none.
void AppendTraceLevel(std::string* out, uint8_t level);
void AppendTraceModule(std::string* out, uint8_t module);
void AppendTraceFile(std::string* out, uint16_t fileId);

}  // namespace vorl::fs
