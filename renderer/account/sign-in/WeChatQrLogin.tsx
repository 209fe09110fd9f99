/*
 * Shows a WeChat code to scan and follows the sign-in through its phases until an account comes
 * back, which goes to the owner. Each attempt runs in one effect, and asking for a new code ends
 * the old attempt before starting the next. The square draws the picture, a failure with a refresh
 * button, or a spinner, according to the phase.
 */
import { CircleCheck } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import type { SignInSummary } from '../../../shared/account.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { followWeChatSignIn, type QrState } from './weChatSignIn.ts';

interface WeChatQrLoginProps {
  onAuthorized: (account: SignInSummary) => Promise<void>;
}

export function WeChatQrLogin({ onAuthorized }: WeChatQrLoginProps) {
  const [state, setState] = useState<QrState>({ phase: 'loading' });
  const [attempt, setAttempt] = useState(0);
  // The owner may pass a new function on each render. As a dependency that would restart the
  // sign-in and replace the code while somebody scans it, so the newest function is kept here
  // instead.
  const authorized = useRef(onAuthorized);
  useEffect(() => {
    authorized.current = onAuthorized;
  });
  // Shared with failPicture. After a broken picture it is called again as the effect's cleanup, so
  // it has to bear two calls.
  const stop = useRef(() => {});
  useEffect(() => {
    stop.current = followWeChatSignIn(setState, (account) => authorized.current(account));
    return stop.current;
  }, [attempt]);

  function failPicture(): void {
    // Ends the attempt first, because a later phase from it would replace the error.
    stop.current();
    setState({ phase: 'error', message: '二维码加载失败' });
  }

  return (
    <div className="grid justify-items-center gap-3 text-center">
      <div className="grid size-[228px] place-items-center rounded-lg border bg-background-primary p-3">
        <QrSquare state={state} refresh={() => setAttempt(attempt + 1)} fail={failPicture} />
      </div>
      <output className="flex items-center gap-1.5 text-sm">
        {state.phase === 'scanned' ? (
          <>
            <CircleCheck className="size-4 text-text-success" aria-hidden />
            已扫码，正在登录…
          </>
        ) : (
          '请用微信扫码，关注「Sorvel AI」公众号'
        )}
      </output>
      <p className="text-xs text-pretty text-text-tertiary">
        扫码后自动登录，未绑定的微信将自动注册。已有密码账号请先用密码登录，再绑定微信。请勿转发二维码。
      </p>
    </div>
  );
}

interface QrSquareProps {
  state: QrState;
  refresh: () => void;
  fail: () => void;
}

function QrSquare({ state, refresh, fail }: QrSquareProps) {
  // 'pending' and 'scanned' share one branch, so the picture stays in place once it has been
  // scanned.
  switch (state.phase) {
    case 'pending':
    case 'scanned':
      return (
        <img
          src={state.image}
          alt="Sorvel AI 公众号登录二维码"
          className="size-full object-contain [image-rendering:pixelated]"
          onError={fail}
        />
      );
    case 'error':
      return (
        <div className="grid justify-items-center gap-3">
          <p role="alert" className="text-sm text-pretty text-text-secondary">
            {state.message}
          </p>
          <Button variant="outline" size="sm" onClick={refresh}>
            刷新二维码
          </Button>
        </div>
      );
    // Covers 'loading' and what follows the scan, when there is no picture to show.
    default:
      return (
        <p className="grid justify-items-center gap-2 text-sm text-text-secondary">
          <Spinner />
          {state.phase === 'loading' ? '正在加载二维码…' : '正在登录…'}
        </p>
      );
  }
}
