/** What the service knows of an account beyond its name and its points. */
export interface AccountDetails {
  username: string;
  nickname?: string;
  email?: string;
  /** A JPEG data URL. */
  avatar?: string;
  phone?: string;
  phoneVerified: boolean;
  /** A check of `phonePendingNumber` by the service's staff is waiting. */
  phonePending: boolean;
  phonePendingNumber?: string;
  smsEnabled: boolean;
  wechatBound: boolean;
  /** The account has no password yet. */
  canSetPassword: boolean;
  /** The gift for new users; `unbound` until a WeChat identity is bound. */
  welcome: 'available' | 'unbound' | 'claimed';
}

/** The account was made by a scan, and WeChat is still its only way in. */
export const isWeChatOnly = (details: AccountDetails): boolean =>
  details.wechatBound && details.canSetPassword;
