/*
 * Keeps the lists, the chosen draft and the tasks of one official account in a store, and offers
 * the actions of the release view on it. A draft is chosen or was staged before; `submit` sends
 * its id to the core, and `release` puts the task that comes back at the head of the list and
 * selects it. `readTaskState` then asks about the selected task, in the way its type requires.
 * Every request runs in `actions.report` and ends in a sentence for the user.
 */
import { createStore } from '../../lib/store.ts';
import type { ActionRunner } from '../actionRunner.ts';
import type { StagedDraft } from './officialAccount.ts';

export const PAGE_SIZE = 10;

/**
 * The keys are also names of operations: `readPage` hands the current one to `ask` as it stands.
 * Renaming a key changes the request.
 */
export const contentLists = { wechatDrafts: '草稿箱', wechatArticles: '发布接口记录' } as const;
export type ContentList = keyof typeof contentLists;

export interface ListedItem {
  readonly id?: string;
  readonly title?: string;
  readonly articles: readonly { readonly title?: string }[];
}

export interface MassStatistics {
  /** Days that were looked at, the newest first. */
  readonly checked: readonly string[];
  readonly records: readonly { readonly date: string; readonly title?: string }[];
  /** Why not all days could be read. */
  readonly unavailable?: string;
  readonly delayed: readonly string[];
}

interface ContentPage {
  readonly items: readonly ListedItem[];
  readonly total: number;
  readonly mass?: MassStatistics;
}

export interface ReleaseTask {
  readonly id: string;
  readonly type: 'publication' | 'mass';
}

interface ReleasesState {
  readonly list: ContentList;
  /** Nothing until the user asks for it. */
  readonly page?: ContentPage | undefined;
  readonly offset: number;
  /** A draft of the list. */
  readonly chosen?: StagedDraft | undefined;
  /** The user has looked at the chosen draft where WeChat shows it. */
  readonly isChecked: boolean;
  readonly tasks: readonly ReleaseTask[];
  /**
   * Empty while no task is selected.
   */
  readonly taskId: string;
}

export type WeChatReleases = ReturnType<typeof createWeChatReleases>;

export const taskTypeLabels: Readonly<Record<ReleaseTask['type'], string>> = {
  publication: '发表',
  mass: '群发',
};

/**
 * The position is the status number that the core answers, so the order must stay: 0 is `已发表`, 2
 * is `原创校验失败`.
 */
const publicationStates: readonly string[] = [
  '已发表',
  '发表处理中',
  '原创校验失败',
  '发表失败',
  '平台审核未通过',
  '文章已删除',
  '系统拦截',
];

const massStates: ReadonlyMap<string, string> = new Map([
  ['SEND_SUCCESS', '群发成功'],
  ['SEND_FAIL', '群发失败'],
  ['SENDING', '正在群发'],
  ['DELETE', '已撤回'],
]);

/**
 * What the core answers to a preview, a publication or a mass sending. `submit` takes the task
 * number from whichever of the two ids is filled.
 */
interface Submission {
  readonly cancelled?: boolean;
  /** The draft went out before. */
  readonly existing?: boolean;
  readonly publishId?: string;
  readonly msgId?: string;
}

type Ask = (operation: string, data?: object) => Promise<Readonly<Record<string, unknown>>>;

function describePage(list: ContentList, { items }: ContentPage): string {
  if (items.length > 0) return '公众号列表已更新。';
  if (list === 'wechatDrafts') return '此页没有记录。';
  return '发布接口本页未返回图文，群发统计单独展示。';
}

/**
 * Previews, publishes and sends the drafts of one official account, to which `ask` speaks. Which of
 * them have gone out is known to the core alone.
 */
