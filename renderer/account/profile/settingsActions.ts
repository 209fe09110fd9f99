/*
 * Carries out what the buttons of the account settings ask for. Each action that needs the service
 * checks the typed values inside `form.run`, which turns a thrown error into the error line, and
 * then sends them with `form.request`. A null answer means that the user had to sign in again, and
 * the form is then left as it is. `takeBinding` runs outside this path, because its details have
 * already been fetched.
 */
import type { AccountDetails } from './accountDetails.ts';
import { cropAvatar } from './cropAvatar.ts';
import { personalFields, type SettingsForm } from './settingsForm.ts';

const NEEDS_PASSWORD = '请输入当前密码。';

export function saveProfile(form: SettingsForm): void {
  form.run(async ({ saved, avatar, currentPassword, ...typed }) => {
    const fields = { nickname: typed.nickname.trim(), email: typed.email.trim(), avatar };
    const data: Record<string, string> = {};
    for (const name of ['nickname', 'email', 'avatar'] as const) {
      // Sends just what differs from the saved values. A nickname typed as " 林晓 " is trimmed to
      // the saved "林晓" and left out.
      if (fields[name] !== saved[name]) data[name] = fields[name];
    }
    const username = typed.username.trim();
    // `form.account` is the name the form was opened with. A new one takes 3 to 40 ASCII letters,
    // digits, underscores or hyphens, and the current password.
    if (username !== form.account) {
      if (!/^[\w-]{3,40}$/.test(username) || !currentPassword) {
        throw new Error('请输入有效的用户名和当前密码。');
      }
      Object.assign(data, { username, currentPassword });
    }
    if (Object.keys(data).length === 0) return form.change({ status: '资料已是最新。' });
    const details = await form.request('save', data);
    if (!details) return;
    const now = personalFields(details);
    // The fields and `saved` are set from the same answer, so nothing counts as edited until the
    // user types again.
    form.change({ ...now, saved: now, currentPassword: '', status: '个人资料已保存。' });
  });
}

export function chooseAvatar(form: SettingsForm, file: File): void {
  // Cropping touches the form alone; the avatar is sent by the next `saveProfile`, since it then
  // differs from `saved`.
  form.run(async () => {
    form.change({ avatar: await cropAvatar(file), status: '头像已裁剪，保存后生效。' });
  });
}

/** WeChat may have brought an avatar and a nickname; what the user has edited stays. */
function fillUneditedFields(form: SettingsForm, details: AccountDetails, status: string): void {
  const { saved, nickname, avatar } = form.state.get();
  const now = personalFields(details);
  // The email field is not refilled, so its saved value stays too. With a new one, an untouched
  // email could look edited and be sent back.
  form.change({
    nickname: nickname === saved.nickname ? now.nickname : nickname,
    avatar: avatar === saved.avatar ? now.avatar : avatar,
    saved: { ...now, email: saved.email },
    status,
    error: '',
  });
}

export function takeBinding(form: SettingsForm, details: AccountDetails, wasSync: boolean): void {
  // These details did not come through `form.request`, which would have reported them itself.
  form.onChanged(details);
  const status = wasSync
    ? '已同步微信返回的个人资料，登录用户名保持不变。'
    : '微信已绑定，现在可以使用微信扫码登录。';
  fillUneditedFields(form, details, status);
}

export function claimWelcomeGift(form: SettingsForm): void {
  form.run(async () => {
    const details = await form.request('welcome', {});
    if (details) fillUneditedFields(form, details, '100 积分已到账个人余额。');
  });
}

/**
 * Drops spaces, parentheses and hyphens: "(+86) 138-0013 8000" becomes "+8613800138000".
 */
export const plainPhoneNumber = (typed: string): string => typed.replaceAll(/[\s()-]/g, '');

/**
 * Either a mainland mobile number of 11 digits starting with 13 to 19, with or without +86, or
 * another country's number of 8 to 15 digits after the plus. The lookahead keeps a malformed +86
 * number from passing as a foreign one.
 */
const phoneNumber = /^((\+86)?1[3-9]\d{9}|\+(?!86)[1-9]\d{7,14})$/;

const phoneActions = {
  save: { operation: 'phone/save', status: '手机号已登记。' },
  remove: { operation: 'phone/save', status: '手机号已解除。' },
  send: { operation: 'phone/send', status: '验证码已发送。' },
  verify: { operation: 'phone/verify', status: '手机号已验证绑定。' },
  request: { operation: 'phone/request', status: '人工核验申请已提交。' },
};

export function changePhone(form: SettingsForm, action: keyof typeof phoneActions): void {
  form.run(async ({ currentPassword, codeSentTo, ...typed }) => {
    // Removing is a save with an empty number, whatever the field holds, so the number check below
    // is skipped.
    const phone = action === 'remove' ? '' : plainPhoneNumber(typed.phone);
    const code = typed.code.trim();
    if (action !== 'remove' && !phoneNumber.test(phone)) {
      throw new Error('请输入 11 位国内手机号，或带 + 国际区号的号码。');
    }
    if (!currentPassword) throw new Error(NEEDS_PASSWORD);
    // A code counts for the number it was sent to. Editing the phone after sending makes the two
    // differ, and a new code is needed.
    if (action === 'verify' && (codeSentTo !== phone || !code)) {
      throw new Error('请先获取并填写验证码。');
    }
    const { operation, status } = phoneActions[action];
    const data = { phone, currentPassword, ...(action === 'verify' && { code }) };
    const details = await form.request(operation, data);
    if (!details) return;
    // The password stays in the form because verifying the code asks for it again.
    if (action === 'send') return form.change({ codeSentTo: phone, code: '', status });
    const cleared = { currentPassword: '', codeSentTo: '', code: '' };
    form.change({ ...cleared, phone: details.phone ?? '', status });
  });
}

/** `isFirst`: the account has had no password, so none is asked for. */
export function savePassword(form: SettingsForm, isFirst: boolean): void {
  form.run(async ({ currentPassword, newPassword: password, repeatedPassword }) => {
    if (!isFirst && !currentPassword) throw new Error(NEEDS_PASSWORD);
    // With the `u` flag the length is counted in code points, so an emoji is one character and not
    // two; `s` lets the dot match line breaks as well.
    if (!/^.{6,72}$/su.test(password) || password !== repeatedPassword) {
      throw new Error('请确认两次输入的新密码一致。新密码须为 6 至 72 个字符。');
    }
    await form.request('password', isFirst ? { password } : { currentPassword, password });
  });
}
