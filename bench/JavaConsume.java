import com.vorl.fs.jni.NativeData;
import com.vorl.fs.jni.QuibraJniListener;
import java.util.Scanner;

/**
 * Java's side of consume.cc. For each line of input it reads as many messages as the line says, and
 * prints the seconds from the first poll that brought messages to the last.
 */
public final class JavaConsume {
  public static void main(String[] args) {
    QuibraJniListener listener = new QuibraJniListener();
    NativeData data = new NativeData();
    for (Scanner lines = new Scanner(System.in); lines.hasNextLine();) {
      long handle = listener.OpenListener("", "", 300, true, false, 1000, 300_000, 1 << 20, 1, 500,
          "earliest", null, 32 << 20, false, null);
      listener.SubscribeTopics(handle, new String[] {"/s:small"}, null);
      long start = 0, bytes = 0;
      for (long all = 100 * Long.parseLong(lines.nextLine()); bytes < all;) {
        listener.Poll(handle, 60_000, data);
        if (start == 0) start = System.nanoTime();
        long[] numbers = data.long_data;
        if (numbers.length == 0) throw new IllegalStateException("messages are missing");
        for (int at = 0; at < numbers.length;) {
          long count = numbers[at + 6];
          for (at += 7; count-- > 0; at += 8) bytes += numbers[at + 4];
        }
      }
      System.out.println((System.nanoTime() - start) / 1e9);
      listener.CloseListener(handle);
    }
  }
}
