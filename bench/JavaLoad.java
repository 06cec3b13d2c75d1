import static com.vorl.testing.Check.equal;

import com.vorl.fs.jni.VorlPut;
import com.vorl.fs.jni.VorlTableTools;
import com.vorl.testing.Client;
import com.vorl.testing.Puts;
import com.vorl.testing.Table;
import java.util.Arrays;
import java.util.Scanner;

/**
 * Java's side of bulkload.cc. The commands "load PATH ROWS" and "put PATH ROWS" bring rows of 1 KB
 * into a table.
 */
public class JavaLoad {
  public static void main(String[] args) {
    VorlPut[] batch = new VorlPut[100];
    Arrays.setAll(batch,
        i -> new Puts(VorlPut.BUFFERED_PUT, "0".repeat(16)).cell(1, "q", "v".repeat(969)).build());
    try (Client client = new Client(); Scanner orders = new Scanner(System.in)) {
      while (orders.hasNext()) {
        boolean load = orders.next().equals("load");
        try (Table table = new Table(client, orders.next())) {
          send(table, load, batch, orders.nextLong());
        }
        System.out.println("done");
      }
    }
  }

  static void send(Table table, boolean load, VorlPut[] batch, long rows) {
    long client = table.client;
    long loader = load ? VorlTableTools.GetBulkLoader(client, table.handle, null, null) : 0;
    for (long row = 0; row < rows;) {
      for (VorlPut put : batch) number(put.key, row++);
      equal("a batch", 0,
          load ? VorlTableTools.BulkLoaderAppend(client, table.handle, loader, batch, null)
               : table.buffer(batch));
    }
    equal("the end", 0,
        load ? VorlTableTools.BulkLoaderClose(client, table.handle, loader) : table.flush());
  }

  static void number(byte[] key, long number) {
    for (int i = key.length - 1; i >= 0; i--, number /= 10) key[i] = (byte) ('0' + number % 10);
  }
}
