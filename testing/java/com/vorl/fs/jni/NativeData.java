package com.vorl.fs.jni;

/**
 * What a consumer's native methods return: numbers in `long_data`. Some of them are the length and
 * the place of a text in `byte_data`.
 *
 * <pre>
 * a value       long_data[0]
 * partitions    5 numbers for each: stream (length, place), topic (length, place), id
 * a poll        7 numbers for each partition: the same 5, its error, how many messages follow; then
 *               8 for each message: offset, time, then key, value and producer (length, place)
 * </pre>
 */
public class NativeData {
  public long[] long_data;
  public byte[] byte_data;
}
