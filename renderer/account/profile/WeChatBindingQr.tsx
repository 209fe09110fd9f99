/*
 * Binds a WeChat identity to the account by a QR code, or fetches the picture and nickname again
 * when one is bound, and offers the welcome gift. Pressing the button creates an attempt, which
 * starts an effect that follows the binding and reports its phases as views. Success ends the
 * attempt and passes the new details to the parent; cancelling clears it, and the effect's cleanup
 * stops the following.
 */
import { Gift } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { Button } from '../../shell/ui/Button.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import type { AccountDetails } from './accountDetails.ts';
import { type BindingView, followWeChatBinding } from './weChatBinding.ts';

const bindTexts = {
  start: '扫码绑定微信',
  cancel: '取消绑定操作',
  picture: '绑定微信二维码',
  // A function, because the text names the account that the scan will be bound to.
  pending: (username: string) =>
    `请用本人微信扫码并关注「Sorvel AI」。扫码后自动绑定至「${username}」，请勿转发二维码。`,
  scanned: '已扫码，正在绑定微信…',
  confirming: '正在绑定微信…',
};
/**
 * Typed after `bindTexts`, so both sets offer the same keys and can be exchanged below. `pending`
 * leaves out the username, since a sync does not choose an account.
 */
const syncTexts: typeof bindTexts = {
  start: '同步微信资料',
  cancel: '取消同步',
  picture: '同步微信资料二维码',
  pending: () =>
    '请用已绑定的微信扫码。授权后，微信返回的头像和昵称会替换当前资料，登录用户名保持不变。',
  scanned: '已扫码，请打开「Sorvel AI」公众号的卡片授权同步头像和昵称。',
  confirming: '正在同步头像和昵称…',
};

interface WeChatBindingQrProps {
  details: AccountDetails;
  busy: boolean;
  onBound: (details: AccountDetails, wasSync: boolean) => void;
  onClaim: () => void;
}

export function WeChatBindingQr({ details, busy, onBound, onClaim }: WeChatBindingQrProps) {
  const { username, wechatBound } = details;
  // An attempt keeps what it was begun for, also when the account is bound before it ends.
  const [attempt, setAttempt] = useState<{ sync: boolean } | null>(null);
  // The last view stays here after an attempt has ended, so it means something only while
  // `attempt` is set.
  const [view, show] = useState<BindingView>({ phase: 'loading' });
  // An effect event sees the newest `onBound` without being a dependency. Otherwise a parent that
  // passes a new function on each render would restart the binding and replace the code being
  // scanned.
  const finish = useEffectEvent((bound: AccountDetails, wasSync: boolean) => {
    setAttempt(null);
    onBound(bound, wasSync);
  });
  useEffect(() => {
    if (!attempt) return;
    const { sync } = attempt;
    // The returned function becomes the effect's cleanup. It runs when the attempt is cancelled or
    // replaced, when the username changes and when the component goes away.
    return followWeChatBinding({ username, sync, show, onBound: (bound) => finish(bound, sync) });
  }, [attempt, username]);

  // Creates a new object each time, so the effect runs again even when `sync` is the same; that is
  // how the refresh button gets a new code. Whether it is a sync is decided at the press.
  const begin = () => setAttempt({ sync: wechatBound });
  // While the binding is being confirmed it can no longer be cancelled, so the button's click does
  // nothing. The check for null matters because `view` may still say `confirming` after the
  // attempt is over.
  const isConfirming = attempt !== null && view.phase === 'confirming';
  // The attempt comes first: one begun with `sync: false` keeps the binding texts even if
  // `wechatBound` turns true meanwhile. That needs `??`, as `||` would pass over the false.
  const texts = (attempt?.sync ?? wechatBound) ? syncTexts : bindTexts;
  return (
    <section aria-label="微信绑定" className="grid gap-2.5 rounded-lg border p-3">
      <div className="flex items-center gap-2">
        <h3>微信</h3>
        {wechatBound && (
          <span className="rounded-sm bg-background-success/10 px-1.5 text-xs text-text-success">
            已绑定
          </span>
        )}
        <Button
          variant="outline"
          size="sm"
          className="ml-auto aria-disabled:pointer-events-none aria-disabled:opacity-50"
          disabled={busy}
          // Unlike `disabled`, this leaves it the focus.
          aria-disabled={isConfirming}
          onClick={attempt ? () => isConfirming || setAttempt(null) : begin}
        >
          {attempt ? texts.cancel : texts.start}
        </Button>
      </div>
      {attempt && (
        <div className="flex h-40 items-center justify-center gap-4 text-text-secondary">
          <Attempt view={view} texts={texts} username={username} refresh={begin} />
        </div>
      )}
      {['available', 'unbound', 'claimed'].includes(details.welcome) && (
        <WelcomeGift details={details} busy={busy} onClaim={onClaim} />
      )}
    </section>
  );
}

interface AttemptProps {
  view: BindingView;
  texts: typeof bindTexts;
  username: string;
  refresh: () => void;
}

/**
 * Draws the current phase of an attempt. The switch also narrows the type, so `message` is read
 * only for an error and `image` only while there is a code.
 */
function Attempt({ view, texts, username, refresh }: AttemptProps) {
  switch (view.phase) {
    case 'error':
      return (
        <div className="grid justify-items-center gap-3 text-center">
          <p role="alert">{view.message}</p>
          <Button variant="outline" size="sm" onClick={refresh}>
            刷新二维码
          </Button>
        </div>
      );
    // Both phases keep the same picture in place, and only the text beside it changes after the
    // scan.
    case 'pending':
    case 'scanned':
      return (
        <>
          <img
            src={view.image}
            alt={texts.picture}
            className="size-40 shrink-0 rounded-md border object-contain"
          />
          <output className="flex-1 text-pretty">
            {view.phase === 'scanned' ? texts.scanned : texts.pending(username)}
          </output>
        </>
      );
    // Left for `loading` and `confirming`, which have no picture to show.
    default:
      return (
        <output className="flex items-center gap-2">
          <Spinner />
          {view.phase === 'loading' ? '正在加载二维码…' : texts.confirming}
        </output>
      );
  }
}

/**
 * The button needs a gift that is not yet claimed and a bound WeChat identity; without the binding
 * the text explains what to do first. The parent draws this only for the three known `welcome`
 * values, so an answer with another value shows no gift.
 */
function WelcomeGift({ details, busy, onClaim }: Omit<WeChatBindingQrProps, 'onBound'>) {
  const isClaimed = details.welcome === 'claimed';
  return (
    <div className="flex items-center gap-2.5 border-t pt-2.5">
      <Gift className="size-4 text-text-secondary" strokeWidth={1.75} aria-hidden />
      <div className="flex-1">
        <p>注册礼 · 100 积分</p>
        <p className="text-xs text-text-tertiary">
          {details.wechatBound ? '每个账号和微信限领一次' : '绑定微信后即可领取，新老用户均可参与'}
        </p>
      </div>
      {isClaimed && <span className="text-text-success">已领取</span>}
      {!isClaimed && details.wechatBound && (
        <Button size="sm" disabled={busy} onClick={onClaim}>
          领取积分
        </Button>
      )}
    </div>
  );
}
