/*
 * Keeps what one account's shop shows in a single store and carries out what its buttons ask:
 * reading the billing summary, ordering, paying by WeChat code, redeeming and changing orders.
 * User actions that talk to the cloud pass one gate, which runs them one at a time and turns a
 * failure into a message. State changes pass one setter, which also starts and stops the payment
 * polling; the polling itself runs beside the gate. The visit signal starts out aborted, so open
 * has to come first: until then changes are ignored.
 */
import type {
  BillingSummary,
  CommerceOperation,
  OrderRecord,
  WeChatNativePayment,
} from '../../../shared/commerce.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { hasLists } from '../../lib/hasLists.ts';
import { latestOnly } from '../../lib/latestOnly.ts';
import { createStore, type Store } from '../../lib/store.ts';
import { showConfirmDialog } from '../../shell/dialogs/messageBox.ts';
import { failureText } from '../requests.ts';
import { findPurchase, type OrderQuote, quoteOf, type ShopView } from './offers.ts';
import {
  isOrderAsQuoted,
  isUsableCode,
  ORDER_UPDATED,
  type OrderChange,
  orderStateLabels,
  orderTitle,
  questionBefore,
} from './orders.ts';
import { watchPayment } from './paymentPolling.ts';
import {
  initialShopState,
  noSelection,
  type ShopMessage,
  type ShopState,
  type ShownPayment,
  withOrder,
} from './shopState.ts';

/** The answers that are read. */
interface Answers {
  summary: BillingSummary;
  'order/create': OrderRecord;
  'wechat/native': Partial<WeChatNativePayment>;
  'wechat/query': { state?: string };
}
/**
 * An operation that Answers does not list gives unknown, so its result cannot be used by accident:
 * 'order/create' gives an OrderRecord, 'redeem' gives unknown.
 */
type Answer<Operation> = Operation extends keyof Answers ? Answers[Operation] : unknown;

export const ORDERS_UNREADABLE = '暂时无法读取订单。';

const info = (text: string): ShopMessage => ({ text, tone: 'info' });
const success = (text: string): ShopMessage => ({ text, tone: 'success' });
const failure = (text: string): ShopMessage => ({ text, tone: 'error' });

/** One visit to the shop, for one account: what is shown, and all that its buttons do. */
export class Shop {
  readonly state: Store<ShopState>;
  readonly #username: string;
  /**
   * A reload after a settled payment runs outside the gate and can overlap with an action's own.
   * This tells the later request from the earlier one, whose answer is then dropped.
   */
  readonly #askSummary = latestOnly();
  #onChanged = () => {};
  /** Aborts when the shop closes. */
  #visit = AbortSignal.abort();
  /** Kept until the cloud answers, so that an order whose answer was lost is not made again. */
  #unanswered: { quoteText: string; requestId: string } | undefined;
  /**
   * Kept apart from isBusy, because the shop is not busy while the user thinks about the question;
   * this stops a second question from opening meanwhile.
   */
  #isAsking = false;
  #stopPolling: (() => void) | undefined;

  constructor(username: string, view: ShopView) {
    this.state = createStore(initialShopState(view));
    this.#username = username;
  }

  /** Returns what closes it again; every answer still under way is then dropped. */
  open(onChanged: () => void): () => void {
    const visit = new AbortController();
    this.#visit = visit.signal;
    this.#onChanged = onChanged;
    void this.#runShopAction(() => this.#readSummary(), ORDERS_UNREADABLE);
    return () => {
      // Has to come before the abort, after which #set ignores every change. Taking the payment
      // away also ends the polling.
      this.#set({ isBusy: false, payment: undefined });
      visit.abort();
    };
  }

  showView(view: ShopView): void {
    this.#set({ view, ...noSelection, message: undefined, orderToConfirm: undefined });
  }

  select(offerId: string, quantity = 1): void {
    // Consent holds for the offer and quantity it was given for, so another choice takes it back.
    this.#set({ offerId, quantity, hasConsent: false, message: undefined });
  }

  setConsent(hasConsent: boolean): void {
    this.#set({ hasConsent });
  }

  typeRedeemCode(redeemCode: string): void {
    this.#set({ redeemCode });
  }

  /** Opens the question before a payment code; without an order, closes it. */
  askToPay(orderToConfirm?: OrderRecord): void {
    this.#set({ orderToConfirm });
  }

