/*
 * Shows the WeChat payment code with the amount, the expiry and the order number. It also provides
 * the focus helper and the box style that the payment question above the orders uses.
 */
import { useId } from 'react';
import { formatPriceFen, formatSeconds } from './formats.ts';
import type { ShownPayment } from './shopState.ts';

/** Scrolls to what has just appeared above the orders, and lets the keyboard go on from there. */
export function takeFocus(element: HTMLElement | null): void {
  // React calls a ref with null when the element goes away, and nothing happens then. The focus is
  // set without scrolling, so that `scrollIntoView` moves the page no further than needed.
  element?.focus({ preventScroll: true });
  element?.scrollIntoView({ block: 'nearest' });
}

/**
 * The outline is off because the box receives focus from code and not as a control.
 */
export const waitingBoxStyle =
  'rounded-lg border border-border-warning/55 bg-attention p-4 text-sm shadow-none outline-none';

export function PaymentCode({ payment }: { payment: ShownPayment }) {
  const { qr, order, channel, expiresAt } = payment;
  const headingId = useId();
  // `takeFocus` is one fixed function, so React calls it on mounting and not on each render; an
  // inline function would pull the focus back here at every update. The hint follows the channel:
  // "jsapi" opens a checkout page first, the other wording confirms straight after the scan.
  return (
    <section
      ref={takeFocus}
      tabIndex={-1}
      aria-labelledby={headingId}
      className={`${waitingBoxStyle} flex items-center gap-6`}
    >
      <img
        src={qr}
        alt="微信支付二维码"
        className="size-48 shrink-0 rounded-md border bg-white p-1"
      />
      <div className="grid min-w-0 justify-items-start gap-1">
        <h3 id={headingId} className="text-md font-semibold">
          微信扫码支付
        </h3>
        <p>{order.name}</p>
        <p className="text-text-secondary">
          应付金额{' '}
          <b className="text-heading-lg text-text-primary tabular-nums">
            {formatPriceFen(order.priceFen)}
          </b>
        </p>
        <p>
          {channel === 'jsapi'
            ? '请用微信扫一扫，打开收银台后确认付款。'
            : '请使用手机微信扫一扫，确认付款。'}
        </p>
        <p className="text-xs text-text-secondary">二维码有效至 {formatSeconds(expiresAt)}</p>
        <details className="text-xs text-text-secondary">
          <summary className="cursor-pointer rounded-sm py-1">查看订单号</summary>
          <span className="font-mono wrap-anywhere select-text">{order.id}</span>
        </details>
      </div>
    </section>
  );
}
