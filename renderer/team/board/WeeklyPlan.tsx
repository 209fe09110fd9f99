/*
 * Draws the plan of the current Beijing week and holds no tasks of its own. The tasks come in from
 * the caller, are cut down to this week once, and go from there to the panels, so that the plan,
 * the channel cards, the deliveries and the progress agree. Clicks leave through the three
 * callbacks, which create a task, open one or change the page. The one thing that moves by itself
 * is the week, which a timer keeps up to date. The budget panel differs from the rest: it gets the
 * whole task list together with the week.
 */
import { Download } from 'lucide-react';
import { useEffect, useState } from 'react';
import { download } from '../../shell/files/download.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { ProgressBar } from '../../shell/ui/ProgressBar.tsx';
import { EmployeePortrait } from '../EmployeePortrait.tsx';
import { type ExpertRoleKey, expertRoles } from '../../../shared/expertRoles.ts';
import { BudgetPanel } from './BudgetPanel.tsx';
import { ChannelCard } from './ChannelCard.tsx';
import { channelDeliverables } from './channelDeliverables.ts';
import { PageHeading } from './PageHeading.tsx';
import type { WorkbenchPage } from './pages.ts';
import { countPassed, firstInReview, groupByRole } from './roleTasks.ts';
import {
  beijingWeek,
  draftsAsMarkdown,
  draftsOfWeek,
  type PlanWeek,
  tasksOfWeek,
  weeklyBudgetKey,
} from './weeklyPlan.ts';
import { taskName, taskStatusLabels, type WorkbenchTask } from './workbenchTasks.ts';

/**
 * Bounds how long a page that nobody touches may go on showing the old week after Monday 00:00.
 */
const LOOK_MS = 30_000;

/** The current week, also when Monday comes or the machine wakes while it is shown. */
function useBeijingWeek(): PlanWeek {
  // The value is not read; setting it is what makes React render again. As it is the week's start
  // date, most ticks set the same text, which React ignores, and a new Monday redraws the page.
  const [, setStart] = useState('');
  useEffect(() => {
    const timer = setInterval(() => setStart(beijingWeek().start), LOOK_MS);
    return () => clearInterval(timer);
  }, []);
  // Worked out at each render rather than taken from the state, so a render with another cause
  // also gets the right week without waiting for the timer.
  return beijingWeek();
}

export interface PlanProps {
  tasks: readonly WorkbenchTask[];
  onCreate: (role: ExpertRoleKey) => void;
  onEdit: (id: string) => void;
  onNavigate: (page: WorkbenchPage) => void;
}

/**
 * Holds the frame and the padding alone; each panel adds its own layout classes.
 */
export const panelClass = 'rounded-lg border p-4';

/** What the week is to bring, how far it is, and what it may cost. */
export function WeeklyPlan({ accountId, tasks, ...ways }: PlanProps & { accountId: string }) {
  const week = useBeijingWeek();
  // Tasks without a schedule are in here too, so a new task shows up before anyone has planned it.
  const own = tasksOfWeek(tasks, week);
  // This has to start from `own`: draftsOfWeek takes a task with any schedule as planned for the
  // week. Given all `tasks`, it would also export drafts that are planned for other weeks.
  const drafts = draftsOfWeek(own, week);
  // The button is disabled while there are no drafts, so a click does not export a file with
  // nothing but its heading. The file name carries the date of the week's Monday.
  const exportDrafts = () => {
    const type = 'text/markdown;charset=utf-8';
    download(new File([draftsAsMarkdown(drafts)], `Orvane 草稿 ${week.start}.md`, { type }));
  };
  // Also serves as the React key of the budget panel. When the account or the week changes, React
  // builds a new panel, and nothing typed for the old budget is carried into the new one.
  const budgetKey = weeklyBudgetKey(accountId, week);
  return (
    <div className="px-5 py-4">
      <div className="flex items-start gap-3">
        <PageHeading title="本周运营计划">{week.description} · 北京时间</PageHeading>
        <Button variant="outline" size="sm" disabled={drafts.length === 0} onClick={exportDrafts}>
          <Download aria-hidden />
          导出本周草稿
        </Button>
      </div>
      <div className="grid grid-cols-1 items-start gap-4 @3xl:grid-cols-[minmax(0,1fr)_280px]">
        <div className="grid grid-cols-1 gap-5">
          <PlanPanel tasks={own} {...ways} />
          <section aria-label="渠道产物">
            <h4 className="font-semibold">渠道产物</h4>
            <p className="mb-2 text-xs text-text-tertiary">选择卡片开始创作或编辑任务</p>
            <div className="grid grid-cols-3 gap-3">
              {channelDeliverables.map((channel) => (
                <ChannelCard key={channel.role} channel={channel} tasks={own} {...ways} />
              ))}
            </div>
          </section>
          <Deliveries tasks={own} {...ways} />
        </div>
        <div className="grid gap-4">
          <ProgressPanel tasks={own} {...ways} />
          <BudgetPanel key={budgetKey} budgetKey={budgetKey} tasks={tasks} week={week} />
        </div>
      </div>
    </div>
  );
}

/**
 * Shows one task and offers one button, which may lead to a different task.
 */
