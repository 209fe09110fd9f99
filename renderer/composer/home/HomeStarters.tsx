/*
 * Shows the general task starters, or an app's header with the app's own tasks sorted by category.
 * The choice of a starter and the disabled state pass through unchanged to TaskStarters; only the
 * chosen category is kept here. The header and the connector card are imported separately, with
 * empty boxes given as their placeholders.
 */
import { useState } from 'react';
import { atFirstUse } from '../../lib/atFirstUse.tsx';
import { FilterButton } from '../../shell/ui/FilterButton.tsx';
import type { AppEntry } from '../skills/appInstructions.ts';
import { TaskStarters } from './TaskStarters.tsx';
import type { TaskStarter } from './taskStarters.ts';

/**
 * The placeholder is as high as the header itself, so the tasks below don't jump when it arrives.
 */
const AppHeader = atFirstUse(
  async () => (await import('./AppHeader.tsx')).AppHeader,
  <div className="h-8" />,
);

const SorvelConnectorCard = atFirstUse(
  async () => (await import('../../channels/sorvel/SorvelConnectorCard.tsx')).SorvelConnectorCard,
  <div className="h-20" />,
);

interface HomeStartersProps {
  app: AppEntry | null;
  leaveApp: () => void;
  selectStarter: (starter: TaskStarter) => void;
  disabled: boolean;
}

/** What stands above the text box: the tasks that everybody may begin, or an app with its own. */
export function HomeStarters({ app, leaveApp, ...rest }: HomeStartersProps) {
  if (!app) return <TaskStarters headline="Orvane，我帮你" {...rest} />;
  // The key starts AppStarters afresh for another app or revision. Without it, a chosen index of 2
  // would carry over to categories it was not chosen from.
  return (
    <>
      <AppHeader app={app} leave={leaveApp} />
      <div className="mt-8">
        <AppStarters key={`${app.id} ${app.revision}`} app={app} {...rest} />
      </div>
    </>
  );
}

function AppStarters({ app, ...rest }: Omit<HomeStartersProps, 'leaveApp'> & { app: AppEntry }) {
  const [chosen, setChosen] = useState(0);
  const { headline, title: name, categories } = app;
  // An app without categories, or an index beyond them, gives an empty list of tasks.
  const tasks = categories[chosen]?.tasks ?? [];
  return (
    <TaskStarters
      headline={headline || name}
      actions={tasks.map(({ title, prompt }) => ({ label: title, prompt }))}
      {...rest}
    >
      {app.id === 'sorvel' && (
        <div className="mt-5">
          <SorvelConnectorCard />
        </div>
      )}
      {categories.length > 0 && (
        <div className="mt-5 flex flex-wrap justify-center gap-1">
          {categories.map(({ title }, index) => (
            <FilterButton key={title} isPressed={index === chosen} onClick={() => setChosen(index)}>
              {title}
            </FilterButton>
          ))}
        </div>
      )}
    </TaskStarters>
  );
}
