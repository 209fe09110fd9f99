/*
 * Shows the cloud's catalog of skills and connectors as cards and lets the user install, connect
 * or use them. `SkillMarket` loads the catalog, filters it and keeps the one `busyId` and
 * `failure` for all cards. A press goes to `take`, which sends prompt skills through `choose` and
 * the other kinds to `installMarketExtension`. Two hooks support this: `useMediaPackage` knows
 * whether one skill's local tools are there, and `useVisit` signals when the user has left.
 */
import { Check, Plus, SearchX } from 'lucide-react';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { useLocation } from 'react-router';
import type { SkillCatalogEntry } from '../../../shared/cloudCatalogs.ts';
import { coreErrorText, desktopBridge } from '../../agent/bridge.ts';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import { ConnectorLogo } from '../../channels/connectors/ConnectorLogo.tsx';
import type { PromptSkillEntry } from '../../composer/skills/catalogInstructions.ts';
import { createListHook } from '../../lib/createListHook.ts';
import { useConfig } from '../../shell/config/ConfigContext.tsx';
import { Button } from '../../shell/ui/Button.tsx';
import { EmptyState } from '../../shell/ui/EmptyState.tsx';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { FilterButton } from '../../shell/ui/FilterButton.tsx';
import { SearchField } from '../../shell/ui/SearchField.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { useTeamScope } from '../../team/teamScope.ts';
import { useChoicePlace } from '../discover/choicePlace.ts';
import { useMissingKeys } from '../extensions/useMissingKeys.tsx';
import { FeatureArt } from '../icons/OrvaneFeatureIcon.tsx';
import { choosePromptSkill, installMarketExtension, installMediaPackage } from './marketActions.ts';
import {
  ALL_SKILLS,
  findMarketEntries,
  isEntryInstalled,
  MEDIA_OPERATIONS,
  skillMarketCategories,
} from './marketEntries.ts';

/**
 * An error that `coreErrorText` has no words for gets a general text, so a failed load doesn't go
 * unnoticed.
 */
const useSkillCatalog = createListHook(
  () => desktopBridge.orvaneGetSkillCatalog(),
  (error) => coreErrorText(error) || '技能市场暂不可用',
);

/** Whether the local tools of the skill that needs some are there, in its listed revision. */
function useMediaPackage(entries: readonly SkillCatalogEntry[] | undefined) {
  // Undefined while the catalog is loading or doesn't list that skill; then nothing is checked.
  const revision = entries?.find(({ id }) => id === MEDIA_OPERATIONS)?.revision;
  // Holds the revision found and not a yes or no. With 3 installed and the catalog now listing 4,
  // the comparison below fails by itself until 4 is confirmed.
  const [installed, setInstalled] = useState<number>();
  useEffect(() => {
    if (!revision) return;
    desktopBridge.orvaneMediaSkill(revision, 'check').then(
      (isInstalled) => isInstalled && setInstalled(revision),
      () => undefined,
    );
  }, [revision]);
  // The first test matters: before the catalog is there both values are undefined and would count
  // as equal.
  return { isInstalled: revision !== undefined && installed === revision, setInstalled };
}

/** The visit ends with the screen: who has gone on, or changed the account, is not called back. */
function useVisit(scope: string | undefined) {
  const visit = useRef(new AbortController());
  const { key } = useLocation();
  // Each navigation, even to the same path, gives a new `key`. The cleanup aborts the controller
  // of its own run, which it holds in `current`, so the one set up next is not touched.
  useEffect(() => {
    const current = new AbortController();
    visit.current = current;
    return () => current.abort();
  }, [key, scope]);
  // Returns the ref and not the signal, so an action picks up the visit that is current when it
  // starts.
  return visit;
}

interface SkillMarketProps {
  /** What a search field of the page around holds; without one the market has its own. */
  externalQuery?: string;
  /** Shows only the connectors that the cloud offers, and nothing at all where there are none. */
  connectorsOnly?: boolean;
}

