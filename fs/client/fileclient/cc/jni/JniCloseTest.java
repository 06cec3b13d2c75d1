import static com.vorl.fs.jni.VorlPut.ASYNC_PUT;
import static com.vorl.fs.jni.VorlPut.SYNC_PUT;
import static com.vorl.testing.Check.equal;

import com.vorl.fs.jni.*;
import com.vorl.testing.*;
import java.util.ArrayList;
import java.util.List;
import java.util.concurrent.CompletableFuture;
import java.util.concurrent.CountDownLatch;
import java.util.concurrent.TimeUnit;
import java.util.concurrent.atomic.AtomicInteger;
import java.util.concurrent.locks.ReentrantLock;

/** Closes clients that other threads, and the callbacks of puts, are still using. */
public class JniCloseTest {
  static Standin cluster;
  static Client reader;
  static Table table;

  public static void main(String[] arguments) throws Exception {
    try (Standin standin = new Standin("--table", "/t:f"); Client client = new Client();
        Table open = new Table(client, "/t")) {
      cluster = standin;
      reader = client;
      table = open;
      aCloseWaitsForNoCall();
      aCloseWaitsForNoLoad();
      aCloseSendsAll();
      theLastCallWaitsForNoCallback();
      busyClients();
      aFileClosesUnderAWrite();
      equal("complaints", List.of(), cluster.type("complaints"));
    }
  }

  static int mkdirs(Client client, String path) {
    return client.vorl.mkdirs(
        client.handle, path, Tree.MODE, 0755, false, 0, null, false, false, null);
  }

  static void aCloseWaitsForNoCall() throws Exception {
    Client closed = new Client();
    Table own = new Table(closed, "/t");
    long file = new Tree(closed.handle).create("/file", -1);
    cluster.fault(Standin.FILES, Tree.MKDIR, "held");
    CompletableFuture<Integer> held = CompletableFuture.supplyAsync(() -> mkdirs(closed, "/held"));
    while (cluster.calls(Standin.FILES, Tree.MKDIR) == 0) Thread.sleep(1);
    closed.close();
    equal("the call ends before the close", false, held.isDone());

    // These clients may get the memory of one that has ended.
    for (int i = 0; i < 5; i++) new Client().close();
    try (Client next = new Client()) {
      equal("mkdirs", 22, mkdirs(closed, "/late"));
      equal("closeFile", 22, VorlClient.closeFile(closed.handle, file));
      equal("flush", -22, own.flush());
      equal("put", 22, own.buffer(new Puts(ASYNC_PUT, "late").cell(1, "q", "v").build()));
      closed.close();
      equal("mkdirs of another client", 0, mkdirs(next, "/next"));
    }
    cluster.type("release");
    equal("the held call", 0, held.join());
    equal("mkdirs after the last call", 22, mkdirs(closed, "/late"));
  }

  /** A bulk load goes on after its client is closed. */
  static void aCloseWaitsForNoLoad() throws Exception {
    Client closed = new Client();
    Table own = new Table(closed, "/t");
    long load = VorlTableTools.GetBulkLoader(own.client, own.handle, null, null);
    VorlPut[] puts = {new Puts(SYNC_PUT, "loaded").cell(1, "q", "v").build()};
    equal("append", 0, VorlTableTools.BulkLoaderAppend(own.client, own.handle, load, puts, null));
    int before = cluster.calls(Standin.FILES, Tree.WRITE);
    cluster.fault(Standin.FILES, Tree.WRITE, "held");
    CompletableFuture<Integer> end = CompletableFuture.supplyAsync(
        () -> VorlTableTools.BulkLoaderClose(own.client, own.handle, load));
    while (cluster.calls(Standin.FILES, Tree.WRITE) == before) Thread.sleep(1);
    closed.close();
    equal("the load ends before the close", false, end.isDone());
    cluster.type("release");
    equal("the load", 0, end.join());
    equal("its row", "1:q=v", table.row("loaded").values());
  }

