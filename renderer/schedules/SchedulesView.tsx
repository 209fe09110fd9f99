import { CalendarClock } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import { getErrorMessage } from '../agent/connection/agentErrors.ts';
import type { ScheduledJob } from '../agent/records/sessions.ts';
import { Button } from '../shell/ui/Button.tsx';
import { EmptyState } from '../shell/ui/EmptyState.tsx';
import { PageLayout } from '../shell/ui/PageLayout.tsx';
import { describeScheduleCron } from './cron/cron.ts';
import { ScheduleNavTabs } from './ScheduleNavTabs.tsx';
import { listSchedules } from './scheduleService.ts';
import { NewScheduledTaskDialog, type TaskOrigin } from './tasks/NewScheduledTaskDialog.tsx';
import { useTaskMetadata } from './tasks/taskMetadata.ts';

/** The agent's scheduled tasks. */
export function SchedulesView() {
  const [jobs, setJobs] = useState<readonly ScheduledJob[]>([]);
  const [error, setError] = useState('');
  const [origin, setOrigin] = useState<TaskOrigin>();
  const metadata = useTaskMetadata();
  const refresh = useCallback(() => {
    listSchedules().then(setJobs, (failure: unknown) => setError(getErrorMessage(failure)));
  }, []);
  useEffect(refresh, [refresh]);
  const finish = () => {
    setOrigin(undefined);
    refresh();
  };
  return (
    <PageLayout>
      <header className="flex items-center justify-between px-6 pt-4 pb-2">
        <ScheduleNavTabs onChange={() => setOrigin(undefined)} />
        <div className="flex gap-2">
          <Button size="sm" variant="outline" onClick={() => setOrigin('template')}>
            从模板新建
          </Button>
          <Button size="sm" onClick={() => setOrigin('blank')}>
            新建
          </Button>
        </div>
      </header>
      {error && <p role="alert">{error}</p>}
      {jobs.length === 0 && <EmptyState icon={CalendarClock} title="还没有定时任务" />}
      <ul className="px-6">
        {jobs.map(({ id, cron }) => (
          <li key={id}>
            {metadata.read(id)?.title ?? id} · {describeScheduleCron(cron).label}
          </li>
        ))}
      </ul>
      {origin && (
        <NewScheduledTaskDialog
          key={origin}
          origin={origin}
          onClose={() => setOrigin(undefined)}
          onCreated={finish}
        />
      )}
    </PageLayout>
  );
}
