package com.vorl.testing;

import com.vorl.fs.jni.VorlResult;
import java.nio.ByteBuffer;
import java.nio.ByteOrder;
import java.nio.charset.StandardCharsets;
import java.util.ArrayList;
import java.util.List;
import java.util.stream.Collectors;

/** A result from a binary table of the stand-in. In its texts, each character is one byte. */
public record Row(String key, List<Cell> cells) {
  public record Cell(int family, String qualifier, long timestamp, String value) {}

  private static final int MAP = 0x84, LAST_VALUE = 0x80, BINARY_8 = 16, BINARY_16 = 17,
                           BINARY_32 = 18;

  /** Reads a result. The row of a get has no key. */
  public static Row of(VorlResult result) {
    List<Cell> cells = new ArrayList<>();
    for (int i = 0; i < result.cfIds.length; i++) {
      int end = i + 1 < result.cfIds.length ? result.familyOffsets[i + 1] : result.bufSize;
      if (end == result.familyOffsets[i]) continue; // the row has nothing in this family
      ByteBuffer in = ByteBuffer.wrap(result.bufBytes, 0, end).order(ByteOrder.LITTLE_ENDIAN);
      in.position(result.familyOffsets[i]);
      Check.equal("the start of a family", MAP, in.get() & 255);
      while (in.hasRemaining()) readColumn(result.cfIds[i], in, cells);
    }
    return new Row(take(ByteBuffer.wrap(result.bufBytes), result.keyLength), cells);
  }

  /** Returns a text like "1:q=v 2:r=w". */
  public String values() {
    return cells.stream()
        .map(cell -> cell.family + ":" + cell.qualifier + "=" + cell.value)
        .collect(Collectors.joining(" "));
  }

  /** Returns a text like "1:q@5=v 1:q@4=u". */
  public String versions() {
    return cells.stream()
        .map(cell -> cell.family + ":" + cell.qualifier + "@" + cell.timestamp + "=" + cell.value)
        .collect(Collectors.joining(" "));
  }

  public static byte[] bytes(String text) {
    return text.getBytes(StandardCharsets.ISO_8859_1);
  }
  public static String text(byte[] bytes) {
    return new String(bytes, StandardCharsets.ISO_8859_1);
  }

  private static void readColumn(int family, ByteBuffer in, List<Cell> cells) {
    String qualifier = take(in, in.getChar());
    for (int token = 0; (token & LAST_VALUE) == 0;) {
      token = in.get() & 255;
      long timestamp = in.getLong();
      int type = token & ~LAST_VALUE;
      if (type < BINARY_8 || type > BINARY_32) throw new IllegalArgumentException("type " + type);
      int length = type == BINARY_8 ? in.get() & 255
          : type == BINARY_16       ? in.getChar()
                                    : in.getInt();
      cells.add(new Cell(family, qualifier, timestamp, take(in, length)));
    }
  }

  private static String take(ByteBuffer in, int length) {
    byte[] bytes = new byte[length];
    in.get(bytes);
    return text(bytes);
  }
}
