package com.vorl.testing;

import java.io.ByteArrayOutputStream;
import java.nio.ByteBuffer;
import java.nio.charset.StandardCharsets;
import java.util.ArrayList;
import java.util.List;

/**
 * A protobuf message whose fields are named by their numbers, as fs/proto/ has them.
 *
 * <pre>
 * byte[] family = new Proto().add(1, new Proto().add(3, 10)).bytes();
 * long versions = Proto.parse(family).message(1).number(3);
 * </pre>
 */
public final class Proto {
  /** The value is a Long or a byte[]. */
  private record Field(int tag, Object value) {}

  private final List<Field> fields = new ArrayList<>();

  public Proto add(int tag, long number) { return with(tag, number); }
  public Proto add(int tag, boolean flag) { return with(tag, flag ? 1L : 0L); }
  public Proto add(int tag, byte[] bytes) { return with(tag, bytes); }
  public Proto add(int tag, String text) {
    return with(tag, text.getBytes(StandardCharsets.UTF_8));
  }
  public Proto add(int tag, Proto message) { return with(tag, message.bytes()); }

  public byte[] bytes() {
    ByteArrayOutputStream out = new ByteArrayOutputStream();
    for (Field field : fields) {
      if (field.value instanceof byte[] bytes) {
        write(out, field.tag << 3 | 2);
        write(out, bytes.length);
        out.writeBytes(bytes);
      } else {
        write(out, field.tag << 3);
        write(out, (Long) field.value);
      }
    }
    return out.toByteArray();
  }

  /** Parses a message that has no numbers of fixed width. */
  public static Proto parse(byte[] bytes) {
    Proto message = new Proto();
    for (ByteBuffer in = ByteBuffer.wrap(bytes); in.hasRemaining();) {
      int head = (int) read(in);
      long number = read(in);
      if ((head & 7) == 0) {
        message.add(head >> 3, number);
      } else if ((head & 7) == 2) {
        byte[] value = new byte[(int) number];
        in.get(value);
        message.add(head >> 3, value);
      } else {
        throw new IllegalArgumentException("wire type " + (head & 7));
      }
    }
    return message;
  }

  public boolean has(int tag) { return !all(tag, Object.class).isEmpty(); }
  public List<Long> numbers(int tag) { return all(tag, Long.class); }
  public List<String> texts(int tag) {
    return all(tag, byte[].class).stream().map(b -> new String(b, StandardCharsets.UTF_8)).toList();
  }
  public List<Proto> messages(int tag) {
    return all(tag, byte[].class).stream().map(Proto::parse).toList();
  }

  // For a missing field, these return 0, an empty text or an empty message.
  public long number(int tag) { return last(numbers(tag), 0L); }
  public String text(int tag) { return last(texts(tag), ""); }
  public Proto message(int tag) { return last(messages(tag), new Proto()); }

  private Proto with(int tag, Object value) {
    fields.add(new Field(tag, value));
    return this;
  }

  private <T> List<T> all(int tag, Class<T> type) {
    return fields.stream().filter(f -> f.tag == tag).map(f -> type.cast(f.value)).toList();
  }

  private static <T> T last(List<T> values, T otherwise) {
    return values.isEmpty() ? otherwise : values.get(values.size() - 1);
  }

  private static void write(ByteArrayOutputStream out, long number) {
    for (; (number & ~127L) != 0; number >>>= 7) out.write((int) number & 127 | 128);
    out.write((int) number);
  }

  private static long read(ByteBuffer in) {
    long number = 0;
    for (int shift = 0;; shift += 7) {
      byte next = in.get();
      number |= (next & 127L) << shift;
      if (next >= 0) return number;
    }
  }
}
