/*
 * Holds the state of the publishing desk for one account, and the actions that change it. Edits,
 * approvals, imports and changes of attachments all end in `save`, which changes the store first
 * and then writes the draft of the current channel to `localStorage`. Storage events bring back
 * what other windows have written, and `readDrafts` merges it with what is shown. Exporting and
 * opening the portal run through the same action runner, whose notice also carries the failures of
 * `save`.
 */
import {
  channelPlatformNames,
  type PublishingChannel,
} from '../../../shared/publishingChannels.ts';
import { coreErrorText } from '../../agent/bridge.ts';
import { createStore } from '../../lib/store.ts';
import { showConfirmDialog } from '../../shell/dialogs/messageBox.ts';
import { download } from '../../shell/files/download.ts';
import type { WorkbenchRequester } from '../../shell/workbenchRequest.ts';
import { parseWorkbenchTasks, type WorkbenchTask } from '../../team/board/workbenchTasks.ts';
import { workbenchTasksKey } from '../../team/teamRoster.ts';
import { createActionRunner } from '../actionRunner.ts';
import { createOfficialAccount } from './officialAccount.ts';
import { buildPublishingArchive } from './publishingArchive.ts';
import {
  parsePublishingDrafts,
  type PublishingDraft,
  type PublishingDrafts,
  publishingDraftsKey,
  storePublishingDraft,
} from './publishingDrafts.ts';

interface DeskState {
  readonly channel: PublishingChannel;
  readonly drafts: PublishingDrafts;
  /** They are kept only as long as the desk is open. */
  readonly attachments: Readonly<Record<PublishingChannel, readonly File[]>>;
  /** The lists of attachments that were exported. */
  readonly exported: readonly (readonly File[])[];
  /** Nothing when the list cannot be read. */
  readonly tasks: readonly WorkbenchTask[] | undefined;
}

export type PublishingDesk = ReturnType<typeof createPublishingDesk>;

function readTasks(key: string): readonly WorkbenchTask[] | undefined {
  try {
    return parseWorkbenchTasks(localStorage.getItem(key));
  } catch {
    return undefined;
  }
}

function explainFailure(error: unknown): string {
  // The file was moved or changed after it had been chosen.
  if (error instanceof DOMException) return '无法读取所选文件，请重新添加。';
  // An error for which `coreErrorText` gives an empty text still gets a sentence of its own.
  return coreErrorText(error) || '渠道操作未完成，请重试。';
}

const sameTexts = (first: PublishingDraft, second: PublishingDraft): boolean =>
  first.title === second.title && first.body === second.body && first.notes === second.notes;

/** The passed tasks that the role of this channel has written. */
export const importableTasks = ({ tasks = [], channel }: DeskState): readonly WorkbenchTask[] =>
  tasks.filter(
    ({ role, status, draft }) => role === channel && status === 'approved' && draft.trim(),
  );

/** Whether files would have to be attached again when the desk has closed. */
export const hasLooseFiles = ({ attachments, exported }: DeskState): boolean =>
  Object.values(attachments).some((files) => files.length > 0 && !exported.includes(files));

