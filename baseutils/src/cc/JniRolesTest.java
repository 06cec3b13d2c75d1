import com.vorl.fs.jni.VorlCLINative;
import com.vorl.testing.Check;

public class JniRolesTest {
  public static void main(String[] args) throws Exception {
    Check.equal("there are admins", true, VorlCLINative.validateRolePresence("admin"));
    Check.equal("there are kings", false, VorlCLINative.validateRolePresence("king"));
    Check.bearsNothing(VorlCLINative.class);
  }
}
