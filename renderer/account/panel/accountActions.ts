import { desktopBridge } from '../../agent/bridge.ts';
import { acpReadDefaults } from '../../agent/providers/providers.ts';
import { refreshCurrentModelAndProvider } from '../../models/modelAndProvider.ts';
import { showErrorToast, showSuccessToast } from '../../shell/toasts/toasts.ts';
import { failureText } from '../requests.ts';
import { type ConfiguredModel, forgetCloudAccount } from '../sign-in/cloudAccount.ts';
import { saveConfiguredModel } from '../sign-in/onboarding.ts';
import { describeFailure } from '../sign-in/passwordSignIn.ts';
import { renameRememberedUsername } from '../sign-in/rememberedUsername.ts';
import {
  type AccountDialog,
  accountState,
  closeAccountDialog,
  currentUser,
  DETAILS_UNAVAILABLE,
  dropAccount,
  loadDetails,
  openAccountDialog,
  refreshAccount,
} from './accountState.ts';
import { planName } from './planName.ts';

/** The agent's built-in model, which answers where nothing else is set up. */
const DEMO_PROVIDER = 'demo';

/** Opens a dialog that needs an account, or the way in when there is none. */
export function openWhenSignedIn(dialog: AccountDialog): void {
  openAccountDialog(currentUser(accountState.get()) ? dialog : { kind: 'sign-in' });
}

export async function openAccountSettings(): Promise<void> {
  const state = accountState.get();
  const username = currentUser(state);
  try {
    if (username && !state.details && !(await loadDetails(username))) return;
    openWhenSignedIn({ kind: 'settings' });
  } catch (error) {
    showErrorToast({ msg: failureText(error, DETAILS_UNAVAILABLE) });
  }
}

export async function checkIn(): Promise<void> {
  try {
    await desktopBridge.orvaneCheckIn();
    showSuccessToast({ msg: '签到成功，积分已到账' });
  } catch (error) {
    showErrorToast({ msg: failureText(error, '') ? describeFailure(error).text : '签到失败' });
  }
  // The account is also read after a failure: the points may have come although the answer did not.
  await refreshAccount();
}

export function takeShopChange(): void {
  planName.set(null);
  void refreshAccount();
}

/** A new password or user name has ended the session, and the core has signed out. */
export async function signInAgain(username: string, newUsername?: string): Promise<void> {
  if (newUsername) renameRememberedUsername(username, newUsername);
  dropAccount();
  // The dialog can be closed, and chats would go on paying with the key.
  await forgetCloudAccount()
    .catch(forgetCloudAccount)
    .catch((error: unknown) => console.error('Failed to remove the key of the account:', error));
  void refreshCurrentModelAndProvider();
  openAccountDialog({ kind: 'sign-in' });
}

/** A default model that the user chose stays; without one, new chats get the account's. */
export async function finishSignIn(configured: ConfiguredModel): Promise<void> {
  const { providerId } = await acpReadDefaults();
  if (!providerId || providerId === DEMO_PROVIDER) await saveConfiguredModel(configured);
  if (accountState.get().dialog?.kind === 'sign-in') closeAccountDialog();
  void refreshAccount();
}
