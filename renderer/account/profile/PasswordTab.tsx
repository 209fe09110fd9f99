/*
 * Lets the user set a first password or change the present one, and leaves checking and saving to
 * `savePassword`. An account that can only be entered through WeChat has no password, so it is not
 * asked for the current one.
 */
import { Button } from '../../shell/ui/Button.tsx';
import { isWeChatOnly } from './accountDetails.ts';
import { CurrentPasswordField, TabForm, type TabProps, TextField } from './formParts.tsx';
import { savePassword } from './settingsActions.ts';

export function PasswordTab({ form, details }: TabProps) {
  const isFirst = isWeChatOnly(details);
  // Shared by both fields. `new-password` tells password managers to offer a new password instead
  // of filling in the stored one.
  const secret = { form, type: 'password', autoComplete: 'new-password' };
  return (
    <TabForm form={form} onSubmit={() => savePassword(form, isFirst)}>
      <div className="text-text-secondary">
        {isFirst && <p>设置后可使用用户名 {details.username} 和密码登录，也可继续微信扫码登录。</p>}
        <p>新密码须为 6 至 72 个字符。保存后需要重新登录。</p>
      </div>
      {!isFirst && <CurrentPasswordField form={form} />}
      <TextField name="newPassword" label="新密码" {...secret} />
      <TextField name="repeatedPassword" label="确认新密码" {...secret} />
      <Button type="submit" className="mt-1 justify-self-end">
        保存新密码
      </Button>
    </TabForm>
  );
}
