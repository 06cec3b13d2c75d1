import com.vorl.fs.jni.QuibraJniProducer;
import com.vorl.fs.jni.QuibraProducerResult;
import java.nio.ByteBuffer;
import java.util.Scanner;
import java.util.concurrent.atomic.AtomicInteger;

/**
 * Java's side of produce.cc. For each line of input it sends as many records as the line says, and
 * prints how many were written.
 */
public final class JavaProduce extends QuibraJniProducer {
  static final int IN_CALL = 400, PARTITIONS = 64;

  final AtomicInteger written = new AtomicInteger();

  @Override
  protected void handleJniCallbacks(
      int count, long[] offsets, QuibraProducerResult[] results, int partition, int error) {
    super.handleJniCallbacks(count, offsets, results, partition, error);
    if (error == 0) written.addAndGet(count);
  }

  public static void main(String[] args) {
    JavaProduce producer = new JavaProduce();
    long handle = producer.OpenProducer("", 300, true, true, 32 << 20, 3000, 300_000, "", null);
    byte[] topic = "/s:many".getBytes(), value = new byte[100];
    ByteBuffer bytes = ByteBuffer.allocate(IN_CALL * (topic.length + value.length));
    int[] ends = new int[3 * IN_CALL], partitions = new int[IN_CALL];
    for (Scanner lines = new Scanner(System.in); lines.hasNextLine();) {
      for (int sent = 0, all = Integer.parseInt(lines.nextLine()); sent < all;) {
        QuibraProducerResult[] results = new QuibraProducerResult[IN_CALL];
        bytes.clear();
        for (int i = 0; i < IN_CALL; i++) {
          ends[3 * i] = ends[3 * i + 1] = bytes.put(topic).position();
          ends[3 * i + 2] = bytes.put(value).position();
          partitions[i] = sent++ % PARTITIONS;
          results[i] = new QuibraProducerResult();
        }
        producer.Send(
            handle, 1, bytes.array(), bytes.position(), ends, partitions, results, IN_CALL);
      }
      producer.Flush(handle);
      System.out.println(producer.written.getAndSet(0));
    }
    producer.CloseProducer(handle);
  }
}
