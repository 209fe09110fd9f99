/*
 * Shows what is about to be ordered and lets the user agree to it. The offer comes from
 * `purchase`, while the quantity and the consent live in the shop's state, so every control calls
 * the shop and the new figures come back through the store. `wechatEnabled` changes the wording
 * between a payment code and an order that is checked by hand; the button calls `submitOrder` in
 * both cases.
 */
import { Minus, Plus, QrCode } from 'lucide-react';
import type { ReactNode } from 'react';
import { useStore } from '../../lib/store.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Checkbox } from '../../shell/ui/Checkbox.tsx';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { customerServiceWeChat, formatPoints, formatPriceFen, formatYuan } from './formats.ts';
import { type Purchase, quoteOf } from './offers.ts';
import type { Shop } from './shop.ts';

interface CheckoutProps {
  shop: Shop;
  /**
   * The caller must have found an offer already; this panel has no empty state.
   */
  purchase: Purchase;
  wechatEnabled: boolean;
}

export function PointsCheckout({ shop, purchase, wechatEnabled }: CheckoutProps) {
  // The consent is read from the shop and not kept here, so the box and the button cannot disagree
  // with what the shop holds.
  const { quantity, hasConsent } = useStore(shop.state);
  const { offer, isTrial, isCounted } = purchase;
  // Price and points grow with the quantity, but the period does not: three packs of 1000 points
  // at 2000 fen give 3000 points and ¥60.
  const { priceFen, points, paidDays } = quoteOf(offer, quantity);
  // Only a counted pack gets the counter; a trial or a plan shows its name there. The button stays
  // disabled until the box is ticked.
  return (
    <section className="grid grid-cols-[152px_1fr] gap-5 rounded-lg bg-background-secondary p-4 text-sm">
      <p className="grid place-content-center justify-items-center gap-2 rounded-md border border-dashed border-border-secondary text-xs text-text-tertiary">
        <QrCode className="size-8" strokeWidth={1.25} aria-hidden />
        {wechatEnabled ? '确认后生成付款码' : '微信扫码暂未开放'}
      </p>
      <div className="grid gap-2">
        <dl className="tabular-nums">
          {isCounted ? (
            <Row label="积分包数量">
              <Counter
                value={quantity}
                limit={purchase.quantityLimit}
                onChange={(value) => shop.select(offer.id, value)}
              />
            </Row>
          ) : (
            <Row label="所选套餐">{offer.name}</Row>
          )}
          <Row label="积分总数">{formatPoints(points)}</Row>
          {paidDays ? (
            <Row label="会员有效期">{paidDays} 天</Row>
          ) : (
            <Row label="购买方式">{isTrial ? '新人首购 · 限购一次' : '单次购买'}</Row>
          )}
          <Row
            label={
              wechatEnabled ? '使用微信扫码支付' : `人工核款 · 客服微信 ${customerServiceWeChat()}`
            }
          >
            <b className="text-heading-lg">{formatYuan(priceFen)}</b>
          </Row>
        </dl>
        <div className="flex items-center justify-between gap-3">
          <Checkbox checked={hasConsent} onChange={({ target }) => shop.setConsent(target.checked)}>
            我已核对订单和金额，确认{wechatEnabled ? '生成付款码' : '创建待核款订单'}
          </Checkbox>
          <Button disabled={!hasConsent} onClick={() => void shop.submitOrder()}>
            {wechatEnabled ? '同意并生成二维码' : `创建订单 ${formatPriceFen(priceFen)}`}
          </Button>
        </div>
      </div>
    </section>
  );
}

/**
 * A `dt` and `dd` pair, so it must stand inside a `dl`.
 */
function Row({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="flex min-h-6.5 items-center justify-between gap-4">
      <dt className="text-text-secondary">{label}</dt>
      <dd className="text-right">{children}</dd>
    </div>
  );
}

/**
 * The value is owned by the caller: a click only proposes the next number.
 */
interface CounterProps {
  value: number;
  /**
   * The highest value that can be reached, itself included. It may be 0 for a pack whose price is
   * above the limit of one order.
   */
  limit: number;
  onChange: (value: number) => void;
}

/**
 * Disabling the buttons at the ends is what keeps the value between 1 and `limit`. With a limit of
 * 1 or 0, a value of 1 can move neither way.
 */
function Counter({ value, limit, onChange }: CounterProps) {
  return (
    <span className="flex items-center rounded-md border border-border-secondary bg-background-primary">
      <IconButton
        size="sm"
        label="减少数量"
        disabled={value <= 1}
        onClick={() => onChange(value - 1)}
      >
        <Minus aria-hidden />
      </IconButton>
      <span aria-live="polite" className="w-8 text-center">
        {value}
      </span>
      <IconButton
        size="sm"
        label="增加数量"
        disabled={value >= limit}
        onClick={() => onChange(value + 1)}
      >
        <Plus aria-hidden />
      </IconButton>
    </span>
  );
}
