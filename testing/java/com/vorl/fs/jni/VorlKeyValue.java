package com.vorl.fs.jni;

/** One cell of a put. The put's type tells which of the two layouts counts. */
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

  /** Long.MAX_VALUE is the server's time. */
  public long timestamp = Long.MAX_VALUE;

  /** Without it, a put's cell is a further version of the column before it. */
  public boolean firstCell = true;

  public boolean lastCell = true;

  /** A delete in the serialized layout takes just this version. */
  public boolean deleteColumn;
}
