import static com.vorl.testing.Check.equal;
import static com.vorl.testing.Standin.FILES;
import static com.vorl.testing.Tree.*;

import com.vorl.fs.jni.*;
import com.vorl.testing.*;
import java.nio.ByteBuffer;
import java.util.ArrayList;
import java.util.Arrays;
import java.util.List;
import java.util.Random;
import java.util.concurrent.*;
import java.util.concurrent.atomic.*;
import java.util.function.Consumer;

public class JniPagesTest {
  static final VorlClient vorl = new VorlClient();
  static final int KiB = 1024, PAGE = Page.SIZE, FAILED = Integer.MAX_VALUE;
  static final int SHARE = 25; // read-ahead pages, for VORL_CLIENT_RASHARE is 1 %
  static final Random random = new Random(fromEnvironment("VORL_SOAK_SEED", 1));
  static Standin cluster;
  static long client;
  static Tree tree;

  public static void main(String[] arguments) {
    Page early = new Page();
    equal("a shared page before the first open", false, early.allocateByteBuf(PAGE, true, false));
    early.bbuf.put(PAGE - 1, (byte) 1);
    early.releaseMemory(early.bbuf, true, false);

    try (Standin standin = new Standin("--containers", "3"); Client open = new Client()) {
      cluster = standin;
      client = open.handle;
      tree = new Tree(client);
      memory();
      unfitPages();
      reads();
      readsByName();
      retiredPages();
      handles();
      againstArrays();
      equal("complaints", List.of(), cluster.type("complaints"));
    }
  }

  static int fromEnvironment(String name, int otherwise) {
    return System.getenv(name) == null ? otherwise : Integer.parseInt(System.getenv(name));
  }

  static byte[] randomBytes(int length) {
    byte[] bytes = new byte[length];
    random.nextBytes(bytes);
    return bytes;
  }

  static int read(long file, Page... pages) {
    return VorlClient.readRPC(client, file, pages, 0, null, null, null, null, null, null, null);
  }

  static int write(long file, Page... pages) {
    return VorlClient.writeRPC(client, file, pages, 0, true, null);
  }

  static void memory() {
    Page page = new Page();
    for (int size : List.of(-1, PAGE + 1)) {
      page.allocateByteBuf(size, true, false);
      equal("a page of " + size, null, page.bbuf);
    }
    equal("a shared page", true, page.allocateByteBuf(100, true, false));
    ByteBuffer first = page.bbuf.put(0, (byte) 42);
    equal("its size", 100, first.capacity());
    equal("one that has its buffer", false, page.allocateByteBuf(PAGE, true, false));
    equal("it keeps it", true, page.bbuf == first);
    page.releaseMemory(first, false, false);
    page.bbuf = null;
    page.allocateByteBuf(PAGE, true, false);
    equal("it went back to the pool, whatever Java said", (byte) 42, page.bbuf.get(0));
    page.releaseMemory(page.bbuf, true, false);

    Page[] ahead = new Page[SHARE + 1];
    equal("the share of read-ahead", SHARE, VorlClient.getNumRAPages());
    for (int i = 0; i <= SHARE; i++) {
      equal("what is left of it", SHARE - i, VorlClient.getNumAvailRAPages());
      ahead[i] = new Page();
      equal("a shared page to read ahead", i < SHARE, ahead[i].allocateByteBuf(PAGE, true, true));
    }
    for (Page each : ahead) each.releaseMemory(each.bbuf, true, true);
    equal("the share after them", SHARE, VorlClient.getNumAvailRAPages());

    ByteBuffer own = ByteBuffer.allocateDirect(8).putLong(0, 7);
    page.releaseMemory(own, false, false);
    page.releaseMemory(own, true, false);
    page.releaseMemory(ByteBuffer.allocate(PAGE), false, false);
    equal("Java's own memory", 7L, own.getLong(0));
  }

