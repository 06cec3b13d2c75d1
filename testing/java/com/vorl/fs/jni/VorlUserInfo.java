package com.vorl.fs.jni;

/**
 * The user for whom a call is made. VorlClient.GetUserInfo fills in the ids that belong to the
 * name.
 */
public class VorlUserInfo {
  public String userName;
  public String fullUserName;
  public boolean impersonated;
  public int uid = -1;
  public int[] gids;
  public byte[] msg;

  public boolean IsImpersonatedUser() { return impersonated; }
  public void SetUserID(int uid) { this.uid = uid; }
  public int GetUserID() { return uid; }
  public void SetGroupIDList(int[] gids) { this.gids = gids; }
  public int[] GetGroupIDList() { return gids; }
  public void SetEncryptedImpersonationMsg(byte[] msg) { this.msg = msg; }
  public byte[] GetEncryptedImpersonationMsg() { return msg; }
}
