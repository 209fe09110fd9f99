/*
 * Edits the nickname, email, username and avatar of an account, with the WeChat binding above
 * them. Typed values live in the form's store and reach the service through `saveProfile`, while a
 * finished binding comes in through `takeBinding`. The binding stands outside the `TabForm`, so
 * its buttons are not part of that form.
 */
import { useRef } from 'react';
import { useStore } from '../../lib/store.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { AccountAvatar } from './AccountAvatar.tsx';
import { isWeChatOnly } from './accountDetails.ts';
import { avatarTypes } from './cropAvatar.ts';
import {
  CurrentPasswordField,
  SetPasswordLink,
  TabForm,
  type TabProps,
  TextField,
} from './formParts.tsx';
import { chooseAvatar, claimWelcomeGift, saveProfile, takeBinding } from './settingsActions.ts';
import type { SettingsForm } from './settingsForm.ts';
import { WeChatBindingQr } from './WeChatBindingQr.tsx';

export function ProfileTab({ form, details }: TabProps) {
  const { username, busy } = useStore(form.state);
  // Compared without outer spaces, so `lin ` is no renaming of `lin`. A real change shows the rule
  // for usernames and asks for the current password.
  const isRenamed = username.trim() !== details.username;
  // A WeChat-only account cannot give a current password, so its username is read-only and the
  // hint leads to setting one. For others this is false until the name is changed, and then no
  // hint is shown.
  const usernameHint = isWeChatOnly(details) ? (
    <>
      昵称可直接保存。如需修改登录用户名，请先
      <SetPasswordLink form={form} />。
    </>
  ) : (
    isRenamed && '用户名须为 3–40 位英文、数字、短横线或下划线。修改后需要重新登录。'
  );
  return (
    <div className="grid gap-4">
      <WeChatBindingQr
        details={details}
        busy={busy}
        onBound={(bound, wasSync) => takeBinding(form, bound, wasSync)}
        onClaim={() => claimWelcomeGift(form)}
      />
      <TabForm form={form} onSubmit={() => saveProfile(form)}>
        <AvatarField form={form} />
        <div className="grid grid-cols-2 gap-3">
          <TextField form={form} name="nickname" label="昵称" maxLength={40} />
          <TextField form={form} name="email" label="邮箱" type="email" maxLength={120} />
        </div>
        <TextField
          form={form}
          name="username"
          label="用户名"
          hint={usernameHint}
          required
          maxLength={40}
          readOnly={isWeChatOnly(details)}
          className="read-only:bg-background-secondary"
        />
        {isRenamed && <CurrentPasswordField form={form} />}
        <Button type="submit" className="mt-1 justify-self-end">
          保存个人资料
        </Button>
      </TabForm>
    </div>
  );
}

/**
 * The browser's own file input stays hidden, and the visible button clicks it through the ref.
 * Clearing sets `avatar` to an empty string in the form, which brings the general icon back; it is
 * not saved until the form is submitted.
 */
function AvatarField({ form }: { form: SettingsForm }) {
  // The selector limits this subscription to the avatar.
  const avatar = useStore(form.state, (state) => state.avatar);
  const picker = useRef<HTMLInputElement>(null);
  return (
    <div className="flex items-center gap-2">
      <AccountAvatar avatar={avatar} large />
      <Button variant="outline" size="sm" className="ml-1" onClick={() => picker.current?.click()}>
        选择头像
      </Button>
      {avatar && (
        <Button variant="ghost" size="sm" onClick={() => form.change({ avatar: '' })}>
          清空头像
        </Button>
      )}
      <input
        ref={picker}
        hidden
        type="file"
        accept={avatarTypes.join(',')}
        onChange={({ target }) => {
          const file = target.files?.[0];
          // There is no file when the choice was cancelled. The file was taken from the list
          // before the input is emptied, so `chooseAvatar` can go on reading it.
          if (file) chooseAvatar(form, file);
          // The same file can be chosen again.
          target.value = '';
        }}
      />
    </div>
  );
}
