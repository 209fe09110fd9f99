/*
 * Shows the app catalogue fetched over the desktop bridge, filtered by the query, with buttons to
 * refresh it or to retry after an error. Opening a card goes through `openApp`, which makes the
 * app the current one and then shows the home screen. First load, refresh, error and empty result
 * each have their own display.
 */
import { CloudOff, SearchX } from 'lucide-react';
import type { AppCatalogEntry } from '../../../shared/cloudCatalogs.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { AppMark } from '../../composer/home/AppMark.tsx';
import { createListHook } from '../../lib/createListHook.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { EmptyState } from '../../shell/ui/EmptyState.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { useChoicePlace } from './choicePlace.ts';
import { AppCard, DiscoverGrid, OpenAppButton } from './DiscoverGrid.tsx';

/**
 * The hook is created once for the module. Its second function ignores the error it could receive,
 * so users see one fixed sentence whatever the cause.
 */
const useAppCatalog = createListHook(
  () => desktopBridge.orvaneGetAppCatalog(),
  () => '应用目录暂不可用',
);

/** The apps that the cloud offers. `query` is in lower case. */
export function OnlineApps({ query }: { query: string }) {
  const { entries, isLoading, error, reload } = useAppCatalog();
  const { openApp } = useChoicePlace();
  // Stays undefined while there are no entries, so the empty state cannot appear during the first
  // load.
  const found = entries?.filter(({ title, description }) =>
    `${title} ${description}`.toLocaleLowerCase().includes(query),
  );
  // The two spinners exclude each other: the one in the button needs entries and marks a refresh,
  // the other stands for a load with nothing to show yet. For an empty result, `query` decides
  // whether the text speaks of no match or of an empty catalogue.
  return (
    <section aria-labelledby="online-apps" className="grid gap-3">
      <header className="flex items-center justify-between">
        <h2 id="online-apps" className="text-md font-semibold">
          已上架应用
        </h2>
        <Button size="xs" variant="ghost" onClick={() => void reload()}>
          {isLoading && entries && <Spinner />}
          刷新目录
        </Button>
      </header>
      {error && (
        <EmptyState
          icon={CloudOff}
          title={<span role="alert">{error}</span>}
          actions={
            <Button size="sm" variant="outline" onClick={() => void reload()}>
              重试应用目录
            </Button>
          }
        />
      )}
      {!entries && isLoading && (
        <output className="flex items-center gap-2 text-sm text-text-secondary">
          <Spinner />
          正在加载已上架应用…
        </output>
      )}
      {found?.length === 0 && (
        <EmptyState icon={SearchX} title={query ? '未找到匹配的已上架应用' : '暂无已上架应用'} />
      )}
      <DiscoverGrid>
        {found?.map((app) => (
          <OnlineAppCard key={app.id} app={app} open={() => openApp(app)} />
        ))}
      </DiscoverGrid>
    </section>
  );
}

function OnlineAppCard({ app, open }: { app: AppCatalogEntry; open: () => void }) {
  // The revision is shown only when `instructionSize` is given; the test is against undefined, so
  // a size of 0 counts as given.
  const { id, icon, title, description, revision, instructionSize } = app;
  return (
    <AppCard
      mark={<AppMark id={id} icon={icon} />}
      title={title}
      note={
        instructionSize !== undefined && (
          <span className="text-xs text-text-tertiary">云端 · v{revision}</span>
        )
      }
      description={description}
      action={<OpenAppButton title={title} onClick={open} />}
    >
      {id === 'sorvel' && (
        <p className="text-xs text-text-secondary">
          可立即策划 · <span className="inline-block">生成前连接Sorvel账号</span>
        </p>
      )}
    </AppCard>
  );
}
