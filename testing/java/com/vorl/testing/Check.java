package com.vorl.testing;

import java.lang.reflect.Array;
import java.lang.reflect.InvocationTargetException;
import java.lang.reflect.Method;
import java.lang.reflect.Modifier;
import java.util.Arrays;
import java.util.Objects;

/** Compares results with what tests expect. The first difference ends the program. */
public final class Check {
  private Check() {}

  public static void equal(String what, Object expected, Object actual) {
    if (!Objects.deepEquals(expected, actual)) {
      throw new AssertionError(what + ": " + text(actual) + " instead of " + text(expected));
    }
  }

  public static void fails(Class<? extends Throwable> type, String message, Runnable call) {
    try {
      call.run();
    } catch (Throwable thrown) {
      equal("the exception", type.getName() + ": " + message, thrown.toString());
      return;
    }
    throw new AssertionError("no " + type.getSimpleName() + ": " + message);
  }

  /**
   * Calls each native method with nulls and zeros. The method may refuse them, but mustn't crash.
   */
  public static void bearsNothing(Class<?> type) throws ReflectiveOperationException {
    bearsNothing(type, 0);
  }

  /**
   * The same, but passes `handle` as a first parameter of type long, and skips the `spared`
   * methods.
   */
  public static void bearsNothing(Class<?> type, long handle, String... spared)
      throws ReflectiveOperationException {
    for (Method method : type.getDeclaredMethods()) {
      if (!Modifier.isNative(method.getModifiers())) continue;
      if (Arrays.asList(spared).contains(method.getName())) continue;
      Object[] nothing = Arrays.stream(method.getParameterTypes())
                             .map(parameter -> Array.get(Array.newInstance(parameter, 1), 0))
                             .toArray();
      if (nothing.length > 0 && nothing[0] instanceof Long) nothing[0] = handle;
      Object self =
          Modifier.isStatic(method.getModifiers()) ? null : type.getConstructor().newInstance();
      try {
        method.invoke(self, nothing);
      } catch (InvocationTargetException refused) {
        if (!(refused.getCause() instanceof RuntimeException)) throw refused;
      }
    }
  }

  private static String text(Object value) {
    String inList = Arrays.deepToString(new Object[] {value});
    return inList.substring(1, inList.length() - 1);
  }
}
