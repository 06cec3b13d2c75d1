package com.vorl.fs.jni;

/** One cell of a put. It has two layouts; the put's type decides which of them counts. */
public class VorlKeyValue {
  /** The serialized layout: qualifier and value are slices of this. */
  public byte[] serializedKeyValue;

  public int columnOff;
  public int columnLen;
  public int valueOff;
  public int valueLen;

  /** The separate layout. */
  public byte[] qualifier;

  /** An append writes the new value here, in either layout. */
  public byte[] value;

  /** Long.MAX_VALUE stands for the server's time. */
  public long timestamp = Long.MAX_VALUE;

  /** If this is false, a put's cell is a further version of the column before it. */
  public boolean firstCell = true;

  public boolean lastCell = true;

  /** If this is true, a delete in the serialized layout removes only this version. */
  public boolean deleteColumn;
}
