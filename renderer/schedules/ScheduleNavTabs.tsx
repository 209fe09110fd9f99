import { useEffect } from 'react';
import { fetchScreenCode } from '../shell/navigation/prefetch.ts';
import { PageTab } from '../shell/ui/PageTab.tsx';
import { scheduleNavTabs, useScheduleNavTab } from './scheduleTabs.ts';

/** Leads between the tasks, their runs and the workflows. `onChange` comes before another tab opens. */
export function ScheduleNavTabs({ onChange }: { onChange: () => void }) {
  const { index, open } = useScheduleNavTab();
  // Whoever is at one of the two screens often goes on to the other.
  useEffect(() => ['/schedules', '/recipes'].forEach(fetchScreenCode), []);
  const choose = (wanted: number) => {
    if (wanted === index) return;
    onChange();
    open(wanted);
  };
  return (
    <nav aria-label="定时计划栏目" className="flex gap-5">
      {scheduleNavTabs.map(({ title }, position) => (
        <PageTab
          key={title}
          isCurrent={position === index}
          aria-pressed={position === index}
          onClick={() => choose(position)}
        >
          {title}
        </PageTab>
      ))}
    </nav>
  );
}
