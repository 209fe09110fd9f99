import { Button } from '../../shell/ui/Button.tsx';
import type { AppEntry } from '../skills/appInstructions.ts';
import { AppMark } from './AppMark.tsx';

/** Which app a new task is for, and the way back to the plain home screen. */
export function AppHeader({ app, leave }: { app: AppEntry; leave: () => void }) {
  return (
    <div className="flex h-8 items-center gap-2">
      <AppMark id={app.id} icon={app.icon} compact />
      <span className="min-w-0 truncate font-semibold">{app.title}</span>
      <Button variant="ghost" size="sm" className="-mr-4 ml-auto" onClick={leave}>
        返回普通对话
      </Button>
    </div>
  );
}
