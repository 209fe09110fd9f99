/*
 * Shows the code with the seconds it has left, and puts an alert in its place once they reach
 * zero.
 */
import { useEffect, useState } from 'react';
import { secondsLeft } from './qrTicket.ts';

/** The authorisation code, for as long as it can be scanned. */
export function QrCountdown({ qr, expiresAt }: { qr: string; expiresAt: number }) {
  const [left, setLeft] = useState(() => secondsLeft(expiresAt));
  const hasExpired = left === 0;
  useEffect(() => {
    // At zero the effect runs again: its cleanup stops the timer, and no new one is started.
    if (hasExpired) return;
    // Each tick reads the clock and does not count down, so late ticks add up to no error; 12.2
    // seconds left show as 13.
    const timer = setInterval(() => setLeft(secondsLeft(expiresAt)), 500);
    return () => clearInterval(timer);
  }, [expiresAt, hasExpired]);
  if (hasExpired) return <p role="alert">授权二维码已到期，请联系管理员申请新链接。</p>;
  return (
    <>
      <img
        src={qr}
        alt="TikTok 官方授权二维码"
        width={202}
        height={202}
        className="justify-self-center rounded-md border bg-white p-1"
      />
      <p className="text-pretty tabular-nums">请用目标账号扫码，剩余 {left} 秒。请勿分享二维码。</p>
    </>
  );
}
