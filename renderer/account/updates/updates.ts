import { useEffect, useState } from 'react';
import { storeIfRoom } from '../../lib/localTexts.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { createStore } from '../../lib/store.ts';

const SHOWN_KEY = 'orvane:shown-ready-update';

/** The window's one update card: it checks, unless it came by itself to tell of `readyVersion`. */
export const updateCard = createStore<{ readyVersion?: string } | null>(null);

export const openUpdateCard = (): void => updateCard.set({});
export const closeUpdateCard = (): void => updateCard.set(null);

/** The version that is downloaded, verified and waits for a restart. */
export function useReadyUpdateVersion(): string | null {
  const [version, setVersion] = useState<string | null>(null);
  useEffect(() => {
    let isAnswerWanted = true;
    const stop = desktopBridge.onOrvaneUpdateReady((told) => {
      isAnswerWanted = false;
      setVersion(told);
    });
    desktopBridge.getReadyOrvaneVersion().then(
      (answer) => isAnswerWanted && setVersion(answer),
      () => undefined,
    );
    return stop;
  }, []);
  return version && /^\d+\.\d+\.\d+$/.test(version) ? version : null;
}

let shownInThisWindow = '';

function wasReadyUpdateShown(version: string): boolean {
  try {
    return version === shownInThisWindow || version === localStorage.getItem(SHOWN_KEY);
  } catch {
    return false;
  }
}

export function rememberReadyUpdateShown(version: string): void {
  shownInThisWindow = version;
  try {
    storeIfRoom(SHOWN_KEY, version);
  } catch {
    // This window remembers it all the same.
  }
}

/** Shows the card once, when the user is here and no dialog is open. Returns what ends that. */
export function offerReadyUpdate(version: string): () => void {
  const waiting = new AbortController();
  const dialogs = new MutationObserver(attempt);
  function stop(): void {
    waiting.abort();
    dialogs.disconnect();
  }
  function attempt(): void {
    dialogs.disconnect();
    if (wasReadyUpdateShown(version)) return stop();
    if (document.hidden || !document.hasFocus()) return;
    if (document.querySelector('[role=dialog], [role=alertdialog], dialog[open]')) {
      const attributeFilter = ['open', 'role'];
      return dialogs.observe(document.body, { childList: true, subtree: true, attributeFilter });
    }
    stop();
    rememberReadyUpdateShown(version);
    updateCard.set({ readyVersion: version });
  }
  window.addEventListener('focus', attempt, { signal: waiting.signal });
  document.addEventListener('visibilitychange', attempt, { signal: waiting.signal });
  attempt();
  return stop;
}
