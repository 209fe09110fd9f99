/*
 * Holds one user's visit to the shop in a modal dialog. A `Shop` object is made for the visit,
 * opened by an effect and closed when the dialog unmounts. The components below read its state
 * through `useStore` and act by calling its methods, so they pass little between them. Until a
 * summary has been read, the body shows a spinner or the error with a retry; after that the view
 * decides the content, and messages move to the footer.
 */
import { CircleAlert, CircleCheck, Info } from 'lucide-react';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { type BillingSummary, planDisplayName } from '../../../shared/commerce.ts';
import { useStore } from '../../lib/store.ts';
import { classes } from '../../shell/classes.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Dialog, DialogContent, DialogDescription, DialogTitle } from '../../shell/ui/Dialog.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { formatPoints } from './formats.ts';
import type { ShopView } from './offers.ts';
import { OffersView } from './OffersView.tsx';
import { OrdersView } from './OrdersView.tsx';
import { PaymentCode } from './PaymentCode.tsx';
import { ORDERS_UNREADABLE, Shop } from './shop.ts';
import type { ShopMessage } from './shopState.ts';

interface PointsShopDialogProps {
  /**
   * Whose account is shown. It is also the key of the visit, so changing it discards the `Shop`
   * and its state.
   */
  username: string;
  /**
   * Read only when the visit begins; a later change does not move the user to another view.
   */
  initialView?: ShopView;
  /** The balance, the plan or an order has changed. */
  onChanged: () => void;
  onClose: () => void;
}

/**
 * Needs a title for each `ShopView`, since the heading looks it up by the current view.
 */
const titles = { points: '购买积分', plans: 'Orvane 套餐', orders: '积分与订单' };

/**
 * Keyed by the tone of a `ShopMessage`; a new tone needs an entry here, or `MessageLine` has no
 * icon to draw.
 */
const tones = {
  info: { Icon: Info, colour: 'text-text-secondary' },
  success: { Icon: CircleCheck, colour: 'text-text-success' },
  error: { Icon: CircleAlert, colour: 'text-text-danger' },
};

/** Another user name begins another visit: nothing of the former account stays. */
export function PointsShopDialog(props: PointsShopDialogProps) {
  return <ShopVisit key={props.username} {...props} />;
}

function ShopVisit({
  username,
  initialView = 'points',
  onChanged,
  onClose,
}: PointsShopDialogProps) {
  // The initialiser function keeps one `Shop` for the whole visit; a plain `new Shop(…)` argument
  // would build another at each render.
  const [shop] = useState(() => new Shop(username, initialView));
  // Calls the latest `onChanged` without being a dependency, so a parent that passes a new
  // function at each render does not close and reopen the shop.
  const reportChange = useEffectEvent(onChanged);
  // `open` returns the function that closes the shop, and React runs it as the effect's cleanup.
  useEffect(() => shop.open(() => reportChange()), [shop]);
  return (
    // A click beside it must not take away a payment code.
    <Dialog open disablePointerDismissal onOpenChange={(open) => !open && onClose()}>
      <DialogContent className="flex max-h-152 min-h-128 flex-col gap-0 overflow-hidden p-0 sm:max-w-190">
        <ShopPage shop={shop} />
        <DialogDescription className="sr-only">
          {username} 个人账户的套餐、积分和订单
        </DialogDescription>
      </DialogContent>
    </Dialog>
  );
}

/**
 * The parts of the page exclude each other by `summary`: without one there are no offers, orders
 * or links, and a message appears in the body instead of the footer.
 */
