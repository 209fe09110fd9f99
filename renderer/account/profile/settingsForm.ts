import { createStore } from '../../lib/store.ts';
import { failureText, requestProfile } from '../requests.ts';
import type { AccountDetails } from './accountDetails.ts';

export type SettingsTab = 'profile' | 'phone' | 'password';

export const personalFields = ({ nickname = '', email = '', avatar = '' }: AccountDetails) => ({
  nickname,
  email,
  avatar,
});

/** What does not outlast a change of the tab. */
const transient = {
  currentPassword: '',
  newPassword: '',
  repeatedPassword: '',
  codeSentTo: '',
  code: '',
  status: '',
  error: '',
};

const initialState = (details: AccountDetails) => ({
  ...transient,
  ...personalFields(details),
  /** What those fields were filled with: one that still holds it was not edited. */
  saved: personalFields(details),
  username: details.username,
  phone: details.phone ?? '',
  tab: 'profile' as SettingsTab,
  busy: false,
});

export type SettingsState = ReturnType<typeof initialState>;
export type SettingsForm = ReturnType<typeof createSettingsForm>;

export interface SettingsListeners {
  onChanged: (details: AccountDetails) => void;
  /** The change has ended the session. */
  onReauth: (username: string, newUsername?: string) => Promise<void>;
}

/** What is typed into the account settings, and their one action at a time. */
export function createSettingsForm(opened: AccountDetails, listeners: SettingsListeners) {
  const account = opened.username;
  const state = createStore(initialState(opened));
  const change = (part: Partial<SettingsState>) => state.set({ ...state.get(), ...part });

  /** What the action throws becomes the error line. */
  function run(action: (typed: SettingsState) => Promise<void>): void {
    if (state.get().busy) return;
    change({ busy: true, status: '', error: '' });
    void action(state.get())
      .catch((error: unknown) => change({ error: failureText(error, '保存失败，请重试。') }))
      .finally(() => change({ busy: false }));
  }

  /** Answers the new details, or null when the user has to sign in again. */
  async function request(operation: string, data: Record<string, string>) {
    const noResult = '未收到账号服务响应。';
    type Answer = AccountDetails & { reauth?: boolean };
    const answer = await requestProfile<Answer>(account, operation, data, noResult);
    if (typeof answer !== 'object') throw new Error(noResult);
    if (answer.reauth) {
      await listeners.onReauth(account, data['username']);
      return null;
    }
    if (answer.username !== account) throw new Error('账号已变化，请重新打开账号设置。');
    listeners.onChanged(answer);
    return answer;
  }

  return {
    account,
    state,
    change,
    run,
    request,
    onChanged: listeners.onChanged,
    showTab: (tab: SettingsTab) => change({ ...transient, tab }),
  };
}
