package com.vorl.testing;

import java.io.BufferedReader;
import java.io.IOException;
import java.io.UncheckedIOException;
import java.io.Writer;
import java.nio.charset.StandardCharsets;
import java.util.ArrayList;
import java.util.List;

/**
 * The stand-in cluster as a child of this process, with VORL_HOME as its install root. The library
 * reads the clusters file only once, so a process can have only one Standin.
 *
 * <pre>
 * try (Standin cluster = new Standin("--servers", "1"); Client client = new Client()) {
 *   cluster.fault(Standin.FILES, GETATTR, "status=116 times=2");
 *   client.vorl.getattr(client.handle, ...);
 *   Check.equal("calls", 3, cluster.calls(Standin.FILES, GETATTR));
 * }
 * </pre>
 */
public final class Standin implements AutoCloseable {
  /** The numbers of RPC programs. */
  public static final int LOCATION = 2345, FILES = 28, TABLES = 35, STREAMS = 37;

  private final Process process;
  private final Writer commands;
  private final BufferedReader answers;

  /** Takes the options of vorl-standin, and returns once the cluster serves. */
  public Standin(String... options) {
    List<String> line = new ArrayList<>(List.of(
        System.getProperty("vorl.standin"), "--driven", "--root", Client.root().toString()));
    line.addAll(List.of(options));
    try {
      process = new ProcessBuilder(line).redirectError(ProcessBuilder.Redirect.INHERIT).start();
      commands = process.outputWriter(StandardCharsets.UTF_8);
      answers = process.inputReader(StandardCharsets.UTF_8);
      answer("start");
    } catch (IOException failure) {
      throw new UncheckedIOException(failure);
    }
  }

  /**
   * Runs a command of vorl-standin and returns the lines that it prints. Throws if the command
   * fails.
   */
  public synchronized List<String> type(String command) {
    try {
      commands.write(command + "\n");
      commands.flush();
      return answer(command);
    } catch (IOException failure) {
      throw new UncheckedIOException(failure);
    }
  }

  /**
   * Injects a fault. `how` is any of "status=N", "lost", "held", "adding HEX", "times=N" and
   * "server=N". Without "server=N", each server gets the fault.
   */
  public void fault(int program, int procedure, String how) {
    type("fault " + program + " " + procedure + " " + how);
  }

  /** Returns how often these procedures were called on all servers since the start. */
  public int calls(int program, int... procedures) {
    StringBuilder command = new StringBuilder("calls " + program);
    for (int procedure : procedures) command.append(' ').append(procedure);
    return Integer.parseInt(type(command.toString()).get(0));
  }

  @Override
  public void close() {
    try {
      commands.close();
    } catch (IOException failure) {
      throw new UncheckedIOException(failure);
    }
    Check.equal("the stand-in's exit status", 0, process.onExit().join().exitValue());
  }

  private List<String> answer(String command) throws IOException {
    List<String> lines = new ArrayList<>();
    for (String line; !"ok".equals(line = answers.readLine()); lines.add(line)) {
      if (line == null) throw new IOException(command + ": the stand-in has gone");
      if (line.startsWith("failed: ")) throw new IllegalArgumentException(command + " " + line);
    }
    return lines;
  }
}