  /** All that was buffered is sent, though a call of another thread keeps the client alive. */
  static void aCloseSendsAll() throws Exception {
    Client closed = new Client();
    Table own = new Table(closed, "/t");
    Tree tree = new Tree(closed.handle);
    long file = tree.create("/bytes", -1);
    Page[] pages = Tree.pages(0, 11, false);
    Tree.fill(pages, Row.bytes("not flushed"));
    equal("write", 0, VorlClient.writeRPC(closed.handle, file, pages, 0, false, null));
    List<Object> seen = new ArrayList<>();
    VorlPut second = new Puts(ASYNC_PUT, "second").cell(1, "q", "2").build();
    VorlPut first = new Puts(ASYNC_PUT, "first")
                        .cell(1, "q", "1")
                        .done(put -> {
                          seen.add(put.status);
                          seen.add(own.row("first").values());
                          seen.add(own.buffer(second));
                        })
                        .build();
    equal("put", 0, own.buffer(first));
    int before = cluster.calls(Standin.FILES, Tree.MKDIR);
    cluster.fault(Standin.FILES, Tree.MKDIR, "held");
    CompletableFuture<Integer> held = CompletableFuture.supplyAsync(() -> mkdirs(closed, "/more"));
    while (cluster.calls(Standin.FILES, Tree.MKDIR) == before) Thread.sleep(1);
    closed.close();
    equal("what done() does", List.of(0, "1:q=1", 0), seen);
    equal("the row of done()", "1:q=2", table.row("second").values());
    equal("the file", "not flushed", new Tree(reader.handle).text("/bytes"));
    cluster.type("release");
    equal("the held call", 0, held.join());
  }

  /** The last call of a closed client ends before the client, whose done() may need a lock. */
  static void theLastCallWaitsForNoCallback() throws Exception {
    Client closed = new Client();
    Table own = new Table(closed, "/t");
    CountDownLatch isCalled = new CountDownLatch(1), isClosed = new CountDownLatch(1);
    VorlUserInfo slow = new VorlUserInfo() {
      @Override
      public boolean IsImpersonatedUser() {
        isCalled.countDown();
        while (isClosed.getCount() > 0) Thread.onSpinWait();
        return false;
      }
    };
    ReentrantLock lock = new ReentrantLock();
    CompletableFuture<Integer> status = new CompletableFuture<>();
    VorlPut[] puts = {new Puts(ASYNC_PUT, "last")
            .cell(1, "q", "v")
            .done(put -> {
              lock.lock();
              status.complete(put.status);
              lock.unlock();
            })
            .build()};
    CompletableFuture<Integer> last = CompletableFuture.supplyAsync(() -> {
      lock.lock();
      int err =
          VorlTableTools.PutOrDeleteRPC(own.client, own.handle, puts, false, false, false, slow);
      lock.unlock();
      return err;
    });
    isCalled.await();
    closed.close();
    isClosed.countDown();
    equal("the put", 0, last.get(20, TimeUnit.SECONDS));
    equal("its status", 0, status.get(20, TimeUnit.SECONDS));
    equal("its row", "1:q=v", table.row("last").values());
  }

  /** Each row that was taken is called back. */
  static void busyClients() throws Exception {
    for (int round = 0; round < 20; round++) {
      Client closed = new Client();
      Table own = new Table(closed, "/t");
      AtomicInteger taken = new AtomicInteger(), calledBack = new AtomicInteger();
      List<CompletableFuture<Void>> threads = new ArrayList<>();
      for (int thread = 0; thread < 6; thread++) {
        String name = "busy" + thread;
        threads.add(CompletableFuture.runAsync(() -> {
          for (int i = 0, err = 0; err == 0; i++) {
            err = own.buffer(new Puts(ASYNC_PUT, name + i % 100)
                    .cell(1, "q", "v")
                    .done(put -> {
                      VorlTableTools.GetRPC(own.client, own.handle,
                          new Object[] {Table.getOf(name)}, false, false, null);
                      for (; put != null; put = put.next) calledBack.incrementAndGet();
                    })
                    .build());
            if (err == 0) taken.incrementAndGet();
            closed.vorl.getattr(closed.handle, "/file", false, null, null, null);
            if (err != 0) equal("the end of " + name, 22, err);
          }
        }, task -> new Thread(task).start()));
      }
      Thread.sleep(round);
      closed.close();
      for (CompletableFuture<Void> thread : threads) thread.join();
      // The last rows may have come after the close, from calls that had begun before.
      for (int i = 0; i < 1000 && calledBack.get() < taken.get(); i++) Thread.sleep(10);
      equal("rows that are called back", taken.get(), calledBack.get());
    }
  }

  static void aFileClosesUnderAWrite() {
    Tree tree = new Tree(reader.handle);
    Page[] pages = Tree.pages(0, 64 * Page.SIZE, false);
    for (int round = 0; round < 200; round++) {
      long file = tree.create("/file" + round, -1);
      CompletableFuture<Integer> write = CompletableFuture.supplyAsync(
          () -> VorlClient.writeRPC(reader.handle, file, pages, 0, false, null));
      equal("closeFile", 0, VorlClient.closeFile(reader.handle, file));
      int result = write.join(); // it may have begun after the close
      equal("the write", result == 0 ? 0 : -22, result);
    }
  }
}
