import { useEffect } from 'react';
import { fetchScreenCode } from '../shell/navigation/prefetch.ts';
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
        <button
          key={title}
          type="button"
          aria-pressed={position === index}
          className="relative h-9 text-md whitespace-nowrap text-text-secondary hover:text-text-primary aria-pressed:font-semibold aria-pressed:text-text-primary aria-pressed:after:absolute aria-pressed:after:inset-x-0 aria-pressed:after:bottom-0 aria-pressed:after:h-0.5 aria-pressed:after:bg-background-inverse"
          onClick={() => choose(position)}
        >
          {title}
        </button>
      ))}
    </nav>
  );
}