/** The drafts of an account on their way to the channels. `request` asks the area `publishing`. */
export function createPublishingDesk(accountId: string, request: WorkbenchRequester) {
  const draftsKey = publishingDraftsKey(accountId);
  const tasksKey = workbenchTasksKey(accountId);
  // Texts come back from `localStorage`, but attachments start empty for each channel, as the
  // stored record holds no files.
  const state = createStore<DeskState>({
    channel: 'xiaohongshu',
    drafts: parsePublishingDrafts(localStorage.getItem(draftsKey)),
    attachments: { xiaohongshu: [], wechat: [], douyin: [] },
    exported: [],
    tasks: readTasks(tasksKey),
  });
  const change = (part: Partial<DeskState>) => state.set({ ...state.get(), ...part });
  const actions = createActionRunner(explainFailure);
  const currentDraft = () => state.get().drafts[state.get().channel];
  // The official account gets a function and not the draft itself, so each call sees the WeChat
  // draft as it is then, whatever channel is chosen.
  const officialAccount = createOfficialAccount(request, actions, () => state.get().drafts.wechat);

  function save(part: Partial<PublishingDraft>): void {
    const { channel, drafts, attachments } = state.get();
    // The order of the spreads decides about the approval. `save({ title: 'A' })` leaves
    // `approved` at false, while `save({ approved: true })` overrides that false and keeps the
    // texts.
    const draft = { ...drafts[channel], approved: false, ...part };
    // The store changes before anything is written, so the text stays on the desk even when
    // storing it fails below.
    change({ drafts: { ...drafts, [channel]: draft } });
    // Who opens the desk again has no attachments, and so has not seen them confirmed.
    const approved = draft.approved && attachments[channel].length === 0;
    try {
      storePublishingDraft(draftsKey, channel, { ...draft, approved });
      // A write that works also takes away the warning left by an earlier one that failed.
      actions.notice.set(undefined);
    } catch {
      actions.notice.set({ text: '无法在本机保存交付稿。请在退出前导出。', isError: true });
    }
  }

  function setAttachments(update: (files: readonly File[]) => readonly File[]): void {
    const { channel, attachments } = state.get();
    // The updates passed in build a new array each time. `hasLooseFiles` compares lists by
    // identity, so a list changed after its export counts as not exported; changing the array in
    // place would break that.
    change({ attachments: { ...attachments, [channel]: update(attachments[channel]) } });
    // Nothing is edited here, but the approval has to go, since it covers the attachments too.
    // This must follow the change above, because `save` reads the attachments from the state.
    save({});
  }

  /** Takes over what another window has written. */
  function readDrafts(): void {
    const { drafts: shown, attachments } = state.get();
    const stored = parsePublishingDrafts(localStorage.getItem(draftsKey));
    const merge = (channel: PublishingChannel): PublishingDraft => {
      const [before, now] = [shown[channel], stored[channel]];
      const hasFiles = attachments[channel].length > 0;
      // An approval counts for the attachments of the window in which it was given.
      if (sameTexts(before, now) && (hasFiles || before.approved === now.approved)) return before;
      // With files attached here, texts that differ from the stored ones are taken over without
      // their approval: it was given in a window that had other attachments or none.
      return { ...now, approved: now.approved && !hasFiles };
    };
    const drafts = {
      xiaohongshu: merge('xiaohongshu'),
      wechat: merge('wechat'),
      douyin: merge('douyin'),
    };
    change({ drafts });
  }

  return {
    state,
    actions,
    officialAccount,

    /** Follows the other windows until the returned function is called. */
    follow(): () => void {
      // Browsers send this event to the other windows of the same origin, not to the one that
      // wrote, so `save` does not trigger its own merge.
      const listen = ({ key }: StorageEvent) => {
        // The key is null when the whole storage was cleared, which concerns drafts and tasks
        // alike.
        if (key === draftsKey || key === null) readDrafts();
        if (key === tasksKey || key === null) change({ tasks: readTasks(tasksKey) });
      };
      window.addEventListener('storage', listen);
      return () => window.removeEventListener('storage', listen);
    },

    choose(channel: PublishingChannel): void {
      actions.notice.set(undefined);
      change({ channel });
      if (channel === 'wechat') void officialAccount.read();
    },

    /** Whatever is edited has to be confirmed again. */
    edit: (part: Partial<Omit<PublishingDraft, 'approved'>>) => save(part),
    approve: (approved: boolean) => save({ approved }),
    addAttachment: (file: File) => setAttachments((files) => [...files, file]),
    removeAttachment: (file: File) =>
      setAttachments((files) => files.filter((kept) => kept !== file)),

    async importTask({ title, draft }: WorkbenchTask): Promise<void> {
      const { title: formerTitle, body } = currentDraft();
      const isConfirmed =
        !(formerTitle || body) ||
        (await showConfirmDialog({
          title: '替换当前稿件？',
          message: '导入会替换当前标题、正文和交付说明。',
          confirmLabel: '替换稿件',
          tone: 'warning',
          icon: 'edit',
        }));
      // An import goes through `save` like any edit, so the new text starts without approval.
      if (isConfirmed) save({ title, body: draft, notes: '' });
    },

    exportArchive: () =>
      actions.report(async () => {
        // Channel, draft and attachments are all read before the first wait, so the archive and
        // its name belong together even if the user moves to another channel meanwhile.
        const { channel, attachments } = state.get();
        const archive = await buildPublishingArchive(channel, currentDraft(), attachments[channel]);
        const name = `${channelPlatformNames[channel]}-素材包.zip`;
        download(new File([archive], name, { type: 'application/zip' }));
        // Records the very list that was packed. A file added during the packing has made a new
        // list, which still counts as loose. The exported lists are read anew, so that none added
        // meanwhile is lost.
        change({ exported: [...state.get().exported, attachments[channel]] });
        return '已生成素材包，交由浏览器下载。';
      }),

    openPortal: () =>
      actions.report(async () => {
        const { channel } = state.get();
        await request('openPortal', { channel });
        return `已打开${channelPlatformNames[channel]}官方创作后台。`;
      }),
  };
}
