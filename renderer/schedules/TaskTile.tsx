/*
 * Draws one scheduled task as a tile: title, summary, where it runs, who pays, and its present
 * state. The tile keeps no data of its own; everything comes from the task, the current minute and
 * the profile owner, and each click goes back through the actions. While several tasks are being
 * chosen, a checkbox takes the place of the controls and a click on the text selects instead of
 * opening the details. The outer list item is memoised, so callers should keep `task` and
 * `actions` identical between renders.
 */
import { History, Monitor, Play, Square, Trash2 } from 'lucide-react';
import { memo, useLayoutEffect } from 'react';
import { useProfileOwner } from '../account/profileOwner.ts';
import type { ScheduledJob } from '../agent/records/sessions.ts';
import { useIsNear } from '../lib/useIsNear.ts';
import { MenuButton } from '../sessions/MenuButton.tsx';
import { kindIcons } from '../shell/kindIcons.ts';
import { Checkbox } from '../shell/ui/Checkbox.tsx';
import { DropdownMenuItem } from '../shell/ui/DropdownMenu.tsx';
import { IconButton } from '../shell/ui/IconButton.tsx';
import { Switch } from '../shell/ui/Switch.tsx';
import { describeScheduleCron } from './cron/cron.ts';
import { taskSummary } from './taskTexts.ts';
import type { LocalTaskMetadata } from './tasks/taskMetadata.ts';

export interface Task {
  readonly job: ScheduledJob;
  readonly title: string;
  /**
   * Undefined for a task without local metadata; the place then reads as this computer, with no
   * files or extensions named.
   */
  readonly local: LocalTaskMetadata | undefined;
}

export interface TaskTileActions {
  run: (id: string) => void;
  stop: (id: string) => void;
  edit: (job: ScheduledJob) => void;
  /**
   * Returns nothing to wait for, unlike the dashboard's own `toggle`, which a batch awaits.
   */
  toggle: (job: ScheduledJob) => void;
  remove: (id: string) => void;
  detail: (id: string) => void;
  select: (id: string) => void;
}

interface TaskTileProps {
  task: Task;
  /** The minute that the next run is counted from. */
  now: number;
  /** Something is being done to the task, or to many. */
  isBusy: boolean;
  /** Undefined unless several tasks are being chosen. */
  isSelected: boolean | undefined;
  actions: TaskTileActions;
}

/** A control that has the keyboard loses it while it is disabled, and gets it back here. */
function useFocusAfter(isBusy: boolean): void {
  // Notes the focused element when the busy time begins. The cleanup runs when it ends, or when
  // the tile goes away.
  useLayoutEffect(() => {
    if (!isBusy) return;
    const focused = document.activeElement;
    return () =>
      queueMicrotask(() => {
        // The microtask waits until React has finished its update, so the control is enabled again
        // and can take the focus. Focus is given back only if it fell to the body; a user who
        // moved on meanwhile is not pulled back.
        if (document.activeElement === document.body && focused instanceof HTMLElement) {
          focused.focus();
        }
      });
  }, [isBusy]);
}

/**
 * Files count before extensions: with 2 sources and local tools, the text names files and the hint
 * says 2 paths. The hint mentions paths only when there are some.
 */
function placeOf(local: LocalTaskMetadata | undefined): { text: string; hint: string } {
  const count = local?.sourceCount ?? 0;
  return {
    text: count > 0 ? '本机文件' : local?.localTools ? '本机扩展' : '本机',
    hint: count > 0 ? `依赖 ${count} 个本机路径` : '在本机调度运行',
  };
}

/** Whose points its timed runs cost. No account learns the name of another. */
function payerOf({ payer }: ScheduledJob, owner: string | undefined): string[] {
  // An empty array and not a text, so spreading it into the line below the summary adds neither a
  // word nor a separator. Without a known owner, it cannot be said whose account pays.
  if (!payer || owner === undefined) return [];
  return [payer === owner ? '本账号付费' : '其他账号付费'];
}

/**
 * A running task can be stopped but not started, rescheduled, removed or switched. Its details
 * stay within reach unless the tile is busy, which disables the whole menu.
 */
function Controls({ task: { job, title }, isBusy, actions }: TaskTileProps) {
  const { id, paused, currentlyRunning } = job;
  return (
    <>
      {currentlyRunning ? (
        <IconButton size="sm" label="停止运行" disabled={isBusy} onClick={() => actions.stop(id)}>
          <Square aria-hidden />
        </IconButton>
      ) : (
        <>
          <IconButton size="sm" label="立即运行" disabled={isBusy} onClick={() => actions.run(id)}>
            <Play aria-hidden />
          </IconButton>
          <IconButton
            size="sm"
            label="修改时间"
            disabled={isBusy}
            onClick={() => actions.edit(job)}
          >
            <kindIcons.schedule aria-hidden />
          </IconButton>
        </>
      )}
      <MenuButton label="更多操作" disabled={isBusy}>
        <DropdownMenuItem onClick={() => actions.detail(id)}>
          <History aria-hidden />
          任务详情与记录
        </DropdownMenuItem>
        <DropdownMenuItem
          variant="destructive"
          disabled={currentlyRunning}
          onClick={() => actions.remove(id)}
        >
          <Trash2 aria-hidden />
          删除任务
        </DropdownMenuItem>
      </MenuButton>
      <Switch
        className="ml-1"
        aria-label={`${paused ? '恢复' : '暂停'} ${title}`}
        checked={!paused}
        disabled={isBusy || currentlyRunning}
        onCheckedChange={() => actions.toggle(job)}
      />
    </>
  );
}

