package com.vorl.fs.jni;

/** How many entries a tree has, by type. */
public final class VorlFileCount {
  public final long total;
  public final long directories;
  public final long regular;
  public final long symlinks;
  public final long vollinks;
  public final long devices;
  public final long kvstores;
  public final long size;

  public VorlFileCount(long total, long directories, long regular, long symlinks, long vollinks,
      long devices, long kvstores, long size) {
    this.total = total;
    this.directories = directories;
    this.regular = regular;
    this.symlinks = symlinks;
    this.vollinks = vollinks;
    this.devices = devices;
    this.kvstores = kvstores;
    this.size = size;
  }
}
