/*
 * Draws one button for a channel, which opens a task of the channel's role or creates one when
 * there is none. One chosen task decides the label, the status, the title and the click, so they
 * agree with each other.
 */
import type { channelDeliverables } from './channelDeliverables.ts';
import { firstInReview } from './roleTasks.ts';
import type { PlanProps } from './WeeklyPlan.tsx';
import { shortSchedule } from './weeklyPlan.ts';
import { taskName, taskStatusLabels } from './workbenchTasks.ts';

interface ChannelCardProps extends PlanProps {
  channel: (typeof channelDeliverables)[number];
}

/** Opens what the week brings for a channel, or begins it. */
export function ChannelCard({ channel, tasks, onCreate, onEdit }: ChannelCardProps) {
  const { role, name, format, label, cover, icon: Icon } = channel;
  const own = tasks.filter((task) => task.role === role);
  // What `firstInReview` finds goes before the first of the list. Without any task of the role
  // this is undefined, and the card offers to create one.
  const task = firstInReview(own) ?? own[0];
  const versionCount = task?.versions?.length ?? 0;
  // Two tasks, the chosen one with three versions, give V3, its schedule and "2 项任务". A single
  // task shows the format instead of the number, and no versions leave out the first part.
  const details = task
    ? [
        ...(versionCount > 0 ? [`V${versionCount}`] : []),
        shortSchedule(task.scheduled),
        own.length > 1 ? `${own.length} 项任务` : format,
      ]
    : [format];
  return (
    <button
      type="button"
      aria-label={task ? `编辑${name}任务：${taskName(task)}` : `创作${name}内容`}
      className="grid min-w-0 content-start gap-1 rounded-lg border p-3 text-left hover:bg-background-secondary"
      onClick={() => (task ? onEdit(task.id) : onCreate(role))}
    >
      <span className="flex items-center gap-1.5">
        <Icon className="size-4 text-text-secondary" strokeWidth={1.75} aria-hidden />
        <span className="flex-1">{name}</span>
        <span className="text-xs text-text-secondary">
          {task ? taskStatusLabels[task.status] : '待创建'}
        </span>
      </span>
      <span className="mt-1 text-xs text-pretty text-text-tertiary">
        {label} · {cover}
      </span>
      <b className="line-clamp-2 wrap-anywhere">{task ? taskName(task) : `创作${format}`}</b>
      <span className="text-xs text-text-secondary tabular-nums">{details.join(' · ')}</span>
    </button>
  );
}
