package com.vorl.fs.jni;

/**
 * What a consumer's natives hand back: numbers, some of which are lengths and places of bytes.
 *
 * <pre>
 * a value       long_data[0]
 * partitions    5 for each: stream (length, place), topic (length, place), id
 * a poll        7 for each partition: the same, its error, how many messages follow; and
 *               8 for each of these: offset, time, then key, value and producer (length, place)
 * </pre>
 */
public class NativeData {
  public long[] long_data;
  public byte[] byte_data;
}