  static void unfitPages() {
    long file = tree.create("/unfit", -1);
    record Case(String what, Consumer<Page> spoil) {}
    for (Case c : List.of(new Case("no buffer", page -> page.bbuf = null),
             new Case("not direct", page -> page.bbuf = ByteBuffer.allocate(PAGE)),
             new Case("a small buffer", page -> page.bbuf = ByteBuffer.allocateDirect(PAGE - 1)),
             new Case("before the file", page -> page.pageId = -1),
             new Case("behind all files", page -> page.pageId = 1L << 50),
             new Case("before the buffer", page -> page.validStart = -1),
             new Case("behind the buffer", page -> page.validStart = 1),
             new Case("a sum that wraps", page -> page.validStart = Integer.MAX_VALUE),
             new Case("a negative length", page -> page.validLen = -1),
             new Case("more than a page", page -> {
               page.bbuf = ByteBuffer.allocateDirect(2 * PAGE);
               page.validLen++;
             }))) {
      // The pages before the bad one would fill whole batches. They must not be read or written
      // either.
      Page[] pages = pages(0, 70 * PAGE, false);
      c.spoil.accept(pages[69]);
      equal(c.what + ": write", -22, write(file, pages));
      equal(c.what + ": read", FAILED, read(file, pages));
      release(pages);
    }
    Page sound = pages(0, PAGE, false)[0];
    equal("a null among those to write", -22, write(file, sound, null));
    equal("no array to write", -22, write(file, (Page[]) null));
    equal("no array to read", FAILED, read(file, (Page[]) null));
    equal("no pages to read", 0, read(file));
    equal("a null first", 0, read(file, null, sound));
    Page readOnly = pages(0, PAGE, false)[0];
    readOnly.bbuf = readOnly.bbuf.asReadOnlyBuffer();
    equal("reading into what is read-only", FAILED, read(file, readOnly));
    equal("the size", 0L, VorlClient.getAttrs(0, file, tree.open("/unfit")));

    equal("a write", 0, VorlClient.writeRPC(client, file, new Page[] {readOnly}, 0, false, null));
    int before = cluster.calls(FILES, WRITE);
    equal("a flush without pages", 0, write(file));
    equal("its calls", 1, cluster.calls(FILES, WRITE) - before);
  }

  static void reads() {
    final int size = 64 * KiB + 80 * PAGE;
    byte[] bytes = randomBytes(size);
    long file = tree.create("/reads", -1);
    equal("write", 0, tree.write(file, 0, bytes));
    record Case(String what, int offset, int length, int result, int calls) {}
    for (Case c : List.of(new Case("64 and 6 pages", 64 * KiB, 70 * PAGE, 70 * PAGE, 2),
             new Case("64 pages", 64 * KiB, 64 * PAGE, 64 * PAGE, 1),
             new Case("inside pages", 100, PAGE, PAGE, 1),
             new Case("over the end", size - PAGE, 70 * PAGE, ~PAGE, 1),
             new Case("up to the end", size - 10, 10, ~10, 1),
             new Case("at the end", size, PAGE, -1, 0))) {
      Page[] pages = pages(c.offset, c.length, false);
      int before = cluster.calls(FILES, READ), got = Math.max(c.result, ~c.result);
      equal(c.what, c.result, read(file, pages));
      equal(c.what + ": calls", c.calls, cluster.calls(FILES, READ) - before);
      equal(c.what + ": bytes", true,
          Arrays.equals(bytes, c.offset, c.offset + got, bytes(pages), 0, got));
      release(pages);
    }
    Page[] halves = {
        pages(0, 100, false)[0], pages(100, 100, false)[0], pages(3 * PAGE, 5, false)[0]};
    equal("two pieces of a page, and another", 205, read(file, halves));
    equal("the first two", Arrays.copyOf(bytes, 200), Arrays.copyOf(bytes(halves), 200));
    equal("a null ends them", 100, read(file, halves[0], null, halves[1]));

    SecondaryFid chunk = new SecondaryFid();
    ErrorValue error = new ErrorValue();
    Page[] pages = pages(64 * KiB, PAGE, false);
    cluster.fault(FILES, READ, "status=13");
    equal("a failure", FAILED,
        VorlClient.readRPC(client, file, pages, 0, chunk, null, null, null, error, null, null));
    equal("what it tells", List.of(-1L, 0L, 0), List.of(chunk.offset, error.fileptr, error.error));
    cluster.type("heal");
    equal("a success", PAGE,
        VorlClient.readRPC(client, file, pages, 0, chunk, null, null, null, error, null, null));
    JNIBlockLocation block =
        vorl.getBlockInfo(client, "/reads", 64 * KiB, 1, false, false, null)[0];
    equal("what it tells", List.of(0L, block.cid, block.cinum, block.uniq, file),
        List.of(chunk.offset, chunk.cid, chunk.cinum, chunk.uniq, error.fileptr));
    tree.close(file);
  }

