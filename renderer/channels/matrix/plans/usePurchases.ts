/*
 * Drives the purchase of a plan and the follow-up on its orders, and keeps the chosen plan, the
 * open pay ticket and the latest message as state for the view. The returned actions pass through
 * `act`, which clears the message and hands the work to `perform`. A WeChat purchase that comes
 * back pending fetches a ticket; setting it starts a watch, which reports progress as messages and
 * finally clears the ticket and refreshes the workspace.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import type { MatrixOrder, MatrixPlan } from '../../../../shared/matrix.ts';
import { refreshAccount } from '../../../account/panel/accountState.ts';
import { showConfirmDialog } from '../../../shell/dialogs/messageBox.ts';
import { matrixRequest } from '../matrixRequest.ts';
import { useIdempotencyKey, useMatrixWorkspace } from '../matrixWorkspace.ts';
import { requestOnce } from '../requestIds.ts';
import {
  checkOrder,
  closeOrder,
  fetchPayTicket,
  type MatrixPayTicket,
  watchPayTicket,
} from './matrixOrders.ts';

export interface PlanChoice {
  readonly plan: MatrixPlan;
  readonly method: 'points' | 'wechat';
}

/** What the plans tab shows beside the summary, and what its buttons do. */
export function usePurchases() {
  const { account, info, perform, refresh } = useMatrixWorkspace();
  const keyFor = useIdempotencyKey('buy');
  const [choice, setChoice] = useState<PlanChoice>();
  const [ticket, setTicket] = useState<MatrixPayTicket>();
  const [message, setMessage] = useState('');

  // As an effect event this uses the `refresh` of the latest render, so it can stay out of the
  // dependencies below and a new `refresh` does not restart the watch.
  const endTicket = useEffectEvent((text: string) => {
    setTicket(undefined);
    setMessage(text);
    void refresh();
  });
  // What `watchPayTicket` returns serves as the effect's cleanup, run when the ticket or account
  // changes and on unmount.
  useEffect(
    () => ticket && watchPayTicket(account, ticket, { onEnded: endTicket, onWaiting: setMessage }),
    [account, ticket],
  );

  async function showCode(orderId: string, priceFen: number): Promise<void> {
    setTicket(await fetchPayTicket(account, orderId, priceFen));
  }

  async function buy({ plan, method }: PlanChoice): Promise<void> {
    const { id: planId, priceFen, points, days, accounts } = plan;
    // Price and terms belong to the identity of the purchase: the same plan at another price
    // counts as a new request, not as a repeat.
    const purchase = { scope: info.scope, planId, method, priceFen, points, days, accounts };
    try {
      const order = await requestOnce(
        keyFor,
        purchase,
        (requestId) => matrixRequest(account, 'buy', { ...purchase, requestId }),
        (answer) => answer?.state === 'closed' || answer?.state === 'canceled',
      );
      // Reached only when an answer came, so after a failed request the choice is still there for
      // another try.
      setChoice(undefined);
      if (order?.state === 'paid') {
        // `info` still predates the refresh in `finally`, so a paid order found in it is an
        // earlier purchase, not this one.
        const wasListed = info.orders.some(({ id }) => id === order.id);
        setMessage(
          wasListed
            ? '此前的订单已支付，没有再次扣款。如需续订，请重新选择套餐。'
            : '已支付，请在订单记录核对有效期。',
        );
        void refreshAccount();
      } else if (method === 'wechat' && order?.state === 'pending') {
        await showCode(order.id, priceFen);
      } else {
        throw new Error('请在下方核对订单。');
      }
    } finally {
      // Runs after a failure too, because an order may exist although its answer was lost.
      await refresh();
    }
  }

  async function close({ id }: MatrixOrder): Promise<void> {
    const question = {
      title: '关闭未支付订单？',
      confirmLabel: '关闭订单',
      tone: 'warning',
    } as const;
    if (!(await showConfirmDialog(question))) return;
    await closeOrder(account, id);
    setTicket(undefined);
    await refresh();
  }

  async function check({ id }: MatrixOrder): Promise<void> {
    await checkOrder(account, id);
    await refresh();
  }

  /** What was told before is not about this action. */
  const act = (action: () => Promise<void>) =>
    void perform(() => {
      setMessage('');
      return action();
    });

  return {
    choice,
    setChoice,
    ticket,
    message,
    buy: (chosen: PlanChoice) => act(() => buy(chosen)),
    pay: (order: MatrixOrder) => act(() => showCode(order.id, order.priceFen)),
    check: (order: MatrixOrder) => act(() => check(order)),
    close: (order: MatrixOrder) => act(() => close(order)),
  };
}
