/*
 * Loads the profile of the signed-in account and draws the workbench for it, with the publishing
 * desk as one of its pages. Until there is a profile, a note or an offer to try again stands there
 * instead. The username goes into the requests, the owner id into the workbench and the desk. Both
 * hand their texts to the same function, which closes the drawer at the end, as a change of
 * billing does too.
 */
import { CircleAlert } from 'lucide-react';
import { useEffect, useEffectEvent, useMemo, useState } from 'react';
import { type AccountProfile, ownerIdOf } from '../../../shared/account.ts';
import { appEvents, listenAppEvent } from '../../agent/appEvents.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { atFirstUse } from '../../lib/atFirstUse.tsx';
import { useLoaded } from '../../lib/useLoaded.ts';
import { isBrowserController } from '../../settings/extensions/browsers/browserControllers.ts';
import { useConfig } from '../../shell/config/ConfigContext.tsx';
import { Button } from '../../shell/ui/Button.tsx';
import { EmptyState } from '../../shell/ui/EmptyState.tsx';
import { createWorkbenchRequester } from '../../shell/workbenchRequest.ts';
import { EmployeeWorkbench } from './EmployeeWorkbench.tsx';
import type { WorkbenchPage } from './pages.ts';
import { ReadingNote } from './ReadingNote.tsx';

const PublishingDesk = atFirstUse(
  async () => (await import('../../channels/publishing/PublishingDesk.tsx')).PublishingDesk,
  <ReadingNote>正在读取任务…</ReadingNote>,
);

/** Answers null for a signed-out user, and takes over what the former workbench kept. */
async function openAccount(): Promise<AccountProfile | null> {
  // The takeover is awaited before the profile is answered, so the workbench is not drawn while it
  // is still running. If it fails, the loading fails as a whole.
  const profile = await desktopBridge.orvaneGetProfile();
  if (profile) await desktopBridge.orvaneMigrateWorkbench(profile.username);
  return profile;
}

interface EmployeeAppProps {
  page: WorkbenchPage;
  /** Closes the drawer around it. */
  close: () => void;
  /** Takes a text into the text box of the chat. Without it the text goes to a new chat. */
  quote?: ((text: string) => void) | undefined;
}

/** The task centre of whoever is signed in. */
export function EmployeeApp({ page, close, quote }: EmployeeAppProps) {
  const [attempt, setAttempt] = useState(0);
  const { value: profile, hasFailed } = useLoaded(attempt, openAccount);
  const username = profile?.username ?? '';
  // The same function is kept while the name stays the same. The one made for an empty name during
  // loading is not used, since the returns below come before the desk.
  const request = useMemo(() => createWorkbenchRequester(username), [username]);
  const browserReady = useConfig().extensionsList.some(
    ({ name, enabled }) => enabled && isBrowserController(name),
  );
  // The listener is added once, at mount, yet it calls the `close` of the latest drawing.
  const leave = useEffectEvent(close);
  // Another account or another enterprise may pay from now on.
  useEffect(() => listenAppEvent(appEvents.BILLING_CHANGED, () => leave()), []);

  // `null` is an answer, nobody is signed in, and gets a button to try again; `undefined` means
  // that no answer has come yet and gets the reading note further down.
  if (hasFailed || profile === null) {
    return (
      <EmptyState
        icon={CircleAlert}
        title={hasFailed ? '暂时无法读取本机任务，原有记录已保留。' : '请先登录 Orvane。'}
        className="flex-1 content-center"
        actions={
          <Button size="sm" onClick={() => setAttempt(attempt + 1)}>
            重试
          </Button>
        }
      />
    );
  }
  if (!profile) return <ReadingNote>正在读取本机任务…</ReadingNote>;

  async function handOver(text: string): Promise<void> {
    if (quote) quote(text);
    else await desktopBridge.orvaneWorkbenchDraft(username, text, true);
    // Reached only when the text was taken. If the bridge refuses, the error goes on to the caller
    // and the drawer stays open.
    close();
  }
  const accountId = ownerIdOf(profile);
  return (
    <EmployeeWorkbench
      key={accountId}
      taskPanel={page}
      accountId={accountId}
      onStart={handOver}
      publishing={
        <PublishingDesk
          accountId={accountId}
          request={request}
          browserReady={browserReady}
          onStartBrowser={handOver}
        />
      }
    />
  );
}