  static boolean isOpen(String path) {
    return vorl.truncate(client, path, tree.stat(path).length, null, null) == 16;
  }

  static void readsByName() {
    byte[] bytes = randomBytes(1024 * KiB);
    long file = tree.create("/named/f", -1);
    equal("write", 0, tree.write(file, 0, bytes));
    tree.close(file);
    String dir = tree.fid("/named");
    long[] servers = VorlClient.getFidServers(client, tree.stat("/named").cid);

    Page[] pages = pages(0, bytes.length, true);
    ErrorValue error = new ErrorValue();
    InodeAttributes opened = new InodeAttributes(0, 0, 0, 0, 0, true, 0);
    equal("1 MiB by name", ~bytes.length,
        VorlClient.readRPC(client, 0, pages, 0, null, dir, servers, "f", error, opened, null));
    equal("its bytes", true, Arrays.equals(bytes, bytes(pages)));
    equal("its attributes", tree.fid("/named/f") + " 1048576 268435456 false " + error.fileptr,
        String.format("%d.%d.%d %d %d %b %d", opened.cid, opened.cinum, opened.uniq,
            opened.filesize, opened.chunksize, opened.compress, opened.filePtr));
    equal("it is open", true, isOpen("/named/f"));
    tree.close(error.fileptr);

    equal("with nowhere to tell", ~bytes.length,
        VorlClient.readRPC(client, 0, pages, 0, null, dir, null, "f", null, null, null));
    equal("it is open", false, isOpen("/named/f"));

    // The first batch lies in the primary part, and needs no chunk map.
    error = new ErrorValue();
    cluster.fault(FILES, 6, "status=13");
    equal("a later batch fails", FAILED,
        VorlClient.readRPC(client, 0, new Page[] {pages[0], pages[20]}, 0, null, dir, null, "f",
            error, null, null));
    cluster.type("heal");
    equal("the handle", 0L, error.fileptr);
    equal("it is open", false, isOpen("/named/f"));

    equal("no such name", FAILED,
        VorlClient.readRPC(client, 0, pages, 0, null, dir, null, "g", error, null, null));
    equal("no parent", FAILED,
        VorlClient.readRPC(client, 0, pages, 0, null, null, null, "f", error, null, null));
    equal("half a parent", 0,
        VorlClient.readRPC(client, 0, pages, 0, null, "1.2", null, "f", error, null, null));
    release(pages);
  }

  static void retiredPages() {
    byte[] bytes = randomBytes(2 * PAGE);
    long file = tree.create("/retired", -1);
    equal("write", 0, tree.write(file, 0, bytes));
    Page[] pages = pages(0, 2 * PAGE, true);
    pages[1].releaseMemory(pages[1].bbuf, true, false);
    pages[1].bbuf = null;
    pages[1].allocateByteBuf(PAGE, true, true);
    ByteBuffer shared = pages[1].bbuf;
    equal("a read", ~bytes.length, read(file, pages));
    equal("keeps the buffer", true, pages[1].bbuf == shared);

    fill(pages, new byte[bytes.length]);
    cluster.fault(FILES, READ, "lost");
    equal("a read with a lost reply", ~bytes.length, read(file, pages));
    cluster.type("heal");
    shared.put(0, new byte[PAGE]); // a server might still do this after its reply was lost
    equal("its bytes", true, Arrays.equals(bytes, bytes(pages)));
    for (Page page : pages) page.releaseMemory(page.bbuf, true, page == pages[1]);
    equal("the share of read-ahead", SHARE, VorlClient.getNumAvailRAPages());
    tree.close(file);
  }

