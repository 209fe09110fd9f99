/*
 * Lets a chat page scan for history, read what was found by key, and stop. The window's id ties
 * the three calls together, and a page reset is hooked to the same stop.
 */
import { app } from 'electron';
import { agentRootFolder } from '../agent-host/localAgentServer.ts';
import { onPageReset } from '../app/chatWindowRegistry.ts';
import { withAccountSession } from '../cloud/accountSession.ts';
import { accountRevision, assertAccountRevision } from '../cloud/accountSwitch.ts';
import { verifySignedInUser } from '../cloud/owner.ts';
import {
  readHistoryFor,
  scanHistoryFor,
  stopHistoryImport,
} from '../files/history/historyImports.ts';
import type { ChatCaller, HistoryHandlers } from './serve.ts';

onPageReset(stopHistoryImport);

/** Answers what tells later on whether the same account and page still ask. */
async function authorize(caller: ChatCaller, username: string): Promise<() => void> {
  // Taken before the first wait, so that a switch during the sign-in check is noticed too.
  const revision = accountRevision();
  const profile = await withAccountSession((token) =>
    verifySignedInUser(caller, username, revision, token),
  );
  if (!profile) throw new Error('请先登录 Orvane');
  return () => {
    assertAccountRevision(revision);
    caller.assertAuthorized();
  };
}

export const historyHandlers: HistoryHandlers = {
  scan: (caller, username) => {
    const folders = {
      home: app.getPath('home'),
      agentRoot: agentRootFolder(),
      documents: app.getPath('documents'),
    };
    // Authorization is handed over as a function, so the scan decides when to run it and can keep
    // the check it answers.
    return scanHistoryFor(caller.window.id, folders, () => authorize(caller, username));
  },
  read: (caller, key) => readHistoryFor(caller.window.id, key),
  // A caller may have no window any more; then there is nothing to stop.
  stop: ({ window }) => window && stopHistoryImport(window.id),
};
