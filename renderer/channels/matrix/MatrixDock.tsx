import { PanelRightOpen } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { accountState } from '../../account/panel/accountState.ts';
import { appEvents, listenAppEvent } from '../../agent/appEvents.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { atFirstUse } from '../../lib/atFirstUse.tsx';
import { latestOnly } from '../../lib/latestOnly.ts';
import { useStore } from '../../lib/store.ts';
import { Spinner } from '../../shell/ui/Spinner.tsx';

const opening = (
  <output className="flex items-center justify-center gap-2 p-6 text-sm text-text-secondary">
    <Spinner className="size-3.5" />
    正在打开矩阵运营…
  </output>
);

const MatrixApp = atFirstUse(async () => (await import('./MatrixApp.tsx')).MatrixApp, opening);

/**
 * The signed-in user name: empty without one, undefined while it is read. It stays while it is read
 * again, and with it what is being written in the workspace.
 */
function useAccount(): string | undefined {
  const [account, setAccount] = useState<string>();
  const signedIn = useStore(accountState, ({ profile }) => profile?.username);
  useEffect(() => {
    const ask = latestOnly();
    const read = async () => {
      const isLatest = ask();
      try {
        const profile = await desktopBridge.orvaneGetProfile();
        if (isLatest()) setAccount(profile?.username ?? '');
      } catch {
        if (isLatest()) setAccount((known = '') => signedIn ?? known);
      }
    };
    const stopListening = listenAppEvent(appEvents.BILLING_CHANGED, () => void read());
    void read();
    return () => {
      ask();
      stopListening();
    };
  }, [signedIn]);
  // Whoever signs in, also in another window, must not find the workspace of the one before.
  return signedIn && account && signedIn !== account ? undefined : account;
}

/** The style of the dock has the same width. */
const LIES_OVER_THE_CHAT = '(width < 1081px)';

/**
 * Holds the matrix workspace beside the chat. In a narrow window it lies over the chat and what is
 * written there, so it waits folded until the user wants it.
 */
export function MatrixDock() {
  const account = useAccount();
  const [isNarrow, setNarrow] = useState(() => matchMedia(LIES_OVER_THE_CHAT).matches);
  // Undefined until the user folds or unfolds it.
  const [chosen, setCollapsed] = useState<boolean>();
  const collapsed = chosen ?? isNarrow;
  const dock = useRef<HTMLElement>(null);
  useEffect(() => {
    const query = matchMedia(LIES_OVER_THE_CHAT);
    const follow = () => {
      setNarrow(query.matches);
      // It stays open only for whoever is working in it.
      const isInUse = dock.current?.contains(document.activeElement);
      if (query.matches) setCollapsed((was) => was || (isInUse ? false : undefined));
    };
    query.addEventListener('change', follow);
    return () => query.removeEventListener('change', follow);
  }, []);
  const openButton = useRef<HTMLButtonElement>(null);
  const collapse = () => {
    flushSync(() => setCollapsed(true));
    openButton.current?.focus();
  };
  return (
    <aside
      ref={dock}
      tabIndex={-1}
      aria-label="矩阵运营面板"
      data-collapsed={collapsed}
      className="mx-dock h-full w-[clamp(330px,32vw,520px)] shrink-0 border-l bg-background-primary pt-[42px] outline-none data-[collapsed=true]:w-[38px] max-[1081px]:data-[collapsed=false]:absolute max-[1081px]:data-[collapsed=false]:top-11 max-[1081px]:data-[collapsed=false]:right-0 max-[1081px]:data-[collapsed=false]:z-25 max-[1081px]:data-[collapsed=false]:h-[calc(100%-44px)] max-[1081px]:data-[collapsed=false]:w-[min(380px,96vw)] max-[1081px]:data-[collapsed=false]:pt-0 max-[1081px]:data-[collapsed=false]:border-t max-[1081px]:data-[collapsed=false]:shadow-lg"
    >
      {collapsed && (
        <button
          type="button"
          ref={openButton}
          title="展开矩阵运营面板"
          aria-label="展开矩阵运营面板"
          className="mx-open grid h-9 w-full place-items-center text-text-secondary hover:bg-background-secondary"
          onClick={() => {
            setCollapsed(false);
            dock.current?.focus();
          }}
        >
          <PanelRightOpen aria-hidden size={17} strokeWidth={1.75} />
        </button>
      )}
      <div className="h-full" hidden={collapsed}>
        {account === undefined && opening}
        {account === '' && (
          <div className="grid justify-items-center gap-2 p-6 text-sm text-text-secondary">
            请登录 Orvane 后使用矩阵运营。
            <button type="button" className="text-text-info underline" onClick={collapse}>
              收起运营面板
            </button>
          </div>
        )}
        {account && <MatrixApp key={account} account={account} onClose={collapse} />}
      </div>
    </aside>
  );
}
