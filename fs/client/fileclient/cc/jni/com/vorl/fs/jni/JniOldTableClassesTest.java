package com.vorl.fs.jni;

import static com.vorl.testing.Check.equal;

import com.vorl.testing.Client;
import com.vorl.testing.Puts;
import com.vorl.testing.Standin;
import com.vorl.testing.Table;

/**
 * Some of the platform's Java classes lack fields: Java finds the ones below before those of
 * testing/java/.
 */
public class JniOldTableClassesTest {
  public static void main(String[] arguments) {
    try (Standin cluster = new Standin("--servers", "1", "--table", "/t:f")) {
      VorlClient vorl = new VorlClient();
      long c = vorl.OpenClient2(Client.clusterName(), Client.addresses(), null, false,
          new ClientInitParams(), null, null, false);
      long t = vorl.opentable(c, "/t", null, null);
      for (int round = 0; round < 2; round++) {
        Object[] put = {new Puts(VorlPut.SYNC_PUT, "k").cell(1, "q", "v").build()};
        equal("a cell", 22, VorlTableTools.PutOrDeleteRPC(c, t, put, true, true, false, null));
        equal("an append's", -22, VorlTableTools.AppendRPC(c, t, put[0], true, true, null));
        equal("a constraint", 0L, VorlTableTools.GetScanner(c, t, new VorlScan(), null));
        equal("a result", -22,
            VorlTableTools.GetRPC(c, t, new Object[] {new VorlGet()}, false, false, null));
      }
      equal("requests", 0,
          cluster.calls(Standin.TABLES, Table.PUT, Table.SCAN, Table.GET, Table.APPEND));
      Object[] delete = {new Puts(VorlPut.SYNC_DELETE_ROW, "k").build()};
      equal("a row without cells", 0,
          VorlTableTools.PutOrDeleteRPC(c, t, delete, true, true, false, null));
      vorl.CloseClient(c);
    }
  }
}

class VorlClient {
  static { System.loadLibrary("vorlclient"); }

  native long OpenClient2(String cluster, long[] ips, String auth, boolean dontCache,
      Object options, String build, String patch, boolean bailOut);
  native void CloseClient(long client);
  native long opentable(long client, String path, Object error, Object user);
}

class VorlTableTools {
  static native int PutOrDeleteRPC(long client, long table, Object[] puts, boolean block,
      boolean flush, boolean isRowMut, Object user);
  static native int AppendRPC(
      long client, long table, Object put, boolean needResult, boolean flush, Object user);
  static native int GetRPC(
      long client, long table, Object[] gets, boolean flush, boolean multiGet, Object user);
  static native long GetScanner(long client, long table, Object scan, Object user);
}

class VorlKeyValue {
  long timestamp;
}

class VorlRowConstraint {
  int[] families;
}

class VorlResult {
  byte[] bufBytes;
}