function ShopPage({ shop }: { shop: Shop }) {
  const { view, summary, payment, message, isBusy, isOutdated } = useStore(shop.state);
  const content = useRef<HTMLDivElement>(null);
  // Many buttons leave with what they did; the keyboard must not fall out of the dialog then.
  useEffect(() => {
    // There is no dependency list, so this runs after every render. Focus falls back to `body`
    // when the focused button is removed. The move waits for the end of the work, and
    // `tabIndex={-1}` is what lets the box take the focus.
    if (!isBusy && document.activeElement === document.body) content.current?.focus();
  });
  // The view as `key` builds the scrolling box anew, so another view starts at its top and not at
  // the former scroll position.
  return (
    <>
      <DialogTitle className="flex flex-wrap items-baseline gap-x-4 px-6 pt-5 pr-14 pb-3">
        {titles[view]}
        {summary && (
          <span className="text-sm font-normal text-text-secondary tabular-nums">
            当前套餐 {planDisplayName(summary)} <span className="mx-1 text-text-disabled">|</span>{' '}
            剩余积分 {formatPoints(summary.entitlements.points)}
          </span>
        )}
      </DialogTitle>
      <div
        key={view}
        ref={content}
        tabIndex={-1}
        aria-busy={isBusy}
        className="flex min-h-0 flex-1 scroll-py-4 flex-col gap-3 overflow-y-auto pt-1 pr-3.5 pb-4 pl-6 shadow-none outline-none [scrollbar-gutter:stable] *:shrink-0"
      >
        {payment && <PaymentCode payment={payment} />}
        {!summary && <NoSummary shop={shop} message={message} />}
        {summary && view === 'orders' && <OrdersView shop={shop} summary={summary} />}
        {summary && view !== 'orders' && <OffersView shop={shop} summary={summary} />}
      </div>
      <footer
        className={classes(
          'flex min-h-13 items-center gap-3 py-1.5 pr-4 pl-6',
          // Without an account the footer is empty.
          summary && 'border-t',
        )}
      >
        <output className="grid min-w-0 flex-1 text-sm">
          {message && summary && <MessageLine {...message} />}
          {isOutdated && <MessageLine tone="info" text={ORDERS_UNREADABLE} />}
          {isBusy && summary && <Spinner className="text-text-tertiary" />}
        </output>
        {summary && !payment && <ViewLinks shop={shop} summary={summary} />}
      </footer>
    </>
  );
}

function NoSummary({ shop, message }: { shop: Shop; message: ShopMessage | undefined }) {
  // No message yet means that the first reading is still under way; a message means that it ended
  // without a summary, so a retry is offered.
  return message ? (
    <div className="m-auto grid justify-items-center gap-3 text-sm">
      <MessageLine {...message} />
      <Button variant="outline" size="sm" onClick={() => void shop.refresh()}>
        重新加载
      </Button>
    </div>
  ) : (
    <p className="m-auto flex items-center gap-2 text-sm text-text-secondary">
      <Spinner />
      正在读取账户…
    </p>
  );
}

/**
 * Only an error gets the `alert` role, which screen readers announce at once.
 */
function MessageLine({ text, tone }: ShopMessage) {
  const { Icon, colour } = tones[tone];
  return (
    <span
      role={tone === 'error' ? 'alert' : undefined}
      className={classes('flex gap-1.5 text-pretty wrap-anywhere', colour)}
    >
      <Icon className="mt-0.5 size-4 shrink-0" strokeWidth={1.75} aria-hidden />
      {text}
    </span>
  );
}

function ViewLinks({ shop, summary }: { shop: Shop; summary: BillingSummary }) {
  const { view, isBusy } = useStore(shop.state);
  // One pending order is enough to mark the link, so an unfinished payment can be found from the
  // other views.
  const hasPending = summary.orders.some(({ state }) => state === 'pending');
  // `as const` keeps each target a literal, which `showView` and the comparison with `view` can
  // check.
  const links = [
    { target: 'plans', label: '升级套餐 ›' },
    { target: 'points', label: '购买积分 ›' },
    { target: 'orders', label: `兑换码与订单${hasPending ? ' · 待处理' : ''} ›` },
  ] as const;
  // Shared by every button here, so none can start something new while the shop is busy.
  const look = { variant: 'ghost', size: 'sm', className: 'px-2', disabled: isBusy } as const;
  return (
    <nav className="flex gap-1">
      {links
        .filter(({ target }) => target !== view)
        .map(({ target, label }) => (
          <Button key={target} {...look} onClick={() => shop.showView(target)}>
            {label}
          </Button>
        ))}
      {view !== 'orders' && (
        <Button {...look} onClick={() => void shop.refresh()}>
          刷新
        </Button>
      )}
    </nav>
  );
}
