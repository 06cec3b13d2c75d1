package com.vorl.security;

/** The users and groups of this host. Unknown ones throw a SecurityException. */
public class UnixUserGroupHelper {
  static { System.loadLibrary("vorlclient"); }

  public native int getUserId(String user);

  /** The primary group comes first. */
  public native int[] getGroups(String user);

  public native int getGroupId(String group);
  public native String getUsername(int uid);
  public native String getGroupname(int gid);

  /** Turns this process into the user's, with the user's groups if it was root's. */
  public native void setUID(String user);

  public native String getLoggedinUsername();
}
