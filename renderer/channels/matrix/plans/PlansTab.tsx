/*
 * Shows the balance and quota, the plans on offer and the past orders of the current space, and
 * leads through a purchase. Choosing a price on a `PlanCard` sets `choice`, which opens
 * `OrderCheck`; confirming there calls `purchases.buy`. A `ticket` from `usePurchases` is drawn as
 * a payment code. Plans, orders and rights come from the workspace summary, while the state of the
 * purchase lives in `usePurchases`.
 */
import { useId } from 'react';
import type { MatrixPlan } from '../../../../shared/matrix.ts';
import { formatPriceFen } from '../../../account/shop/formats.ts';
import { takeFocus, waitingBoxStyle } from '../../../account/shop/PaymentCode.tsx';
import { Button } from '../../../shell/ui/Button.tsx';
import { Spinner } from '../../../shell/ui/Spinner.tsx';
import { formatMatrixTime } from '../matrixRecords.ts';
import { useMatrixWorkspace } from '../matrixWorkspace.ts';
import { formatMatrixPoints, type MatrixPayTicket } from './matrixOrders.ts';
import { OrderRow } from './OrderRow.tsx';
import { type PlanChoice, usePurchases } from './usePurchases.ts';

const describePlan = ({ accounts, days }: MatrixPlan) => `${accounts} 个授权 · ${days} 天`;

/**
 * A price of 0 means that the plan is not offered that way: it becomes `false` and is filtered
 * out. With 1200 points and `priceFen` 0 the text is "1,200 积分", without a separator.
 */
const pricesOf = ({ points, priceFen }: MatrixPlan) =>
  [points > 0 && formatMatrixPoints(points), priceFen > 0 && formatPriceFen(priceFen)]
    .filter(Boolean)
    .join(' · ');

export function PlansTab() {
  const { info, busy } = useMatrixWorkspace();
  const purchases = usePurchases();
  const { choice, setChoice, ticket, message } = purchases;
  // One pending order blocks every new purchase on this tab until a loaded summary no longer lists
  // it as pending.
  const hasUnpaid = info.orders.some(({ state }) => state === 'pending');
  // Passed to the cards and to the confirmation alike, because the conditions can change between
  // choosing a plan and confirming it.
  const canBuy = info.configured && info.canManage && !busy && !hasUnpaid;

  return (
    <div className="grid gap-5 text-sm">
      <Quota />
      <section className="grid gap-2">
        {info.plans.length === 0 && (
          <p className="py-2 text-text-tertiary">暂无可订套餐，请联系管理员。</p>
        )}
        {info.plans.map((plan) => (
          <PlanCard key={plan.id} plan={plan} canBuy={canBuy} onChoose={setChoice} />
        ))}
        {!info.canManage && <p className="text-text-secondary">仅空间负责人可以订购。</p>}
      </section>
      {choice && (
        <OrderCheck
          choice={choice}
          canBuy={canBuy}
          onCancel={() => setChoice(undefined)}
          onConfirm={() => purchases.buy(choice)}
        />
      )}
      {message && <output>{message}</output>}
      {ticket && <PayCode key={ticket.qr} ticket={ticket} />}
      <section>
        <h4 className="font-semibold">订单记录</h4>
        {info.orders.length === 0 && <p className="py-2 text-text-tertiary">暂无订单</p>}
        <ul className="divide-y">
          {info.orders.map((order) => (
            <OrderRow
              key={order.id}
              order={order}
              onPay={purchases.pay}
              onCheck={purchases.check}
              onClose={purchases.close}
            />
          ))}
        </ul>
      </section>
    </div>
  );
}

/**
 * Reads the summary directly, so it follows each refresh without props. A missing or zero
 * `expiresAt` is shown as having no valid plan.
 */
function Quota() {
  const { info } = useMatrixWorkspace();
  const { balance, used, limit, expiresAt } = info;
  return (
    <section className="grid gap-0.5 rounded-lg border px-4 py-3 tabular-nums">
      <p className="text-text-secondary">
        可用积分{' '}
        <b className="text-heading-lg text-text-primary">{balance.toLocaleString('zh-CN')}</b>
      </p>
      <p>
        发布授权已占用 {used} / {limit} 个 ·{' '}
        {expiresAt ? `套餐有效至 ${formatMatrixTime(expiresAt)}` : '暂无有效套餐'}
      </p>
      <p className="text-xs text-pretty text-text-tertiary">
        按每期首次成功提交的不同授权计算名额。续费排队顺延，下期使用新名额，不会立即扩容。
      </p>
    </section>
  );
}