  static void handles() {
    Page[] pages = pages(0, 10, false);
    String dir = tree.mkdirs("/handles");
    tree.stat("/handles");
    long directory = vorl.openFidWithParams(client, dir, null, 0, 0, null, null).filePtr;
    equal("writing a directory", -22, write(directory, pages));
    equal("reading it", FAILED, read(directory, pages));
    tree.close(directory);

    tree.file("/handles/f", "0123456789");
    ErrorValue error = new ErrorValue();
    equal("opening a directory", null, vorl.open(client, "/handles", 0, error, null));
    equal("its error", 22, error.error);
    equal("opening nothing", null, vorl.openFid(client, dir, "g", null, error, null));
    equal("its error", 2, error.error);
    long file = vorl.openFid(client, dir, "f", null, null, null).filePtr;
    try (Client other = new Client()) {
      equal("closing by another client", 22, VorlClient.closeFile(other.handle, file));
    }
    VorlUserInfo thrower = new VorlUserInfo() {
      @Override
      public int GetUserID() {
        throw new IllegalStateException("who knows");
      }
    };
    thrower.impersonated = true;
    equal("a read for nobody", FAILED,
        VorlClient.readRPC(client, file, pages, 0, null, null, null, null, null, null, thrower));
    equal("a write for nobody", -1, VorlClient.writeRPC(client, file, pages, 0, true, thrower));

    int before = cluster.calls(FILES, ADVISE);
    equal("other advice", 0, VorlClient.adviseFile(client, file, 1, 0, 0, null));
    equal("no need", 0, VorlClient.adviseFile(client, file, 0, 0, 0, null));
    equal("their calls", 1, cluster.calls(FILES, ADVISE) - before);
    equal("advice without a file", 22, VorlClient.adviseFile(client, 0, 0, 0, 0, null));
    equal("a flush without one", 22, VorlClient.flushJniBuffers(client, 0, 0));
    equal("a close without one", 22, VorlClient.closeFile(client, 0));

    equal("truncating what is open", 16, vorl.truncate(client, "/handles/f", 5, null, null));
    cluster.fault(FILES, WRITE, "status=122");
    equal("a write that will fail", 0, VorlClient.writeRPC(client, file, pages, 0, false, null));
    equal("its flush", 122, VorlClient.flushJniBuffers(client, file, 0));
    cluster.type("heal");
    equal("the next flush", 122, write(file));
    equal("the next write", -122, write(file, pages));
    equal("the close", 122, VorlClient.closeFile(client, file));
    equal("a second close", 122, VorlClient.closeFile(client, file));
    file = tree.create("/handles/g", -1);
    equal("a write", 0, VorlClient.writeRPC(client, file, pages, 0, false, null));
    tree.close(file);
    tree.close(file);
    equal("a write behind two closes", -22, write(file, pages));

    equal("truncating a directory", 21, vorl.truncate(client, "/handles", 0, null, null));
    equal("growing", 1, vorl.truncate(client, "/handles/f", 11, null, null));
    equal("shrinking", 0, vorl.truncate(client, "/handles/f", 4, null, null));
    equal("what is left", "0123", tree.text("/handles/f"));
  }

  /** A file of some chunks, and what it should hold. */
  static class Model {
    static final int CHUNK = 128 * KiB, MOST = 5 * CHUNK + 1000;
    static final byte FENCE = 0x5a;
    static final AtomicInteger checked = new AtomicInteger();
    final byte[] bytes = new byte[MOST];
    final Random random;
    int size = 0;

    Model(Random random) { this.random = random; }

    /**
     * Pages with random positions, half of which lie near the end of a chunk or of the primary
     * part.
     */
    Page[] somePages() {
      int offset = random.nextBoolean()
          ? random.nextInt(MOST)
          : (1 + random.nextInt(9)) * CHUNK / 2 - random.nextInt(2 * PAGE);
      int length =
          1 + random.nextInt(Math.min(MOST - offset, random.nextBoolean() ? 3 * PAGE : 20 * PAGE));
      Page[] pages = pages(offset, length, random.nextBoolean());
      byte[] fence = new byte[PAGE];
      Arrays.fill(fence, FENCE);
      for (Page page : pages) page.bbuf.put(0, fence);
      return pages;
    }

    void write(long file) {
      Page[] pages = somePages();
      for (Page page : pages) {
        if (random.nextInt(8) == 0) page.validLen = random.nextInt(page.validLen); // leaves a gap
        int at = (int) page.pageId * PAGE + page.validStart, kinds = random.nextBoolean() ? 2 : 256;
        for (int i = 0; i < page.validLen; i++) bytes[at + i] = (byte) random.nextInt(kinds);
        page.bbuf.put(page.validStart, bytes, at, page.validLen);
        if (page.validLen > 0) size = Math.max(size, at + page.validLen);
      }
      equal("write", 0, VorlClient.writeRPC(client, file, pages, 0, random.nextInt(3) == 0, null));
      release(pages);
    }

