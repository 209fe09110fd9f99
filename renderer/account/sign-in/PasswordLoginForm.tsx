/*
 * Signs in with user name, password and the digits of a captcha picture, then hands the account to
 * the owner. One hook keeps the picture and drops late answers; another moves the keyboard to the
 * field needed next. A failed attempt shows its text, fetches a new picture and may empty the
 * password. The form stays locked until the owner has finished with the account, so a failure
 * there is shown like a failed sign-in.
 */
import { Eye, EyeOff } from 'lucide-react';
import { type FormEvent, useEffect, useRef, useState } from 'react';
import type { Captcha, SignInSummary } from '../../../shared/account.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Checkbox } from '../../shell/ui/Checkbox.tsx';
import { Field } from '../../shell/ui/Field.tsx';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { canSubmit, describeFailure, signIn } from './passwordSignIn.ts';
import { readRememberedUsername, writeRememberedUsername } from './rememberedUsername.ts';

interface PasswordLoginFormProps {
  agreed: boolean;
  busy: boolean;
  /**
   * The flag belongs to the owner, which locks its own controls with it as well.
   */
  setBusy: (busy: boolean) => void;
  /** Shows the way to a new account. */
  register: () => void;
  onAuthorized: (account: SignInSummary) => Promise<void>;
}

/** The newest picture to read digits from; null while there is none. */
function useCaptcha() {
  // Counts the pictures asked for; raising it runs the effect again.
  const [wanted, setWanted] = useState(0);
  // Remembers which request was answered. A null captcha means that this request failed, while
  // null as a whole means that none has been answered yet.
  const [loaded, setLoaded] = useState<{ of: number; captcha: Captcha | null } | null>(null);
  useEffect(() => {
    // Cleared when another picture is wanted or the form goes, so a slow answer cannot replace a
    // newer picture.
    let newest = true;
    const keep = (captcha: Captcha | null) => newest && setLoaded({ of: wanted, captcha });
    desktopBridge.orvaneCaptcha().then(keep, () => keep(null));
    return () => {
      newest = false;
    };
  }, [wanted]);
  // Derived, so the old picture vanishes in the same render that asks for a new one: with wanted
  // at 1 and loaded.of still 0 the form is loading, until an answer arrives with of at 1.
  const loading = loaded?.of !== wanted;
  return {
    captcha: loading ? null : loaded.captcha,
    loading,
    load: () => setWanted((count) => count + 1),
  };
}

/**
 * These must equal the name attributes of the inputs, because the form's elements are looked up by
 * them.
 */
type FieldName = 'username' | 'password' | 'answer';

/**
 * Puts the keyboard into a field as soon as that can be typed into: while the form is busy, and until
 * there is a new captcha, it cannot. Whoever has gone elsewhere meanwhile stays there.
 */
function useNextField(first: FieldName) {
  const form = useRef<HTMLFormElement>(null);
  // A ref, because a change of it needs no drawing. goTo therefore relies on a render that
  // follows, which the state changes beside it bring about.
  const next = useRef<FieldName | null>(first);
  // Has no dependencies and so runs after each render. While the wanted field is disabled the wish
  // stays, and a later render tries again.
  useEffect(() => {
    const field = next.current && form.current?.elements.namedItem(next.current);
    if (!(field instanceof HTMLInputElement) || field.disabled) return;
    // Cleared before the focus is tested, so the wish is spent even when the user is elsewhere;
    // otherwise a later render could still pull the keyboard away.
    next.current = null;
    // What has just been disabled keeps the focus until the next frame.
    if (document.activeElement?.matches('body, :disabled')) field.focus();
  });
  const goTo = (name: FieldName) => {
    next.current = name;
  };
  return { form, goTo };
}