function PlanPanel({ tasks, onCreate, onEdit }: PlanProps) {
  const review = firstInReview(tasks);
  // A director's task stands for the week's plan; without one, the first task in review does, then
  // the first of the list. With no tasks, `plan` stays undefined and the panel shows its
  // introduction.
  const plan = tasks.find(({ role }) => role === 'director') ?? review ?? tasks[0];
  // A waiting review goes before the plan. With a director's draft and a wechat task in review,
  // the panel describes the director's task, but its button opens the wechat one. With no tasks at
  // all, the button starts a new director's task.
  const next = review ?? plan;
  return (
    <section aria-label="计划" className={`${panelClass} flex items-center gap-4`}>
      <div className="min-w-0 flex-1">
        <p className="text-xs text-text-tertiary">
          {plan ? expertRoles[plan.role].name : '内容运营'}
        </p>
        <h4 className="truncate text-md font-semibold" title={plan && taskName(plan)}>
          {plan ? taskName(plan) : '把一个主题做成三份内容'}
        </h4>
        <p className="line-clamp-3 text-pretty text-text-secondary wrap-anywhere">
          {plan?.brief ?? '先明确受众和内容目标，再为小红书、公众号和抖音安排创作。'}
        </p>
      </div>
      <Button size="sm" onClick={() => (next ? onEdit(next.id) : onCreate('director'))}>
        {review ? '复核下一份' : plan ? '查看当前计划' : '新建运营计划'}
      </Button>
    </section>
  );
}

/**
 * Shows one row for each role that has a task. groupByRole leaves out the others, so `own[0]`
 * exists in each row. A single task opens directly; several lead to the manage page, which is told
 * nothing about the role.
 */
function Deliveries({ tasks, onCreate, onEdit, onNavigate }: PlanProps) {
  return (
    <section aria-label="分工与交付">
      <header className="mb-1 flex min-h-8 items-center">
        <h4 className="flex-1 font-semibold">分工与交付</h4>
        {tasks.length > 0 && (
          <Button variant="outline" size="xs" onClick={() => onNavigate('manage')}>
            查看全部任务
          </Button>
        )}
      </header>
      {tasks.length === 0 && (
        <div className="flex items-center gap-3">
          <p className="flex-1 text-pretty text-text-secondary">
            创建任务后，这里会显示岗位分工和交付入口。
          </p>
          <Button variant="outline" size="sm" onClick={() => onCreate('director')}>
            创建本机任务
          </Button>
        </div>
      )}
      <ul className="divide-y">
        {groupByRole(tasks).map(({ role, tasks: own }) => (
          <li key={role} className="flex items-center gap-3 py-2">
            <EmployeePortrait role={role} size={32} />
            <div className="min-w-0 flex-1">
              {expertRoles[role].name}
              <p className="text-xs text-pretty text-text-secondary">
                {expertRoles[role].workflow}
              </p>
            </div>
            <Button
              variant="outline"
              size="xs"
              onClick={() => (own.length > 1 ? onNavigate('manage') : onEdit(own[0]!.id))}
            >
              {own.length > 1 ? `查看 ${own.length} 项任务` : '查看交付'}
            </Button>
          </li>
        ))}
      </ul>
    </section>
  );
}

/**
 * Words the state of one channel: no task is still to be created, a single task shows its own
 * status, and more are counted. Three tasks, one approved, one published and one a draft, give
 * "2/3 已通过".
 */
function describeProgress(tasks: readonly WorkbenchTask[]): string {
  const [first] = tasks;
  if (!first) return '待创建';
  if (tasks.length === 1) return taskStatusLabels[first.status];
  return `${countPassed(tasks)}/${tasks.length} 已通过`;
}

/**
 * The total counts the tasks of every role, while the rows below cover the channels alone, so the
 * rows need not add up to it. The bar's maximum is at least 1, which makes an empty week 0 of 1
 * instead of 0 of 0.
 */
function ProgressPanel({ tasks, onNavigate }: PlanProps) {
  const passed = countPassed(tasks);
  return (
    <section aria-label="任务进度" className={`${panelClass} grid gap-2`}>
      <h4 className="tabular-nums">
        <b>任务进度</b> · {passed}/{tasks.length} 已通过
      </h4>
      <ProgressBar aria-label="已通过的任务" max={Math.max(1, tasks.length)} value={passed} />
      <p className="text-xs text-pretty text-text-tertiary">
        {tasks.length > 0 ? '统计本周排期与待排期任务。' : '开始创作后，任务状态会显示在这里。'}
      </p>
      <ul className="grid gap-1">
        {channelDeliverables.map(({ role, name, icon: Icon }) => (
          <li key={role} className="flex items-center gap-2">
            <Icon className="size-4 text-text-secondary" strokeWidth={1.75} aria-hidden />
            <span className="flex-1">{name}</span>
            <span className="text-text-secondary tabular-nums">
              {describeProgress(tasks.filter((task) => task.role === role))}
            </span>
          </li>
        ))}
      </ul>
      <Button variant="outline" size="sm" onClick={() => onNavigate('calendar')}>
        查看排期
      </Button>
    </section>
  );
}
