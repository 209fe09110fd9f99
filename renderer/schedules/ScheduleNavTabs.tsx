import { prefetchScreen } from '../shell/navigation/prefetch.ts';
import { scheduleNavTabs, useScheduleNavTab } from './scheduleTabs.ts';

/** Leads between the tasks, their runs and the workflows. `onChange` comes before another tab opens. */
export function ScheduleNavTabs({ onChange }: { onChange: () => void }) {
  const { index, open } = useScheduleNavTab();
  const choose = (wanted: number) => {
    if (wanted === index) return;
    onChange();
    open(wanted);
  };
  return (
    <nav aria-label="定时计划栏目" className="flex gap-5">
      {scheduleNavTabs.map(({ title, path }, position) => (
        <button
          key={title}
          type="button"
          aria-pressed={position === index}
          className="relative h-9 text-md whitespace-nowrap text-text-secondary hover:text-text-primary aria-pressed:font-semibold aria-pressed:text-text-primary aria-pressed:after:absolute aria-pressed:after:inset-x-0 aria-pressed:after:bottom-0 aria-pressed:after:h-0.5 aria-pressed:after:bg-background-inverse"
          {...prefetchScreen(path.replace(/\?.*/, ''))}
          onClick={() => choose(position)}
        >
          {title}
        </button>
      ))}
    </nav>
  );
}
