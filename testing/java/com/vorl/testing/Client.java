package com.vorl.testing;

import com.vorl.fs.jni.ClientInitParams;
import com.vorl.fs.jni.VorlClient;
import com.vorl.fs.jni.VorlUserInfo;
import java.io.IOException;
import java.io.UncheckedIOException;
import java.nio.file.Files;
import java.nio.file.Path;
import java.util.Arrays;
import java.util.List;
import java.util.Objects;

/** An open client of the first cluster in the clusters file of VORL_HOME. */
public final class Client implements AutoCloseable {
  public static final String BUILD_VERSION = System.getProperty("vorl.buildVersion");
  public static final String PATCH_VERSION = System.getProperty("vorl.patchVersion");
  public static final String AUTHORITY = "the client's authority";

  public final VorlClient vorl = new VorlClient();
  public final long handle;

  public Client() { this(new ClientInitParams()); }

  /** Only the options of a process's first client count. */
  public Client(ClientInitParams options) {
    handle = vorl.OpenClient2(
        clusterName(), addresses(), AUTHORITY, false, options, BUILD_VERSION, PATCH_VERSION, true);
    if (handle == 0) throw new IllegalStateException("no client of " + clusterName());
  }

  /** Returns a user of this host for whom the process can act. That takes a secure cluster. */
  public VorlUserInfo impersonate(String name) {
    VorlUserInfo user = new VorlUserInfo();
    user.userName = user.fullUserName = name;
    user.impersonated = true;
    Check.equal("GetUserInfo of " + name, 0, vorl.GetUserInfo(handle, user));
    return user;
  }

  @Override
  public void close() {
    vorl.CloseClient(handle);
  }

  public static Path root() {
    return Path.of(Objects.requireNonNull(System.getenv("VORL_HOME"), "VORL_HOME isn't set"));
  }

  public static String clusterName() { return clusterLine()[0]; }

  /** The addresses of the location service, each as address << 32 | port. */
  public static long[] addresses() {
    return Arrays.stream(clusterLine())
        .filter(Client::isEndpoint)
        .mapToLong(Client::pack)
        .toArray();
  }

  private static long pack(String endpoint) {
    String[] numbers = endpoint.split("[.:]");
    long address = 0;
    for (int i = 0; i < 4; i++) address = address << 8 | Long.parseLong(numbers[i]);
    return address << 32 | Long.parseLong(numbers[4]);
  }

  private static boolean isEndpoint(String word) { return word.matches("(\\d+\\.){3}\\d+:\\d+"); }

  /** Returns the words of the clusters file's first line that is no comment and not empty. */
  private static String[] clusterLine() {
    Path file = root().resolve("conf/vorl-clusters.conf");
    List<String> lines;
    try {
      lines = Files.readAllLines(file);
    } catch (IOException failure) {
      throw new UncheckedIOException(failure);
    }
    for (int i = 0; i < lines.size(); i++) {
      String line = lines.get(i).replaceFirst("#.*", "").strip();
      if (line.isEmpty()) continue;
      String[] words = line.split("[ ;]+");
      if (Arrays.stream(words).anyMatch(Client::isEndpoint)) return words;
      throw new IllegalStateException(file + ", line " + (i + 1)
          + ": Java needs a host as an address with a port, like 10.0.0.1:7222, and not \"" + line
          + "\"");
    }
    throw new IllegalStateException(file + " names no cluster");
  }
}
