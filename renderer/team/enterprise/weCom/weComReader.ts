/*
 * Holds the state of the WeCom import and carries out its requests. `readConnections` comes first,
 * as reading needs a connection picked by `connectionIn`. Listings, previews and form edits all go
 * through `change` into one store, which the components watch. Answers are checked with zod before
 * they are used, and files, documents and sheets all end as the same kind of draft, which `save`
 * hands to a destination. Reading and saving run inside `actions.perform`, whereas plain edits
 * change the store directly.
 */
import type { ChannelAccount, ChannelAuthorization } from '../../../../shared/channelAccounts.ts';
import { cutText } from '../../../../shared/cutText.ts';
import { fromBase64 } from '../../../../shared/office/base64.ts';
import { failureText } from '../../../account/requests.ts';
import { z } from '../../../agent/records/zod.ts';
import { createActionRunner } from '../../../channels/actionRunner.ts';
import { extractDocumentText } from '../../../composer/reading/documentText.ts';
import { createStore } from '../../../lib/store.ts';
import type { WorkbenchRequester } from '../../../shell/workbenchRequest.ts';
import { LONGEST_SOURCE, LONGEST_TITLE } from '../files/knowledgeFile.ts';
import type { KnowledgeDestination, KnowledgeDraft } from '../knowledgeScreen.ts';
import { decodeUtf8 } from '../utf8File.ts';
import { flattenWeComDocument } from './weComText.ts';

export const weComResourceKinds = { drive: '企业微盘', doc: '在线文档', sheet: '智能表格' };
export type WeComResourceKind = keyof typeof weComResourceKinds;

export interface WeComConnection {
  readonly authorization: ChannelAuthorization;
  readonly account: string;
  readonly name: string;
}

const connectionStatus = z.object({
  configured: z.boolean().optional(),
  account: z.string().optional(),
  name: z.string().optional(),
});

const driveItem = z.object({
  fileid: z.string(),
  file_name: z.string(),
  file_type: z.number().optional(),
});
export type DriveItem = z.infer<typeof driveItem>;

/**
 * `next_start` is left unchecked because it may come as a number or as a text; `nextStart` sorts
 * that out.
 */
const driveListing = z.object({
  file_list: z.object({ item: z.array(driveItem).nullish() }).nullish(),
  has_more: z.boolean().nullish(),
  next_start: z.unknown().optional(),
});
const driveFile = z.object({ base64: z.string() });
/**
 * Has to be loose: a strict or plain object would drop `document` and `records`, which are read
 * from the answer later.
 */
const resource = z.looseObject({ title: z.unknown().optional() });

/** A folder of the drive, or with an empty `folder` the root of a space. */
export interface DrivePlace {
  /** The member who may read there. */
  readonly user: string;
  readonly space: string;
  readonly folder: string;
}

interface DriveListing {
  readonly place: DrivePlace;
  readonly items: readonly DriveItem[];
  /** Where the next page begins. */
  readonly next: number | undefined;
}

export interface WeComReaderState {
  readonly isLoading: boolean;
  readonly connections: { readonly [Way in ChannelAuthorization]?: WeComConnection | undefined };
  readonly prefersManual: boolean;
  readonly kind: WeComResourceKind;
  /**
   * What the inputs hold, which may be untrimmed or incomplete. `listing.place` is what was last
   * asked for.
   */
  readonly form: DrivePlace;
  readonly listing: DriveListing | undefined;
  readonly preview: KnowledgeDraft | undefined;
}

const nowhere: DrivePlace = { user: '', space: '', folder: '' };
/**
 * These endings decide both whether a file can be previewed and how it is decoded: office files
 * are extracted, the others are read as UTF-8.
 */
const officeFile = /\.(?:pdf|docx|xlsx)$/i;
const textFile = /\.(?:txt|md|csv|tsv|json)$/i;

export const isFolder = (item: DriveItem): boolean => item.file_type === 1;

export const isPreviewable = ({ file_name: name }: DriveItem): boolean =>
  officeFile.test(name) || textFile.test(name);

/** The account that the host has chosen, or else a connection of the signed-in user. */
export function connectionIn(
  { connections: { scan, manual }, prefersManual }: WeComReaderState,
  chosen: ChannelAccount | undefined,
): WeComConnection | undefined {
  // A chosen account that isn't connected yields nothing. It doesn't fall back to another
  // connection, which could belong to a different account.
  if (chosen) return chosen.state === 'connected' ? chosen : undefined;
  // The preference only sets the order. If the preferred way is missing, the other one is used.
  return prefersManual ? (manual ?? scan) : (scan ?? manual);
}

function nextStart(
  { has_more: hasMore, next_start: next }: z.infer<typeof driveListing>,
  start: number,
) {
  // An offset counts only if it lies beyond the current one, so a repeated answer can't send the
  // user round in circles. From start 0, '50' gives 50; from start 50 it gives undefined, as does
  // a missing value, which turns into NaN.
  const offset = Number(next);
  return hasMore && Number.isSafeInteger(offset) && offset > start ? offset : undefined;
}

const asJson = (value: unknown): string => JSON.stringify(value, null, 2);

async function readText(name: string, bytes: Uint8Array<ArrayBuffer>): Promise<string> {
  if (officeFile.test(name)) return extractDocumentText(new File([bytes], name));
  return decodeUtf8(bytes);
}

/** An answer that is not what it should be has no words for the user. */
const explain = (error: unknown): string =>
  failureText(error instanceof z.ZodError ? undefined : error, '企业微信资源读取失败。');

export type WeComReader = ReturnType<typeof createWeComReader>;

