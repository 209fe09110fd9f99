/*
 * Runs the settings actions against a fake bridge and compares the line the user would read with
 * the requests that went out. A helper opens a real form, types into it and records what is sent;
 * the table then presses an action twice and waits for the form to become idle. Two further tests
 * cover an answer for another account and details brought by WeChat.
 */
import { bridge } from '../../../tests/window.ts';
import { expect, test, vi } from 'vitest';
import type { AccountDetails } from './accountDetails.ts';
import { changePhone, savePassword, saveProfile, takeBinding } from './settingsActions.ts';
import { createSettingsForm, type SettingsForm, type SettingsState } from './settingsForm.ts';

/**
 * There is no email here, so `personalFields` fills in an empty one and an untouched email counts
 * as unchanged.
 */
const details = { username: 'lin', nickname: '林晓', avatar: 'old' } as AccountDetails;
const currentPassword = 'secret';
const NO_NUMBER = '请输入 11 位国内手机号，或带 + 国际区号的号码。';
const NO_PASSWORD = '请确认两次输入的新密码一致。新密码须为 6 至 72 个字符。';

function openForm(typed: Partial<SettingsState>, answer: object = details) {
  const sent: object[] = [];
  // Records each call as an object keyed by its operation and gives the same answer to all of
  // them.
  bridge.orvaneProfile = async (_username, operation, data) => {
    sent.push({ [operation]: data });
    return { result: answer };
  };
  const onChanged = vi.fn();
  const form = createSettingsForm(details, { onChanged, onReauth: async () => undefined });
  form.change(typed);
  async function outcome() {
    // The actions return nothing, so their end shows in `busy`. `run` sets it before it returns,
    // which keeps this poll from passing before the action has started.
    await expect.poll(() => form.state.get().busy).toBe(false);
    return { line: form.state.get().error || form.state.get().status, sent };
  }
  return { form, outcome, onChanged };
}

const actions = {
  profile: saveProfile,
  register: (form: SettingsForm) => changePhone(form, 'save'),
  remove: (form: SettingsForm) => changePhone(form, 'remove'),
  verify: (form: SettingsForm) => changePhone(form, 'verify'),
  password: (form: SettingsForm) => savePassword(form, false),
  firstPassword: (form: SettingsForm) => savePassword(form, true),
};
const twice = (newPassword: string) => ({ newPassword, repeatedPassword: newPassword });

// A row holds the action, what is typed, the expected line and the expected request; without a
// request nothing may be sent. The number +86123456789 has nine digits after the prefix where
// eleven are needed. Three emoji are six UTF-16 units but three characters, so they are too short,
// while 72 of them still fit. A first password leaves the line empty because `savePassword` sets
// no status.
test.each<[keyof typeof actions, Partial<SettingsState>, string, object?]>([
  ['profile', { nickname: ' 林晓 ' }, '资料已是最新。'],
  ['profile', { avatar: '' }, '个人资料已保存。', { save: { avatar: '' } }],
  ['profile', { username: 'lin2' }, '请输入有效的用户名和当前密码。'],
  ['profile', { username: '林晓晓', currentPassword }, '请输入有效的用户名和当前密码。'],
  [
    'register',
    { phone: '(+86) 138-0013 8000', currentPassword },
    '手机号已登记。',
    { 'phone/save': { phone: '+8613800138000', currentPassword } },
  ],
  ['register', { phone: '+86123456789', currentPassword }, NO_NUMBER],
  ['register', { phone: '12800138000', currentPassword }, NO_NUMBER],
  ['remove', {}, '请输入当前密码。'],
  [
    'remove',
    { phone: '13', currentPassword },
    '手机号已解除。',
    { 'phone/save': { phone: '', currentPassword } },
  ],
  [
    'verify',
    { phone: '+4915112345678', codeSentTo: '13800138000', code: '1', currentPassword },
    '请先获取并填写验证码。',
  ],
  ['password', twice('123456'), '请输入当前密码。'],
  ['password', { newPassword: '123456', currentPassword }, NO_PASSWORD],
  ['firstPassword', twice('😀😀😀'), NO_PASSWORD],
  ['firstPassword', twice('😀'.repeat(72)), '', { password: { password: '😀'.repeat(72) } }],
])('%s with %j, pressed twice, says "%s"', async (action, typed, line, request) => {
  const { form, outcome } = openForm(typed);
  actions[action](form);
  // The first press has made the form busy, so `run` drops this one; otherwise `sent` could hold
  // the request twice.
  actions[action](form);
  expect(await outcome()).toEqual({ line, sent: request ? [request] : [] });
});

test('the details of another account are never taken over', async () => {
  // The form was opened for "lin", so `request` throws on "wang" before it reaches `onChanged`.
  const { form, outcome, onChanged } = openForm({ nickname: '小林' }, { username: 'wang' });
  saveProfile(form);
  expect((await outcome()).line).toBe('账号已变化，请重新打开账号设置。');
  expect(onChanged).not.toHaveBeenCalled();
});

test('what WeChat brings fills only the fields that were not edited', async () => {
  const { form, outcome } = openForm({ nickname: '小林' });
  // The nickname differs from the saved "林晓" and stays; the avatar still equals the saved "old"
  // and becomes "new". Both new values also become the saved ones, so the save below sends the
  // nickname alone.
  takeBinding(form, { ...details, nickname: '微信名', avatar: 'new' }, true);
  expect(form.state.get()).toMatchObject({ nickname: '小林', avatar: 'new' });
  saveProfile(form);
  expect((await outcome()).sent).toEqual([{ save: { nickname: '小林' } }]);
});
