import type { Captcha, SignInSummary } from '../../../shared/account.ts';
import { coreErrorText, desktopBridge } from '../../agent/bridge.ts';

export interface PasswordLogin {
  username: string;
  password: string;
  captcha: Captcha | null;
  answer: string;
}

export function canSubmit({ username, password, captcha, answer }: PasswordLogin): boolean {
  return captcha !== null && username.trim() !== '' && password !== '' && answer.length === 4;
}

export function signIn(login: PasswordLogin & { captcha: Captcha }): Promise<SignInSummary> {
  const { username, password, captcha, answer } = login;
  return desktopBridge.orvaneSignIn(username.trim(), password, { id: captcha.id, answer });
}

/** What the user reads of a failed sign-in, and whether the typed password can stay. */
export function describeFailure(error: unknown): { text: string; keepsPassword: boolean } {
  const text = coreErrorText(error);
  // An answer that breaks off or is no JSON is the fault of something on the way.
  const unreachable = text === '' || /fetch failed|timeout|aborted|terminated|JSON/i.test(text);
  return {
    text: unreachable ? '暂时无法连接 Orvane，请检查网络后重试' : text,
    keepsPassword: text.includes('验证码'),
  };
}
