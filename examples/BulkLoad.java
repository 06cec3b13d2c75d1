import static com.vorl.testing.Check.equal;

import com.vorl.fs.jni.ErrorValue;
import com.vorl.fs.jni.VorlPut;
import com.vorl.fs.jni.VorlScan;
import com.vorl.fs.jni.VorlTableTools;
import com.vorl.testing.Client;
import com.vorl.testing.Proto;
import com.vorl.testing.Puts;
import com.vorl.testing.Row;
import com.vorl.testing.Standin;
import com.vorl.testing.Table;
import java.util.List;

/** Fills a table with sorted rows in bulk, while one of its tablets splits. */
public class BulkLoad {
  static final String PATH = "/readings";
  static final int BULK_LOAD = 9; // field number in TableAttr
  static final int CREATE_FILE = 44, IMPORT = 106, BATCH = 1000;

  public static void main(String[] args) {
    int rows = args.length > 0 ? Integer.parseInt(args[0]) : 10_000;
    try (Standin cluster = new Standin(); Client client = new Client()) {
      // While this attribute is set, the table accepts only the files of a bulk loader.
      ErrorValue error = new ErrorValue();
      client.vorl.createtable(client.handle, PATH, null, new Proto().add(BULK_LOAD, true).bytes(),
          new byte[0], 0777, Table.keys(key(rows / 3), key(2 * rows / 3)), false, -1, error, null);
      client.vorl.createcolumnfamily(client.handle, PATH, "data", new byte[0], error, null);
      equal("making the table", 0, error.error);

      try (Table table = new Table(client, PATH)) {
        load(cluster, table, rows);
        System.out.printf("%,d rows went in as %d files, with %d import requests and %d puts.%n",
            rows, cluster.calls(Standin.FILES, CREATE_FILE), cluster.calls(Standin.TABLES, IMPORT),
            cluster.calls(Standin.TABLES, Table.PUT));
        cluster.type("tablets " + PATH).forEach(tablet -> System.out.println("  " + tablet));

        client.vorl.modifytableattr(client.handle, PATH, new Proto().add(BULK_LOAD, false).bytes(),
            new byte[0], false, error, null);
        equal("opening it for use", 0, error.error);
        List<Row> found = table.scan(new VorlScan());
        equal("rows", rows, found.size());
        Row last = found.get(rows - 1);
        System.out.printf("A scan finds %,d; the last is %s: %.24s...%n", found.size(), last.key(),
            last.values());
      }
    }
  }

  static void load(Standin cluster, Table table, int rows) {
    long loader = VorlTableTools.GetBulkLoader(table.client, table.handle, null, null);
    for (int first = 0; first < rows; first += BATCH) {
      VorlPut[] batch = new VorlPut[Math.min(BATCH, rows - first)];
      for (int i = 0; i < batch.length; i++) {
        String value = ("reading " + (first + i) + " ").repeat(20);
        batch[i] = new Puts(VorlPut.SYNC_PUT, key(first + i)).cell(1, "text", value).build();
      }
      equal("an append", 0,
          VorlTableTools.BulkLoaderAppend(table.client, table.handle, loader, batch, null));
      if (first / BATCH == rows / 2 / BATCH) {
        String middle = key(first + batch.length / 2);
        cluster.type("split " + PATH + " " + middle);
        System.out.println("A tablet splits at " + middle + ", among rows that are on their way.");
      }
    }
    // Only closing the loader tells whether the rows have arrived.
    equal("the load", 0, VorlTableTools.BulkLoaderClose(table.client, table.handle, loader));
  }

  static String key(int number) { return String.format("sensor-%07d", number); }
}
