/*
 * Shows one order with its title, state, time and id, and a button for each action that it allows
 * now. `actionsOfOrder` decides which actions those are, and the table of buttons maps them to a
 * label and a call on the shop. The shop's state disables them while something is running.
 */
import type { OrderRecord } from '../../../shared/commerce.ts';
import { useStore } from '../../lib/store.ts';
import { classes } from '../../shell/classes.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { formatSeconds } from './formats.ts';
import { actionsOfOrder, type OrderAction, orderLabel, orderTitle } from './orders.ts';
import type { Shop } from './shop.ts';

interface OrderButton {
  label: string;
  /**
   * Returns `unknown` so that calls with and without a promise both fit; the click handler
   * discards the result.
   */
  run: (shop: Shop, order: OrderRecord) => unknown;
}

/**
 * Typed as a Record over OrderAction, so a new action without a button here fails the type check.
 */
const buttons: Record<OrderAction, OrderButton> = {
  pay: { label: '微信扫码支付', run: (shop, order) => shop.askToPay(order) },
  check: { label: '核对微信支付状态', run: (shop, order) => shop.checkPayment(order) },
  copy: { label: '复制订单', run: (shop, order) => shop.copyOrder(order) },
  'wechat/close': {
    label: '关闭微信订单',
    // For this and the two actions below, the key is also the name passed to `changeOrder`.
    run: (shop, order) => shop.changeOrder('wechat/close', order),
  },
  'order/cancel': {
    label: '取消订单',
    run: (shop, order) => shop.changeOrder('order/cancel', order),
  },
  'refund/request': {
    label: '申请退款',
    run: (shop, order) => shop.changeOrder('refund/request', order),
  },
};

/**
 * Keyed by plain string, so a state may be absent here; the row then falls back to the tertiary
 * text colour.
 */
const stateColours: Record<string, string> = {
  pending: 'text-text-warning',
  paid: 'text-text-success',
  refund_requested: 'text-text-info',
  refund_approved: 'text-text-info',
  refund_rejected: 'text-text-danger',
};

interface OrderRowProps {
  shop: Shop;
  order: OrderRecord;
  wechatEnabled: boolean;
}

export function OrderRow({ shop, order, wechatEnabled }: OrderRowProps) {
  const { isBusy, payment, failedCodeOrderId } = useStore(shop.state);
  // The two payment flags differ in reach: `isCodeShown` holds for every row as soon as a code is
  // shown for some order, while `hasCodeFailed` concerns this order alone.
  const actions = actionsOfOrder(order, {
    wechatEnabled,
    isCodeShown: payment !== undefined,
    hasCodeFailed: failedCodeOrderId === order.id,
  });
  // Copying stays possible while the shop is busy; the other actions wait.
  return (
    <li className="flex items-center gap-2 py-2.5 text-sm">
      <div className="min-w-0 flex-1 wrap-anywhere tabular-nums">
        <p>
          {orderTitle(order)}{' '}
          <span
            className={classes('ml-1 text-xs', stateColours[order.state] ?? 'text-text-tertiary')}
          >
            {orderLabel(order, wechatEnabled)}
          </span>
        </p>
        <p className="text-xs text-text-tertiary select-text">
          {formatSeconds(order.createdAt)} · {order.id}
        </p>
      </div>
      {actions.map((action) => (
        <Button
          key={action}
          variant="outline"
          size="sm"
          className="px-3"
          disabled={isBusy && action !== 'copy'}
          onClick={() => void buttons[action].run(shop, order)}
        >
          {buttons[action].label}
        </Button>
      ))}
    </li>
  );
}
