/*
 * Draws the discover page: a row of tabs, a search field and the content of the current tab. The
 * tab is taken from the address, so it survives a reload, while the search texts are kept only as
 * long as the view is. The state of the location travels along with each change of tab and each
 * visit to a managing page, because it carries the chat the user is choosing for.
 */
import { useState } from 'react';
import { useLocation, useNavigate, useSearchParams } from 'react-router';
import { Button } from '../../shell/ui/Button.tsx';
import { PageLayout } from '../../shell/ui/PageLayout.tsx';
import { PageTab } from '../../shell/ui/PageTab.tsx';
import { ScrollArea } from '../../shell/ui/ScrollArea.tsx';
import { SearchField } from '../../shell/ui/SearchField.tsx';
import { SkillMarket } from '../skills/SkillMarket.tsx';
import { AppsTab } from './AppsTab.tsx';
import { ConnectorsTab } from './ConnectorsTab.tsx';
import { type DiscoverTabId, discoverTabs } from './discoverTabs.ts';
import { ExpertsTab } from './ExpertsTab.tsx';

interface Manager {
  label: string;
  path: string;
}

/** Where what a tab shows is managed. */
const managers: Readonly<Partial<Record<DiscoverTabId, Manager>>> = {
  experts: { label: '管理团队', path: '/apps?tab=experts' },
  skills: { label: '管理技能', path: '/skills' },
  connectors: { label: '自定义连接器', path: '/extensions' },
};

/** What there is to take into a chat: experts, skills, connectors and apps. */
export function AppsView() {
  const [parameters, setParameters] = useSearchParams();
  const { state } = useLocation();
  const navigate = useNavigate();
  // One text for each tab, so coming back to a tab finds its search as it was left.
  const [queries, setQueries] = useState<Readonly<Partial<Record<DiscoverTabId, string>>>>({});
  const wanted = parameters.get('tab');
  // A missing or unknown tab in the address falls back to the first one.
  const { id, label } = discoverTabs.find((tab) => tab.id === wanted) ?? discoverTabs[0];
  const query = queries[id] ?? '';
  // Undefined for the apps, which therefore get no managing button.
  const manager = managers[id];
  // The flag may still be in the state while another tab is shown, hence the check of the tab as
  // well.
  const isManagingTeams = id === 'experts' && state?.manageTeams === true;

  // The scroll area below has the tab as its key, so it is built anew for each tab and does not
  // keep the position of the one before.
  return (
    <PageLayout>
      <h1 className="sr-only">发现</h1>
      <header className="flex flex-wrap items-center justify-between gap-x-4 gap-y-2 px-6 pt-4 pb-3">
        <nav aria-label="发现分类" className="flex gap-5">
          {discoverTabs.map(({ icon: Icon, ...tab }) => (
            <PageTab
              key={tab.id}
              isCurrent={tab.id === id}
              aria-current={tab.id === id ? 'page' : undefined}
              // The chat for which the user chooses goes along.
              onClick={() => setParameters({ tab: tab.id }, { replace: true, state })}
            >
              <Icon aria-hidden className="size-4" strokeWidth={1.75} />
              {tab.label}
            </PageTab>
          ))}
        </nav>
        <div className="flex min-w-0 flex-1 basis-64 items-center justify-end gap-2">
          {!isManagingTeams && (
            <SearchField
              className="max-w-56 min-w-0 flex-1"
              placeholder={`搜索${label}`}
              value={query}
              onChange={(text) => setQueries({ ...queries, [id]: text })}
            />
          )}
          {manager && (
            <Button
              size="sm"
              variant="outline"
              aria-pressed={id === 'experts' ? isManagingTeams : undefined}
              className="aria-pressed:bg-background-tertiary"
              onClick={() => {
                // For the experts the button works as a switch between browsing and managing; for
                // the other tabs this is false.
                const manageTeams = id === 'experts' && !isManagingTeams;
                // The old state is spread first, so the new flag wins and the rest is kept.
                void navigate(manager.path, { state: { ...state, manageTeams } });
              }}
            >
              {manager.label}
            </Button>
          )}
        </div>
      </header>
      <ScrollArea key={id} className="min-h-0 flex-1" paddingX={6}>
        <div className="pt-1 pb-8">
          {id === 'experts' && <ExpertsTab query={query} />}
          {id === 'skills' && <SkillMarket externalQuery={query} />}
          {id === 'connectors' && <ConnectorsTab query={query} />}
          {id === 'apps' && <AppsTab query={query} />}
        </div>
      </ScrollArea>
    </PageLayout>
  );
}