export function PasswordLoginForm({
  agreed,
  busy,
  setBusy,
  register,
  onAuthorized,
}: PasswordLoginFormProps) {
  const [username, setUsername] = useState(readRememberedUsername);
  const [password, setPassword] = useState('');
  const [visible, setVisible] = useState(false);
  // The field keeps digits only and four at most, so "12a345" becomes "1234".
  const [answer, setAnswer] = useState('');
  const [remember, setRemember] = useState(true);
  const [failure, setFailure] = useState('');
  const { captcha, loading, load } = useCaptcha();
  // With a remembered name the keyboard starts in the password field. The hook uses this value on
  // the first render only, so typing a name does not move the focus.
  const { form, goTo } = useNextField(username ? 'password' : 'username');
  const login = { username, password, captcha, answer };
  const ready = agreed && !busy && canSubmit(login);

  function renewCaptcha(): void {
    setAnswer('');
    load();
    goTo('answer');
  }

  async function submit(event: FormEvent): Promise<void> {
    event.preventDefault();
    // Repeats the button's condition for any other way of submitting, and narrows the type, so
    // that signIn gets a captcha that is not null.
    if (!ready || !captcha) return;
    setBusy(true);
    setFailure('');
    try {
      const account = await signIn({ ...login, captcha });
      // Stores the name the account came back with, not the one typed, and does so even if the
      // owner's step then fails.
      if (remember) writeRememberedUsername(account.username);
      await onAuthorized(account);
    } catch (error) {
      const { text, keepsPassword } = describeFailure(error);
      setFailure(text);
      // Also asks for the keyboard in the captcha field. Emptying the password has to come after
      // it, since the last goTo wins.
      renewCaptcha();
      if (!keepsPassword) {
        setPassword('');
        goTo('password');
      }
    } finally {
      setBusy(false);
    }
  }

  // A picture that could not be loaded outranks the last failure, because nothing can be submitted
  // without one.
  const alert = !loading && !captcha ? '验证码加载失败，请点击重试' : failure;
  return (
    <form ref={form} className="grid gap-3" onSubmit={(event) => void submit(event)}>
      <Field label="账号">
        <Input
          name="username"
          autoComplete="username"
          value={username}
          disabled={busy}
          onChange={(event) => setUsername(event.target.value)}
        />
      </Field>
      <Field label="密码">
        <div className="relative">
          <Input
            type={visible ? 'text' : 'password'}
            name="password"
            autoComplete="current-password"
            className="pr-10"
            value={password}
            disabled={busy}
            onChange={(event) => setPassword(event.target.value)}
          />
          <IconButton
            label={visible ? '隐藏密码' : '显示密码'}
            className="absolute top-1 right-1"
            disabled={busy}
            onClick={() => setVisible(!visible)}
          >
            {visible ? <EyeOff /> : <Eye />}
          </IconButton>
        </div>
      </Field>
      <Field label="验证码">
        <div className="grid grid-cols-[1fr_112px] gap-2">
          <Input
            name="answer"
            inputMode="numeric"
            autoComplete="off"
            className="tabular-nums"
            value={answer}
            disabled={busy || !captcha}
            onChange={(event) => setAnswer(event.target.value.replaceAll(/\D/g, '').slice(0, 4))}
          />
          <button
            type="button"
            title="点击更换验证码"
            aria-label="更换验证码"
            disabled={busy || loading}
            className="h-9 overflow-hidden rounded-md bg-background-tertiary text-xs text-text-secondary"
            onClick={renewCaptcha}
          >
            {captcha ? (
              <img
                src={`data:image/png;base64,${captcha.image}`}
                alt="四位图形验证码"
                className="size-full object-cover"
              />
            ) : (
              (loading && '加载中…') || '点击重试'
            )}
          </button>
        </div>
      </Field>
      <Checkbox
        checked={remember}
        disabled={busy}
        onChange={(event) => {
          setRemember(event.target.checked);
          // Unticking takes effect at once. Ticking again stores nothing until the next successful
          // sign-in.
          if (!event.target.checked) writeRememberedUsername('');
        }}
      >
        记住账号
        <span className="block text-xs text-pretty text-text-tertiary">
          仅在本机记住用户名。会话有效时，重新打开应用会自动登录。
        </span>
      </Checkbox>
      {/* The line is always there, so that nothing moves when it has something to say. */}
      <p role="alert" className="-mb-2 min-h-[18px] text-xs text-text-danger">
        {alert}
      </p>
      <Button type="submit" size="lg" disabled={!ready}>
        {busy && <Spinner />}
        {busy ? '正在登录…' : '登录'}
      </Button>
      <p className="text-center text-xs text-text-tertiary">
        还没有账号？{' '}
        <button
          type="button"
          className="cursor-pointer text-text-info underline underline-offset-2"
          disabled={busy}
          onClick={register}
        >
          微信扫码注册
        </button>
      </p>
    </form>
  );
}