function Content(props: TaskTileProps) {
  const { task, now, isBusy, isSelected, actions } = props;
  const { job, title, local } = task;
  const { id, paused, currentlyRunning, hasChanged } = job;
  const owner = useProfileOwner();
  // False still means that tasks are being chosen, only not this one, so the test must be for
  // undefined.
  const isManaged = isSelected !== undefined;
  const open = () => (isManaged ? actions.select(id) : actions.detail(id));
  // `next` can be empty, and the state below then falls back to a plain word for an enabled task.
  const { label, next } = describeScheduleCron(job.cron, new Date(now));
  // Shown only to a signed-in owner who is not the payer, since the text says that the paying
  // account is not signed in.
  const isUnpaid = job.isUnpaid && owner !== undefined && job.payer !== owner;
  // A pair of reason and consequence. A changed sub-workflow comes before an unpaid run, so if
  // both apply only the change is told.
  const trouble =
    (hasChanged && ['子工作流有改动', '待确认']) || (isUnpaid && ['付费账号未登录', '未完成']);
  // While the task runs, that is the more useful news, and the trouble waits until the run has
  // ended.
  const isHeld = trouble && !currentlyRunning;
  // With a changed sub-workflow, an active task reads "子工作流有改动，待确认" and a paused one "已暂停，待确认".
  // Without trouble, running comes before paused, and paused before the next run time.
  const state = isHeld
    ? // With the reason as well, who pays would be cut off.
      `${paused ? '已暂停' : trouble[0]}，${trouble[1]}`
    : currentlyRunning
      ? '正在执行'
      : paused
        ? '已暂停'
        : next || '已启用';
  const place = placeOf(local);
  // Usually last in the line, where truncation cuts first. If another account pays, it moves to
  // the front, before the schedule and the place.
  const payer = payerOf(job, owner);
  // What matters most is not cut off.
  const isForeign = payer.length > 0 && job.payer !== owner;
  // Called here and not in `Controls`, which is unmounted in batch mode, so the checkbox gets its
  // focus back too.
  useFocusAfter(isBusy);
  return (
    <>
      <div className="flex h-6 items-center gap-1">
        {isManaged && (
          <Checkbox
            aria-label={`选择 ${title}`}
            className="mr-1"
            checked={isSelected}
            disabled={isBusy || currentlyRunning}
            onChange={() => actions.select(id)}
          />
        )}
        <button
          type="button"
          title={title}
          className="min-w-0 flex-1 truncate text-left text-md font-semibold in-data-[paused=true]:text-text-secondary"
          onClick={open}
        >
          {title}
        </button>
        {!isManaged && <Controls {...props} />}
      </div>
      <button
        type="button"
        className="line-clamp-2 text-left text-sm wrap-anywhere text-text-secondary"
        onClick={open}
      >
        {taskSummary(job, local)}
      </button>
      <div className="flex items-center gap-1.5 text-xs text-text-tertiary">
        <Monitor aria-hidden className="size-3.5 shrink-0" strokeWidth={2} />
        <span title={[place.hint, label, ...payer].join(' · ')} className="min-w-0 flex-1 truncate">
          {(isForeign ? [...payer, label, place.text] : [place.text, label, ...payer]).join(' · ')}
        </span>
        {currentlyRunning && (
          <span
            aria-hidden
            className="size-1.5 animate-[ov-pulse_1.6s_ease-in-out_infinite] rounded-full bg-accent"
          />
        )}
        <span
          className={isHeld ? 'text-text-warning' : currentlyRunning ? 'text-text-primary' : ''}
        >
          {state}
        </span>
      </div>
    </>
  );
}

/** With hundreds of tasks, only tiles that come near the window get their content. */
export const TaskTile = memo(function TaskTile(props: TaskTileProps & { isFirst: boolean }) {
  // The list item itself is always drawn, as it is the element being watched, and its minimum
  // height keeps the scroll length roughly right while the content is absent. The first tiles do
  // not wait to be found near.
  const [watch, isNear] = useIsNear();
  return (
    <li
      ref={watch}
      data-paused={props.task.job.paused}
      className="grid min-h-27 grid-cols-[minmax(0,1fr)] grid-rows-[auto_1fr_auto] items-start gap-2 rounded-lg border p-3.5"
    >
      {(props.isFirst || isNear) && <Content {...props} />}
    </li>
  );
});