/** What the cloud offers to extend the agent. */
export function SkillMarket({ externalQuery, connectorsOnly = false }: SkillMarketProps) {
  const { entries, isLoading, error: catalogError, reload } = useSkillCatalog();
  const [category, setCategory] = useState<(typeof skillMarketCategories)[number]>(ALL_SKILLS);
  const [ownQuery, setOwnQuery] = useState('');
  // An empty `externalQuery` still counts as given, so the search outside stays in charge when it
  // is cleared.
  const query = externalQuery ?? ownQuery;
  const [busyId, setBusyId] = useState('');
  const [failure, setFailure] = useState('');
  const config = useConfig();
  const missingKeys = useMissingKeys();
  // With connectors alone on show the media skill doesn't appear, so its check is spared.
  const media = useMediaPackage(connectorsOnly ? undefined : entries);
  const scope = useTeamScope();
  const place = useChoicePlace();
  const visit = useVisit(scope?.scope);

  async function choose(entry: PromptSkillEntry): Promise<void> {
    if (!scope) throw new Error('请登录并确认当前空间后重试。');
    // Taken before the first wait. Read afterwards, `visit.current` could already belong to the
    // next visit, and its signal would not tell that this one has ended.
    const left = visit.current.signal;
    // The package is installed first and noted, so the button changes its wording even if choosing
    // the skill then fails.
    if (entry.id === MEDIA_OPERATIONS && (await installMediaPackage(entry))) {
      media.setInstalled(entry.revision);
    }
    await choosePromptSkill(entry, scope, place, left);
  }

  async function take(entry: SkillCatalogEntry): Promise<void> {
    // A second press on the same entry does nothing, and a prompt skill waits until nothing else
    // is busy. Other kinds may start beside a running one. The button stays clickable while it
    // looks disabled, so this guard is what stops the press.
    if (busyId === entry.id || (busyId && entry.kind === 'prompt')) return;
    setBusyId(entry.id);
    setFailure('');
    try {
      if (entry.kind === 'prompt') await choose(entry);
      else await installMarketExtension(config, entry, missingKeys);
    } catch (error) {
      setFailure(coreErrorText(new Error(getErrorMessage(error))) || '安装失败');
    }
    // Clears the mark if it is still its own: when B was started during A, `busyId` is 'B' and the
    // end of A leaves it. The function form is needed because `busyId` in here is the value from
    // the time of the press.
    setBusyId((id) => (id === entry.id ? '' : id));
  }

  const found = findMarketEntries(entries ?? [], { category, query, connectorsOnly });
  // A failed action goes before a failed load. The button to load again depends on `catalogError`
  // alone, as loading anew would not repeat an action.
  const error = failure || catalogError;
  // Applies while the catalog is still loading too, so a page with this section shows no spinner
  // for it. An error is still shown.
  if (connectorsOnly && found.length === 0 && !error) return null;

  const content = (
    <div className="grid gap-3">
      {error && (
        <div className="flex flex-wrap items-center gap-3 text-sm">
          <ErrorLine text={error} />
          {catalogError && (
            <Button size="sm" variant="outline" onClick={() => void reload()}>
              重试加载
            </Button>
          )}
        </div>
      )}
      {!entries && isLoading && (
        <output className="flex items-center gap-2 text-sm text-text-secondary">
          <Spinner />
          正在加载技能目录…
        </output>
      )}
      {entries && !error && found.length === 0 && (
        <EmptyState icon={SearchX} title="没有匹配的技能" className="py-16" />
      )}
      <ul className="grid grid-cols-[repeat(auto-fill,minmax(264px,1fr))] gap-3">
        {found.map((entry) => (
          <MarketCard key={entry.id} entry={entry}>
            {isEntryInstalled(entry, config.extensionsList, missingKeys) ? (
              <InstalledMark title={entry.title} />
            ) : (
              <TakeButton
                entry={entry}
                needsPackage={entry.id === MEDIA_OPERATIONS && !media.isInstalled}
                isBusy={busyId === entry.id}
                disabled={busyId === entry.id || (busyId !== '' && entry.kind === 'prompt')}
                take={() => void take(entry)}
              />
            )}
          </MarketCard>
        ))}
      </ul>
    </div>
  );
  // Without the filter buttons `category` keeps its first value, `ALL_SKILLS`.
  if (connectorsOnly) return content;
  return (
    <div className="grid gap-4">
      <div className="flex flex-wrap items-center justify-between gap-2">
        <fieldset aria-label="技能分类" className="flex flex-wrap gap-1">
          {skillMarketCategories.map((name) => (
            <FilterButton
              key={name}
              isPressed={name === category}
              onClick={() => setCategory(name)}
            >
              {name}
            </FilterButton>
          ))}
        </fieldset>
        {externalQuery === undefined && (
          <SearchField placeholder="搜索技能" value={ownQuery} onChange={setOwnQuery} />
        )}
      </div>
      {content}
    </div>
  );
}

