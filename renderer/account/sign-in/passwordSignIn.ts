import {
  type Captcha,
  serviceUnreachableMessage,
  type SignInSummary,
} from '../../../shared/account.ts';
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
  // The agent, too, may fail to reach somebody.
  const unreachable = text === '' || /fetch failed|timeout|aborted|terminated|JSON/i.test(text);
  return {
    text: unreachable ? serviceUnreachableMessage : text,
    keepsPassword: text.includes('验证码'),
  };
}
