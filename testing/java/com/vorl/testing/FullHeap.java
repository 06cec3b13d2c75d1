package com.vorl.testing;

/** Takes all memory that Java has, until it is closed. For a FullHeapTest, whose heap is small. */
public final class FullHeap implements AutoCloseable {
  private Object[] blocks = new Object[10000];
  private byte[] rest;

  /** Returns once no thread can make an object. */
  public FullHeap() { this(0); }

  /** Leaves `free` bytes of memory. */
  public FullHeap(int free) {
    rest = new byte[free];
    int count = 0;
    for (int size = 1 << 20; size > 0;) {
      try {
        blocks[count] = new byte[size];
        ++count;
      } catch (OutOfMemoryError full) {
        size /= 8;
      }
    }
    rest = null;
  }

  @Override
  public void close() {
    blocks = null;
  }
}