/**
 * The frame of one entry. A remote entry gets its logo by the name of its extension, the others
 * their art by `id`; `children` is the mark or button at the end of the title line.
 */
function MarketCard({ entry, children }: { entry: SkillCatalogEntry; children: ReactNode }) {
  const { id, title, description, icon } = entry;
  return (
    <li className="flex flex-col gap-2 rounded-lg border bg-background-primary px-4 py-3.5">
      <div className="flex items-center gap-3">
        {entry.kind === 'remote' ? (
          <ConnectorLogo name={entry.extension} label={title} icon={icon} custom />
        ) : (
          <FeatureArt name={id} icon={icon} />
        )}
        <h3 className="min-w-0 flex-1 truncate text-md font-semibold" title={title}>
          {title}
        </h3>
        {children}
      </div>
      <p className="line-clamp-3 text-sm text-pretty text-text-secondary" title={description}>
        {description}
      </p>
    </li>
  );
}

/**
 * The check is hidden from screen readers, which get the title with the state as text instead.
 */
function InstalledMark({ title }: { title: string }) {
  return (
    <span title="已安装" className="grid size-8 place-items-center">
      <Check aria-hidden className="size-4 text-text-success" strokeWidth={1.75} />
      <span className="sr-only">{title}已安装</span>
    </span>
  );
}

interface TakeButtonProps {
  entry: SkillCatalogEntry;
  /**
   * True for the media skill while its tools aren't confirmed in the listed revision.
   */
  needsPackage: boolean;
  isBusy: boolean;
  /**
   * Wider than `isBusy`: a prompt skill is also disabled while another entry is busy.
   */
  disabled: boolean;
  take: () => void;
}

function TakeButton({ entry, needsPackage, isBusy, disabled, take }: TakeButtonProps) {
  // Installing goes before the kind: the media skill is a prompt skill, yet its button says 安装
  // until the package is there and 使用 after that.
  const needsInstall = entry.kind === 'bundled' || needsPackage;
  const verb = needsInstall ? '安装' : entry.kind === 'remote' ? '连接' : '使用';
  // Serves as label and tooltip with the title in it, since a bundled entry shows just an icon and
  // the same verb stands on many cards.
  const name = `${verb}${entry.title}`;
  // While busy, 连接 becomes 连接中…, but 使用 becomes 加载中…, as the skill is being loaded and not yet
  // used.
  const text = isBusy ? `${verb === '使用' ? '加载' : verb}中…` : verb;
  return (
    // Not `disabled`: whoever pressed it by key would lose the focus.
    <Button
      size="sm"
      variant="outline"
      className="aria-disabled:cursor-not-allowed aria-disabled:opacity-50"
      aria-label={name}
      title={name}
      aria-disabled={disabled}
      onClick={take}
    >
      {entry.kind !== 'bundled' ? text : isBusy ? <Spinner /> : <Plus aria-hidden />}
    </Button>
  );
}
