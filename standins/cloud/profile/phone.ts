/*
 * Lets an account save, verify or hand in a phone number. The shared wrapper checks the password
 * and the number before an action runs, then saves the state and answers with the fresh account
 * details. A number is verified either by a code, for accounts that have SMS, or by a request that
 * profileOf settles once enough time has passed.
 */
import { type Area, Refusal, type Service, textOf } from '../contract.ts';
import type { Account } from '../state.ts';
import { accountDetails, checkCurrentPassword, hasSms, profileOf } from './details.ts';

/** No message is sent; every code is this one. */
const SMS_CODE = '123456';

interface PhoneCall {
  account: Account;
  profile: ReturnType<typeof profileOf>;
  phone: string;
  code: string;
}

export function phoneActions(service: Service): Area {
  const action =
    (act: (call: PhoneCall) => void, { mayBeEmpty = false } = {}): Area[string] =>
    ({ account }, data) => {
      checkCurrentPassword(service, account, data);
      // Without the prefix a mainland number has one form, so the comparisons below hold however
      // it was typed.
      const phone = textOf(data['phone']).replace(/^\+86/, '');
      if (!/^(1[3-9]\d{9}|\+[1-9]\d{7,14})$/.test(phone) && !(mayBeEmpty && !phone)) {
        throw new Refusal(400, '手机号无效。');
      }
      // profileOf settles a request that is due, so the actions see only one that is truly still
      // waiting.
      act({ account, profile: profileOf(service, account), phone, code: textOf(data['code']) });
      service.state.save();
      return accountDetails(service, account);
    };
  return {
    'phone/save': action(
      ({ profile, phone }) => {
        // Saving the same number again keeps it verified; a different one loses that, and a
        // waiting request is dropped either way.
        const phoneVerified = profile.phoneVerified && phone === profile.phone;
        Object.assign(profile, { phone, phoneVerified, phoneCheck: null });
      },
      { mayBeEmpty: true },
    ),
    'phone/send': action(({ account, profile, phone }) => {
      if (!hasSms(account)) throw new Refusal(403, '短信验证暂未开放。');
      profile.codeSentTo = phone;
    }),
    'phone/verify': action(({ profile, phone, code }) => {
      // The code counts only for the number it was sent to.
      if (profile.codeSentTo !== phone || code !== SMS_CODE) {
        throw new Refusal(400, `验证码不正确（演示验证码为 ${SMS_CODE}）。`);
      }
      Object.assign(profile, { phone, phoneVerified: true, phoneCheck: null, codeSentTo: '' });
    }),
    'phone/request': action(({ profile, phone }) => {
      if (profile.phoneCheck) throw new Refusal(409, '已有待处理的核验申请。');
      profile.phoneCheck = { phone, askedAt: service.now() };
    }),
  };
}
