import { desktopBridge } from '../../agent/bridge.ts';
import { forgetCloudAccount } from './cloudAccount.ts';

const FAILURE = '退出登录失败，请重试。';

/**
 * Signs the account out of the service and of this computer, then starts the application anew at
 * the sign-in screen. Fails with a text for the user, and nothing has changed then.
 */
export async function signOut(username: string): Promise<void> {
  const { error } = await desktopBridge.orvaneLogout(username);
  if (error !== undefined) throw new Error(error || FAILURE);
  // The key has no end of its own: it must not stay behind in the agent's settings.
  await forgetCloudAccount().catch(forgetCloudAccount);
  desktopBridge.restartApp();
}
