package com.vorl.fs.jni;

/** Which families, columns, times and versions are wanted. At first all, in one version. */
public class VorlRowConstraint {
  public static final long NO_MIN_STAMP = -Long.MAX_VALUE;

  public int numFamilies;
  public int[] families;

  /** 0 is the whole family. */
  public int[] columnsPerFamily;

  public int numColumns;

  /** Family by family. In a document table they are paths of fields. */
  public byte[][] columns;

  public int maxVersions = 1;
  public long minStamp = NO_MIN_STAMP;
  public long maxStamp = Long.MAX_VALUE;
  public boolean getDeletes;

  // For document tables.
  public boolean idOnlyProjection;
  public boolean readAllCfs;
  public boolean readAllComponents;
  public int numComponentsOrdinalProjected;
  public int[] componentsOrdinalProjected;
}
