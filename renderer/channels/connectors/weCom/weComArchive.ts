import { getErrorMessage } from '../../../agent/connection/agentErrors.ts';
import { z } from '../../../agent/records/zod.ts';
import { createStore } from '../../../lib/store.ts';
import type { WorkbenchRequester } from '../../../shell/workbenchRequest.ts';
import { createActionRunner } from '../../actionRunner.ts';
import { notifyChannelAccountsChanged } from '../connectors.ts';

const statusRecord = z.object({
  /** Whether the cloud has the service at all. */
  available: z.boolean().default(false),
  configured: z.boolean().default(false),
  /** New messages are fetched in the background, also while this computer is off. */
  automatic: z.boolean().default(false),
  corp: z.string().default(''),
  versions: z.array(z.union([z.string(), z.number()])).default([]),
  /** In Unix seconds. */
  lastSync: z.number().nullish(),
  syncStatus: z.string().nullish(),
});
export type WeComArchiveStatus = z.infer<typeof statusRecord>;

const messageRecord = z.object({
  id: z.union([z.string(), z.number()]),
  sender: z.string().nullish(),
  /** In milliseconds. */
  ts: z.number(),
  text: z.string().nullish(),
  /** Shown where there is no text. */
  kind: z.string().nullish(),
});
const pageRecord = z.object({
  items: z.array(messageRecord),
  /** Where older matches begin. */
  nextOffset: z.number().nullable().default(null),
});
export type WeComArchiveMessage = z.infer<typeof messageRecord>;

const syncRecord = z.object({ saved: z.number(), hasMore: z.boolean().default(false) });

interface Found extends z.infer<typeof pageRecord> {
  query: string;
}

export type ArchiveCredentials = Record<'corp' | 'version' | 'secret' | 'privateKey', string>;

export type WeComArchive = ReturnType<typeof createWeComArchive>;

/** The archive of a company's conversations, which the cloud keeps. */
export function createWeComArchive(request: WorkbenchRequester) {
  const status = createStore<WeComArchiveStatus | undefined>(undefined);
  const found = createStore<Found | undefined>(undefined);
  /** What went well, which also stays when a later step of the same action fails. */
  const message = createStore('');
  const actions = createActionRunner((error) => getErrorMessage(error) || '会话存档操作失败。');

  const run = (action: () => Promise<void>) =>
    actions.perform(() => {
      message.set('');
      return action();
    });

  async function readStatus(): Promise<void> {
    status.set(statusRecord.parse(await request('archiveStatus')));
  }

  const patch = (part: Partial<WeComArchiveStatus>) => {
    const known = status.get();
    if (known) status.set({ ...known, ...part });
  };

  async function find(query: string): Promise<void> {
    const page = pageRecord.parse(await request('archiveList', { query, offset: 0 }));
    found.set({ ...page, query });
  }

  return {
    status,
    found,
    message,
    actions,
    open: () =>
      actions.perform(() =>
        readStatus().catch((cause: unknown) => {
          throw new Error('暂时无法读取会话存档服务状态。', { cause });
        }),
      ),
    search: (text: string) => run(() => find(text.trim())),
    searchOlder: () =>
      run(async () => {
        const shown = found.get();
        if (!shown || shown.nextOffset === null) return;
        const { query, nextOffset: offset } = shown;
        const page = pageRecord.parse(await request('archiveList', { query, offset }));
        // Messages that came meanwhile have moved what was shown into this page.
        const known = new Set(shown.items.map(({ id }) => id));
        const older = page.items.filter(({ id }) => !known.has(id));
        found.set({ ...page, query, items: [...shown.items, ...older] });
      }),
    /** Fetches the next messages, then repeats the search for `text`. */
    sync: (text: string) =>
      run(async () => {
        const { saved, hasMore } = syncRecord.parse(await request('archiveSync'));
        const rest = hasMore ? '还有消息，可继续同步下一批。' : '';
        message.set(`本次存档 ${saved} 条。${rest}`);
        // The time of the last synchronisation is no longer what is shown.
        await readStatus().catch(() => undefined);
        await find(text.trim());
      }),
    connect: (credentials: ArchiveCredentials) =>
      run(async () => {
        const answer = z
          .record(z.string(), z.unknown())
          .parse(await request('archiveConnect', credentials));
        status.set(statusRecord.parse({ available: true, ...answer }));
        notifyChannelAccountsChanged();
        message.set('存档连接已验证，凭据已加密保存。');
      }),
    disconnect: () =>
      run(async () => {
        await request('archiveDisconnect');
        patch({ configured: false });
        found.set(undefined);
        notifyChannelAccountsChanged();
        message.set('已断开存档连接。已同步的记录仍保存在加密存档库。');
      }),
    setAutomatic: (enabled: boolean) =>
      run(async () => {
        await request('archiveAutomation', { enabled });
        patch({ automatic: enabled });
        message.set(enabled ? '已开启后台增量同步。' : '已暂停后台增量同步。');
      }),
  };
}
