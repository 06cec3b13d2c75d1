package com.vorl.fs.jni;

/** Which families, columns, times and versions are wanted. By default all, but only one version. */
public class VorlRowConstraint {
  public static final long NO_MIN_STAMP = -Long.MAX_VALUE;

  public int numFamilies;
  public int[] families;

  /** The number of columns that are wanted of each family. 0 stands for the whole family. */
  public int[] columnsPerFamily;

  public int numColumns;

  /** The wanted columns, family by family. For a document table these are paths of fields. */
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
