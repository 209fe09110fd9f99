import { CHANNEL_FILES, closeForm, CREDENTIALS } from '../../shell/navigation/unsavedEdits.ts';

/** The pages of the task board, in the order of their buttons. */
export const workbenchPageTitles = {
  overview: '任务统筹',
  manage: '任务管理',
  handoff: '执行分工',
  review: '内容审核',
  calendar: '排期日历',
  publishing: '发布中心',
  report: '运营复盘',
} as const;

export type WorkbenchPage = keyof typeof workbenchPageTitles;
/** Shows tasks beside the one that is open. */
export type ListPage = Exclude<WorkbenchPage, 'publishing' | 'handoff' | 'report'>;

/** Names the form for a new task among those that hold what was typed. */
export const NEW_TASK = 'new-task';

/** Calls `leave` unless the user wants to go on with what the open page alone has. */
export const leavePage = (leave: () => void): Promise<void> =>
  closeForm([NEW_TASK, CREDENTIALS, CHANNEL_FILES], leave);
