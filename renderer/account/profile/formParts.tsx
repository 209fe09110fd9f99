/*
 * Pieces from which the tabs of the account settings are built, working on one SettingsForm. A
 * text field reads its value from the form's store and writes edits back through `change`, so what
 * is typed lives in the form and not in the element. TabForm subscribes to `busy` and disables the
 * fieldset around its children while an action runs.
 */
import type { ComponentProps, ReactNode } from 'react';
import { useStore } from '../../lib/store.ts';
import { Field } from '../../shell/ui/Field.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import type { AccountDetails } from './accountDetails.ts';
import type { SettingsForm, SettingsState } from './settingsForm.ts';

export interface TabProps {
  form: SettingsForm;
  details: AccountDetails;
}

interface TabFormProps {
  form: SettingsForm;
  onSubmit: () => void;
  children: ReactNode;
}

export function TabForm({ form, onSubmit, children }: TabFormProps) {
  const busy = useStore(form.state, (state) => state.busy);
  return (
    <form
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and load a new page.
        event.preventDefault();
        onSubmit();
      }}
    >
      <fieldset disabled={busy} className="grid min-w-0 gap-3">
        {children}
      </fieldset>
    </form>
  );
}

/**
 * The native `form` attribute is left out because here the name carries the SettingsForm.
 */
interface TextFieldProps extends Omit<ComponentProps<typeof Input>, 'form'> {
  form: SettingsForm;
  /**
   * Leaves just the keys with free text: `saved` is an object, `tab` a fixed set of names and
   * `busy` a boolean.
   */
  name: Exclude<keyof SettingsState, 'saved' | 'tab' | 'busy'>;
  label: string;
  hint?: ReactNode;
}

/**
 * `rest` is spread last, so a caller's props win over the defaults: the password field below
 * replaces `autoComplete="off"` this way.
 */
export function TextField({ form, name, label, hint, ...rest }: TextFieldProps) {
  const value = useStore(form.state, (state) => state[name]);
  return (
    <Field label={label} hint={hint}>
      <Input
        value={value}
        autoComplete="off"
        spellCheck={false}
        onChange={(event) => form.change({ [name]: event.target.value })}
        {...rest}
      />
    </Field>
  );
}

export function CurrentPasswordField({ form }: { form: SettingsForm }) {
  return (
    <TextField
      form={form}
      name="currentPassword"
      label="当前密码"
      type="password"
      autoComplete="current-password"
    />
  );
}

export function SetPasswordLink({ form }: { form: SettingsForm }) {
  return (
    <button
      type="button"
      className="text-text-info underline"
      onClick={() => form.showTab('password')}
    >
      设置登录密码
    </button>
  );
}
