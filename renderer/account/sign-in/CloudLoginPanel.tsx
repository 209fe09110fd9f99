/*
 * Offers two ways to sign in to the cloud, by password or by WeChat code, above one shared consent
 * panel. Both end in the same step, which registers the account, hands the resulting model to the
 * owner, tells the other windows and then settles the usage counts. Agreement, sharing and busy
 * state are held here, so they outlast a switch between the two ways.
 */
import { useState } from 'react';
import type { SignInSummary } from '../../../shared/account.ts';
import { classes } from '../../shell/classes.ts';
import { announceChange } from '../../shell/config/otherWindows.ts';
import {
  readUsageCountsOptIn,
  recordUsageEvent,
  setUsageCountsOptIn,
} from '../../shell/usageEvents.ts';
import { type ConfiguredModel, registerCloudAccount } from './cloudAccount.ts';
import { LoginConsentPanel } from './LoginConsentPanel.tsx';
import { PasswordLoginForm } from './PasswordLoginForm.tsx';
import { WeChatQrLogin } from './WeChatQrLogin.tsx';

/**
 * The ids serve three purposes: they type the state, choose the form to draw and name the usage
 * event.
 */
const methods = [
  { id: 'password', title: '密码登录' },
  { id: 'wechat', title: '微信扫码登录' },
] as const;

interface CloudLoginPanelProps {
  /** Gets the cloud's provider and the model to start with, once the agent can use them. */
  onConfigured: (configured: ConfiguredModel) => Promise<void>;
  /** Draws the panel without a frame of its own. */
  embedded?: boolean;
}

export function CloudLoginPanel({ onConfigured, embedded = false }: CloudLoginPanelProps) {
  const [method, setMethod] = useState<(typeof methods)[number]['id']>('password');
  const [agreed, setAgreed] = useState(true);
  // Only a stored 'no' starts the box unticked; any other answer starts it ticked.
  const [stats, setStats] = useState(() => readUsageCountsOptIn() !== 'no');
  const [busy, setBusy] = useState(false);

  async function register(account: SignInSummary): Promise<void> {
    // Without consent the account is dropped here, before anything is registered or stored.
    if (!agreed) return;
    // The password form has set this already, and setting it twice does no harm. For the WeChat
    // way this is the one place that locks the panel.
    setBusy(true);
    try {
      // If either step fails, the error goes on to the form that called, and neither the other
      // windows nor the usage counts hear of this sign-in.
      await onConfigured(await registerCloudAccount(account));
      // Windows that still ask for a sign-in go on now, and not before the agent has the key.
      announceChange('billing');
      setUsageCountsOptIn(stats);
      if (stats) recordUsageEvent(method, account.username);
    } finally {
      setBusy(false);
    }
  }

  return (
    <div className={classes(!embedded && 'rounded-lg border p-4')}>
      <fieldset
        aria-label="登录方式"
        className="grid grid-cols-2 gap-0.5 rounded-[8px] bg-background-tertiary p-0.5 text-sm"
      >
        {methods.map(({ id, title }) => (
          <button
            key={id}
            type="button"
            aria-pressed={method === id}
            disabled={busy}
            className="h-[30px] rounded-md text-text-secondary aria-pressed:bg-background-primary aria-pressed:text-text-primary aria-pressed:shadow-sm"
            onClick={() => setMethod(id)}
          >
            {title}
          </button>
        ))}
      </fieldset>
      {/* Both ways in have the same height, so that nothing moves between them. */}
      <div className="mt-4 mb-3.5 grid min-h-[368px] content-center">
        {method === 'password' && (
          <PasswordLoginForm
            agreed={agreed}
            busy={busy}
            setBusy={setBusy}
            register={() => setMethod('wechat')}
            onAuthorized={register}
          />
        )}
        {method === 'wechat' && agreed && <WeChatQrLogin onAuthorized={register} />}
        {method === 'wechat' && !agreed && (
          <p className="text-center text-sm text-text-secondary">
            请先阅读并同意协议，再使用微信扫码。
          </p>
        )}
      </div>
      <LoginConsentPanel
        agreed={agreed}
        stats={stats}
        disabled={busy}
        agree={setAgreed}
        change={(share) => {
          setStats(share);
          // A refusal is stored at once, even if nobody signs in afterwards. A tick is stored only
          // once the sign-in has succeeded.
          if (!share) setUsageCountsOptIn(false);
        }}
      />
    </div>
  );
}
