package com.vorl.fs.jni;

/** The attributes of a file. Times are in milliseconds. */
public final class JNIFileStatus {
  public long length;
  public boolean isDir;
  public boolean isTable;
  public boolean isFile;
  public int replication;
  public long chunkSize;
  public long mtime;
  public long atime;
  public short mode;
  public String owner;
  public String group;
  public String authority;
  public String symlink;
  public String path;
  public boolean compressed;
  public String compressor;
  public boolean hasAce;
  public int cid;
  public int cinum;
  public int uniq;
  public String volume;
  public int volCid;
  public int volCinum;
  public int volUniq;
  public int volLinkType;
  public boolean wireSecurity;
  public boolean audit;
  public int nlink;
  public String type;
  public String subType;
  public int parentCid;
  public int parentCinum;
  public int parentUniq;
  public int major;
  public int minor;
  public long blocks;

  // Set only in the entries of a short listing.
  public long ctime;
  public long cookie;

  public JNIFileStatus(long length, boolean isDir, boolean isTable, boolean isFile, int replication,
      long chunkSize, long mtime, long atime, short mode, String owner, String group,
      String authority, String symlink, String path, boolean compressed, String compressor,
      boolean hasAce, int cid, int cinum, int uniq, String volume, int volCid, int volCinum,
      int volUniq, int volLinkType, boolean wireSecurity, boolean audit, int nlink, String type,
      String subType, int parentCid, int parentCinum, int parentUniq, int major, int minor,
      long blocks) {
    this.length = length;
    this.isDir = isDir;
    this.isTable = isTable;
    this.isFile = isFile;
    this.replication = replication;
    this.chunkSize = chunkSize;
    this.mtime = mtime;
    this.atime = atime;
    this.mode = mode;
    this.owner = owner;
    this.group = group;
    this.authority = authority;
    this.symlink = symlink;
    this.path = path;
    this.compressed = compressed;
    this.compressor = compressor;
    this.hasAce = hasAce;
    this.cid = cid;
    this.cinum = cinum;
    this.uniq = uniq;
    this.volume = volume;
    this.volCid = volCid;
    this.volCinum = volCinum;
    this.volUniq = volUniq;
    this.volLinkType = volLinkType;
    this.wireSecurity = wireSecurity;
    this.audit = audit;
    this.nlink = nlink;
    this.type = type;
    this.subType = subType;
    this.parentCid = parentCid;
    this.parentCinum = parentCinum;
    this.parentUniq = parentUniq;
    this.major = major;
    this.minor = minor;
    this.blocks = blocks;
  }

  /** An entry of a short listing. */
  public JNIFileStatus(int cid, int cinum, int uniq, String path, String type, boolean isDir,
      boolean isFile, long mtime, long ctime, long cookie, String authority) {
    this.cid = cid;
    this.cinum = cinum;
    this.uniq = uniq;
    this.path = path;
    this.type = type;
    this.isDir = isDir;
    this.isFile = isFile;
    this.mtime = mtime;
    this.ctime = ctime;
    this.cookie = cookie;
    this.authority = authority;
  }
}
