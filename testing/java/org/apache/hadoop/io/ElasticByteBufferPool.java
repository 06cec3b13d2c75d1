package org.apache.hadoop.io;

import java.nio.ByteBuffer;

/** Keeps nothing. Its buffers are slices that begin within their arrays. */
public class ElasticByteBufferPool implements ByteBufferPool {
  @Override
  public ByteBuffer getBuffer(boolean direct, int length) {
    return direct ? ByteBuffer.allocateDirect(length)
                  : ByteBuffer.allocate(length + 3).position(3).slice();
  }
}
