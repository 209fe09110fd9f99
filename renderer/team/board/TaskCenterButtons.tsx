import { useState } from 'react';
import { atFirstUse } from '../../lib/atFirstUse.tsx';
import { Button } from '../../shell/ui/Button.tsx';
import { Drawer } from '../../shell/ui/Drawer.tsx';
import { leavePage, type WorkbenchPage } from './pages.ts';
import { ReadingNote } from './ReadingNote.tsx';

const EmployeeApp = atFirstUse(
  async () => (await import('./EmployeeApp.tsx')).EmployeeApp,
  <ReadingNote>正在读取任务…</ReadingNote>,
);

/** The ways into the task centre, in this order. */
export const taskCenterPages = [
  { page: 'review', caption: '内容审核' },
  { page: 'calendar', caption: '排期日历' },
  { page: 'publishing', caption: '发布中心' },
  { page: 'report', caption: '运营复盘' },
  { page: 'manage', caption: '全部历史任务' },
] as const satisfies readonly { page: WorkbenchPage; caption: string }[];

interface TaskCenterButtonsProps {
  /** Takes a task into the text box of the chat. Without it a task goes to a new chat. */
  quote?: ((text: string) => void) | undefined;
  /** Offers the list of all tasks too. */
  history?: boolean;
}

/** Each button opens the task centre on its page. */
export function TaskCenterButtons({ quote, history = false }: TaskCenterButtonsProps) {
  const [opened, setOpened] = useState<{ readonly page: WorkbenchPage }>();
  /** A task that is taken late does not close the drawer opened since. */
  const close = () => setOpened((current) => (current === opened ? undefined : current));
  return (
    <div className="flex flex-wrap gap-2">
      {taskCenterPages
        .filter(({ page }) => page !== 'manage' || history)
        .map((entry) => (
          <Button
            key={entry.page}
            variant="outline"
            size="sm"
            aria-haspopup="dialog"
            onClick={() => setOpened({ page: entry.page })}
          >
            {entry.caption}
          </Button>
        ))}
      {opened && (
        <Drawer
          title="任务中心"
          closeLabel="收起任务中心"
          className="w-[1080px]"
          onClose={() => void leavePage(close)}
        >
          <EmployeeApp page={opened.page} close={close} quote={quote} />
        </Drawer>
      )}
    </div>
  );
}
