/*
 * Runs the scan authorisation of one platform as a small state machine on stores. `begin`
 * remembers the status from before the scan, then `read` polls until the scan is completed,
 * expired or given up. `open` must come first, because `read` does nothing while closed. Each new
 * reading outdates the one under way, so overlapping triggers from the timer, events and buttons
 * leave one chain of readings.
 */
import type { ChannelPlatform } from '../../../../shared/channelAccounts.ts';
import { appEvents, listenAppEvent } from '../../../agent/appEvents.ts';
import { getErrorMessage } from '../../../agent/connection/agentErrors.ts';
import { z } from '../../../agent/records/zod.ts';
import { latestOnly } from '../../../lib/latestOnly.ts';
import { createStore } from '../../../lib/store.ts';
import type { WorkbenchRequester } from '../../../shell/workbenchRequest.ts';
import { createActionRunner } from '../../actionRunner.ts';
import { notifyChannelAccountsChanged } from '../connectors.ts';

const READ_STEP_MS = 3_500;
const CANCELLED = '已取消本次扫码。';

const statusRecord = z.object({
  /** Whether the cloud offers to authorise by scan at all. */
  available: z.boolean().default(false),
  configured: z.boolean().default(false),
  account: z.string().optional(),
  name: z.string().optional(),
  /** Each authorisation changes the value. */
  updated: z.unknown().optional(),
  /** The official page was closed before anything was authorised on it. */
  isGivenUp: z.boolean().optional(),
});
type ScanAuthorizationStatus = z.infer<typeof statusRecord>;

const begunRecord = z.object({ expires: z.number().optional() });

/** The scan that the administrator is at, with what was known before it. */
interface PendingScan {
  /** In Unix seconds. */
  expires: number;
  before: ScanAuthorizationStatus | undefined;
}

/**
 * Being configured is not enough, since an account may have been connected before the scan. With
 * `updated` 5 before and still 5 now, the same account means no result yet; 6 means completed.
 */
const isCompleted = ({ before }: PendingScan, now: ScanAuthorizationStatus): boolean =>
  now.configured && (now.updated !== before?.updated || now.account !== before?.account);

export type ScanAuthorizationState = ReturnType<typeof createScanAuthorization>;

/** Authorises channel accounts of one platform by an administrator's scan. */
export function createScanAuthorization(
  request: WorkbenchRequester,
  platform: ChannelPlatform,
  readFailure: string,
) {
  const status = createStore<ScanAuthorizationStatus | undefined>(undefined);
  const pending = createStore<PendingScan | undefined>(undefined);
  const actions = createActionRunner((error) => getErrorMessage(error) || '扫码授权操作未完成。');
  const ask = latestOnly();
  let isOpen = false;
  let hasBegunByItself = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  /** While a scan is pending, each reading leads to the next. */
  async function read(): Promise<void> {
    // A reading started by an event or a button replaces the scheduled one instead of adding a
    // second chain.
    clearTimeout(timer);
    if (!isOpen) return;
    const isLatest = ask();
    // Taken before the request, so the answer is judged against the scan that was pending when it
    // was asked for.
    const scan = pending.get();
    const answer = await request('scanStatus', { platform })
      .then((reply) => statusRecord.parse(reply))
      .catch(() => undefined);
    // The newer reading schedules the next step, so the outdated one can simply stop.
    if (!isLatest()) return;
    if (answer) status.set(answer);
    if (!scan) {
      // During a scan a failed reading is not reported; polling goes on until the expiry time.
      if (!answer) actions.notice.set({ text: readFailure, isError: true });
    } else if (answer && isCompleted(scan, answer)) {
      pending.set(undefined);
      actions.notice.set({ text: '扫码授权已连接。' });
      notifyChannelAccountsChanged();
    } else if (Date.now() >= scan.expires * 1_000) {
      // Reached after the completion check, so a confirmation found in the last reading still
      // wins. Failed readings get here too, which bounds the polling.
      pending.set(undefined);
      actions.notice.set({ text: '扫码已过期，请重新发起。', isError: true });
    } else if (answer?.isGivenUp) {
      pending.set(undefined);
      actions.notice.set({ text: CANCELLED });
    } else {
      timer = setTimeout(() => void read(), READ_STEP_MS);
    }
  }

  const run = (operation: string) =>
    request(operation, { platform, account: status.get()?.account });

  const begin = () =>
    actions.perform(async () => {
      // Read before the request so that the new authorisation cannot slip into the baseline.
      const before = status.get();
      const { expires } = begunRecord.parse(await run('scanBegin'));
      if (!expires) throw new Error('未取得扫码授权有效期。');
      pending.set({ expires, before });
      // Not awaited: the action ends here while the polling continues.
      void read();
    }, '请在官方扫码窗口中确认授权，完成后返回工作台。');

  return {
    status,
    pending,
    actions,
    begin,
    /** Begins at most once, however often it is called. */
    beginByItself(): void {
      if (hasBegunByItself) return;
      // Set before the attempt, so a failed one is not repeated automatically.
      hasBegunByItself = true;
      void begin();
    },
    cancel: () =>
      actions.perform(async () => {
        await run('scanCancel');
        pending.set(undefined);
        void read();
      }, CANCELLED),
    disconnect: () =>
      actions.perform(async () => {
        await run('scanDisconnect');
        pending.set(undefined);
        // Dropping `account` and `updated` also clears the baseline for the next scan.
        status.set({ available: true, configured: false });
        notifyChannelAccountsChanged();
      }, '已移除 Orvane 中的扫码连接。'),
    verify: () => actions.perform(() => run('scanVerify'), '企业微信授权验证成功。'),
    refresh(): void {
      // A successful reading without a scan sets no notice, so an old failure would otherwise
      // remain.
      actions.notice.set(undefined);
      void read();
    },
    /** Reads the status now and after changes elsewhere. The returned function ends that. */
    open(): () => void {
      isOpen = true;
      const stopListening = listenAppEvent(appEvents.CHANNEL_ACCOUNT_CHANGED, () => void read());
      void read();
      return () => {
        isOpen = false;
        stopListening();
        clearTimeout(timer);
        // Outdates a reading under way, which could otherwise set stores or a new timer after
        // closing.
        ask();
      };
    },
  };
}
