/*
 * Shows the balance, a form for redeeming codes and the recent orders. When the shop's state holds
 * an order to confirm, a question appears above the list, and agreeing to it starts the payment.
 * The parts call methods of the shop and read their state from its store, so they pass nothing to
 * one another.
 */
import { ReceiptText } from 'lucide-react';
import { useId } from 'react';
import type { BillingSummary, OrderRecord } from '../../../shared/commerce.ts';
import { useStore } from '../../lib/store.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { EmptyState } from '../../shell/ui/EmptyState.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { customerServiceWeChat, formatPoints, formatSeconds } from './formats.ts';
import { OrderRow } from './OrderRow.tsx';
import { orderTitle } from './orders.ts';
import { takeFocus, waitingBoxStyle } from './PaymentCode.tsx';
import type { Shop } from './shop.ts';

export function OrdersView({ shop, summary }: { shop: Shop; summary: BillingSummary }) {
  const { isBusy, orderToConfirm } = useStore(shop.state);
  const { orders, wechatEnabled } = summary;
  const { points, paidUntil, active } = summary.entitlements;
  // The expiry uses a conditional with null because `&&` would print a 0. The order id as key
  // mounts a new PayQuestion when another order is chosen, and mounting is what moves the focus to
  // it. The line about offline payment appears just while WeChat payment is off.
  return (
    <>
      <div className="flex items-center gap-3 rounded-lg bg-background-secondary p-4 text-sm">
        <div className="tabular-nums">
          <p>
            <b className="text-heading-lg">{formatPoints(points)}</b> 积分
          </p>
          {paidUntil ? (
            <p className="text-xs text-text-secondary">
              {active ? '有效至' : '已到期'} {formatSeconds(paidUntil)}
            </p>
          ) : null}
        </div>
        <Button variant="outline" size="xs" disabled={isBusy} onClick={() => void shop.refresh()}>
          刷新订单
        </Button>
        <RedeemForm shop={shop} />
      </div>
      {orderToConfirm && <PayQuestion key={orderToConfirm.id} shop={shop} order={orderToConfirm} />}
      <section className="mt-1">
        <h3 className="text-md font-semibold">最近订单</h3>
        {!wechatEnabled && (
          <p className="text-xs text-text-secondary select-text">
            线下订单请联系人工核款，客服微信 {customerServiceWeChat()}。
          </p>
        )}
        {orders.length === 0 && (
          <EmptyState icon={ReceiptText} title="暂无订单" className="py-16" />
        )}
        <ul className="divide-y">
          {orders.map((order) => (
            <OrderRow key={order.id} shop={shop} order={order} wechatEnabled={wechatEnabled} />
          ))}
        </ul>
      </section>
    </>
  );
}

/**
 * The typed code is kept in the shop's state and not in this component. The button is disabled
 * while the shop is busy or the code is blank, and a disabled submit button also keeps the Enter
 * key from submitting the form.
 */
function RedeemForm({ shop }: { shop: Shop }) {
  const { redeemCode, isBusy } = useStore(shop.state);
  // Ties the label to the input with an id that stays unique on the page.
  const fieldId = useId();
  return (
    <form
      className="ml-auto flex items-center gap-2"
      onSubmit={(event) => {
        // Keeps the browser from loading a new page; `shop.redeem` takes no argument.
        event.preventDefault();
        void shop.redeem();
      }}
    >
      <label htmlFor={fieldId} className="shrink-0 text-text-secondary">
        兑换码
      </label>
      <Input
        id={fieldId}
        className="w-48"
        placeholder="输入兑换码"
        maxLength={100}
        autoComplete="off"
        spellCheck={false}
        value={redeemCode}
        onChange={({ target }) => shop.typeRedeemCode(target.value)}
      />
      <Button type="submit" variant="outline" disabled={isBusy || !redeemCode.trim()}>
        兑换
      </Button>
    </form>
  );
}

/**
 * The step between choosing to pay and `shop.pay`, which is called from the agreeing button. The
 * back button calls `askToPay` without an order.
 */
function PayQuestion({ shop, order }: { shop: Shop; order: OrderRecord }) {
  // The selector limits updates to changes of `isBusy`, so typing a redeem code does not render
  // this again.
  const isBusy = useStore(shop.state, (state) => state.isBusy);
  const headingId = useId();
  // A section cannot take focus by itself; `tabIndex={-1}` lets `takeFocus` give it focus without
  // adding a stop for the Tab key. The heading then serves as its accessible name.
  return (
    <section
      ref={takeFocus}
      tabIndex={-1}
      aria-labelledby={headingId}
      className={`${waitingBoxStyle} flex items-end gap-2`}
    >
      <div className="grid min-w-0 flex-1 gap-0.5">
        <h3 id={headingId} className="text-md font-semibold">
          确认微信扫码支付
        </h3>
        <p>{orderTitle(order)}</p>
        <p className="text-xs wrap-anywhere text-text-secondary">订单号 {order.id}</p>
        <p className="text-xs text-text-secondary">确认后生成二维码，请用微信扫码完成支付。</p>
      </div>
      <Button variant="outline" size="sm" disabled={isBusy} onClick={() => shop.askToPay()}>
        返回
      </Button>
      <Button size="sm" disabled={isBusy} onClick={() => void shop.pay(order)}>
        同意并生成二维码
      </Button>
    </section>
  );
}
