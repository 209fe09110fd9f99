import type { ReactNode } from 'react';
import { type WorkbenchPage, workbenchPageTitles } from './pages.ts';

interface EmployeeWorkbenchProps {
  /** The page to open with. */
  taskPanel: WorkbenchPage;
  /** Whose tasks they are. */
  accountId: string;
  /** Hands a text to a chat; fails when the chat did not take it. */
  onStart: (text: string) => Promise<void>;
  publishing: ReactNode;
}

/** The tasks that an account keeps on this machine. */
export function EmployeeWorkbench({ taskPanel, publishing }: EmployeeWorkbenchProps) {
  return (
    <section aria-label="运营工具" className="min-h-0 flex-1">
      <h2>{workbenchPageTitles[taskPanel]}</h2>
      {taskPanel === 'publishing' && publishing}
    </section>
  );
}