/** Reads documents of a company's WeCom and turns them into drafts for the knowledge base. */
export function createWeComReader(request: WorkbenchRequester) {
  const actions = createActionRunner(explain);
  const state = createStore<WeComReaderState>({
    isLoading: true,
    connections: {},
    prefersManual: false,
    kind: 'drive',
    form: nowhere,
    listing: undefined,
    preview: undefined,
  });
  // Merges into the state as it is at this moment, so callers name just the parts they change.
  const change = (part: Partial<WeComReaderState>) => state.set({ ...state.get(), ...part });

  async function readConnection(authorization: ChannelAuthorization): Promise<void> {
    const answer = await (authorization === 'scan'
      ? request('scanStatus', { platform: 'wecom' })
      : request('wecomStatus'));
    const { configured, account = '', name } = connectionStatus.parse(answer);
    const connection = configured ? { authorization, account, name: name || account } : undefined;
    // The state is read after the wait. Both connections are asked at the same time, and a copy
    // taken earlier would erase the one that answered first.
    change({ connections: { ...state.get().connections, [authorization]: connection } });
  }

  const ask = ({ authorization, account }: WeComConnection, kind: string, parameters: object) =>
    request('wecomResource', { kind, authorization, account, ...parameters });

  async function list(connection: WeComConnection, place: DrivePlace, start: number) {
    const answer = driveListing.parse(await ask(connection, 'driveList', { ...place, start }));
    const items = answer.file_list?.item ?? [];
    // Reached only once the answer has been parsed, so a failed request leaves the old form and
    // listing standing. The form takes over the place, which is how an opened folder gets into its
    // input.
    change({ form: place, listing: { place, items, next: nextStart(answer, start) } });
  }

  return {
    state,
    actions,
    async readConnections(): Promise<void> {
      // A connection that cannot be asked counts as none.
      await Promise.allSettled([readConnection('scan'), readConnection('manual')]);
      // Set after both have settled, so the hint to connect doesn't flash up while one is still
      // being asked.
      change({ isLoading: false });
    },
    // The other connection may see other users and spaces, so the form, the listing and the
    // preview are all reset.
    preferManual: (prefersManual: boolean) =>
      change({ prefersManual, form: nowhere, listing: undefined, preview: undefined }),
    // The drive's form and listing are kept, so they are there again when the user returns to it.
    showKind(kind: WeComResourceKind): void {
      actions.notice.set(undefined);
      change({ kind, preview: undefined });
    },
    editForm: (part: Partial<DrivePlace>) =>
      change({ form: { ...state.get().form, ...part }, listing: undefined }),
    editPreview(part: Partial<KnowledgeDraft>): void {
      // Without a preview there is nothing to edit, and a late change must not create half a
      // draft.
      const { preview } = state.get();
      if (preview) change({ preview: { ...preview, ...part } });
    },
    /** Shows what the form names. */
    browse: (connection: WeComConnection) =>
      actions.perform(async () => {
        // Cleared before the request, so a failure doesn't leave the previous draft beside the new
        // error.
        change({ preview: undefined });
        const { user, space, folder } = state.get().form;
        const place = { user: user.trim(), space: space.trim(), folder: folder.trim() };
        if (!place.user || !place.space) throw new Error('请填写操作成员 UserID 和微盘空间 ID。');
        await list(connection, place, 0);
      }),
    goTo: (connection: WeComConnection, place: DrivePlace, start = 0) =>
      actions.perform(() => list(connection, place, start)),
    previewDriveFile: (connection: WeComConnection, { user }: DrivePlace, item: DriveItem) =>
      actions.perform(async () => {
        change({ preview: undefined });
        const { fileid: file, file_name: title } = item;
        // The download names the member as well as the file, and the title keeps the file's ending
        // because `readText` decides by it.
        const { base64 } = driveFile.parse(await ask(connection, 'driveDownload', { user, file }));
        const text = await readText(title, fromBase64(base64));
        change({ preview: { title, source: `企业微信微盘 · ${file}`, text } });
      }),
    readWeComDocument: (connection: WeComConnection, doc: string, sheet = '', start = 0) =>
      actions.perform(async () => {
        change({ preview: undefined });
        // The kind comes from the store and not from the caller, so `showKind` must have run
        // before a sheet is read.
        const isSheet = state.get().kind === 'sheet';
        if (!doc || (isSheet && !sheet)) {
          throw new Error(isSheet ? '请填写文档 ID 和子表 ID。' : '请填写文档 ID。');
        }
        const kind = isSheet ? 'sheetRead' : 'docRead';
        const answer = resource.parse(await ask(connection, kind, { doc, sheet, start }));
        // If the expected part is missing, the whole answer stands in for it, so the user still
        // sees what came back.
        const content = answer[isSheet ? 'records' : 'document'] ?? answer;
        const named = `${isSheet ? '企业微信智能表格' : '企业微信文档'} ${doc}`;
        const title = typeof answer.title === 'string' ? answer.title : named;
        const source = `企业微信 · ${[doc, sheet].filter(Boolean).join('/')}`;
        // Records of a sheet are shown as JSON. A document is flattened to text first and becomes
        // JSON only if no text was found, as with `{ revision: 4 }`.
        const text = (!isSheet && flattenWeComDocument(content)) || asJson(content);
        change({ preview: { title, source, text } });
      }),
    save: ({ save }: KnowledgeDestination) =>
      actions.perform(async () => {
        const { preview } = state.get();
        if (!preview) return;
        // Cut to the limits just before saving, while the text goes on unchanged.
        const title = cutText(preview.title.trim(), LONGEST_TITLE);
        await save({ ...preview, title, source: cutText(preview.source, LONGEST_SOURCE) });
        // Follows the awaited save, so a draft that could not be saved stays open with its edits.
        change({ preview: undefined });
      }, '资料已保存到企业项目。'),
  };
}
