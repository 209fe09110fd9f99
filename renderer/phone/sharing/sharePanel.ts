import { ownerIdOf } from '../../../shared/account.ts';
import { cutText } from '../../../shared/cutText.ts';
import type { LibraryFile, LibrarySnapshot } from '../../../shared/library.ts';
import {
  longestShareTitle,
  type PhoneShareView,
  redactSharedText,
  type SharePage,
  type ShareRow,
} from '../../../shared/phoneSharing.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import type { Session } from '../../agent/session/sessions.ts';
import { createStore } from '../../lib/store.ts';
import { createWorkbenchRequester } from '../../shell/workbenchRequest.ts';
import {
  closePhoneSharePanel,
  mobileLinkRequest,
  notifyMobileGrantsChanged,
  sessionProjectScope,
} from './phoneLinks.ts';
import { type CandidateRow, checkPage, mergeShareRows } from './shareRows.ts';

export const mostSharedFiles = 10;
const UNTITLED = '未命名会话';

interface PanelAccount {
  username: string;
  owner: string;
  spaceId: string | null;
  label: string;
}

/** What the service knew when it was last asked. */
export interface SharePanelState {
  account: PanelAccount;
  view: PhoneShareView;
  /** The rows of a share in both directions. */
  rows: readonly ShareRow[];
  cursor: number;
  version: number;
}

/** What the user has chosen for a new share, and for the messages to send. */
export interface ShareChoices {
  mode: 'snapshot' | 'sync';
  expiresIn: number;
  autoText: boolean;
  reports: boolean;
  isConfirmed: boolean;
  /** The text of each ticked row: a row that has changed since is no longer ticked. */
  messages: ReadonlyMap<string, string>;
  /** Undefined until they are wanted. */
  files: readonly LibraryFile[] | undefined;
  fileIds: readonly string[];
}

interface Shown {
  isBusy: boolean;
  error: string;
  panel: SharePanelState | undefined;
  choices: ShareChoices;
}

const noTicks = { messages: new Map<string, string>() };
const noFiles = { files: undefined, fileIds: [] };
const noWishes = { ...noTicks, ...noFiles, isConfirmed: false, reports: false, autoText: false };

/** The name as the phone may show it. */
export function shareTitleOf(name: string | undefined): string {
  const title = redactSharedText(name || UNTITLED).replace(/\s+/g, ' ');
  return cutText(title, longestShareTitle).trim() || UNTITLED;
}

async function readAccount(): Promise<PanelAccount> {
  const profile = await desktopBridge.orvaneGetProfile();
  if (!profile || profile.billing?.blocked) throw new Error('请登录有权使用此空间的账号。');
  const { username, billing } = profile;
  return {
    username,
    owner: ownerIdOf(profile),
    spaceId: billing?.teamId ?? null,
    label: billing?.name || '个人空间',
  };
}

const isSameAccount = (one: PanelAccount, other: PanelAccount) =>
  one.owner === other.owner && one.spaceId === other.spaceId;

export type SharePanel = ReturnType<typeof createSharePanel>;

