package com.vorl.testing;

import static com.vorl.testing.Row.bytes;

import com.vorl.fs.jni.VorlKeyValue;
import com.vorl.fs.jni.VorlPut;
import java.nio.ByteBuffer;
import java.util.ArrayList;
import java.util.Arrays;
import java.util.List;
import java.util.function.Consumer;

/**
 * Builds a put or delete, in the layout that its type wants.
 *
 * <pre>
 * VorlPut put = new Puts(VorlPut.ASYNC_PUT, "row").cell(1, "q", "value").done(first ->
 * ...).build();
 * </pre>
 */
public final class Puts {
  private final byte type;
  private final byte[] key;
  private final List<Integer> families = new ArrayList<>();
  private final List<Integer> counts = new ArrayList<>();
  private final List<VorlKeyValue> cells = new ArrayList<>();
  private final List<ByteBuffer> pieces = new ArrayList<>();
  private long totalBytes;
  private Consumer<VorlPut> done = first -> {};

  public Puts(int type, String key) {
    this.type = (byte) type;
    this.key = bytes(key);
  }

  /** Adds a cell with the server's time. */
  public Puts cell(int family, String qualifier, String value) {
    return cell(family, qualifier, Long.MAX_VALUE, value);
  }

  /**
   * Adds a cell. Cells keep the order in which they were added. For a delete, the value means
   * nothing.
   */
  public Puts cell(int family, String qualifier, long timestamp, String value) {
    VorlKeyValue cell = new VorlKeyValue();
    cell.timestamp = timestamp;
    if (type == VorlPut.ASYNC_PUT || type == VorlPut.ASYNC_DELETE
        || type == VorlPut.ASYNC_DELETE_EXACT) {
      cell.qualifier = bytes(qualifier);
      cell.value = bytes(value);
    } else {
      cell.serializedKeyValue = bytes("<" + qualifier + "=" + value + ">");
      cell.columnOff = 1;
      cell.columnLen = qualifier.length();
      cell.valueOff = 2 + qualifier.length();
      cell.valueLen = value.length();
    }
    if (families.isEmpty() || families.get(families.size() - 1) != family) {
      families.add(family);
      counts.add(0);
    }
    counts.add(counts.remove(counts.size() - 1) + 1);
    cells.add(cell);
    totalBytes += qualifier.length() + value.length();
    return this;
  }

  /** Changes the cell that was added last. */
  public Puts with(Consumer<VorlKeyValue> change) {
    change.accept(cells.get(cells.size() - 1));
    return this;
  }

  /**
   * Adds a family's piece of a document, from the buffer's position to its limit. Null deletes the
   * piece.
   */
  public Puts piece(int family, ByteBuffer piece) {
    families.add(family);
    pieces.add(piece);
    totalBytes += piece == null ? 0 : piece.remaining();
    return this;
  }

  /** Sets the callback. It gets this put, and runs only if this is the first put of its chain. */
  public Puts done(Consumer<VorlPut> done) {
    this.done = done;
    return this;
  }

  public VorlPut build() {
    VorlPut put = calling(done);
    put.type = type;
    put.key = key;
    put.rowTotalBytes = key.length + totalBytes;
    put.numFamilies = families.size();
    put.families = families.stream().mapToInt(id -> id).toArray();
    put.numCells = cells.size();
    put.cellsPerFamily = counts.stream().mapToInt(count -> count).toArray();
    put.keyvals = cells.toArray(new VorlKeyValue[0]);
    put.isEncoded = !pieces.isEmpty();
    if (put.isEncoded) {
      put.encBuffers = pieces.toArray(new ByteBuffer[0]);
      put.encPositions =
          Arrays.stream(put.encBuffers).mapToInt(b -> b == null ? 0 : b.position()).toArray();
      put.encLimits =
          Arrays.stream(put.encBuffers).mapToInt(b -> b == null ? 0 : b.limit()).toArray();
    }
    return put;
  }

  private static VorlPut calling(Consumer<VorlPut> done) {
    return new VorlPut() {
      @Override
      public void done() {
        done.accept(this);
      }
    };
  }
}