    void check(long client, long file, Page[] pages, SecondaryFid chunk) {
      int offset = (int) pages[0].pageId * PAGE + pages[0].validStart, length = bytes(pages).length;
      int expected = Math.max(0, Math.min(length, size - offset));
      String what = length + " bytes at " + offset + " of " + size;
      equal(what, offset + length >= size ? ~expected : expected,
          VorlClient.readRPC(client, file, pages, 0, chunk, null, null, null, null, null, null));
      equal(what + ": the first difference", -1,
          Arrays.mismatch(bytes, offset, offset + expected, bytes(pages), 0, expected));
      checked.incrementAndGet();
    }

    void read(long file, SecondaryFid chunk) {
      Page[] pages = somePages();
      check(client, file, pages, chunk);
      for (Page page : pages) {
        for (int i = 0; i < PAGE; i++) {
          if (i == page.validStart && (i += page.validLen) == PAGE) break;
          if (page.bbuf.get(i) != FENCE) equal("byte " + i + " of a page", FENCE, page.bbuf.get(i));
        }
      }
      release(pages);
    }
  }

  static final AtomicBoolean oneIsDead = new AtomicBoolean();

  static void againstArrays() {
    for (boolean compressed : List.of(false, true)) {
      equal("mkdirs", 0,
          vorl.mkdirs(
              client, "/" + compressed, COMPRESS, 0755, compressed, 0, null, false, false, null));
    }
    // A full file has no holes, and its end doesn't move any more. So each file sees only a few
    // faults. All files are tested at the same time, for most faults make a file wait for seconds.
    final int faults = fromEnvironment("VORL_SOAK_FAULTS", 12);
    ExecutorService threads = Executors.newFixedThreadPool(16);
    List<Future<?>> files = new ArrayList<>();
    for (int done = 0; done < faults; done += 3) {
      final int number = files.size(), some = Math.min(3, faults - done);
      final Random own = new Random(random.nextLong());
      files.add(threads.submit(() -> againstAnArray(number, some, own)));
    }
    try {
      for (Future<?> file : files) file.get();
    } catch (InterruptedException | ExecutionException failure) {
      failure.printStackTrace();
      // Don't wait for the other threads, which still use the client.
      Runtime.getRuntime().halt(1);
    }
    threads.shutdown();
    cluster.type("heal");
    if (System.getenv("VORL_SOAK_FAULTS") != null) {
      System.out.println("soak: " + faults + " faults, " + Model.checked + " checked");
    }
  }

  static void againstAnArray(int number, int faults, Random random) {
    boolean compressed = number % 2 == 1;
    String path = "/" + compressed + "/f" + number;
    Tree tree = new Tree(client);
    long file = tree.create(path, Model.CHUNK);
    equal("compression", compressed, tree.stat(path).compressed);
    Model model = new Model(random);
    SecondaryFid chunk = new SecondaryFid();
    for (int i = 0, kind = random.nextInt(3); i < faults; i++, kind = (kind + 1) % 3) {
      int server = random.nextInt(3);
      // At most one server is dead at a time.
      boolean kills = kind == 0 && oneIsDead.compareAndSet(false, true);
      for (int step = 0; step < 20; step++) {
        // The fault comes between the writes, so that some bytes are still buffered.
        if (step == 5 && kills) cluster.type("kill " + server);
        if (step == 5 && !kills) cluster.fault(FILES, kind == 1 ? WRITE : READ, "lost");
        if (random.nextBoolean()) model.write(file);
        model.read(file, chunk);
      }
      if (kills) {
        cluster.type("revive " + server);
        oneIsDead.set(false);
      }
    }
    model.write(file);
    equal("flush", 0, VorlClient.flushJniBuffers(client, file, 0));
    try (Client other = new Client()) {
      Page[] all = pages(0, Model.MOST, false);
      model.check(other.handle, new Tree(other.handle).open(path).filePtr, all, null);
      release(all);
    }
    tree.close(file);
    equal("remove", 0, vorl.remove(client, path, false, false, null, null));
  }
}
