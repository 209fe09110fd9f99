import { readAsDataUrl } from '../../lib/dataUrl.ts';
import { latestOnly } from '../../lib/latestOnly.ts';
import { createStore } from '../../lib/store.ts';
import type { WorkbenchRequester } from '../../shell/workbenchRequest.ts';
import type { ActionRunner } from '../actionRunner.ts';
import { notifyChannelAccountsChanged } from '../connectors/connectors.ts';
import type { PublishingDraft } from './publishingDrafts.ts';

const LARGEST_COVER = 2 * 1024 * 1024;
const SCAN_PATIENCE_MS = 1_000;

const pause = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));

/** Names the account in each request, so that the core refuses when another one has taken its place. */
export interface ChosenAccount {
  readonly authorization?: 'scan';
  readonly account: string;
}

export interface StagedDraft {
  readonly id: string;
  readonly title: string;
}

export interface OfficialAccountState {
  /** How the account is connected is being read. */
  readonly isReading: boolean;
  /** The account whose credentials are kept on this machine. */
  readonly manual?: { readonly account: string } | undefined;
  readonly isManualUnknown: boolean;
  /** The account that an administrator has authorised by scan. */
  readonly scan?: { readonly account: string; readonly name: string } | undefined;
  readonly prefersScan: boolean;
  /** The id of the cover in the account's library. */
  readonly cover: string;
  /** The cover itself, when it was uploaded from here. */
  readonly coverPicture?: string | undefined;
  /** What was put into the account's drafts, and what it was made of. */
  readonly sent?: (StagedDraft & { readonly draft: PublishingDraft }) | undefined;
}

export type OfficialAccount = ReturnType<typeof createOfficialAccount>;

export function chosenAccount(state: OfficialAccountState): ChosenAccount | undefined {
  const { manual, scan, prefersScan } = state;
  if (scan && (prefersScan || !manual)) return { authorization: 'scan', account: scan.account };
  return manual && { account: manual.account };
}

/** Each account has one key for each way in which it is authorised. */
export const accountKey = ({ authorization, account }: ChosenAccount): string =>
  `${authorization ?? 'manual'}:${account}`;

/** What was sent, for as long as the desk still shows the same. */
export const stagedDraft = (
  { sent }: OfficialAccountState,
  draft: PublishingDraft,
): StagedDraft | undefined => (sent?.draft === draft ? sent : undefined);

type Reply = Readonly<Record<string, unknown>>;

function readAccount(reply: unknown): { account: string; name: string } | undefined {
  const { configured, account, name } = (reply ?? {}) as Reply;
  if (configured !== true || typeof account !== 'string' || !account) return undefined;
  return { account, name: typeof name === 'string' && name ? name : account };
}

/** The official account that the desk publishes to by WeChat's own interface. */
export function createOfficialAccount(
  request: WorkbenchRequester,
  actions: ActionRunner,
  currentDraft: () => PublishingDraft,
) {
  const state = createStore<OfficialAccountState>({
    isReading: true,
    isManualUnknown: false,
    prefersScan: true,
    cover: '',
  });
  const change = (part: Partial<OfficialAccountState>) => state.set({ ...state.get(), ...part });
  const nothingSent = { cover: '', coverPicture: undefined, sent: undefined };
  const startReading = latestOnly();

  /** Whether the account is connected, as far as can be told now. */
  async function isConnected({ authorization, account }: ChosenAccount): Promise<boolean> {
    try {
      const status = authorization
        ? request('scanStatus', { platform: 'wechat', account })
        : request('status');
      return readAccount(await status)?.account === account;
    } catch {
      return true;
    }
  }

  async function ask(operation: string, data: object = {}): Promise<Reply> {
    const chosen = chosenAccount(state.get());
    try {
      return (await request(operation, { ...data, ...chosen })) as Reply;
    } catch (error) {
      // Another window may have removed the account or put another one in its place.
      if (chosen && !(await isConnected(chosen))) void read();
      throw error;
    }
  }

  /** The account's id for what was kept before counts for no other account. */
  function setAccounts(part: Partial<OfficialAccountState>): void {
    const before = chosenAccount(state.get());
    const now = chosenAccount({ ...state.get(), ...part });
    const isSame = before && now && accountKey(before) === accountKey(now);
    change({ ...part, ...(!isSame && nothingSent) });
  }

  /** The scan is known to a relay, which may take long: whoever has connected by hand goes on. */
  async function read(): Promise<void> {
    const isLatest = startReading();
    change({ isReading: true });
    const scan = request('scanStatus', { platform: 'wechat' }).then(readAccount, () => undefined);
    const manual = await request('status').then(
      (reply) => ({ manual: readAccount(reply), isManualUnknown: false }),
      () => ({ manual: undefined, isManualUnknown: true }),
    );
    const isInTime = await Promise.race([scan.then(() => true), pause(SCAN_PATIENCE_MS)]);
    if (!isLatest()) return;
    if (isInTime) return setAccounts({ ...manual, scan: await scan, isReading: false });
    setAccounts(manual);
    change({ isReading: !chosenAccount(state.get()) });
    const found = await scan;
    if (!isLatest()) return;
    // A cover, for example, belongs to the account in use.
    const inUse = chosenAccount(state.get());
    const keepsManual = inUse && !inUse.authorization && { prefersScan: false };
    setAccounts({ scan: found, isReading: false, ...keepsManual });
  }

  return {
    state,
    ask,
    read,

    preferScan: (prefersScan: boolean) => setAccounts({ prefersScan }),
    setCover: (cover: string) => change({ cover, coverPicture: undefined, sent: undefined }),

    uploadCover: (file: File) =>
      actions.report(async () => {
        if (file.size > LARGEST_COVER) throw new Error('封面图片超过 2 MiB。');
        const address = await readAsDataUrl(file);
        const { mediaId } = await ask('wechatCover', { image: address.split(',')[1] });
        change({ cover: String(mediaId), coverPicture: address, sent: undefined });
        return '封面已存入公众号素材库。';
      }),

    sendDraft: () =>
      actions.report(async () => {
        const draft = currentDraft();
        const { title, body } = draft;
        const thumbId = state.get().cover;
        const { cancelled, mediaId } = await ask('sendDraft', { title, body, thumbId });
        if (cancelled) return '已取消发送。';
        if (typeof mediaId !== 'string' || !mediaId) throw new Error('未收到草稿箱确认。');
        change({ sent: { id: mediaId, title, draft } });
        return `已存入公众号草稿箱。草稿编号 ${mediaId}`;
      }),

    connect: (appId: string, secret: string) =>
      actions.report(async () => {
        const reply = (await request('connect', { appId, secret })) as Reply;
        if (reply['configured'] !== true) throw new Error('公众号授权未完成。');
        setAccounts({ manual: { account: appId }, isManualUnknown: false });
        notifyChannelAccountsChanged();
        return '已验证公众号草稿箱权限并保存授权。';
      }),

    disconnect: () =>
      actions.report(async () => {
        await ask('disconnect');
        setAccounts({ manual: undefined, isManualUnknown: false });
        notifyChannelAccountsChanged();
        return '已移除本机公众号授权。';
      }),
  };
}
