/*
 * Draws the matrix workspace around a `MatrixState` that it creates and opens on mount. The
 * summary flows from the state's stores into the header, the navigation and the content; choices
 * and reloads go back through `state.go` and `state.refresh`. While a summary is missing, the
 * content drawn from the former one stays mounted but hidden, so that forms keep their input. The
 * screens get everything through one context value, and drafts and list data are looked up by
 * account and scope. When the panel is closed during an action, the outcome is told later as a
 * toast.
 */
import { CloudOff, PanelRightClose, Plus, RefreshCw, X } from 'lucide-react';
import { Activity, useEffect, useMemo, useState } from 'react';
import type { MatrixWorkspaceSummary } from '../../../shared/matrix.ts';
import { accountState } from '../../account/panel/accountState.ts';
import { useStore } from '../../lib/store.ts';
import { classes } from '../../shell/classes.ts';
import { showErrorToast, showSuccessToast } from '../../shell/toasts/toasts.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { EmptyState } from '../../shell/ui/EmptyState.tsx';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { ScrollArea } from '../../shell/ui/ScrollArea.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { SuccessLine } from '../../shell/ui/SuccessLine.tsx';
import { useFocusKept } from '../../shell/ui/useFocusKept.ts';
import type { Notice } from '../actionRunner.ts';
import { draftFor, effectiveTab, isOpen, MatrixState, providerFor } from './matrixState.ts';
import { matrixTabs } from './matrixTabs.tsx';
import {
  type MatrixTabKey,
  type MatrixWorkspace,
  MatrixWorkspaceContext,
} from './matrixWorkspace.ts';

interface MatrixAppProps {
  /** The signed-in user name. The workspace is built anew for another one. */
  account: string;
  /** Collapses the dock. */
  onClose: () => void;
}

/** An upload goes on when its workspace is left, and the user learns all the same what came of it. */
function tellOutcomeLater({ account, actions: { isBusy, notice } }: MatrixState): void {
  // With nothing running there is no outcome to wait for, and a notice already shown is not
  // repeated.
  if (!isBusy.get()) return;
  const stop = isBusy.subscribe(() => {
    // Ends the subscription at the first change, which is the end of the running action, so the
    // outcome is told once. The notice must already be set at that moment.
    stop();
    const outcome = notice.get();
    // If someone else has signed in meanwhile, the outcome stays untold, because it belongs to the
    // former account.
    if (!outcome || accountState.get().profile?.username !== account) return;
    const tell = outcome.isError ? showErrorToast : showSuccessToast;
    tell({ title: '矩阵运营', msg: outcome.text });
  });
}

/** The TikTok workspace that stands beside the chat. */
export function MatrixApp({ account, onClose }: MatrixAppProps) {
  // The initialiser runs once per mount. A changed `account` prop alone would leave the former
  // state in use, so the caller has to mount a new component for it.
  const [state] = useState(() => new MatrixState(account));
  useEffect(() => {
    const close = state.open();
    return () => {
      close();
      tellOutcomeLater(state);
    };
  }, [state]);
  // `info` is undefined while no summary can be shown; `former` still holds one then and keeps the
  // content alive.
  const { info, former, epoch, isLoading } = useStore(state.summary);
  const tab = useStore(state.tab);
  const busy = useStore(state.actions.isBusy);
  const notice = useStore(state.actions.notice);
  const part = useFocusKept<HTMLDivElement>(busy);
  // Clears the notice in the shared store, not just on screen, so it does not come back with the
  // next render.
  const closeNotice = () => state.actions.notice.set(undefined);
  const reload = () => {
    closeNotice();
    void state.refresh();
  };
  // Undefined without a summary, so no tab is marked as current. Otherwise it passes through
  // `effectiveTab` like the content's tab, which keeps the marking and the screen in step.
  const shown = info && effectiveTab(tab, info);
  const canPublish = info !== undefined && isOpen(info) && info.boundCount > 0;

  return (
    <div ref={part} tabIndex={-1} className="@container flex h-full min-h-0 flex-col outline-none">
      <header className="flex h-10 shrink-0 items-center gap-1 border-b px-3">
        <IconButton label="收起运营面板" className="-ml-1.5" disabled={busy} onClick={onClose}>
          <PanelRightClose aria-hidden />
        </IconButton>
        <h2 className="shrink-0 text-sm font-semibold">矩阵运营</h2>
        <span
          className="min-w-0 flex-1 truncate text-xs text-text-tertiary"
          title={info?.scopeName}
        >
          {info?.scopeName}
        </span>
        <IconButton label="刷新工作区" disabled={busy} aria-busy={isLoading} onClick={reload}>
          <RefreshCw aria-hidden className={classes(isLoading && 'animate-spin')} />
        </IconButton>
        <Button size="xs" disabled={!canPublish || busy} onClick={() => state.go('compose')}>
          <Plus aria-hidden />
          新建发布
        </Button>
      </header>
      <MatrixNavigation
        info={info}
        shown={shown}
        disabled={busy || !info}
        onChoose={(key) => {
          closeNotice();
          state.go(key);
        }}
      />
      {notice && <NoticeLine notice={notice} onClose={closeNotice} />}
      {former && (
        <Activity mode={info ? 'visible' : 'hidden'}>
          <MatrixContent
            key={`${former.scope} ${effectiveTab(tab, former)}`}
            state={state}
            info={former}
            epoch={epoch}
            busy={busy}
            tab={effectiveTab(tab, former)}
          />
        </Activity>
      )}
      {!info && <MissingSummary isLoading={isLoading} onRetry={reload} />}
    </div>
  );
}

