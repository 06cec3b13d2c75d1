// Java's side of java_files.cc. For each line of input it does a piece of work, the same as the C++
// side does.

import static com.vorl.testing.Check.equal;

import com.vorl.fs.jni.*;
import com.vorl.testing.Client;
import com.vorl.testing.Tree;
import java.io.BufferedReader;
import java.io.InputStreamReader;
import java.util.ArrayList;
import java.util.List;
import java.util.SplittableRandom;
import java.util.concurrent.Callable;
import java.util.concurrent.ExecutorService;
import java.util.concurrent.Executors;
import java.util.concurrent.Future;

public class JavaFiles {
  static final VorlClient vorl = new VorlClient();
  static final VorlUserInfo user = new VorlUserInfo();
  static final ErrorValue error = new ErrorValue();
  static final ExecutorService threads = Executors.newCachedThreadPool();
  static final SplittableRandom random = new SplittableRandom(1);
  static long client;
  static Page[] pages;
  static String[] paths = {};
  static int nextPath = 0;

  public static void main(String[] arguments) throws Exception {
    try (Client open = new Client()) {
      client = open.handle;
      pages = Tree.pages(0, 64 * Page.SIZE, true);
      BufferedReader in = new BufferedReader(new InputStreamReader(System.in));
      for (String line; (line = in.readLine()) != null; System.out.println("done")) {
        String[] words = line.split(" ");
        int first = Integer.parseInt(words[2]), second = Integer.parseInt(words[3]);
        switch (words[0]) {
          case "write":
            write(words[1], first);
            break;
          case "read":
            read(words[1], first);
            break;
          case "random":
            readAtRandom(words[1], first, second);
            break;
          case "names":
            learnNames(words[1], first);
            break;
          case "getattr":
            getattr(first, second);
            break;
          case "list":
            list(words[1], first);
            break;
          default:
            throw new IllegalArgumentException(line);
        }
      }
    } finally {
      threads.shutdown();
    }
  }

  static Page[] pagesFrom(long pageId) {
    for (Page page : pages) page.pageId = pageId++;
    return pages;
  }

  static void write(String path, int count) {
    long file =
        vorl.create(client, path, 0, 0644, true, false, true, (short) 1, 0, false, error, user);
    for (int at = 0; at < count; at += pages.length) {
      equal("write", 0, VorlClient.writeRPC(client, file, pagesFrom(at), 0, false, user));
    }
    equal("close", 0, VorlClient.closeFile(client, file));
  }

  static void readInto(long file, Page[] some, SecondaryFid chunk) {
    int got = VorlClient.readRPC(client, file, some, 0, chunk, null, null, null, error, null, user);
    equal("read", some.length * Page.SIZE, Math.max(got, ~got));
  }

  static void read(String path, int count) {
    long file = vorl.open(client, path, 0, error, user).filePtr;
    SecondaryFid chunk = new SecondaryFid();
    for (int at = 0; at < count; at += pages.length) readInto(file, pagesFrom(at), chunk);
    VorlClient.closeFile(client, file);
  }

  static void readAtRandom(String path, int count, int reads) {
    long file = vorl.open(client, path, 0, error, user).filePtr;
    SecondaryFid chunk = new SecondaryFid();
    Page[] one = {pages[0]};
    for (int i = 0; i < reads; i++) {
      one[0].pageId = random.nextInt(count);
      readInto(file, one, chunk);
    }
    VorlClient.closeFile(client, file);
  }

  static void learnNames(String dir, int count) {
    paths = new String[count];
    for (int i = 0; i < count; i++) paths[i] = dir + "/part-" + i;
  }

  static void getattr(int threadCount, int each) throws Exception {
    List<Callable<Object>> work = new ArrayList<>();
    for (int t = 0; t < threadCount; t++, nextPath = (nextPath + each) % paths.length) {
      int from = nextPath;
      work.add(Executors.callable(() -> {
        for (int i = from; i < from + each; i++) {
          equal("getattr", true,
              vorl.getattr(client, paths[i % paths.length], false, null, error, user).isFile);
        }
      }));
    }
    for (Future<Object> done : threads.invokeAll(work)) done.get();
  }

  static void list(String dir, int count) {
    equal("entries", count,
        vorl.readdirplus(client, dir, false, false, false, null, error, user).length);
  }
}
