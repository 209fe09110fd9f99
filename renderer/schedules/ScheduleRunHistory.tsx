import { ChevronRight, History } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import type { ScheduledJob } from '../agent/records/sessions.ts';
import { useSetView } from '../shell/navigation/useSetView.ts';
import { EmptyState } from '../shell/ui/EmptyState.tsx';
import { ErrorLine } from '../shell/ui/ErrorLine.tsx';
import { loadRuns, runsKey } from './runHistory.ts';
import { formatRunTime } from './taskTexts.ts';
import { Waiting } from './Waiting.tsx';

interface ScheduleRunHistoryProps {
  /** Undefined until they are known. */
  jobs: readonly ScheduledJob[] | undefined;
  /** A new number reads the runs again. */
  refreshes: number;
  title: (taskId: string) => string;
  query: string;
}

export function ScheduleRunHistory({ jobs, refreshes, title, query }: ScheduleRunHistoryProps) {
  const setView = useSetView();
  const key = jobs && runsKey(jobs);
  const [loaded, setLoaded] = useState<Awaited<ReturnType<typeof loadRuns>>>();
  const load = useEffectEvent((signal: AbortSignal) =>
    loadRuns(
      (jobs ?? []).map(({ id }) => id),
      signal,
    ),
  );
  useEffect(() => {
    if (key === undefined) return;
    const leaving = new AbortController();
    void load(leaving.signal).then((runs) => {
      if (!leaving.signal.aborted) setLoaded(runs);
    });
    return () => leaving.abort();
  }, [key, refreshes]);

  const wanted = query.trim().toLowerCase();
  const shown = loaded?.entries.filter((entry) =>
    `${title(entry.job)}${entry.title}`.toLowerCase().includes(wanted),
  );
  if (!shown) {
    return <Waiting text="正在读取运行记录…" />;
  }
  return (
    <>
      {!loaded?.isComplete && <ErrorLine text="部分任务的运行记录未能加载，请刷新重试。" />}
      {shown.length === 0 ? (
        <EmptyState icon={History} title="暂无匹配的运行记录" />
      ) : (
        <>
          <p className="text-xs text-text-tertiary">
            每个任务最多展示最近 20 次运行，点击查看对应会话。
          </p>
          <ul className="divide-y rounded-lg border">
            {shown.map((entry) => (
              <li
                key={entry.id}
                className="[contain-intrinsic-size:auto_44px] [content-visibility:auto]"
              >
                <button
                  type="button"
                  className="flex h-11 w-full items-center gap-3 px-3.5 text-left text-sm hover:bg-background-secondary"
                  onClick={() =>
                    setView('pair', { resumeSessionId: entry.id, disableAnimation: true })
                  }
                >
                  <b className="max-w-[40%] shrink-0 truncate">{title(entry.job)}</b>
                  <span className="min-w-0 flex-1 truncate text-text-secondary">{entry.title}</span>
                  {entry.hasFailed && (
                    <span className="shrink-0 text-xs text-text-danger">没有做完</span>
                  )}
                  <time className="shrink-0 text-xs text-text-tertiary tabular-nums">
                    {formatRunTime(entry.time)}
                  </time>
                  <ChevronRight aria-hidden className="size-3.5 shrink-0 text-text-tertiary" />
                </button>
              </li>
            ))}
          </ul>
        </>
      )}
    </>
  );
}