interface PlanCardProps {
  plan: MatrixPlan;
  canBuy: boolean;
  /**
   * Only records the plan and the way of paying. The order itself is placed from `OrderCheck`.
   */
  onChoose: (choice: PlanChoice) => void;
}

/**
 * Those who may manage the space see each price as a button that chooses it; others see the same
 * prices as plain text.
 */
function PlanCard({ plan, canBuy, onChoose }: PlanCardProps) {
  const { info } = useMatrixWorkspace();
  // Concerns points alone. With a balance of 500, a plan for 800 points has its points button
  // disabled and marked "（不足）", while WeChat payment stays possible. A balance equal to the price
  // is enough.
  const isAffordable = plan.points <= info.balance;
  return (
    <div className="grid gap-2 rounded-lg border px-4 py-3">
      <div>
        <h4 className="font-semibold">{plan.name}</h4>
        <p className="text-text-secondary tabular-nums">{describePlan(plan)}</p>
      </div>
      {!info.canManage && (
        <p className="text-xs text-text-tertiary tabular-nums">{pricesOf(plan)}</p>
      )}
      {info.canManage && (
        <div className="flex flex-wrap gap-2">
          {plan.points > 0 && (
            <Button
              size="sm"
              variant="outline"
              disabled={!canBuy || !isAffordable}
              onClick={() => onChoose({ plan, method: 'points' })}
            >
              {formatMatrixPoints(plan.points)}
              {!isAffordable && '（不足）'}
            </Button>
          )}
          {plan.priceFen > 0 && (
            <Button
              size="sm"
              variant="outline"
              disabled={!canBuy}
              onClick={() => onChoose({ plan, method: 'wechat' })}
            >
              微信支付 {formatPriceFen(plan.priceFen)}
            </Button>
          )}
        </div>
      )}
    </div>
  );
}

interface OrderCheckProps {
  choice: PlanChoice;
  /**
   * Already false while an action runs, so confirming needs no check of `busy` of its own.
   */
  canBuy: boolean;
  onCancel: () => void;
  onConfirm: () => void;
}

/** Nothing is ordered before the user has seen for whom and for how much. */
function OrderCheck({ choice, canBuy, onCancel, onConfirm }: OrderCheckProps) {
  // `busy` also locks the cancel button, so the choice cannot be withdrawn here while its order is
  // being placed.
  const { info, busy } = useMatrixWorkspace();
  const { plan, method } = choice;
  // Links the section to its heading for screen readers, with an id that stays unique on the page.
  const headingId = useId();
  return (
    <section
      ref={takeFocus}
      tabIndex={-1}
      aria-labelledby={headingId}
      className={`${waitingBoxStyle} grid gap-1`}
    >
      <h4 id={headingId} className="font-semibold">
        核对订单
      </h4>
      <p>{info.scopeName}</p>
      <p>{plan.name}</p>
      <p className="text-text-secondary tabular-nums">{describePlan(plan)}</p>
      <div className="mt-2 flex flex-wrap justify-end gap-2">
        <Button size="sm" variant="outline" disabled={busy} onClick={onCancel}>
          取消
        </Button>
        <Button size="sm" disabled={!canBuy} onClick={onConfirm}>
          {busy && <Spinner />}
          {method === 'points'
            ? `确认扣除 ${formatMatrixPoints(plan.points)}`
            : `确认微信支付 ${formatPriceFen(plan.priceFen)}`}
        </Button>
      </div>
    </section>
  );
}

/**
 * The parent uses the image as the key, so a new code mounts a new section and `takeFocus` is
 * called again. `tabIndex={-1}` lets the section receive focus from code without joining the tab
 * order.
 */
function PayCode({ ticket }: { ticket: MatrixPayTicket }) {
  const headingId = useId();
  return (
    <section
      ref={takeFocus}
      tabIndex={-1}
      aria-labelledby={headingId}
      className={`${waitingBoxStyle} grid justify-items-center gap-2`}
    >
      <h4 id={headingId} className="font-semibold tabular-nums">
        微信扫码支付 {formatPriceFen(ticket.priceFen)}
      </h4>
      <img
        src={ticket.qr}
        alt="微信付款码"
        width={180}
        height={180}
        className="rounded-md border bg-white p-1"
      />
      <p className="text-xs text-text-secondary tabular-nums">
        有效至 {formatMatrixTime(ticket.expiresAt)}
      </p>
    </section>
  );
}
