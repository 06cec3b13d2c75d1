package com.vorl.testing;

import com.vorl.fs.jni.ErrorValue;
import com.vorl.fs.jni.InodeAttributes;
import com.vorl.fs.jni.JNIFileStatus;
import com.vorl.fs.jni.Page;
import com.vorl.fs.jni.VorlClient;
import java.nio.charset.StandardCharsets;
import java.util.ArrayList;
import java.util.List;

/** Builds and inspects files through a client, as the process's user. A failure ends the test. */
public final class Tree {
  /** Procedures of the file servers. */
  public static final int GETATTR = 1, PERMISSION = 3, READDIR = 9, CREATE = 11, UNLINK = 13,
                          RMDIR = 14, RENAME = 15, SYMLINK = 16, READLINK = 17, WALK = 21,
                          SCAN = 35, SNAPSHOT = 67, READ = 122, WRITE = 123, MKDIR = 124,
                          SETATTR = 125, ADVISE = 126, SETXATTR = 148, GETXATTR = 149,
                          LISTXATTR = 150, REMOVEXATTR = 151, HARDLINK = 181;
  /** Bits of the masks that say which attributes are set. */
  public static final int USER = 1, GROUP = 2, MTIME = 4, ATIME = 8, MODE = 16, COMPRESS = 64,
                          CHUNK_SIZE = 128, COMPRESSOR = 512, BY_FID = 1024, WIRE_SECURE = 4096,
                          AUDIT = 8192;

  private final VorlClient vorl;
  private final long client;
  private final ErrorValue error = new ErrorValue();

  public Tree(long client) {
    this.vorl = new VorlClient();
    this.client = client;
  }

  /** Makes a directory and returns its fid. */
  public String mkdirs(String path) {
    vorl.mkdirs(client, path, 0, 0777, false, 0, error, true, true, null);
    return checked(path, error.fid);
  }

  /**
   * Creates a file and returns its handle. With a chunk size of -1 the file gets its directory's.
   */
  public long create(String path, long chunkSize) {
    return checked(path,
        vorl.create(client, path, chunkSize < 0 ? 0 : CHUNK_SIZE, 0644, true, false, false,
            (short) 3, chunkSize, true, error, null));
  }

  public void file(String path, String text) {
    long file = create(path, -1);
    Check.equal("writing " + path, 0, write(file, 0, text.getBytes(StandardCharsets.UTF_8)));
    close(file);
  }

  public void link(String path, String target) {
    vorl.createSymlink(client, target, path, true, 0, 0777, 0, error, null);
    checked(path, null);
  }

  public InodeAttributes open(String path) {
    return checked(path, vorl.open(client, path, 0, error, null));
  }

  public void close(long file) { Check.equal("closeFile", 0, VorlClient.closeFile(client, file)); }

  /** Writes and flushes. Returns what writeRPC returns. */
  public int write(long file, long offset, byte[] bytes) {
    Page[] pages = pages(offset, bytes.length, false);
    fill(pages, bytes);
    int result = VorlClient.writeRPC(client, file, pages, 0, true, null);
    release(pages);
    return result;
  }

  /** Returns the text of a file that has one page at most. */
  public String text(String path) {
    InodeAttributes file = open(path);
    Page[] pages = pages(0, Page.SIZE, false);
    int got = ~VorlClient.readRPC(
        client, file.filePtr, pages, 0, null, null, null, null, null, null, null);
    close(file.filePtr);
    String text = new String(bytes(pages), 0, got, StandardCharsets.UTF_8);
    release(pages);
    return text;
  }

  /** Returns null if there is no such file. */
  public JNIFileStatus stat(String path) {
    return vorl.getattr(client, path, false, null, null, null);
  }

  public String fid(String path) {
    JNIFileStatus status = stat(path);
    return status.cid + "." + status.cinum + "." + status.uniq;
  }

  /** Makes the pages for a range of a file, each with a buffer. */
  public static Page[] pages(long offset, int length, boolean shared) {
    List<Page> pages = new ArrayList<>();
    for (long at = offset, end = offset + length; at < end;) {
      Page page = new Page();
      page.allocateByteBuf(Page.SIZE, shared, false);
      page.pageId = at / Page.SIZE;
      page.validStart = (int) (at % Page.SIZE);
      page.validLen = (int) Math.min(end - at, Page.SIZE - page.validStart);
      at += page.validLen;
      pages.add(page);
    }
    return pages.toArray(new Page[0]);
  }

  public static void fill(Page[] pages, byte[] bytes) {
    int at = 0;
    for (Page page : pages) {
      page.bbuf.put(page.validStart, bytes, at, page.validLen);
      at += page.validLen;
    }
  }

  /** Returns the valid bytes of the pages. */
  public static byte[] bytes(Page[] pages) {
    int at = 0;
    for (Page page : pages) at += page.validLen;
    byte[] bytes = new byte[at];
    at = 0;
    for (Page page : pages) {
      page.bbuf.get(page.validStart, bytes, at, page.validLen);
      at += page.validLen;
    }
    return bytes;
  }

  public static void release(Page[] pages) {
    for (Page page : pages) page.releaseMemory(page.bbuf, false, false);
  }

  private <T> T checked(String path, T result) {
    Check.equal("the error for " + path, 0, error.error);
    return result;
  }
}
