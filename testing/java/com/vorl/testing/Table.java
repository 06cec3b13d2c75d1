package com.vorl.testing;

import static com.vorl.testing.Check.equal;
import static com.vorl.testing.Row.bytes;

import com.vorl.fs.jni.ErrorValue;
import com.vorl.fs.jni.VorlClient;
import com.vorl.fs.jni.VorlGet;
import com.vorl.fs.jni.VorlIncrement;
import com.vorl.fs.jni.VorlPut;
import com.vorl.fs.jni.VorlResult;
import com.vorl.fs.jni.VorlRowConstraint;
import com.vorl.fs.jni.VorlScan;
import com.vorl.fs.jni.VorlTableTools;
import java.nio.ByteBuffer;
import java.nio.ByteOrder;
import java.util.ArrayList;
import java.util.Arrays;
import java.util.List;

/**
 * An open table, used as the process's user. A method that returns no error code throws if it
 * fails.
 */
public final class Table implements AutoCloseable {
  /** Procedures of table servers. */
  public static final int PUT = 1, SCAN = 2, GET = 3, INCREMENT = 4, CHECK_AND_PUT = 5, APPEND = 6,
                          UPDATE = 8, JSON_UPDATE = 9, MULTI_GET = 10, LOOKUP = 21;

  public final long client;
  public final long handle;

  public Table(Client of, String path) {
    ErrorValue error = new ErrorValue();
    client = of.handle;
    handle = of.vorl.opentable(client, path, error, null);
    equal("opentable " + path, 0, error.error);
  }

  /** Makes a table. Its families get the ids 1, 2 and so on, and keep ten versions. */
  public static Table create(Client of, String path, int families, String... splitKeys) {
    ErrorValue error = new ErrorValue();
    of.vorl.createtable(of.handle, path, null, new byte[0], new byte[0], 0777, keys(splitKeys),
        false, -1, error, null);
    byte[] tenVersions = new Proto().add(1, new Proto().add(3, 10)).bytes();
    for (int id = 1; id <= families; id++) {
      of.vorl.createcolumnfamily(of.handle, path, "f" + id, tenVersions, error, null);
    }
    equal("making " + path, 0, error.error);
    of.vorl.listcolumnfamily(of.handle, path, false, false, error, null);
    return new Table(of, path);
  }

  /** Only buffers the puts. */
  public int buffer(VorlPut... puts) {
    return VorlTableTools.PutOrDeleteRPC(client, handle, puts, false, false, false, null);
  }

  /** Writes the puts, and returns once the servers have answered. */
  public int write(VorlPut... puts) {
    return VorlTableTools.PutOrDeleteRPC(client, handle, puts, true, true, false, null);
  }

  public int flush() { return VorlTableTools.FlushPuts(client, handle); }

  public int get(boolean multiGet, VorlGet... gets) {
    int err = VorlTableTools.GetRPC(client, handle, gets, true, multiGet, null);
    if (err == 0 && gets[0] != null) {
      equal("FreeArena", 0, VorlTableTools.FreeArena(client, handle, gets[0].arenaAddr));
    }
    return err;
  }

  /** Reads a row with all its versions, after flushing what is buffered of it. */
  public VorlResult result(String key) {
    VorlGet get = getOf(key);
    get.rowConstraint.maxVersions = Integer.MAX_VALUE;
    equal("get " + key, 0, get(false, get));
    return get.result;
  }

  public Row row(String key) { return Row.of(result(key)); }

  public List<Row> scan(VorlScan scan) {
    long scanner = VorlTableTools.GetScanner(client, handle, scan, null);
    List<Row> rows = new ArrayList<>();
    for (int before = -1; before < rows.size();) {
      before = rows.size();
      VorlResult[] step = results(100);
      equal("ScanNext", 0, VorlTableTools.ScanNext(client, handle, scanner, 100, step, null));
      Arrays.stream(step).filter(result -> result.bufBytes != null).map(Row::of).forEach(rows::add);
    }
    equal("ScannerClose", 0, VorlTableTools.ScannerClose(client, handle, scanner));
    return rows;
  }

  @Override
  public void close() {
    equal("closeFile", 0, VorlClient.closeFile(client, handle));
  }

  // The methods below make what the native methods take.

  public static VorlGet getOf(String key) {
    VorlGet get = new VorlGet();
    get.key = bytes(key);
    return get;
  }

  public static VorlResult[] results(int count) {
    VorlResult[] results = new VorlResult[count];
    Arrays.setAll(results, i -> new VorlResult());
    return results;
  }

  public static byte[][] keys(String... keys) {
    return Arrays.stream(keys).map(Row::bytes).toArray(byte[][] ::new);
  }

  /** Makes a constraint to these columns, or without names to the whole family. */
  public static VorlRowConstraint columns(int family, String... names) {
    VorlRowConstraint constraint = new VorlRowConstraint();
    constraint.numFamilies = 1;
    constraint.families = new int[] {family};
    constraint.numColumns = names.length;
    constraint.columnsPerFamily = new int[] {names.length};
    constraint.columns = keys(names);
    return constraint;
  }

  public static VorlIncrement incrementOf(String key, VorlRowConstraint columns, long... deltas) {
    VorlIncrement increment = new VorlIncrement();
    increment.key = bytes(key);
    increment.rowConstraint = columns;
    increment.deltas = deltas;
    return increment;
  }

  /** Returns a filter that passes the rows whose keys begin with this prefix. */
  public static byte[] keyPrefix(String prefix) {
    return new Proto().add(1, "e560ec58").add(2, new Proto().add(1, prefix)).bytes();
  }

  /** Returns a document with one field. Its name is this letter, and its value this number. */
  public static byte[] document(char name, int number) {
    ByteBuffer out = ByteBuffer.allocate(12).order(ByteOrder.LITTLE_ENDIAN);
    return out.put(new byte[] {0, 5, 6, 1, 5, 0, (byte) name}).putInt(number).array();
  }
}
