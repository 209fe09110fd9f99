import { type Data, Refusal, type Service, textOf } from '../contract.ts';
import { type Account, DEMO_EDITOR_ID } from '../state.ts';

/** The one WeChat identity that the phone played here has, and the account that its scan makes. */
export const DEMO_WECHAT = 'demo-wechat';
export const DEMO_WECHAT_USER = 'wx_demo';
export const WELCOME_GIFT = 'welcome';
/** How long the staff played here take for a phone number. */
const MANUAL_CHECK_MS = 20_000;

interface Profile {
  nickname: string;
  email: string;
  avatar: string;
  hasPassword: boolean;
  phone: string;
  phoneVerified: boolean;
  phoneCheck: { phone: string; askedAt: number } | null;
  /** The number that a code was sent to. */
  codeSentTo: string;
}

/** Change it in place, then save the state. */
export function profileOf({ state, now }: Service, account: Account): Profile {
  const fresh: Profile = {
    nickname: '',
    email: '',
    avatar: '',
    hasPassword: account.username !== DEMO_WECHAT_USER,
    phone: '',
    phoneVerified: false,
    phoneCheck: null,
    codeSentTo: '',
  };
  const profile = state.section('profile', fresh, account);
  const check = profile.phoneCheck;
  if (check && now() >= check.askedAt + MANUAL_CHECK_MS) {
    Object.assign(profile, { phone: check.phone, phoneVerified: true, phoneCheck: null });
  }
  return profile;
}

export const hasSms = (account: Account): boolean => account.id === DEMO_EDITOR_ID;

export function accountDetails(service: Service, account: Account) {
  const { hasPassword, phoneCheck, codeSentTo: _sentTo, ...shown } = profileOf(service, account);
  const wechatBound = account.wechat !== null;
  const unclaimed = wechatBound ? 'available' : 'unbound';
  return {
    username: account.username,
    ...shown,
    phonePending: phoneCheck !== null,
    phonePendingNumber: phoneCheck?.phone ?? '',
    smsEnabled: hasSms(account),
    wechatBound,
    canSetPassword: !hasPassword,
    welcome: service.state.isBooked(account, WELCOME_GIFT) ? 'claimed' : unclaimed,
  };
}

/** Never 401: the client would renew its session and try the same password again. */
export function checkCurrentPassword({ state }: Service, account: Account, data: Data): void {
  if (!state.passwordFits(account, textOf(data['currentPassword']))) {
    throw new Refusal(400, '当前密码不正确。');
  }
}

export function checkNewUsername({ state }: Service, username: string): void {
  if (!/^[\w-]{3,40}$/.test(username)) throw new Refusal(400, '用户名无效。');
  if (state.findAccount(username) || username === DEMO_WECHAT_USER) {
    throw new Refusal(409, '该用户名已被使用。');
  }
}
