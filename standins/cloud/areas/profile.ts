import type { Area } from '../contract.ts';
import type { Account } from '../state.ts';

export function profileArea(): Area {
  return {
    'usage-count': () => ({}),
    get: ({ account }) => accountDetails(account),
  };
}

function accountDetails({ username, wechat }: Account) {
  return {
    username,
    nickname: '',
    email: '',
    avatar: '',
    phone: '',
    phoneVerified: false,
    phonePending: false,
    phonePendingNumber: '',
    smsEnabled: false,
    wechatBound: wechat !== null,
    canSetPassword: true,
    welcome: wechat === null ? 'unbound' : 'available',
  };
}