export function createWeChatReleases(
  ask: Ask,
  actions: ActionRunner,
  staged: StagedDraft | undefined,
) {
  const state = createStore<ReleasesState>({
    list: 'wechatDrafts',
    offset: 0,
    isChecked: false,
    tasks: [],
    taskId: '',
  });
  const change = (part: Partial<ReleasesState>) => state.set({ ...state.get(), ...part });

  /** Answers the task's id, or nothing when the user has cancelled. */
  async function submit(operation: string, data: object = {}) {
    // A draft chosen from the list goes before the staged one. With neither, `mediaId` is
    // undefined.
    const mediaId = (state.get().chosen ?? staged)?.id;
    const reply: Submission = await ask(operation, { mediaId, ...data });
    if (reply.cancelled) return undefined;
    // `||` also passes over an empty `publishId`, where `??` would keep it and never look at
    // `msgId`.
    const id = reply.publishId || reply.msgId;
    // A reply without a number is a failure for previews as well: nothing could be followed up, so
    // the user is sent to the platform to check.
    if (!id) throw new Error('微信没有返回任务编号，请到公众号后台核对。');
    return { id, isKnown: reply.existing === true };
  }

  const release = (operation: string, type: ReleaseTask['type']) =>
    actions.report(async () => {
      const task = await submit(operation);
      if (!task) return '已取消。';
      const { id, isKnown } = task;
      // A task that is already listed moves to the front and does not appear twice: with tasks 7
      // and 5, a reply of 5 gives 5, 7.
      const others = state.get().tasks.filter((known) => known.id !== id);
      change({ tasks: [{ id, type }, ...others], taskId: id });
      // The draft is no longer where the list shows it.
      if (!isKnown) change({ page: undefined });
      const outcome = isKnown ? '已有任务。' : `微信已接收${taskTypeLabels[type]}任务。`;
      return `${outcome}编号 ${id}`;
    });

  return {
    state,
    staged,

    // Page and offset belong to the former list and go with it. The chosen draft stays.
    chooseList: (list: ContentList) => change({ list, page: undefined, offset: 0 }),

    readPage: (offset: number) =>
      actions.report(async () => {
        const { list } = state.get();
        const page = (await ask(list, { offset })) as unknown as ContentPage;
        // Page and offset change together and only after the answer, so a failed reading leaves
        // the former page with its own offset.
        change({ page, offset });
        return describePage(list, page);
      }),

    // The check counts for one draft only, so another choice takes it back.
    chooseDraft: (chosen: StagedDraft) => change({ chosen, isChecked: false }),
    setChecked: (isChecked: boolean) => change({ isChecked }),

    preview: (to: string) =>
      actions.report(async () =>
        (await submit('wechatPreview', { to }))
          ? '已提交手机预览。请在接收手机上查看。'
          : '已取消。',
      ),
    publish: () => release('publishWeChat', 'publication'),
    massSend: () => release('wechatMassSend', 'mass'),

    readTasks: () =>
      actions.report(async () => {
        const { items } = await ask('wechatReceipts');
        const tasks = items as readonly ReleaseTask[];
        // Replaces the whole list and selects its first task, whatever was selected before.
        change({ tasks, taskId: tasks[0]?.id ?? '' });
        return tasks.length > 0 ? '发布任务列表已更新。' : '本机没有已确认的发表或群发任务。';
      }),

    chooseTask: (taskId: string) => change({ taskId }),

    readTaskState: () =>
      actions.report(async () => {
        const { tasks, taskId } = state.get();
        // The two types have different operations and different status values. An id that is not
        // in the list is asked about as a publication.
        if (tasks.find(({ id }) => id === taskId)?.type === 'mass') {
          const { status } = await ask('wechatMassStatus', { msgId: taskId });
          return `微信群发状态：${massStates.get(String(status)) ?? String(status)}`;
        }
        const { status } = await ask('wechatPublication', { publishId: taskId });
        // A status of 1 reads `发表处理中`; a number beyond the table, such as 9, is shown as it came.
        return `微信发表状态：${publicationStates[Number(status)] ?? String(status)}`;
      }),
  };
}
