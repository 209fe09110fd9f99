import { GitBranch, Search } from 'lucide-react';
import { use, useEffect, useState } from 'react';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { createStore, useStore } from '../../lib/store.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { isEnter } from '../../shell/ui/keys.ts';
import { showErrorToast } from '../../shell/toasts/toasts.ts';
import { Popover, PopoverContent, PopoverTrigger } from '../../shell/ui/Popover.tsx';
import { addMenuCloseContext } from '../addMenuClose.ts';
import { PickItem, PickList } from '../PickList.tsx';

const messages = defineMessages({
  noBranchesFound: {
    id: 'gitBranchIndicator.noBranchesFound',
    defaultMessage: 'No branches found',
  },
  searchBranches: { id: 'gitBranchIndicator.searchBranches', defaultMessage: 'Search branches…' },
  failedToSwitch: {
    id: 'gitBranchIndicator.failedToSwitch',
    defaultMessage: 'Failed to switch to {branch}',
  },
  uncommittedChanges: {
    id: 'gitBranchIndicator.uncommittedChanges',
    defaultMessage: 'You may have uncommitted changes.',
  },
});

/** Folders whose branch is being switched, also once the menu that began it has closed. */
const switching = createStore<ReadonlySet<string>>(new Set());

/** The branch of a folder, read again after a switch and when the user returns to the window. */
function useBranch(dir: string, isSwitching: boolean): string | undefined {
  const [branch, setBranch] = useState<string>();
  useEffect(() => {
    const shown = new AbortController();
    const read = async () => {
      const info = await desktopBridge.getGitBranchInfo(dir).catch(() => null);
      if (!shown.signal.aborted) setBranch(info?.branch);
    };
    void read();
    window.addEventListener('focus', () => void read(), { signal: shown.signal });
    return () => shown.abort();
  }, [dir, isSwitching]);
  return branch;
}

/** Shows the git branch of a folder and checks out another one; nothing outside a repository. */
export function GitBranchSwitcher({ dir }: { dir: string }) {
  const { formatMessage } = useIntl();
  const closeMenu = use(addMenuCloseContext);
  const [isOpen, setOpen] = useState(false);
  const isSwitching = useStore(switching, (folders) => folders.has(dir));
  const branch = useBranch(dir, isSwitching);
  if (!branch) return null;

  async function switchTo(next: string): Promise<void> {
    setOpen(false);
    closeMenu?.();
    if (next === branch || switching.get().has(dir)) return;
    switching.set(new Set(switching.get()).add(dir));
    const { success, error } = await desktopBridge
      .switchGitBranch(dir, next)
      .catch((reason: unknown) => ({ success: false, error: getErrorMessage(reason) }));
    switching.set(new Set([...switching.get()].filter((folder) => folder !== dir)));
    if (success) return;
    showErrorToast({
      title: formatMessage(messages.failedToSwitch, { branch: next }),
      msg: error || formatMessage(messages.uncommittedChanges),
    });
  }

  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger render={<PickItem />} title={branch} disabled={isSwitching}>
        <GitBranch aria-hidden />
        <span className="truncate">{branch}</span>
      </PopoverTrigger>
      <PopoverContent side="top" align="start" className="w-64 p-1">
        <BranchList dir={dir} current={branch} choose={(next) => void switchTo(next)} />
      </PopoverContent>
    </Popover>
  );
}

interface BranchListProps {
  dir: string;
  current: string;
  choose: (branch: string) => void;
}

function BranchList({ dir, current, choose }: BranchListProps) {
  const { formatMessage } = useIntl();
  const [branches, setBranches] = useState<readonly string[]>();
  const [query, setQuery] = useState('');
  useEffect(() => {
    let isCurrent = true;
    void desktopBridge
      .listGitBranches(dir)
      .catch(() => [])
      .then((found) => isCurrent && setBranches(found));
    return () => {
      isCurrent = false;
    };
  }, [dir]);

  const wanted = query.toLowerCase();
  const shown = branches?.filter((branch) => branch.toLowerCase().includes(wanted));
  const label = formatMessage(messages.searchBranches);
  return (
    <PickList>
      <div className="max-h-52 overflow-y-auto">
        {shown?.map((branch) => (
          <PickItem
            key={branch}
            title={branch}
            isCurrent={branch === current}
            onClick={() => choose(branch)}
          >
            <span className="truncate">{branch}</span>
          </PickItem>
        ))}
        {shown?.length === 0 && (
          <p className="px-2 py-1 text-sm text-text-tertiary">
            {formatMessage(messages.noBranchesFound)}
          </p>
        )}
      </div>
      <label className="-mx-1 mt-1 flex items-center gap-2 border-t px-3 pt-1 text-text-tertiary">
        <Search aria-hidden className="size-3.5 shrink-0" />
        <input
          // oxlint-disable-next-line jsx-a11y/no-autofocus -- the list has just been opened
          autoFocus
          aria-label={label}
          placeholder={label}
          value={query}
          className="h-7 min-w-0 flex-1 border-0 bg-transparent text-sm text-text-primary shadow-none outline-none"
          onChange={({ target }) => setQuery(target.value)}
          onKeyDown={(event) => {
            if (isEnter(event) && query && shown?.length === 1) choose(shown[0]!);
          }}
        />
      </label>
    </PickList>
  );
}
