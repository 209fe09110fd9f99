/*
 * Lets an account read and change its own details, its login and its welcome gift, and joins the
 * phone and feedback actions to the same area. Changes are checked in full before anything is
 * written. Those that touch the login answer reauth instead of the details.
 */
import { type Area, type Data, Refusal, type Service, textOf } from '../contract.ts';
import {
  accountDetails,
  checkCurrentPassword,
  checkNewUsername,
  profileOf,
  WELCOME_GIFT,
} from '../profile/details.ts';
import { feedbackActions } from '../profile/feedback.ts';
import { phoneActions } from '../profile/phone.ts';
import type { Account } from '../state.ts';

const WELCOME_POINTS = 100;

/** Each field may also be empty. */
const fields = [
  { name: 'nickname', form: /^.{0,40}$/u, refusal: '昵称不能超过 40 个字符。' },
  { name: 'email', form: /^(?=.{0,120}$)([^\s@]+@[^\s@]+)?$/, refusal: '邮箱无效。' },
  { name: 'avatar', form: /^(data:image\/jpeg;base64,[\w+/=]{1,131049})?$/, refusal: '头像无效。' },
] as const;

export function profileArea(service: Service): Area {
  return {
    'usage-count': () => ({}),
    get: ({ account }) => accountDetails(service, account),
    save: ({ account }, data) => saveProfile(service, account, data),
    password: ({ account }, data) => changePassword(service, account, data),
    welcome: ({ account }) => {
      if (account.wechat === null) throw new Refusal(403, '请先绑定微信。');
      // Asked again, as after a lost answer, it tells that the gift is there.
      service.state.credit(account, WELCOME_POINTS, WELCOME_GIFT);
      return accountDetails(service, account);
    },
    ...phoneActions(service),
    ...feedbackActions(service),
  };
}

function saveProfile(service: Service, account: Account, data: Data) {
  // Only the fields that were sent are checked and written. One sent empty is cleared, one left
  // out stays as it is.
  const given = fields.filter(({ name }) => name in data);
  const wrong = given.find(({ name, form }) => !form.test(textOf(data[name])));
  if (wrong) throw new Refusal(400, wrong.refusal);
  const username = textOf(data['username']);
  if ('username' in data) {
    checkCurrentPassword(service, account, data);
    checkNewUsername(service, username);
  }
  // From here on nothing is refused by the checks above, so a wrong email cannot leave a new
  // nickname behind.
  const profile = profileOf(service, account);
  for (const { name } of given) profile[name] = textOf(data[name]);
  if (username) {
    service.state.changeLogin(account, { username });
    return { reauth: true };
  }
  service.state.save();
  return accountDetails(service, account);
}

function changePassword(service: Service, account: Account, data: Data) {
  const profile = profileOf(service, account);
  const password = textOf(data['password']);
  // An account that has no password yet sets its first one without being asked for a current one.
  if (profile.hasPassword) checkCurrentPassword(service, account, data);
  // With the u flag a character outside the basic plane counts once, and with s a line break
  // counts too.
  if (!/^.{6,72}$/su.test(password)) throw new Refusal(400, '新密码须为 6 至 72 个字符。');
  profile.hasPassword = true;
  service.state.changeLogin(account, { password });
  return { reauth: true };
}
