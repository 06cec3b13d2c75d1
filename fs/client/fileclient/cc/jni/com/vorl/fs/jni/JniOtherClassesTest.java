package com.vorl.fs.jni;

import static com.vorl.testing.Check.equal;

import com.vorl.testing.Client;
import com.vorl.testing.Standin;

/**
 * The platform's Java classes are others than expected: Java finds the ones below before those of
 * testing/java/.
 */
public class JniOtherClassesTest {
  static class Sparse {
    int before, error, behind;
  }

  static class Shifted {
    long padding;
    String trailpath;
    int error;
  }

  static class Unfit {
    long error = 5;
  }

  static class Nameless {}

  public static void main(String[] arguments) {
    try (Standin cluster = new Standin("--servers", "1", "--other", "far")) {
      VorlClient vorl = new VorlClient();
      long client = vorl.OpenClient2(
          Client.clusterName(), Client.addresses(), null, false, new Nameless(), null, null, false);
      equal("a client without options", true, client != 0);

      for (int round = 0; round < 2; round++) {
        Sparse sparse = new Sparse();
        Shifted shifted = new Shifted();
        Unfit unfit = new Unfit();
        for (Object error : new Object[] {sparse, unfit, shifted}) {
          equal("mkdirs", 136,
              vorl.mkdirs(client, "/vorl/far/d", 0, 0, false, 0, error, true, true, null));
        }
        equal("one class", "0 136 0", sparse.before + " " + sparse.error + " " + sparse.behind);
        equal("another", "0 136 /vorl/far/d",
            shifted.padding + " " + shifted.error + " " + shifted.trailpath);
        equal("one without the field", 5L, unfit.error);

        equal("an unfit user", -1,
            vorl.mkdirs(client, "/d", 0, 0, false, 0, null, false, true, new Nameless()));
        equal("a fit one after it", 0,
            vorl.mkdirs(client, "/d", 0, 0755, false, 0, null, false, true, new VorlUserInfo()));
      }

      cluster.type("entry /d 66 file");
      equal("a status without its constructor", null,
          vorl.getattr(client, "/d", false, null, null, null));
      equal("a listing of those", new Object[1],
          vorl.readdirplus(client, "/d", false, false, false, null, null, null));
      equal("the space without its constructor", null, vorl.getStatus(client));
      equal("an open that can't be told", null, vorl.open(client, "/d/f", 0, null, null));
      equal("it is closed again", 0, vorl.truncate(client, "/d/f", 0, null, null));
      vorl.CloseClient(client);
    }
  }
}

class VorlClient {
  static { System.loadLibrary("vorlclient"); }

  native long OpenClient2(String cluster, long[] ips, String auth, boolean dontCache,
      Object options, String build, String patch, boolean bailOut);
  native void CloseClient(long client);
  native int mkdirs(long client, String path, int mask, int mode, boolean compress, long chunkSize,
      Object error, boolean needFid, boolean createParent, Object user);
  native Object getattr(
      long client, String path, boolean prefix, String authority, Object error, Object user);
  native Object[] readdirplus(long client, String path, boolean showVols, boolean prefix,
      boolean showHidden, String authority, Object error, Object user);
  native Object getStatus(long client);
  native Object open(long client, String path, int readWrite, Object error, Object user);
  native int truncate(long client, String path, long size, Object error, Object user);
}

class JNIFileStatus {}

class JNIFsStatus {}

class InodeAttributes {}
