/*
 * Shows the state of an account's phone number and offers to register, verify or remove one. The
 * buttons hand the form to `changePhone` with the step to take; which steps are offered depends on
 * `details`, above all on whether the service can send codes. Once a code has been sent,
 * `codeSentTo` is filled, and the code field and its submit button appear.
 */
import { useStore } from '../../lib/store.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { type AccountDetails, isWeChatOnly } from './accountDetails.ts';
import {
  CurrentPasswordField,
  SetPasswordLink,
  TabForm,
  type TabProps,
  TextField,
} from './formParts.tsx';
import { changePhone, plainPhoneNumber } from './settingsActions.ts';

export function PhoneTab({ form, details }: TabProps) {
  // Typing in the phone field empties `codeSentTo` and `code`, so a code sent to one number is not
  // submitted for another. The hook has to stay above the early return below, because React needs
  // the same hooks on each render.
  const { phone, codeSentTo } = useStore(form.state);
  // The steps below ask for the current password, which such an account does not have, so it is
  // sent to set one first.
  if (isWeChatOnly(details)) {
    return (
      <p className="text-text-secondary">
        {details.phone && `当前手机号为 ${details.phone}。`}绑定或更换手机号前，请先
        <SetPasswordLink form={form} />。
      </p>
    );
  }
  const number = plainPhoneNumber(phone);
  // Registering the number that is already verified is pointless, so that is disabled; the same
  // number while unverified can be registered again. The comparison needs `details.phone` to be
  // written the way `plainPhoneNumber` writes it.
  const canRegister = number !== '' && !(details.phoneVerified && number === details.phone);
  // Pressing Enter in a field also submits the form. Before a code has been sent this does
  // nothing, since there is nothing to verify.
  return (
    <TabForm form={form} onSubmit={() => codeSentTo && changePhone(form, 'verify')}>
      <PhoneState details={details} />
      <TextField
        form={form}
        name="phone"
        label="手机号"
        type="tel"
        maxLength={40}
        onChange={({ target }) => form.change({ phone: target.value, codeSentTo: '', code: '' })}
      />
      <CurrentPasswordField form={form} />
      <div className="mt-1 flex flex-wrap justify-end gap-2">
        <Button variant="outline" disabled={!canRegister} onClick={() => changePhone(form, 'save')}>
          登记手机号
        </Button>
        <Button
          variant="outline"
          disabled={!details.smsEnabled && details.phonePending}
          onClick={() => changePhone(form, details.smsEnabled ? 'send' : 'request')}
        >
          {details.smsEnabled ? '发送验证码' : '申请人工核验'}
        </Button>
        {(details.phone || details.phonePending) && (
          <Button variant="ghost" onClick={() => changePhone(form, 'remove')}>
            解除手机号
          </Button>
        )}
      </div>
      {codeSentTo && (
        <div className="grid grid-cols-[1fr_auto] items-end gap-2">
          <TextField form={form} name="code" label="验证码" inputMode="numeric" maxLength={8} />
          <Button type="submit">验证并绑定</Button>
        </div>
      )}
      <div className="text-xs text-text-tertiary">
        {details.phoneVerified && <p>登记其他号码会解除当前号码的验证状态。</p>}
        <p>
          {details.smsEnabled ? '验证新号码后即可绑定或更换。' : '提交申请后由管理员核验手机号。'}
        </p>
      </div>
    </TabForm>
  );
}

/**
 * A verified number and a waiting check can exist together, for instance while another number is
 * to replace the present one. The check therefore has its own line and does not change the
 * heading.
 */
function PhoneState({ details }: { details: AccountDetails }) {
  const { phone, phoneVerified, phonePending, phonePendingNumber } = details;
  const unverified = phone ? '已登记，待验证' : '尚未绑定';
  return (
    <div className="rounded-lg bg-background-secondary px-3 py-2.5 tabular-nums">
      <p className="flex justify-between gap-3">
        <b>{phoneVerified ? '已验证绑定' : unverified}</b>
        <span>{phone}</span>
      </p>
      {phonePending && (
        <p className="text-text-secondary">
          人工核验申请待处理{phonePendingNumber && ` · ${phonePendingNumber}`}
        </p>
      )}
    </div>
  );
}