/** The panel of one session, from its opening to its end. */
export function createSharePanel({ id, name, working_dir, project_id }: Session) {
  const title = shareTitleOf(name);
  const scope = { sessionId: id, ...sessionProjectScope(working_dir, project_id) };
  const shown = createStore<Shown>({
    isBusy: false,
    error: '',
    panel: undefined,
    choices: { mode: 'snapshot', expiresIn: 604_800, ...noWishes },
  });
  let isClosed = false;

  const change = (part: Partial<Shown>) => shown.set({ ...shown.get(), ...part });
  const choose = (part: Partial<ShareChoices>) =>
    change({ choices: { ...shown.get().choices, ...part } });

  const ask = <Answer>({ username, spaceId }: PanelAccount, op: string, data: object = {}) =>
    mobileLinkRequest<Answer>(username, { op, spaceId, ...scope, ...data });

  /** Reads on from where the panel is; the first request may bring messages along. */
  async function readRows(state: SharePanelState, first: object): Promise<SharePanelState> {
    let { rows, cursor, version } = state;
    let data = first;
    for (;;) {
      const page = await ask<SharePage>(state.account, 'sync', {
        shareId: state.view.share?.shareId,
        afterSeq: cursor,
        expectedVersion: version,
        messages: [],
        ...data,
      });
      checkPage(page, cursor);
      rows = mergeShareRows(rows, page);
      ({ version, nextSeq: cursor } = page);
      if (!page.hasMore) return { ...state, rows, cursor, version };
      data = {};
    }
  }

  /** The new state, or nothing when the panel is to close. */
  async function readPanel(op: string, data: object): Promise<SharePanelState | undefined> {
    const { panel: former } = shown.get();
    const account = await readAccount();
    if (former && !isSameAccount(former.account, account)) return undefined;
    if (op !== 'state' && op !== 'sync') {
      await ask(account, op, data);
      notifyMobileGrantsChanged();
      choose(noWishes);
    }
    const view = await ask<PhoneShareView>(account, 'state');
    const { share } = view;
    const isSame = former !== undefined && former.view.share?.shareId === share?.shareId;
    if (op === 'sync' && !isSame) throw new Error('共享已变化，请刷新后重新选择。');
    const state = {
      account,
      view,
      rows: isSame ? former.rows : [],
      cursor: isSame ? former.cursor : 0,
      version: share?.version ?? 0,
    };
    const next =
      share?.mode === 'sync' && isShareLasting(state)
        ? await readRows(state, op === 'sync' ? data : {})
        : state;
    if (op === 'sync' || !isSame) choose(noTicks);
    return next;
  }

  async function refresh(op = 'state', data: object = {}): Promise<void> {
    if (shown.get().isBusy || isClosed) return;
    change({ isBusy: true, error: '' });
    try {
      const panel = await readPanel(op, data);
      if (isClosed) return;
      if (!panel) return closePhoneSharePanel();
      change({ panel });
    } catch (error) {
      if (isClosed) return;
      const text = error instanceof Error ? error.message : '';
      change({ panel: undefined, error: text || '连接中断，请刷新核对授权。' });
      choose({ ...noTicks, ...noFiles, isConfirmed: false });
    } finally {
      change({ isBusy: false });
    }
  }

  /** The ticked rows, in the order of the chat. */
  function tickedRows(candidates: readonly CandidateRow[]) {
    const { messages } = shown.get().choices;
    return candidates
      .filter((row) => messages.get(row.id) === row.content)
      .map(({ id: rowId, role, content }) => ({ id: rowId, role, content }));
  }

  return {
    shown,
    title,
    hasProject: scope.project !== '',
    refresh,
    choose,
    tickedRows,
    tick: ({ id: rowId, content }: CandidateRow): void => {
      const messages = new Map(shown.get().choices.messages);
      if (messages.get(rowId) === content) messages.delete(rowId);
      else messages.set(rowId, content);
      choose({ messages });
    },
    /** Sends the ticked rows: into the share that there is, else as a new one. */
    send(candidates: readonly CandidateRow[]): Promise<void> {
      const { panel, choices } = shown.get();
      const messages = tickedRows(candidates);
      if (panel?.view.share) {
        return refresh('sync', { expectedVersion: panel.version, messages });
      }
      const { mode, expiresIn, reports, fileIds, autoText } = choices;
      const baseline = candidates.map((row) => row.id);
      return refresh('share', {
        title,
        mode,
        expiresIn,
        reports,
        messages,
        fileIds: autoText ? [] : fileIds,
        ...(autoText && { autoText, baseline }),
      });
    },
    async listFiles(): Promise<void> {
      const { panel } = shown.get();
      if (!panel) return;
      const { username } = panel.account;
      try {
        const library = (await createWorkbenchRequester(username, 'library')('list')) as
          | LibrarySnapshot
          | undefined;
        change({ error: '' });
        const account = shown.get().panel?.account;
        const isCurrent = account && isSameAccount(account, panel.account);
        if (isCurrent && account.spaceId === null) choose({ files: library?.files ?? [] });
      } catch {
        change({ error: '资料库暂时无法读取，请刷新后重试。' });
      }
    },
    pickFile(fileId: string): void {
      const { fileIds } = shown.get().choices;
      const others = fileIds.filter((known) => known !== fileId);
      if (others.length < fileIds.length) choose({ fileIds: others });
      else if (fileIds.length < mostSharedFiles) choose({ fileIds: [...fileIds, fileId] });
    },
    close: () => void (isClosed = true),
  };
}

export const isShareLasting = ({ view }: SharePanelState): boolean =>
  view.share !== undefined && view.share.expiresAt * 1_000 > Date.now();
