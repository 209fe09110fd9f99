/*
 * Draws one order as a list item: name, payment, time, id and state, and the expiry where there is
 * one. The row changes nothing itself; it hands the order to the callbacks of its parent. Whether
 * the buttons appear and can be pressed depends on the order's state and on the workspace.
 */
import type { MatrixOrder } from '../../../../shared/matrix.ts';
import { Badge } from '../../../shell/ui/Badge.tsx';
import { Button } from '../../../shell/ui/Button.tsx';
import { formatMatrixTime } from '../matrixRecords.ts';
import { useMatrixWorkspace } from '../matrixWorkspace.ts';
import { matrixOrderStateLabel, paymentOf } from './matrixOrders.ts';

type Act = (order: MatrixOrder) => void;

interface OrderRowProps {
  order: MatrixOrder;
  onPay: Act;
  onCheck: Act;
  onClose: Act;
}

export function OrderRow({ order, onPay, onCheck, onClose }: OrderRowProps) {
  const { info, busy } = useMatrixWorkspace();
  // Decides both the tone of the badge and whether there are buttons, which also need
  // `info.canManage`.
  const isPending = order.state === 'pending';
  // The label serves as the React key of its button too, so no two may be equal. All three are
  // disabled while another action of the workspace runs.
  const actions: [string, Act][] = [
    ['获取支付码', onPay],
    ['核对状态', onCheck],
    ['关闭订单', onClose],
  ];
  return (
    <li className="grid gap-1 py-2.5">
      <div className="flex items-baseline justify-between gap-2">
        <span className="min-w-0 truncate font-semibold" title={order.name}>
          {order.name}
        </span>
        <span className="shrink-0 tabular-nums">{paymentOf(order)}</span>
      </div>
      <div className="flex items-start justify-between gap-2 text-xs text-text-tertiary tabular-nums">
        <span className="min-w-0 wrap-anywhere select-text">
          {formatMatrixTime(order.createdAt)} · {order.id}
        </span>
        <Badge tone={isPending ? 'info' : 'neutral'}>{matrixOrderStateLabel(order.state)}</Badge>
      </div>
      {order.expiresAt ? (
        <p className="text-xs text-text-secondary tabular-nums">
          本单有效至 {formatMatrixTime(order.expiresAt)}
        </p>
      ) : null}
      {isPending && info.canManage && (
        <div className="mt-1 flex flex-wrap gap-2">
          {actions.map(([label, act]) => (
            <Button
              key={label}
              size="xs"
              variant="outline"
              disabled={busy}
              onClick={() => act(order)}
            >
              {label}
            </Button>
          ))}
        </div>
      )}
    </li>
  );
}