  refresh(): Promise<void> {
    return this.#runShopAction(() => {
      // The orders view drops the whole selection. Elsewhere offer and quantity stay, but the user
      // has to agree again, since the new summary may hold other offers.
      this.#set(this.state.get().view === 'orders' ? noSelection : { hasConsent: false });
      return this.#readSummary();
    });
  }

  async submitOrder(): Promise<void> {
    const { summary, view, offerId, quantity, hasConsent } = this.state.get();
    const purchase = summary && findPurchase(summary, view, offerId);
    // Ends without a message when the offer is not found in the current summary, consent is
    // missing or the quantity is too high: with a limit of 5, 5 passes and 6 does not.
    if (!purchase || !hasConsent || quantity > purchase.quantityLimit) return;
    await this.#runShopAction(() => this.#createOrder(quoteOf(purchase.offer, quantity)));
  }

  pay(order: OrderRecord): Promise<void> {
    return this.#runShopAction(() => this.#showCode(order));
  }

  checkPayment({ id }: OrderRecord): Promise<void> {
    return this.#runShopAction(async () => this.#reportState(id, await this.#fetchState(id)));
  }

  async redeem(): Promise<void> {
    const code = this.state.get().redeemCode.trim();
    if (!code) return;
    await this.#runShopAction(async () => {
      await this.#request('redeem', { code });
      await this.#finishChange();
      // Shown even if the reload failed, because #finishChange records that as isOutdated instead
      // of throwing.
      this.#set({ message: success('兑换成功。') });
    });
  }

  async changeOrder(change: OrderChange, order: OrderRecord): Promise<void> {
    if (this.#isAsking) return;
    this.#isAsking = true;
    const question = { ...questionBefore(change, order), tone: 'warning' as const };
    const isConfirmed = await showConfirmDialog(question, this.#visit);
    this.#isAsking = false;
    if (!isConfirmed) return;
    await this.#runShopAction(async () => {
      await this.#request(change, { orderId: order.id });
      if (change === 'wechat/close') this.#endPayment(order.id);
      await this.#finishChange();
      this.#set({ message: info(ORDER_UPDATED) });
    });
  }

  async copyOrder(order: OrderRecord): Promise<void> {
    const text = `Orvane · ${this.#username} · ${order.id} · ${orderTitle(order)}`;
    // Both outcomes become a message, so a refused clipboard does not reject. This skips the gate
    // and therefore works while another action runs.
    const message = await navigator.clipboard.writeText(text).then(
      () => success('已复制，请与客服核对。'),
      () => failure('请手动复制订单编号。'),
    );
    this.#set({ message });
  }

  /** Runs one action at a time. It asks the store: what is drawn lags behind a double click. */
  async #runShopAction(
    action: () => Promise<void>,
    fallback = '连接中断，请先刷新核对订单。',
  ): Promise<void> {
    // Taken at the start, because a reopened shop has another signal: an old action must not end
    // the busy state of a newer visit.
    const visit = this.#visit;
    if (this.state.get().isBusy || visit.aborted) return;
    this.#set({ isBusy: true, message: undefined });
    try {
      await action();
    } catch (error) {
      if (!visit.aborted) this.#set({ message: failure(failureText(error, fallback)) });
    }
    if (!visit.aborted) this.#set({ isBusy: false });
  }

  /** Throws after the close, which ends the action that waits for it. */
  async #request<Operation extends CommerceOperation>(operation: Operation, data: object = {}) {
    const visit = this.#visit;
    const { result, error } = await desktopBridge.orvaneCommerce(this.#username, operation, data);
    // Tested before the error, so that a failure arriving after the close is dropped like any
    // other answer.
    visit.throwIfAborted();
    if (error !== undefined) throw new Error(error);
    // The cast checks nothing at run time, which is why the callers test the fields they need. A
    // null result becomes undefined.
    return (result ?? undefined) as Answer<Operation> | undefined;
  }

  async #readSummary(): Promise<void> {
    const isLatest = this.#askSummary();
    const summary = await this.#request('summary');
    if (!summary?.entitlements || !hasLists(summary, 'plans', 'orders')) {
      throw new Error(ORDERS_UNREADABLE);
    }
    if (isLatest()) this.#set({ summary, isOutdated: false, failedCodeOrderId: undefined });
  }

  /** What was done stays done when this fails: told otherwise, the user would do it again. */
  #reloadSummary(): Promise<void> {
    return this.#readSummary().catch(() => this.#set({ isOutdated: true }));
  }

  #finishChange(): Promise<void> {
    this.#set({ ...noSelection, redeemCode: '' });
    // Called before the reload, so that the owner hears of the change even when the summary cannot
    // be read.
    this.#onChanged();
    return this.#reloadSummary();
  }

  async #createOrder(quote: OrderQuote): Promise<void> {
    const quoteText = JSON.stringify(quote);
    // The same quote sent again after a lost answer keeps its requestId. Another quantity changes
    // the text and so gets a new id.
    if (this.#unanswered?.quoteText !== quoteText) {
      this.#unanswered = { quoteText, requestId: crypto.randomUUID() };
    }
    const { requestId } = this.#unanswered;
    const order = await this.#request('order/create', { ...quote, requestId });
    // Reached only when the request did not throw, so a failed attempt keeps its id for the next
    // one.
    this.#unanswered = undefined;
    this.showView('orders');
    if (order?.id) this.#listOrder(order);
    // A function, because the summary may be replaced between the two places that ask.
    const paysByWeChat = () => this.state.get().summary?.wechatEnabled;
    // The code follows at once only for an order that matches the quote; otherwise the user first
    // sees the order in the list.
    if (paysByWeChat() && order?.id && isOrderAsQuoted(order, quote)) return this.#showCode(order);
    await this.#finishChange();
    const nextStep = paysByWeChat() ? '请选择微信扫码支付。' : '请复制订单信息与客服核对。';
    // A repeated request can bring back an order that has been paid or closed since.
    const isSettled = orderStateLabels.has(order?.state ?? '');
    this.#set({ message: info(isSettled ? ORDER_UPDATED : `订单已创建，尚未付款。${nextStep}`) });
  }

  #listOrder(order: OrderRecord): void {
    const { summary } = this.state.get();
    if (summary) this.#set({ summary: withOrder(summary, order) });
  }

  async #showCode(order: OrderRecord): Promise<void> {
    try {
      const code = await this.#request('wechat/native', { orderId: order.id });
      if (!isUsableCode(code, order.id)) throw new Error('二维码暂不可用，请先核对订单状态。');
      this.#listOrder({ ...order, wechat: true });
      // Polling does not start here, since the action is still busy. It starts when the gate sets
      // isBusy to false.
      this.#set({ payment: { ...code, order }, orderToConfirm: undefined });
    } catch (error) {
      this.#set({ failedCodeOrderId: order.id, orderToConfirm: undefined });
      throw error;
    } finally {
      // Reloads after success and failure alike. #reloadSummary catches its own failure, so it
      // does not replace the error thrown above.
      if (!this.#visit.aborted) await this.#reloadSummary();
    }
  }

  async #fetchState(orderId: string): Promise<string> {
    const answer = await this.#request('wechat/query', { orderId });
    if (!answer?.state) throw new Error('暂未获取支付状态，请稍后重试。');
    return answer.state;
  }

  #reportState(orderId: string, state: string): Promise<void> {
    // 'pending' leaves the code on show. Any other state ends the payment, 'paid' also informs the
    // owner, and a state without a label is reported with ORDER_UPDATED.
    const isPending = state === 'pending';
    const text = isPending ? '尚未确认到账，请在微信核对支付结果。' : orderStateLabels.get(state);
    if (!isPending) this.#endPayment(orderId);
    this.#set({ message: (state === 'paid' ? success : info)(text ?? ORDER_UPDATED) });
    if (state === 'paid') this.#onChanged();
    return this.#reloadSummary();
  }

  #endPayment(orderId: string): void {
    // Checking one order must not remove the code of another. When the ids differ, false is
    // spread, which adds nothing.
    const isShown = this.state.get().payment?.orderId === orderId;
    this.#set({ orderToConfirm: undefined, ...(isShown && { payment: undefined }) });
  }

  #watch({ orderId, expiresAt }: ShownPayment): () => void {
    // One object for the whole watch, compared by identity below, so that a later good check
    // removes this notice but no message written since.
    const retrying = info('正在重新核对微信支付状态。');
    return watchPayment({
      expiresAt,
      fetchState: () => this.#fetchState(orderId),
      onSettled: (state) => void this.#reportState(orderId, state),
      onExpired: (isChecked) => {
        const text = isChecked
          ? '微信二维码已过期。请先在微信检查支付记录，再核对订单状态。'
          : '微信二维码已过期，暂未核对订单状态。请刷新或手动核对。';
        this.#set({ payment: undefined, message: failure(text) });
      },
      onWaiting: (isChecked) => {
        if (!isChecked) this.#set({ message: retrying });
        else if (this.state.get().message === retrying) this.#set({ message: undefined });
      },
    });
  }

  /** Changes the state, and polls exactly while a code is shown and no action runs. */
  #set(change: Partial<ShopState>): void {
    if (this.#visit.aborted) return;
    const before = this.state.get();
    const after = { ...before, ...change };
    this.state.set(after);
    // Typing a redeem code must not restart the polling; only a different payment or busy state
    // gets past here. A refresh with a code on show stops the polling when it begins and starts a
    // new watch when it ends.
    if (after.payment === before.payment && after.isBusy === before.isBusy) return;
    this.#stopPolling?.();
    this.#stopPolling = after.payment && !after.isBusy ? this.#watch(after.payment) : undefined;
  }
}
