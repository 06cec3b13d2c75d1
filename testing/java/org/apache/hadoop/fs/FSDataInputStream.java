package org.apache.hadoop.fs;

import java.io.FileNotFoundException;
import java.io.IOException;
import java.nio.ByteBuffer;
import java.nio.charset.StandardCharsets;
import java.util.EnumSet;
import org.apache.hadoop.io.ByteBufferPool;

/**
 * Reads a text; null stands for a file that is gone. It reads in place only if checksums
 * are skipped.
 */
public class FSDataInputStream {
  private final ByteBuffer rest;
  /** How many buffers were lent and have not come back. */
  public int lent;

  public FSDataInputStream(String text) {
    byte[] bytes = text == null ? null : text.getBytes(StandardCharsets.UTF_8);
    rest = bytes == null ? null : ByteBuffer.allocateDirect(bytes.length).put(bytes).flip();
  }

  public int read(ByteBuffer to) throws IOException {
    ByteBuffer bytes = take(to.remaining());
    if (bytes == null) return -1;
    int count = bytes.remaining();
    to.put(bytes);
    return count;
  }

  public ByteBuffer read(ByteBufferPool pool, int maxLength, EnumSet<ReadOption> options)
      throws IOException {
    boolean inPlace = options.contains(ReadOption.SKIP_CHECKSUMS);
    if (!inPlace && pool == null) throw new UnsupportedOperationException("no pool");
    ByteBuffer bytes = take(maxLength);
    if (bytes == null) return null;
    lent++;
    return inPlace ? bytes : pool.getBuffer(false, maxLength).put(bytes).flip();
  }

  public void releaseBuffer(ByteBuffer buffer) { lent--; }

  private ByteBuffer take(int most) throws IOException {
    if (rest == null) throw new FileNotFoundException("gone");
    if (!rest.hasRemaining()) return null;
    ByteBuffer bytes = rest.duplicate().limit(rest.position() + Math.min(most, rest.remaining()));
    rest.position(bytes.limit());
    return bytes;
  }
}