/**
 * Loading is tested first, so the retry button appears only once a read has ended without a
 * summary.
 */
function MissingSummary({ isLoading, onRetry }: { isLoading: boolean; onRetry: () => void }) {
  if (isLoading) {
    return (
      <output className="flex items-center justify-center gap-2 p-6 text-sm text-text-secondary">
        <Spinner className="size-3.5" />
        读取工作区…
      </output>
    );
  }
  return (
    <EmptyState
      icon={CloudOff}
      title="未能读取工作区"
      className="py-12"
      actions={
        <Button size="sm" variant="outline" onClick={onRetry}>
          重试
        </Button>
      }
    />
  );
}

interface MatrixNavigationProps {
  info: MatrixWorkspaceSummary | undefined;
  shown: MatrixTabKey | undefined;
  disabled: boolean;
  onChoose: (tab: MatrixTabKey) => void;
}

function MatrixNavigation({ info, shown, disabled, onChoose }: MatrixNavigationProps) {
  // Undefined without a summary and 0 when nothing waits. The badge uses a ternary because
  // `pending && …` would print the 0.
  const pending = info?.reviews.filter(({ state }) => state === 'pending').length;
  // These two stay reachable in a space that is not open. Without a summary the `disabled` prop
  // still blocks them along with the rest.
  const isAlwaysOpen = (key: MatrixTabKey) => key === 'overview' || key === 'plans';
  return (
    <nav aria-label="矩阵运营" className="grid shrink-0 grid-cols-4 gap-0.5 border-b px-2 py-1.5">
      {matrixTabs
        .filter(({ key }) => key !== 'compose')
        .map(({ key, title }) => (
          <button
            key={key}
            type="button"
            aria-current={key === shown ? 'page' : undefined}
            disabled={disabled || !((info && isOpen(info)) || isAlwaysOpen(key))}
            className="flex h-7 items-center justify-center gap-1 rounded-md text-sm whitespace-nowrap text-text-secondary hover:bg-background-secondary disabled:pointer-events-none disabled:opacity-50 aria-[current]:bg-background-tertiary aria-[current]:text-text-primary"
            onClick={() => onChoose(key)}
          >
            {title}
            {key === 'reviews' && pending ? (
              <span className="text-xs text-accent-ink tabular-nums">{pending}</span>
            ) : null}
          </button>
        ))}
    </nav>
  );
}

/**
 * A success stands in an `output`, which has the role `status` and is announced without
 * interrupting; an error is left to `ErrorLine`.
 */
function NoticeLine({ notice, onClose }: { notice: Notice; onClose: () => void }) {
  return (
    <div className="flex shrink-0 items-start gap-2 border-b px-3 py-1.5 text-sm">
      <div className="min-w-0 flex-1 py-0.5">
        {notice.isError ? (
          <ErrorLine text={notice.text} />
        ) : (
          <output>
            <SuccessLine text={notice.text} />
          </output>
        )}
      </div>
      <IconButton label="关闭提示" size="sm" onClick={onClose}>
        <X aria-hidden />
      </IconButton>
    </div>
  );
}

interface MatrixContentProps {
  state: MatrixState;
  /**
   * The summary called `former` above, so it is there even while a reload has failed and this
   * content is hidden.
   */
  info: MatrixWorkspaceSummary;
  epoch: number;
  busy: boolean;
  tab: MatrixTabKey;
}

function MatrixContent({ state, info, epoch, busy, tab }: MatrixContentProps) {
  const { account } = state;
  const { scope } = info;
  // Depends on the scope rather than on `info`, so a refreshed summary of the same space keeps the
  // provider and what it holds.
  const provider = useMemo(() => providerFor(account, scope), [account, scope]);
  // Rebuilt only when one of its parts changes, as each new object makes all readers of the
  // context render again.
  const workspace = useMemo<MatrixWorkspace>(() => {
    // These functions are taken off their objects and called alone, so they must not depend on
    // `this` at the call.
    const { go, refresh, actions } = state;
    const { perform } = actions;
    // Looked up rather than held in component state: the key in `MatrixApp` contains scope and
    // tab, so a change of either unmounts this component.
    const draft = draftFor(account, info.scope);
    return { account, info, go, provider, perform, busy, refresh, epoch, draft };
  }, [state, account, info, provider, busy, epoch]);
  // Every tab key must have an entry in `matrixTabs`; without one, the destructuring throws.
  // `Screen` is capitalised so that JSX treats it as a component.
  const { title, Screen } = matrixTabs.find(({ key }) => key === tab)!;
  return (
    <ScrollArea className="min-h-0 flex-1" paddingX={3}>
      <div className="flex h-10 items-center justify-between gap-2">
        <h3 className="font-semibold">{title}</h3>
        <span className="text-xs text-text-tertiary">
          {busy ? '处理中…' : `TikTok · ${info.canManage ? '管理员' : '成员'}`}
        </span>
      </div>
      <MatrixWorkspaceContext value={workspace}>
        <div className="pb-6">
          <Screen />
        </div>
      </MatrixWorkspaceContext>
    </ScrollArea>
  );
}
