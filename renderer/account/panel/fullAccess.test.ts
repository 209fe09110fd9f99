/*
 * Checks against a test agent server how long a session's automatic approval lasts when the
 * account is read or may have changed. The setup gives a new session full access while the profile
 * is still unread; the tests then let the account answer or announce a change. The account code
 * does not wait for access to be taken back, so the tests poll for `approve`.
 */
import { bridge } from '../../../tests/window.ts';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { startAgentServer, type TestAgentServer } from '../../../tests/agentServer.ts';
import { applyComposerAccess, currentPolicy } from '../../agent/decisions/accessMode.ts';
import { acpChatController } from '../../agent/conversation/chatController.ts';
import { acpChatSessionStore } from '../../agent/conversation/chatSessionStore.ts';
import { accountState, followAccount, refreshAccount } from './accountState.ts';

let server: TestAgentServer;
let sessionId = '';

beforeAll(async () => {
  server = await startAgentServer();
  bridge.getAcpConnectionInfo = async () => server.connectionInfo;
  bridge.orvaneGetRewards = async () => null;
  bridge.orvaneProfile = async () => ({ error: '' });
});
afterAll(() => server.stop());

beforeEach(async () => {
  // It must be undefined and not null: the first profile after undefined leaves access alone,
  // whereas one after null counts as a change of account and would take it back.
  accountState.set({ ...accountState.get(), profile: undefined });
  const session = await acpChatController.createSession(server.workingDir, undefined, {});
  sessionId = session.id;
  await applyComposerAccess(session, { ask: false, approval: 'auto' });
});

function access(): string {
  const session = acpChatSessionStore.getSnapshot(sessionId)?.session;
  return currentPolicy(sessionId, session?.nimbrel_mode).approval;
}

async function answerAs(username: string): Promise<void> {
  bridge.orvaneGetProfile = async () => ({ username, balance: 1 });
  await refreshAccount();
}

test('full access given before the cloud has named the account stays until another one signs in', async () => {
  await answerAs('lin');
  expect(access()).toBe('auto');
  await answerAs('wang');
  await expect.poll(access).toBe('approve');
});

test('full access ends when the account may have changed before it was ever read', async () => {
  let tellChange = () => {};
  bridge.onAccessDefaultChanged = (listener) => {
    tellChange = listener;
    return () => undefined;
  };
  // This promise never settles, so the profile is still undefined when the change is told. That is
  // the case in which the follower itself takes access back, without a profile to compare.
  bridge.orvaneGetProfile = () => new Promise(() => undefined);
  const stop = followAccount();
  tellChange();
  await expect.poll(access).toBe('approve');
  stop();
});
